import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { boundsOf } from './rectangles.js';
import type { LayoutAxes } from './vevavi-layout-coordinates.js';

/** Cards that belong together, laid out. */
export interface LayoutPart<Card extends Rectangle> {
  cards: readonly Card[];
  /** The corner that they had before. */
  earlier: Point;
}

const mostInColumn = 4;
/** How much longer than broad the whole is to be, as a window is. */
const longShape = 2;

/**
 * Divides the parts of a layout into lines. A few have one each. Many would make a column that nobody can read as a whole,
 * so they share lines, in the order in which they stood before.
 */
export function partsInLines<Card extends Rectangle>(
  parts: readonly LayoutPart<Card>[],
  { along, across, length, breadth }: LayoutAxes,
  gap: number,
): (readonly Card[])[][] {
  if (parts.length <= mostInColumn) return parts.map(({ cards }) => [cards]);
  const sizes = new Map(parts.map((part) => [part, boundsOf(part.cards)]));
  const area = [...sizes.values()].reduce((sum, size) => sum + (size[length] + gap) * (size[breadth] + gap), 0);
  const lineLength = Math.sqrt(area * longShape);
  const lines: (readonly Card[])[][] = [];
  let next = Infinity;
  for (const part of parts.toSorted(
    ({ earlier: one }, { earlier: other }) => one[across] - other[across] || one[along] - other[along],
  )) {
    const partLength = sizes.get(part)![length];
    if (next + partLength > lineLength) {
      lines.push([]);
      next = 0;
    }
    lines.at(-1)!.push(part.cards);
    next += partLength + gap;
  }
  return lines;
}
