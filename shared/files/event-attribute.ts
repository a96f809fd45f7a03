const spacedEvent = /\son[a-z][a-z0-9:_-]*\s*=/i;
const unspacedEvent = /["'/]on[a-z][a-z0-9:_-]*\s*=/gi;

/**
 * Whether the text holds an event attribute such as `onload=`.
 *
 * After white space it counts anywhere. A "/" or a closing quote separates attributes as well, but only inside a tag and
 * outside quoted values: Base64 can hold "/on…=".
 */
export function hasEventAttribute(html: string): boolean {
  return spacedEvent.test(html) || hasUnspacedEvent(html);
}

// What a browser may be reading inside a tag. Each state is one bit, so a set of states is a number.
const tagName = 1;
const beforeName = 2;
const name = 4;
const beforeValue = 8;
const bareValue = 16;
const doubleQuoted = 32;
const singleQuoted = 64;
const quoted = doubleQuoted | singleQuoted;

/** The state that follows each state when the next character is: another one, white space, "/", "=", '"', "'", ">". */
const transitions: readonly (readonly [from: number, to: readonly number[]])[] = [
  [tagName, [tagName, beforeName, beforeName, tagName, tagName, tagName, 0]],
  [beforeName, [name, beforeName, beforeName, name, name, name, 0]],
  [name, [name, name, beforeName, beforeValue, name, name, 0]],
  [beforeValue, [bareValue, beforeValue, bareValue, bareValue, doubleQuoted, singleQuoted, 0]],
  [bareValue, [bareValue, beforeName, bareValue, bareValue, bareValue, bareValue, 0]],
  [doubleQuoted, [doubleQuoted, doubleQuoted, doubleQuoted, doubleQuoted, beforeName, doubleQuoted, doubleQuoted]],
  [singleQuoted, [singleQuoted, singleQuoted, singleQuoted, singleQuoted, singleQuoted, beforeName, singleQuoted]],
];
const separators = [' \t\n\f\r', '/', '=', '"', "'", '>'];

/** Made for the first document: most starts of the application read none. */
let tables: ReturnType<typeof createTables> | undefined;

/**
 * Documents have millions of characters, so both steps are looked up: from the character to its column, and from a set of
 * states (7 bits) and a column (3 bits) to the next set.
 */
const createTables = () => ({
  columnOf: Uint8Array.from({ length: 128 }, (_, code) => {
    return separators.findIndex((characters) => characters.includes(String.fromCharCode(code))) + 1;
  }),
  statesAfter: Uint8Array.from({ length: 1 << 10 }, (_, at) => {
    return transitions.reduce((next, [from, to]) => ((at >> 3) & from ? next | (to[at & 7] ?? 0) : next), 0);
  }),
});

/**
 * Every "<" before a letter may begin a tag: which ones do depends on comments, titles and unfinished quotes before it,
 * behind which a document could hide. So all readings are followed at once, and one that finds an event is enough.
 */
function hasUnspacedEvent(html: string): boolean {
  tables ??= createTables();
  const { columnOf, statesAfter } = tables;
  let states = 0;
  let at = 0;
  for (const { index } of html.matchAll(unspacedEvent)) {
    for (; at <= index; at += 1) {
      const code = html.charCodeAt(at);
      states = statesAfter[(states << 3) | (columnOf[code] ?? 0)]!;
      if (code === 60 && isLetter(html.charCodeAt(at + 1))) states |= tagName;
    }
    if (states & (html[index] === '/' ? ~quoted : beforeName)) return true;
  }
  return false;
}

function isLetter(code: number): boolean {
  const lowerCase = code | 32;
  return lowerCase >= 97 && lowerCase <= 122;
}
