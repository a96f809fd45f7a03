/** A relative path as it is stored and sent: "/" between segments, in Unicode NFC. Native paths are made where a file is opened. */
export type PortableRelativePath = string;

const beginsWithDrive = /^[a-z]:/i;

export function isPortableRelativePath(path: string): boolean {
  // Composing can make a forbidden path of a harmless one: the Kelvin sign becomes the drive letter K.
  return isPortable(path) && isPortable(path.normalize('NFC'));
}

function isPortable(path: string): boolean {
  if (path.includes('\\') || path.includes('\0') || beginsWithDrive.test(path)) return false;
  return path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..');
}

function refusal(value: unknown): Error {
  return new Error(`Portable relative path is invalid: ${String(value)}`);
}

export function parsePortableRelativePath(value: unknown): PortableRelativePath {
  if (typeof value !== 'string' || !isPortableRelativePath(value)) throw refusal(value);
  return value.normalize('NFC');
}

/** Reads the paths of older records too, which Windows builds wrote with backslashes. */
export function normalizeLegacyPortableRelativePath(value: unknown): PortableRelativePath {
  return parsePortableRelativePath(typeof value === 'string' ? value.replaceAll('\\', '/') : value);
}

export function joinPortablePath(...parts: string[]): PortableRelativePath {
  const path = parsePortableRelativePath(parts.join('/'));
  // The whole shows every fault of its parts but one: a drive letter that is not at the beginning.
  for (const part of parts) parsePortableRelativePath(part);
  return path;
}

export function portablePathSegments(path: PortableRelativePath): string[] {
  return path.split('/');
}
