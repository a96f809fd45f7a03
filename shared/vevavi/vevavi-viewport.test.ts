/*
 * Pins a stored viewport to its limits, with values on the edge and just beyond it, and checks
 * that reference marks count from one.
 */
import { describe, expect, it } from 'vitest';
import { vevaviSelectionFootnoteToken } from './vevavi-reference.js';
import { parseVevaviViewport } from './vevavi-viewport.js';

describe('a stored viewport', () => {
  it('holds position and zoom alone', () => {
    expect(parseVevaviViewport({ x: 10_000_000, y: -10_000_000, zoom: 3, extra: 1 })).toStrictEqual({
      x: 10_000_000,
      y: -10_000_000,
      zoom: 3,
    });
    // The least zoom that passes; 0.049 below is already refused.
    expect(parseVevaviViewport({ x: 0, y: 0, zoom: 0.05 }).zoom).toBe(0.05);
  });

  // The array carries a valid x, y and zoom, so its being an array is the one reason to refuse it.
  it.each([
    undefined,
    null,
    'x',
    Object.assign([], { x: 0, y: 0, zoom: 1 }),
    { x: 10_000_000.5, y: 0, zoom: 1 },
    { x: 0, y: Number.NaN, zoom: 1 },
    { x: 0, y: 0, zoom: 0.049 },
    { x: 0, y: 0, zoom: '1' },
    { x: 0, zoom: 1 },
  ])('is not %j', (value) => {
    expect(() => parseVevaviViewport(value)).toThrow(new Error('Vevavi viewport is invalid'));
  });
});

it('counts references from one', () => {
  expect([0, 9].map(vevaviSelectionFootnoteToken)).toEqual(['[^1]', '[^10]']);
});
