/** The rule of all names and titles: every run of white space is one space, and none stands at the ends. */
export function foldWhiteSpace(value: string): string {
  return value.replace(/\s+/g, ' ').trim();
}

/**
 * One name that every file system takes. Folders already stand on disk under these names and are compared with what this
 * returns, so each step, their order and the cut are part of the stored format.
 */
export function safePathComponent(value: string, fallback: string): string {
  return safeName(value.normalize('NFKC'), fallback);
}

function safeName(value: string, fallback: string): string {
  const folded = foldWhiteSpace(replaceForbiddenCharacters(value));
  const name = cutText(withoutTrailingDots(folded), 80);
  if (name === '') return fallback;
  return deviceName.test(name) ? `${name}-` : name;
}

/** The canvas is called like its folder, so it keeps the marks of Chinese titles, which every file system takes. */
export function safeVevaviDirectoryLeaf(title: string): string {
  // Of full-width characters only letters and digits become plain ones: half of the plain marks are forbidden.
  const normalized = title.replace(/[^！-／：-＠［-｀｛-～]+/g, (part) => part.normalize('NFKC'));
  return safeName(normalized, 'Vevavi');
}

export function safeProjectDirectoryLeaf(name: string): string {
  return safePathComponent(name, 'Project');
}

export function replaceForbiddenCharacters(value: string): string {
  return value.replace(/[\u0000-\u001f<>:"/\\|?*]/g, '-');
}

/** Dots and spaces, which Windows drops from the end of a name. */
export function withoutTrailingDots(name: string): string {
  // Looking behind lets a match start only where a run does; otherwise many dots would take quadratic time.
  return name.replace(/(?<![. ])[. ]+$/, '');
}

/** Windows gives these names to devices, with any extension and in any folder. */
export const deviceName = /^(?:con|prn|aux|nul|clock\$|conin\$|conout\$|com[1-9]|lpt[1-9])(?=\.|$)/i;

/**
 * The first UTF-16 units. Halves of characters are left out: a file system stores something else for them, and the name
 * on disk would no longer be the name in the database.
 */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/\p{Surrogate}/gu, '');
}

/** The longest beginning of at most so many bytes; most file systems take 255 for one name. */
export function cutToBytes(text: string, maximumBytes: number): string {
  const bytes = Buffer.from(text);
  if (bytes.length <= maximumBytes) return text;
  let end = maximumBytes;
  // A byte that continues a character belongs to the one before it.
  while ((bytes[end]! & 0xc0) === 0x80) end -= 1;
  return bytes.toString('utf8', 0, end);
}

/** "Name", "Name 2", "Name 3" and so on, or from a later one on; whoever finds none free among them gives up. */
export function* numberedNames(stem: string, extension = '', first = 1): Generator<string> {
  if (first === 1) yield stem + extension;
  for (let number = Math.max(2, first); number <= 10_000; number += 1) yield `${stem} ${number}${extension}`;
}
