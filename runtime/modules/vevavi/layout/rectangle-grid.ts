import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import { overlapOf } from './rectangles.js';

/** A little more than a card with its surroundings. */
const cellSize = 400;
/** The most cells to go through: beyond that, looking at every rectangle is cheaper. */
const mostCells = 100;

interface Entry {
  number: number;
  rectangle: Rectangle;
}

/** Rectangles by number. Finds those at a place without looking at all of them. */
export class RectangleGrid {
  readonly #entries = new Map<number, Entry>();
  readonly #cells = new Map<number, Set<Entry>>();
  readonly #large = new Set<Entry>();

  constructor(rectangles: readonly Rectangle[] = []) {
    for (const [number, rectangle] of rectangles.entries()) this.set(number, rectangle);
  }

  set(number: number, rectangle: Rectangle): void {
    this.delete(number);
    const entry = { number, rectangle };
    this.#entries.set(number, entry);
    for (const entries of this.#cellsOf(rectangle)) entries.add(entry);
  }

  delete(number: number): void {
    const entry = this.#entries.get(number);
    if (!entry) return;
    this.#entries.delete(number);
    for (const entries of this.#cellsOf(entry.rectangle)) entries.delete(entry);
  }

  *values(): Iterable<Rectangle> {
    for (const { rectangle } of this.#entries.values()) yield rectangle;
  }

  isFree(area: Rectangle): boolean {
    for (const entries of this.#near(area)) {
      for (const { rectangle } of entries) if (overlapOf(rectangle, area) > 0) return false;
    }
    return true;
  }

  /** The rectangles that cover a part of the area, the lowest number first. */
  overlapping(area: Rectangle): Rectangle[] {
    // A rectangle that reaches over several cells is met in each.
    const found = new Set<Entry>();
    for (const entries of this.#near(area)) {
      for (const entry of entries) if (overlapOf(entry.rectangle, area) > 0) found.add(entry);
    }
    return [...found].sort((one, other) => one.number - other.number).map(({ rectangle }) => rectangle);
  }

  #cellsOf(rectangle: Rectangle): Set<Entry>[] {
    const keys = cellKeys(rectangle);
    if (!keys) return [this.#large];
    return keys.map((key) => {
      const known = this.#cells.get(key);
      if (known) return known;
      const cell = new Set<Entry>();
      this.#cells.set(key, cell);
      return cell;
    });
  }

  #near(area: Rectangle): Iterable<Entry>[] {
    const keys = cellKeys(area);
    if (!keys) return [this.#entries.values()];
    const near: Iterable<Entry>[] = [this.#large];
    for (const key of keys) {
      const cell = this.#cells.get(key);
      if (cell) near.push(cell);
    }
    return near;
  }
}

/** The keys of the cells that the rectangle reaches into, unless they are too many. */
function cellKeys({ x, y, width, height }: Rectangle): number[] | undefined {
  const [left, top] = [Math.floor(x / cellSize), Math.floor(y / cellSize)];
  const [right, bottom] = [Math.floor((x + width) / cellSize), Math.floor((y + height) / cellSize)];
  if ((right - left + 1) * (bottom - top + 1) > mostCells) return undefined;
  const keys: number[] = [];
  for (let column = left; column <= right; column += 1) {
    // Very far apart, two cells may share a key. That costs a few comparisons and no more.
    for (let row = top; row <= bottom; row += 1) keys.push((column << 16) ^ (row & 0xffff));
  }
  return keys;
}
