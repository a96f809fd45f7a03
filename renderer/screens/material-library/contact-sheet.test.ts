/*
 * Checks the layout of pictures in rows, the keys that move between them and the search for those
 * in view. The layout is tested by rules that hold for random shapes and widths, the keys on boxes
 * set by hand, and the search on a sheet of equal squares.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { type Box, boxAfterKey } from '../../app/ui/box-after-key.js';
import { boxesBetween, captionHeight, contactSheet } from './contact-sheet.js';

/**
 * The list may be empty too, so a sheet without pictures is covered.
 */
const ratios = fc.array(fc.double({ min: 0.5, max: 2.6, noNaN: true }), { maxLength: 60 });
const width = fc.integer({ min: 240, max: 3_000 });

test('every picture keeps its shape, lies on the sheet, and covers no other', async () => {
  await fc.assert(
    fc.property(ratios, width, (shapes, wide) => {
      const { boxes, height } = contactSheet(shapes, wide);
      expect(boxes).toHaveLength(shapes.length);
      for (const [index, box] of boxes.entries()) {
        expect(box.width / box.height).toBeCloseTo(shapes[index]!, 5);
        // The small margin allows for rounding when widths and gaps are added up.
        expect(box.left + box.width).toBeLessThan(wide + 0.01);
        expect(box.top + box.height + captionHeight).toBeLessThan(height + 0.01);
        const next = boxes[index + 1];
        if (!next) continue;
        // Comparing neighbours is enough, as each must lie further along the row or below the one
        // before, caption included.
        const isBeside = next.top === box.top && next.left > box.left + box.width;
        expect(isBeside || next.top > box.top + box.height + captionHeight).toBe(true);
      }
    }),
  );
});

test('keys lead along the rows, and to the nearest picture above and below', () => {
  // Three rows of four, but for the last one.
  const boxes = Array.from({ length: 10 }, (_, index): Box => {
    // The first row is narrower, so columns do not line up and the nearest picture has to be
    // worked out.
    const wide = index < 4 ? 100 : 120;
    return { left: (index % 4) * wide, top: Math.floor(index / 4) * 200, width: wide - 10, height: 140 };
  });
  const after = (from: number, key: string) => boxAfterKey(boxes, from, { key, viewHeight: 420 });
  expect(['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown', 'Home', 'End'].map((key) => after(5, key))).toEqual([
    4, 6, 1, 9, 0, 9,
  ]);
  // At an edge the key keeps its place.
  expect([after(0, 'ArrowLeft'), after(9, 'ArrowRight'), after(2, 'ArrowUp'), after(8, 'ArrowDown')]).toEqual([
    0, 9, 2, 8,
  ]);
  // The middle of box 3 is at 345. Below it, box 6 has its middle at 295 and box 7 at 415, so 6 is
  // nearer.
  expect([after(3, 'ArrowDown'), after(7, 'ArrowDown'), after(0, 'PageDown'), after(9, 'PageUp')]).toEqual([
    6, 9, 8, 1,
  ]);
  expect([after(5, 'a'), after(5, 'Enter')]).toEqual([undefined, undefined]);
});

test('finds what can be seen', () => {
  const { boxes, height } = contactSheet(Array(100).fill(1), 600);
  expect(boxesBetween(boxes, 0, 1).start).toBe(0);
  expect(boxesBetween(boxes, height, height + 100)).toEqual({ start: 100, end: 100 });
  // Four squares of 141 fill a row and rows start 201 apart, so this strip holds boxes 20 to 23.
  const { start, end } = boxesBetween(boxes, 1_000, 1_200);
  const isAbove = ({ top, height: tall }: Box) => top + tall + captionHeight <= 1_000;
  expect([isAbove(boxes[start - 1]!), isAbove(boxes[start]!)]).toEqual([true, false]);
  expect(boxes[end]!.top).toBeGreaterThanOrEqual(1_200);
  expect(end - start).toBeLessThan(15);
});
