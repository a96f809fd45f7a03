import type { Box } from '../../app/ui/box-after-key.js';

export interface ContactSheet {
  /** Where each picture lies. Its two lines of text stand below it. */
  boxes: Box[];
  height: number;
}

export const captionHeight = 44;
const columnGap = 12;
const rowGap = 16;
const highest = 190;
/** A narrow sheet still has several pictures side by side. */
const lowestIn = (width: number) => Math.min(124, Math.max(80, width / 5));

/** Rows as wide as the sheet, each with pictures of one height, of which none is cropped. */
export function contactSheet(ratios: readonly number[], width: number): ContactSheet {
  const boxes: Box[] = [];
  let top = 0;
  const lowest = lowestIn(width);
  let height = (lowest + highest) / 2;
  for (let start = 0; start < ratios.length; ) {
    const end = endOfRow(ratios, start, { width, lowest });
    const row = ratios.slice(start, end);
    const wide = row.reduce((sum, ratio) => sum + ratio, 0);
    const fitting = Math.min(highest, (width - columnGap * (row.length - 1)) / wide);
    // The last row is rarely full, and stretched it would stand out.
    height = end === ratios.length ? Math.min(fitting, height) : fitting;
    let left = 0;
    for (const ratio of row) {
      boxes.push({ left, top, width: ratio * height, height });
      left += ratio * height + columnGap;
    }
    top += height + captionHeight + rowGap;
    start = end;
  }
  return { boxes, height: Math.max(0, top - rowGap) };
}

function endOfRow(
  ratios: readonly number[],
  start: number,
  { width, lowest }: { width: number; lowest: number },
): number {
  let end = start + 1;
  let taken = (ratios[start] ?? 0) * lowest;
  while (end < ratios.length) {
    taken += columnGap + (ratios[end] ?? 0) * lowest;
    if (taken > width) break;
    end += 1;
  }
  return end;
}

/** The boxes that reach into the part of the sheet between two heights. `end` is the first that does not. */
export function boxesBetween(boxes: readonly Box[], top: number, bottom: number): { start: number; end: number } {
  const start = boxes.findIndex((box) => box.top + box.height + captionHeight > top);
  if (start < 0) return { start: boxes.length, end: boxes.length };
  const end = boxes.findIndex((box, index) => index >= start && box.top >= bottom);
  return { start, end: end < 0 ? boxes.length : end };
}
