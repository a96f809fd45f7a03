/*
 * Checks which title a text gives a card, and when a new text may replace the title it has.
 */
import { expect, test } from 'vitest';
import { titleForNodeText, titleFromNodeText } from './vevavi-node-text.js';

test.each([
  ['\n## The **spring launch**\n\nMore', 'The spring launch'],
  ['- Ask *Lin* for ~~two~~ `three` tins', 'Ask Lin for two three tins'],
  ['> See [the brief](https://a.example/b) and ![a jar](jar.png)', 'See the brief and a jar'],
  ['**春季**新品~~上市~~', '春季新品上市'],
  ['snake_case_name and 5 * 6 * 7', 'snake_case_name and 5 * 6 * 7'],
  ['\\# Not a heading', '# Not a heading'],
])('%j is called %j', (text, title) => {
  expect(titleFromNodeText(text)).toBe(title);
});

test('a title that was taken from the text follows it, also one with marks from before', () => {
  const description = 'A **new** tin';
  // All three count as taken from the description: its plain words, the same with marks, and no
  // title. 'Brief' matches none of these, so it stays.
  for (const title of ['A new tin', 'A **new** tin', '']) {
    expect(titleForNodeText('A jar', { title, description })).toBe('A jar');
  }
  expect(titleForNodeText('A jar', { title: 'Brief', description })).toBe('Brief');
});
