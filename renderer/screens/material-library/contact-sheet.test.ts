import fc from 'fast-check';
import { expect, test } from 'vitest';
import { boxesBetween, captionHeight, contactSheet, type SheetBox } from './contact-sheet.js';

const ratios = fc.array(fc.double({ min: 0.5, max: 2.6, noNaN: true }), { maxLength: 60 });
const width = fc.integer({ min: 240, max: 3_000 });

test('every picture keeps its shape, lies on the sheet, and covers no other', () => {
  fc.assert(
    fc.property(ratios, width, (shapes, wide) => {
      const { boxes, height } = contactSheet(shapes, wide);
      expect(boxes).toHaveLength(shapes.length);
      for (const [index, box] of boxes.entries()) {
        expect(box.width / box.height).toBeCloseTo(shapes[index]!, 5);
        expect(box.left + box.width).toBeLessThan(wide + 0.01);
        expect(box.top + box.height + captionHeight).toBeLessThan(height + 0.01);
        const next = boxes[index + 1];
        if (!next) continue;
        const isBeside = next.top === box.top && next.left > box.left + box.width;
        expect(isBeside || next.top > box.top + box.height + captionHeight).toBe(true);
      }
    }),
  );
});

test('finds what can be seen', () => {
  const { boxes, height } = contactSheet(Array(100).fill(1), 600);
  expect(boxesBetween(boxes, 0, 1).start).toBe(0);
  expect(boxesBetween(boxes, height, height + 100)).toEqual({ start: 100, end: 100 });
  const { start, end } = boxesBetween(boxes, 1_000, 1_200);
  const isAbove = ({ top, height: tall }: SheetBox) => top + tall + captionHeight <= 1_000;
  expect([isAbove(boxes[start - 1]!), isAbove(boxes[start]!)]).toEqual([true, false]);
  expect(boxes[end]!.top).toBeGreaterThanOrEqual(1_200);
  expect(end - start).toBeLessThan(15);
});
