// Cards show Markdown as it is meant. They are read line by line, because what people write on a card is no document:
// each line of theirs stays one. A full reader of Markdown takes fifty times as long, and a canvas shows hundreds of cards.

export type WrittenWords = (string | { mark: WordMark; words: WrittenWords })[];
export type WordMark = 'strong' | 'em' | 'code' | 'del';

export interface WrittenLine {
  kind: 'text' | 'heading' | 'item' | 'quote' | 'code';
  words: WrittenWords;
  /** What stands before an item: a bullet, its number or a box. */
  marker?: string;
  /** How far an item is moved in. */
  depth?: number;
  /** The line stands after an empty one. */
  apart: boolean;
}

const fence = /^\s*(?:`{3,}|~{3,})/;
const rule = /^\s{0,3}(?:[-*_]\s*){3,}$/;
const tableRule = /^\s*\|?(?:\s*:?-{3,}:?\s*\|)+\s*:?-*:?\s*$/;
const heading = /^\s{0,3}(#{1,6})\s+(.+?)\s*#*$/;
const quote = /^\s{0,3}>\s?(.*)$/;
const item = /^(\s*)(?:([-*+])|(\d{1,9}[.)]))\s+(?:\[([ xX])\]\s+)?(.*)$/;

/** The first lines of a text on a card. */
export function writtenLines(text: string, mostLines: number): WrittenLine[] {
  const lines: WrittenLine[] = [];
  let inCode = false;
  let apart = false;
  for (const line of linesOf(text)) {
    if (lines.length > mostLines) break;
    if (fence.test(line)) {
      inCode = !inCode;
      apart = true;
    } else if (!inCode && tableRule.test(line)) {
      const head = lines.at(-1);
      if (head) head.words = strong(head.words);
    } else if (!line.trim() || (!inCode && rule.test(line))) apart = true;
    else {
      const read = inCode ? { kind: 'code' as const, words: [line] } : readLine(line);
      lines.push({ ...read, apart: apart && lines.length > 0 });
      apart = false;
    }
  }
  return lines;
}

/** Whether the text on the card begins with the card's title, so that a caption above it says nothing new. */
export function beginsWithTitle(text: string, title: string): boolean {
  const [first] = writtenLines(text, 1);
  return first !== undefined && title !== '' && oneSpaced(plainWords(first.words)).startsWith(oneSpaced(title));
}

/** Titles have no wider gaps than that. */
const oneSpaced = (words: string) => words.replace(/\s+/g, ' ');

function* linesOf(text: string): Iterable<string> {
  let start = 0;
  while (start <= text.length) {
    const end = text.indexOf('\n', start);
    yield text.slice(start, end < 0 ? undefined : end).trimEnd();
    if (end < 0) return;
    start = end + 1;
  }
}

function readLine(line: string): Pick<WrittenLine, 'kind' | 'words' | 'marker' | 'depth'> {
  const [, level = '', headed] = heading.exec(line) ?? [];
  // On a card, those of lower levels are as large as its text.
  if (headed) {
    const words = readWords(headed);
    return level.length > 2 ? textOf(strong(words)) : { kind: 'heading', words };
  }
  const [, quoted] = quote.exec(line) ?? [];
  if (quoted !== undefined) return { kind: 'quote', words: readWords(quoted) };
  const [, indent = '', bullet, number = '', box, listed = ''] = item.exec(line) ?? [];
  if (bullet || number) {
    const marker = box === undefined ? number || '•' : box === ' ' ? '☐' : '☑';
    return { kind: 'item', words: readWords(listed), marker, depth: Math.min(3, Math.floor(indent.length / 2)) };
  }
  return textOf(readWords(/^\s*\|.*\|$/.test(line) ? tableCells(line) : line.trim()));
}

const textOf = (words: WrittenWords) => ({ kind: 'text' as const, words });
const strong = (words: WrittenWords): WrittenWords => [{ mark: 'strong', words }];

const tableCells = (row: string) =>
  row
    .trim()
    .slice(1, -1)
    .split('|')
    .map((cell) => cell.trim())
    .join(' · ');

/** Marks hold words without a blank at either end. Lengths are bounded, so that no text takes long. */
const marked =
  /\\([!-/:-@[-`{-~])|`([^`]{1,300})`|(\*\*|__)(?=\S)(.{0,400}?\S)\3(?!\*)|(?<![\p{L}\p{N}_])_(?=\S)([^_]{0,400}?\S)_(?![\p{L}\p{N}_])|\*(?=[^\s*])([^*]{0,400}?[^\s*])\*|~~(?=\S)(.{0,400}?\S)~~|!?\[([^\][]{1,300})\]\([^\s()]{1,1000}\)/gu;

/** The words of a line, without what makes it a heading or an item. */
export function readWords(text: string): WrittenWords {
  const words: WrittenWords = [];
  let end = 0;
  for (const match of text.matchAll(marked)) {
    const [whole, escaped, code, , strong, underlined, starred, struck, linked] = match;
    if (match.index > end) words.push(text.slice(end, match.index));
    end = match.index + whole.length;
    const emphasised = underlined ?? starred;
    if (escaped) words.push(escaped);
    else if (code) words.push({ mark: 'code', words: [code] });
    else if (strong) words.push({ mark: 'strong', words: readWords(strong) });
    else if (emphasised) words.push({ mark: 'em', words: readWords(emphasised) });
    else if (struck) words.push({ mark: 'del', words: readWords(struck) });
    else if (linked) words.push(...readWords(linked));
  }
  if (end < text.length) words.push(text.slice(end));
  return words;
}

export const plainWords = (words: WrittenWords): string =>
  words.map((word) => (typeof word === 'string' ? word : plainWords(word.words))).join('');
