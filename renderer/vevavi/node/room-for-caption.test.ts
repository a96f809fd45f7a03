/*
 * Places one other card at a time around a fixed card and checks what room captionRooms reports
 * for its caption.
 */
import { expect, test } from 'vitest';
import { captionRooms } from './room-for-caption.js';

const card = { id: 'card', x: 100, y: 500, width: 180, height: 100 };

// The text ends at 340 + 144 = 484, which leaves 500 - 484 = 16 of height; it starts left of the
// card, so the width is 0.
test.each([
  ['nothing near it', { x: 100, y: 300, width: 180, height: 100 }, undefined],
  ['a card beside it', { x: 290, y: 480, width: 180, height: 100 }, undefined],
  ['a text close above it', { x: 90, y: 340, width: 220, height: 144 }, { height: 16, width: 0 }],
  ['a card over the end of its caption', { x: 190, y: 380, width: 180, height: 100 }, { height: 20, width: 90 }],
  ['a photo on which it lies', { x: 0, y: 100, width: 900, height: 800 }, { height: 0, width: 0 }],
])('the caption of a card with %s has the room %3$j', (_name, other, room) => {
  expect(captionRooms([card, { id: 'other', ...other }]).get('card')).toEqual(room);
});
