import type { Rectangle } from '../contracts/foundation.js';
import { grownBy } from './bounds-of.js';
import { overlapOf } from './overlap-of.js';

/** A little more than a card with its surroundings. */
const smallestCell = 400;

/**
 * Rectangles by number, with a gap around each. Finds those at a place without looking at all of them. Often thousands are
 * put in to find a place for a single card, and what takes longest then is fresh memory: so nothing is made for each.
 */
export class RectangleGrid {
  readonly #gap: number;
  readonly #rectangles: (Rectangle | undefined)[] = [];
  /**
   * The number of the rectangle that came last into each cell, by the size of cells. A rectangle is in the cell of its
   * corner, of the size at which it reaches no farther than into the next one.
   */
  readonly #latest = new Map<number, Map<number, number>>();
  /** The number of the one that came into the same cell before, by rectangle. */
  readonly #earlier: (number | undefined)[] = [];

  constructor(rectangles: readonly Rectangle[] = [], gap = 0) {
    this.#gap = gap;
    this.#rectangles.length = rectangles.length;
    this.#earlier.length = rectangles.length;
    for (let number = 0; number < rectangles.length; number += 1) this.set(number, rectangles[number]!);
  }

  set(number: number, rectangle: Rectangle): void {
    this.delete(number);
    this.#rectangles[number] = rectangle;
    const { latest, key } = this.#cellOf(rectangle);
    this.#earlier[number] = latest.get(key);
    latest.set(key, number);
  }

  delete(number: number): void {
    const rectangle = this.#rectangles[number];
    if (!rectangle) return;
    this.#rectangles[number] = undefined;
    const { latest, key } = this.#cellOf(rectangle);
    const earlier = this.#earlier[number];
    let later = latest.get(key)!;
    if (later !== number) {
      while (this.#earlier[later] !== number) later = this.#earlier[later]!;
      this.#earlier[later] = earlier;
    } else if (earlier === undefined) latest.delete(key);
    else latest.set(key, earlier);
  }

  isFree(area: Rectangle): boolean {
    return this.numbersAt(area, 1).length === 0;
  }

  /** The rectangles that cover a part of the area, the lowest number first. */
  overlapping(area: Rectangle): Rectangle[] {
    return this.numbersAt(area)
      .sort((one, other) => one - other)
      .map((number) => grownBy(this.#gap, this.#rectangles[number]!));
  }

  /** The rectangles that stand in one column or row with the area, or would if it were larger by `reach` on each side. */
  inLineWith({ x, y, width, height }: Rectangle, reach: number): Rectangle[] {
    const found: Rectangle[] = [];
    const far = reach + this.#gap;
    for (const other of this.#rectangles) {
      if (!other) continue;
      const isInColumn = other.x - far <= x + width && other.x + other.width + far >= x;
      const isInRow = other.y - far <= y + height && other.y + other.height + far >= y;
      if (isInColumn || isInRow) found.push(grownBy(this.#gap, other));
    }
    return found;
  }

  #cellOf({ x, y, width, height }: Rectangle): { latest: Map<number, number>; key: number } {
    let cellSize = smallestCell;
    while (cellSize < Math.max(width, height)) cellSize *= 2;
    const latest = this.#latest.get(cellSize) ?? new Map<number, number>();
    if (latest.size === 0) this.#latest.set(cellSize, latest);
    return { latest, key: cellKey(Math.floor(x / cellSize), Math.floor(y / cellSize)) };
  }

  /** The numbers of the rectangles that cover a part of the area, in no order. */
  numbersAt(area: Rectangle, atMost = Infinity): number[] {
    const found: number[] = [];
    const grown = grownBy(this.#gap, area);
    const { x, y, width, height } = grown;
    const look = (latest: number | undefined) => {
      for (let number = latest; number !== undefined && found.length < atMost; number = this.#earlier[number]) {
        if (overlapOf(this.#rectangles[number]!, grown) > 0) found.push(number);
      }
    };
    for (const [cellSize, latest] of this.#latest) {
      const [left, top] = [Math.floor(x / cellSize) - 1, Math.floor(y / cellSize) - 1];
      const [right, bottom] = [Math.floor((x + width) / cellSize), Math.floor((y + height) / cellSize)];
      if ((right - left + 1) * (bottom - top + 1) > latest.size) latest.forEach(look);
      else {
        for (let column = left; column <= right; column += 1) {
          for (let row = top; row <= bottom; row += 1) look(latest.get(cellKey(column, row)));
        }
      }
    }
    return found;
  }
}

/** Cells share a key only when they lie much farther apart than a canvas is wide. */
const cellKey = (column: number, row: number) => (column << 16) ^ (row & 0xffff);
