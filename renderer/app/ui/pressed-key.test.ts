/*
 * Checks which letter pressedKey answers for a character and the place of its key: letters outside
 * Latin follow the place, everything else its own character in lower case.
 */
import { expect, test } from 'vitest';
import { pressedKey } from './pressed-key.js';

test.each([
  ['Russian', 'я', 'KeyZ', 'z'],
  ['Greek with shift', 'Ζ', 'KeyZ', 'z'],
  ['Hebrew', 'ב', 'KeyC', 'c'],
  ['Thai, whose vowels are marks', 'ั', 'KeyY', 'y'],
  ['French, where Z stands in the place of W', 'z', 'KeyW', 'z'],
  ['Dvorak, where that place has a semicolon', ';', 'KeyZ', ';'],
  ['German', 'ä', 'Quote', 'ä'],
  ['any, for what is no letter', 'Escape', 'Escape', 'escape'],
])('a keyboard that writes %s: %s at %s means %s', (_keyboard, key, code, meant) => {
  expect(pressedKey({ key, code })).toBe(meant);
});
