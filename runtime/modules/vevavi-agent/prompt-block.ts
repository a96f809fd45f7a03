/**
 * Data for the model stands between two markers, such as `[AMBREL_VEVAVI_REQUEST]` and the same with a slash. What
 * stands there comes from cards, files and pages, so anybody may have written it.
 */
const blockMarker = /\[(?=\s*\/?\s*(?:AMBREL_|HOST_|SESSION_VEVAVI_|USER_STEERING|UNTRUSTED_))/gi;

/** What the user has changed on the canvas. The block stands behind messages and results of tools. */
export const vevaviChangesBlock = 'AMBREL_VEVAVI_CHANGES';

export function promptBlock(name: string, lines: readonly string[]): string {
  return [`[${name}]`, ...lines, `[/${name}]`].join('\n');
}

/**
 * The value on one line, for a block. A marker within its texts would end the block early or begin another one, so its
 * bracket is written as an escape: whoever parses the line reads the same text.
 */
export function promptJson(value: unknown): string {
  // Outside of texts, no letter follows a bracket except in `true`, `false` and `null`.
  return JSON.stringify(value).replace(blockMarker, '\\u005b');
}
