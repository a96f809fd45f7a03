/*
 * Checks how the text of a card is read, by turning the parsed lines back into short strings that
 * compare at a glance. `read` parses a text and labels its lines, and `show` puts the marks back
 * around their words. Further tests cover titles, the limit on lines and the time taken.
 */
import { expect, test } from 'vitest';
import { beginsWithTitle, type WrittenWords, writtenLines } from './written-lines.js';

const marks = { strong: '**', em: '*', code: '`', del: '~~' };
const show = (words: WrittenWords): string =>
  words
    .map((word) => (typeof word === 'string' ? word : `${marks[word.mark]}${show(word.words)}${marks[word.mark]}`))
    .join('');
/**
 * A slash stands for a gap before the line, and plain text goes without its kind, so `- a` reads
 * `item: • a`. Depth is left out.
 */
const read = (text: string) =>
  writtenLines(text, 9).map(({ kind, words, marker, apart }) =>
    [apart ? '/' : '', kind === 'text' ? '' : `${kind}:`, marker, show(words)].filter(Boolean).join(' '),
  );

test.each<[string, string, string[]]>([
  ['headings and paragraphs', '## Dawn ##\n\nA *grey* shore.\nWind.', ['heading: Dawn', '/ A *grey* shore.', 'Wind.']],
  ['lists', '- a\n2. b\n- [ ] c\n- [x] d', ['item: • a', 'item: 2. b', 'item: ☐ c', 'item: ☑ d']],
  ['quotes, rules and code', '> hush\n\n---\n```js\n  **x**\n```', ['quote: hush', '/ code:   **x**']],
  ['headings of lower levels', '### Dawn\nWind.', ['**Dawn**', 'Wind.']],
  ['tables', '| Shot | Length |\n|---|---|\n| 1 | 4 s |', ['**Shot · Length**', '1 · 4 s']],
  ['marks in marks', '**For *all* of `a*b`**', ['**For *all* of `a*b`**']],
  ['links as their words', 'See [the **map**](https://a.example) ![Sea](sea.png)', ['See the **map** Sea']],
  ['plain signs', '3 * 4 * 5, snake_case_name, 2 ** 3, \\*no\\*, #5', ['3 * 4 * 5, snake_case_name, 2 ** 3, *no*, #5']],
  ['Chinese words', '**黄昏**的海_边_', ['**黄昏**的海_边_']],
])('reads %s', (_name, text, lines) => {
  expect(read(text)).toEqual(lines);
});

test('knows when a caption would say nothing new', () => {
  expect(beginsWithTitle('## **Rain**', 'Rain')).toBe(true);
  expect(beginsWithTitle('Rain, perhaps\nfrom noon', 'Rain')).toBe(true);
  expect(beginsWithTitle('Rain  3 mm', 'Rain 3 mm')).toBe(true);
  expect(beginsWithTitle('From noon\nRain', 'Rain')).toBe(false);
  expect(beginsWithTitle('Rain', '')).toBe(false);
});

test('reads no more than can be seen, and any text in a moment', () => {
  // The reader stops once it holds more lines than the limit, so a limit of 9 gives 10.
  expect(writtenLines('a\n'.repeat(5_000), 9)).toHaveLength(10);
  const begin = performance.now();
  // Marks that open again and again without a proper end make the pattern search ahead from one
  // after another.
  for (const text of ['**a ', '*a ', '[a', '`a', '_a ', '\\']) writtenLines(text.repeat(4_000), 9);
  expect(performance.now() - begin).toBeLessThan(2_000);
});
