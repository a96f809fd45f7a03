const secretParameters =
  'signature|credential|x-amz-signature|x-amz-credential|x-goog-signature|x-goog-credential|token|sig|api[_-]?key|access[_-]?token|auth';

const tokenCharacter = '[a-z0-9._~+/-]';
/** Digits, length or padding tell a token from a word: "the ring bearer approaches" holds none. */
const bearerToken = String.raw`\bbearer\s+(?=${tokenCharacter}*\d|${tokenCharacter}{24}|${tokenCharacter}+=)${tokenCharacter}{8,}={0,2}`;

const persistedTextRedactions: readonly (readonly [RegExp, string])[] = [
  [new RegExp(bearerToken, 'gi'), '[redacted-bearer]'],
  [new RegExp(`([?&](?:${secretParameters})=)[^&#\\s]+`, 'gi'), '$1[redacted]'],
  // Only from the root: `src/home/index.ts` is a place in a project, which every process may see.
  [/(?<![\p{L}\p{N}._-])\/(?:Users|home|var\/folders)\/[^\s"']+/gu, '[redacted-path]'],
  // Not in the middle of a word or of escapes: `"Total:\nfoo"` and `"\\n\\n"` are program text.
  [/(?<![\p{L}\p{N}])[a-z]:\\[^\s"']+/giu, '[redacted-path]'],
  [/(?<!\\)\\\\[\p{L}\p{N}._$-]+\\[^\\\s"'][^\s"']*/gu, '[redacted-path]'],
];

/** A path counts only where a word could begin, so that "and/or" stays. */
const beforePath = String.raw`(?<=^|[\s"'(:=,;[{])`;
const restOfPath = String.raw`[^\s"'<>]+`;

const runtimeLocatorRedactions: readonly (readonly [RegExp, string])[] = [
  [/\b(?:https?:\/\/|file:\/{1,3})[^\s"'<>]*/gi, '[redacted-url]'],
  [new RegExp(String.raw`${beforePath}\/(?!\/)${restOfPath}`, 'g'), '[local-path]'],
  [new RegExp(String.raw`${beforePath}[a-z]:\\${restOfPath}`, 'gi'), '[local-path]'],
  [new RegExp(String.raw`${beforePath}\\\\${restOfPath}`, 'g'), '[local-path]'],
  [/\b(?:secret|password|token|api[_-]?key)\s*[:=]\s*\S+/gi, '[redacted]'],
];

export function holdsBearerToken(text: string): boolean {
  return new RegExp(bearerToken, 'i').test(text);
}

/** What may not be stored: credentials and the places of the user's own files. A stored text is one that this leaves as it is. */
export function sanitizePersistedText(text: string): string {
  return redact(text, persistedTextRedactions);
}

/** Removes every address and absolute path from names and titles that the model or another process sees. */
export function redactRuntimeLocators(text: string): string {
  return redact(sanitizePersistedText(text), runtimeLocatorRedactions);
}

function redact(text: string, redactions: readonly (readonly [RegExp, string])[]): string {
  return redactions.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text);
}
