/** Where a picture lies on the sheet. Its two lines of text stand below it. */
export interface SheetBox {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface ContactSheet {
  boxes: SheetBox[];
  height: number;
}

export const captionHeight = 44;
const columnGap = 12;
const rowGap = 16;
const highest = 190;
/** A narrow sheet still has several pictures side by side. */
const lowestIn = (width: number) => Math.min(124, Math.max(88, width / 5));

/** Rows as wide as the sheet, each with pictures of one height, of which none is cropped. */
export function contactSheet(ratios: readonly number[], width: number): ContactSheet {
  const boxes: SheetBox[] = [];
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
export function boxesBetween(boxes: readonly SheetBox[], top: number, bottom: number): { start: number; end: number } {
  const start = boxes.findIndex((box) => box.top + box.height + captionHeight > top);
  if (start < 0) return { start: boxes.length, end: boxes.length };
  const end = boxes.findIndex((box, index) => index >= start && box.top >= bottom);
  return { start, end: end < 0 ? boxes.length : end };
}

/** The picture to which a key leads from this one; nothing for keys that do not move. */
export function boxAfterKey(
  boxes: readonly SheetBox[],
  from: number,
  { key, viewHeight }: { key: string; viewHeight: number },
): number | undefined {
  const box = boxes[from];
  if (!box) return undefined;
  const last = boxes.length - 1;
  switch (key) {
    case 'ArrowLeft':
      return Math.max(0, from - 1);
    case 'ArrowRight':
      return Math.min(last, from + 1);
    case 'Home':
      return 0;
    case 'End':
      return last;
    case 'ArrowUp':
      return nearest(boxes, box, boxes.findLast(({ top }) => top < box.top)?.top);
    case 'ArrowDown':
      return nearest(boxes, box, boxes.find(({ top }) => top > box.top)?.top);
    case 'PageUp':
      return nearest(boxes, box, boxes.find(({ top }) => top >= box.top - viewHeight)?.top);
    case 'PageDown':
      return nearest(boxes, box, boxes.findLast(({ top }) => top <= box.top + viewHeight)?.top);
    default:
      return undefined;
  }
}

/** The picture of the row at this height that lies closest below or above the other one. */
function nearest(boxes: readonly SheetBox[], to: SheetBox, top = to.top): number {
  const middleOf = ({ left, width }: SheetBox) => left + width / 2;
  const distance = (box: SheetBox) => Math.abs(middleOf(box) - middleOf(to));
  let found = -1;
  for (const [index, box] of boxes.entries()) {
    if (box.top === top && (found < 0 || distance(box) < distance(boxes[found]!))) found = index;
  }
  return found;
}
