import type { MediaKind } from '../../../shared/contracts/foundation.js';
import { promptReferenceToken } from '../../../shared/generation/prompt-references.js';

/** A card as a conversation can refer to it. */
export interface ComposerReference {
  /** The id of the card. */
  token: string;
  /** Short enough for a line of text. */
  title: string;
  fullTitle?: string;
  previewUrl?: string;
  previewKind?: MediaKind;
  /** The item of the picture: the card gets another one with each version, and its address says nothing. */
  previewItemId?: string;
  /** The footnote that stands for the card in a message: `[^1]`. */
  composerToken?: string;
}

/** How a text that is still being written names a card: two of them may have one title. */
export const cardToken = ({ token }: Pick<ComposerReference, 'token'>): string => promptReferenceToken(token);

const longestTitle = 28;
/** How many characters at its end tell a title from others. */
const endOfTitle = 8;

/** The folder before a file name. An address has none, nor does a slash between words make one. */
const folderOfFile = /^(?!.*:\/\/).*\/(?=[^/]+\.[a-z\d]{2,5}$)/is;

/** File names can come with their folder; long titles lose their middle, because the end tells them apart. */
export function displayTitle(title: string): string {
  const name = title
    .trim()
    .replace(folderOfFile, '')
    .replace(/_preview(?=\.[^.]+$)/i, '');
  if (name.length <= longestTitle) return name;
  // Half a surrogate pair would reach the agent as a question mark.
  const start = name.slice(0, 18).replace(/[\uD800-\uDBFF]$/, '');
  const end = name.slice(-endOfTitle).replace(/^[\uDC00-\uDFFF]/, '');
  return `${start}…${end}`;
}

/** Ends every mention of earlier messages, so that the words after it do not belong to it. Nobody sees it. */
export const mentionEnd = '\u2063';

/** How programs that know no cards read a name, and how earlier messages have it. */
export function mentionText(title: string): string {
  return `@${title.replace(/\s+/g, '·')}`;
}

const skillTokenPattern = '/skill:(?:[A-Za-z0-9][A-Za-z0-9._-]*|\\p{Script=Han}+)';

const standingSkillToken = new RegExp(`(?:^|\\s)(${skillTokenPattern})`, 'u');

/** The skill that a message asks for: only the first one counts. */
export function activeSkillToken(text: string): string | undefined {
  return standingSkillToken.exec(text)?.[1];
}

const chipWidth = 10;

/** Han characters and other wide ones take two places. */
const widthOf = (character: string) => ((character.codePointAt(0) ?? 0) > 0xff ? 2 : 1);

export const chipLabel = (title: string): string => cutTitle(title, chipWidth, '...');

/** The beginning of a title, if it takes more places than these. */
export function cutTitle(title: string, places: number, ellipsis = '…'): string {
  let width = 0;
  let start = '';
  for (const character of title) {
    width += widthOf(character);
    if (width > places) return `${start}${ellipsis}`;
    start += character;
  }
  return start;
}

/** What a chip may cut of a title, and the end that stays. Wide characters leave room for both. */
export function partsOfTitle(title: string): [start: string, end: string] {
  let width = 0;
  let end = '';
  for (const character of [...title].reverse()) {
    width += widthOf(character);
    if (width > endOfTitle) break;
    end = character + end;
  }
  return [title.slice(0, title.length - end.length), end];
}

/**
 * Cuts a text where it asks for a skill or names one of the `tokens`; every second piece is such a token. A mention goes
 * with the mark at its end.
 */
export function textWithTokens(text: string, tokens: Iterable<string>): string[] {
  const named = [...new Set(tokens)]
    // "@Red" must not take the beginning of "@Red·shoe".
    .sort((left, right) => right.length - left.length)
    .map((token) => token.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&') + (token.startsWith('@') ? `${mentionEnd}?` : ''));
  return text.split(new RegExp(`(${[skillTokenPattern, ...named].join('|')})`, 'u'));
}

/** The cards that the text names by their title. */
export function cardsNamedIn(text: string, cards: ComposerReference[]): ComposerReference[] {
  const mentions = cards.map(({ title }) => mentionText(title));
  const names = new Set(textWithTokens(text, mentions).map((piece) => piece.replace(mentionEnd, '')));
  return cards.filter(({ title }) => names.has(mentionText(title)));
}
