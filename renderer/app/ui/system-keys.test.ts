/*
 * Checks that systemKeys keeps one of two ways for each system, and leaves a text without ⌘ whole
 * despite its slash.
 */
import { expect, test } from 'vitest';
import { systemKeys } from './system-keys.js';

test.each([
  ['⌘ / Ctrl + A', '⌘ + A', 'Ctrl + A'],
  ['⌘ / Ctrl + 点击', '⌘ + 点击', 'Ctrl + 点击'],
  ['⇧⌘Z / Ctrl + Shift + Z', '⇧⌘Z', 'Ctrl + Shift + Z'],
  ['Delete / Backspace', 'Delete / Backspace', 'Delete / Backspace'],
])('of %s each system shows its own keys', (keys, onMac, elsewhere) => {
  expect(systemKeys(keys, 'darwin')).toBe(onMac);
  expect(systemKeys(keys, 'linux')).toBe(elsewhere);
});
