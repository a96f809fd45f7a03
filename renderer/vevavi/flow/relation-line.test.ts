/*
 * Checks the ends of the straight line between two cards of equal size, and that there is none
 * across wide gaps or overlapping cards.
 */
import { expect, test } from 'vitest';
import { straightLine } from './relation-line.js';

const card = { x: 100, y: 100, width: 100, height: 100 };

// Right below, the cards share x from 140 to 200, hence the line at 170. Far below, the gap is
// 220, more than the 200 allowed.
test.each([
  ['right below it', { x: 140, y: 240 }, { sourceX: 170, sourceY: 200, targetX: 170, targetY: 240 }],
  ['right above it', { x: 60, y: -40 }, { sourceX: 130, sourceY: 100, targetX: 130, targetY: 60 }],
  ['far below it, where others may lie between', { x: 140, y: 420 }, undefined],
  ['on its left', { x: -40, y: 120 }, { sourceX: 100, sourceY: 160, targetX: 60, targetY: 160 }],
  ['far on its left', { x: -320, y: 100 }, undefined],
  ['half under it', { x: 140, y: 160 }, undefined],
])('the line from a card to one %s goes straight there only where it can', (_, place, line) => {
  const straight = straightLine(card, { ...card, ...place });
  if (line) expect(straight).toMatchObject(line);
  else expect(straight).toBeUndefined();
});
