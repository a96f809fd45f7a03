/*
 * Steps a hand through distances from the edge on fake timers and checks whether the callback last
 * said the card is held. Each row gives the starting distance, the steps, the rest after the last
 * one and the expected answer.
 */
import { expect, test, vi } from 'vitest';
import { HandAtEdge } from './hand-at-edge.js';

const soon = 200;
const later = 1_000;

test.each([
  ['is taken 36 pixels from the edge and laid 16 pixels from it', 36, [36, 26, 16], soon, false],
  ['is held where it was carried from there', 36, [36, 26, 16], later, true],
  ['is moved along the edge', 20, [20, 18, 20], later, false],
  ['is carried to the edge from within and laid there', 300, [300, 60, 10], soon, false],
  ['is carried to the edge from within and held there', 300, [300, 60, 10], later, true],
  ['is taken at the edge, carried away and back, and held', 20, [20, 90, 20], later, true],
  ['comes back from the edge', 300, [300, 10, 90], later, false],
])('the view goes along with a card only as long as that is held at the edge: one that %s', (...row) => {
  const [, from, ways, rest, goesAlong] = row;
  vi.useFakeTimers();
  let isHeld = false;
  const hand = new HandAtEdge(from, (next) => (isHeld = next));
  for (const way of ways) {
    hand.move(way, { x: 1_000 - way, y: 300 });
    vi.advanceTimersByTime(soon);
  }
  // The loop has already let 200 ms pass since the last step, so `soon` adds nothing and stays
  // below the 400 ms rest.
  vi.advanceTimersByTime(rest - soon);
  expect(isHeld).toBe(goesAlong);
  hand.leave();
  expect(isHeld).toBe(false);
  vi.useRealTimers();
});
