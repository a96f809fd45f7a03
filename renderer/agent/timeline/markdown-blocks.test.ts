/*
 * Pins down how an answer is cut up, completed and held within bounds while it is written. The
 * tables run from text through blocks to the closing of open marks, then to the limits on drawing
 * and accents. The last test feeds each revealed length back in until the text is complete.
 */
import { expect, test } from 'vitest';
import { typesetting } from '../../testing/conversation-states.js';
import { growingMarkdown, isTooMuchToDraw, markdownBlocks, withoutHeapsOfAccents } from './markdown-blocks.js';
import { nextRevealedLength } from './use-revealed-text.js';

// A blank line stays with the block before it, hence the newline at its end. Lists and fences
// reach across blank lines.
test.each([
  ['One\ntwo\n\nThree', ['One\ntwo\n', 'Three']],
  ['- a\n\n- b\n\n  more\n\nAfter', ['- a\n\n- b\n\n  more\n', 'After']],
  ['Text\n\n1. a\n\n2. b', ['Text\n', '1. a\n\n2. b']],
  ['```js\na\n\nb\n```\n\nAfter', ['```js\na\n\nb\n```\n', 'After']],
  ['~~~~\n~~~\n\nx\n~~~~\n\nAfter', ['~~~~\n~~~\n\nx\n~~~~\n', 'After']],
  ['See [it][1].\n\n[1]: https://a.example', ['See [it][1].\n\n[1]: https://a.example']],
  ['', []],
])('%j is read as %j', (text, blocks) => {
  expect(markdownBlocks(text)).toEqual(blocks);
});

// A mark with nothing behind it yet is cut, while the star in `3 * 4` has blanks around it and
// opens nothing.
test.each([
  ['Keep **the gl', 'Keep **the gl**'],
  ['Keep **the glaze*', 'Keep **the glaze**'],
  ['Keep **the glaze**', 'Keep **the glaze**'],
  ['Keep **', 'Keep '],
  ['***both', '***both***'],
  ['Keep `a ** b', 'Keep `a ** b`'],
  ['3 * 4 = ', '3 * 4 = '],
  ['See [the gui', 'See the gui'],
  ['See [the guide](https://a.exa', 'See the guide'],
  ['- **one**\n- **tw', '- **one**\n- **tw**'],
  ['Heading?\n-', 'Heading?'],
  ['| Piece | Si', ''],
  ['| a | b |\n| --- | -', ''],
  ['| a | b |\n| --- | --- |\n| **c', '| a | b |\n| --- | --- |\n| **c**'],
  ['```js\nconst a = `**', '```js\nconst a = `**'],
])('while it grows, %j is shown as %j', (text, shown) => {
  expect(growingMarkdown(text)).toBe(shown);
});

/**
 * Each row has 11 bars, so 200 rows count 2,200 cells, below the limit of 6,000, and 6,000 rows
 * count 66,000.
 */
const row = `${'| a '.repeat(10)}|\n`;
test.each([
  ['lists in lists', Array.from({ length: 700 }, (_, depth) => `${'  '.repeat(depth)}- a`).join('\n'), true],
  ['lists in one line', `${'- '.repeat(700)}a`, true],
  ['quotes', `${'>'.repeat(700)}a`, true],
  ['a huge table', row.repeat(6_000), true],
  ['a large table', row.repeat(200), false],
  ['a line across', '-'.repeat(200), false],
  ['code', `See:\n\`\`\`\n${' '.repeat(100)}${row.repeat(6_000)}\`\`\``, false],
  ['a quote that begins like code', `\`\`\`a\`\n${'> '.repeat(100)}x`, true],
])('%s: too much to draw is %3$s', (_name, block, expected) => {
  expect(isTooMuchToDraw(block)).toBe(expected);
});

test('a letter keeps the accents that a language gives it', () => {
  const vietnamese = 'e\u0302\u0301';
  expect(withoutHeapsOfAccents(`${vietnamese} e${'\u0301'.repeat(50_000)}!`)).toBe(
    `${vietnamese} e${'\u0301'.repeat(20)}!`,
  );
});

test('an answer grows by whole words and characters, and quicker the more there is', () => {
  const text = 'The grey-green glaze pools 😀 darker.';
  const lengths = [0];
  // Ends only if every call returns more than it was given.
  while (lengths.at(-1)! < text.length) lengths.push(nextRevealedLength(text, lengths.at(-1)!));
  // `slice(1)` shifts the index by one, so `lengths[index]` is where the step began.
  const steps = lengths.slice(1).map((length, index) => text.slice(lengths[index], length));
  expect(steps.slice(0, 4)).toEqual(['The ', 'grey', '-green', ' glaze']);
  // It throws on half a character.
  expect(steps.map(encodeURIComponent)).toHaveLength(steps.length);
  expect(nextRevealedLength(typesetting, 0)).toBeGreaterThan(typesetting.length / 11);
});
