import type { Point } from '../../../shared/contracts/foundation.js';

/** Nearer to the edge, the canvas moves on under what is carried. */
export const panningEdge = 40;
const leastWayOut = 8;
const restMs = 400;
/** No hand is quite still. */
const tremble = 4;
const nowhere: Point = { x: Infinity, y: Infinity };

/**
 * Tells when the view goes along with what a hand carries, such as a card: as long as a hand that has carried it towards the edge
 * of the stage holds it there, from when it has rested. Who lays a card at the edge, or takes it from there, sees the view stand still.
 */
export class HandAtEdge {
  #from: number;
  #isHeld = false;
  #restsAt: Point = nowhere;
  #timer?: ReturnType<typeof setTimeout>;
  readonly #tell: (isHeld: boolean) => void;

  /** A way is that to the edge, and less than nothing beyond it. */
  constructor(from: number, tell: (isHeld: boolean) => void) {
    this.#from = from;
    this.#tell = tell;
  }

  move(way: number, point: Point): void {
    if (way > panningEdge) this.#from = Infinity;
    if (way > Math.min(panningEdge, this.#from - leastWayOut)) {
      this.leave();
      return;
    }
    if (this.#isHeld || Math.hypot(point.x - this.#restsAt.x, point.y - this.#restsAt.y) <= tremble) return;
    clearTimeout(this.#timer);
    this.#restsAt = point;
    this.#timer = setTimeout(() => this.#setHeld(true), restMs);
  }

  leave(): void {
    clearTimeout(this.#timer);
    this.#restsAt = nowhere;
    this.#setHeld(false);
  }

  #setHeld(isHeld: boolean): void {
    if (isHeld === this.#isHeld) return;
    this.#isHeld = isHeld;
    this.#tell(isHeld);
  }
}
