export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** The box to which a key leads from this one, on a sheet of rows; nothing for keys that do not move. */
export function boxAfterKey(
  boxes: readonly Box[],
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

/** The box of the row at this height that lies closest below or above the other one. */
function nearest(boxes: readonly Box[], to: Box, top = to.top): number {
  const middleOf = ({ left, width }: Box) => left + width / 2;
  const distance = (box: Box) => Math.abs(middleOf(box) - middleOf(to));
  let found = -1;
  for (const [index, box] of boxes.entries()) {
    if (box.top === top && (found < 0 || distance(box) < distance(boxes[found]!))) found = index;
  }
  return found;
}
