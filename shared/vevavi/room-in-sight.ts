import type { Point, Rectangle, Size } from '../contracts/foundation.js';
import type { VevaviSight } from '../contracts/vevavi.js';
import { grownBy } from './bounds-of.js';

export interface NewCard extends Size {
  /** What a text takes before somebody writes much in it. */
  leastWidth?: number;
  /** A prompt opens at the card, and must lie over no other. */
  hasPrompt?: boolean;
  /** The user has asked for it, and sees it come in any case. */
  isByUser?: boolean;
  isText?: boolean;
}

/** What new cards keep from all others where there is room. */
const usualGap = 48;
/** Enough for titles and handles. */
const leastGap = 24;

/** Titles stand above cards, at full size. */
export const titleHeight = 20;

/** A card with the least that it keeps from others where the user has chosen the place. */
export function titleRoom({ x, y, width, height }: Rectangle): Rectangle {
  return { x: x - 8, y: y - titleHeight, width: width + 16, height: height + 2 * titleHeight };
}
/** A card with its title, and room below it for that of another one. */
export const captionRoom = ({ y, height, ...card }: Rectangle): Rectangle => ({
  ...card,
  y: y - titleHeight,
  height: height + 2 * titleHeight,
});
const usualRoom = (card: Rectangle) => grownBy(usualGap, card);
const leastRoom = (card: Rectangle) => grownBy(leastGap, card);

/** What the prompt of a draft takes on the screen, at any zoom. */
export const openedPrompt: Size = { width: 432, height: 144 };
/** The prompt with its distances from the card there. */
const prompt = { ...openedPrompt, below: 16, above: 36, beside: 32 };

/** The number of cells along the longer side: each is a few pixels of the screen. */
const finest = 160;

/** Finds free places in the part of a canvas that the user sees, as fast for thousands of cards as for one. */
export class RoomInSight {
  readonly #bounds: Rectangle;
  readonly #zoom: number;
  readonly #others: readonly Rectangle[];
  /** What the cells lie over: a little more than is in sight, because cards at its edge need their distance, too. */
  readonly #area: Rectangle;
  readonly #cell: number;
  readonly #columns: number;
  readonly #rows: number;
  /** How many cells above and to the left of each corner are taken. */
  readonly #taken: Int32Array;

  constructor({ visibleBounds: { x, y, width, height }, zoom }: VevaviSight, others: readonly Rectangle[]) {
    const [left, top] = [Math.ceil(x), Math.ceil(y)];
    this.#bounds = { x: left, y: top, width: Math.floor(x + width) - left, height: Math.floor(y + height) - top };
    this.#zoom = zoom;
    this.#others = others;
    this.#area = grownBy(usualGap, this.#bounds);
    this.#cell = Math.ceil(Math.max(this.#area.width, this.#area.height) / finest);
    this.#columns = Math.ceil(this.#area.width / this.#cell);
    this.#rows = Math.ceil(this.#area.height / this.#cell);
    this.#taken = this.#count(others);
  }

  #sees({ x, y, width, height }: Rectangle): boolean {
    const { x: left, y: top, width: across, height: down } = this.#bounds;
    return x >= left && y >= top && x + width <= left + across && y + height <= top + down;
  }

  /** Moved by as little as brings it into the view. */
  #inSight(card: Rectangle): Rectangle {
    const { x, y, width, height } = this.#bounds;
    const within = (at: number, from: number, to: number) => Math.max(from, Math.min(at, to));
    return {
      ...card,
      x: within(card.x, x, x + width - card.width),
      y: within(card.y, y, y + height - card.height),
    };
  }

  /**
   * The first of the places that is free, or else the free place nearest to any of them. One with more room around it is taken
   * if that is no more than so many times as far away.
   */
  find(places: readonly Point[], card: NewCard, farther = 2): Point | undefined {
    const { width, height } = card;
    const wayTo = (place: Point) => Math.min(...places.map(({ x, y }) => Math.hypot(place.x - x, place.y - y)));
    for (const hasPrompt of card.hasPrompt ? [true, false] : [false]) {
      const isFree = (place: Rectangle, roomFor: typeof titleRoom) =>
        this.#isFree(roomFor(place)) && this.#sees(place) && (!hasPrompt || this.#hasPromptRoom(place));
      const nearest = (roomFor: typeof titleRoom) =>
        this.#best(places[0]!, card, (place, least) => {
          const way = wayTo(place);
          return way < least && isFree(place, roomFor) ? way : Infinity;
        });
      const inOrder = places.find((place) => isFree({ ...place, width, height }, leastRoom));
      if (inOrder) return inOrder;
      // Between cells there may be room that they do not show.
      const atEdge = places
        .map((place) => this.#inSight({ ...place, width, height }))
        .find((place) => wayTo(place) < usualGap && this.#isClear(leastRoom(place)));
      if (atEdge && !hasPrompt) return { x: atEdge.x, y: atEdge.y };
      const close = nearest(leastRoom) ?? (card.isByUser ? nearest(titleRoom) : undefined);
      if (!close) continue;
      // Rather close to others than far away.
      const roomier = nearest(usualRoom);
      return roomier && wayTo(roomier) < farther * wayTo(close) ? roomier : close;
    }
    return undefined;
  }

  /**
   * Where the card covers little and is not far from the wished place: a hidden photo counts like some 350 pixels of the way, and
   * the edge of one like a third of that. Nothing for a card that is larger than the view.
   */
  leastCovered(wished: Point, card: Size): Point | undefined {
    return this.#best(wished, card, (place) => {
      const covered = this.#takenIn(captionRoom(place)) * this.#cell ** 2;
      return Math.hypot(place.x - wished.x, place.y - wished.y) + covered / 50 + (covered > 0 ? 120 : 0);
    });
  }

  /**
   * The place with the lowest rating. Goes in steps from the wished place, so that the card is level with it wherever that is
   * possible.
   */
  #best(wished: Point, { width, height }: Size, rate: (place: Rectangle, least: number) => number): Point | undefined {
    const { x: left, y: top, width: across, height: down } = this.#bounds;
    const first = (from: number, to: number) => to - Math.floor((to - from) / this.#cell) * this.#cell;
    let best: Point | undefined;
    let least = Infinity;
    for (let y = first(top, wished.y); y + height <= top + down; y += this.#cell) {
      for (let x = first(left, wished.x); x + width <= left + across; x += this.#cell) {
        const rating = rate({ x, y, width, height }, least);
        if (rating >= least) continue;
        best = { x, y };
        least = rating;
      }
    }
    return best;
  }

  /** Below the card, above, or beside it: as far along that side as the view needs. */
  #hasPromptRoom(card: Rectangle): boolean {
    const { x, y, width: across, height: down } = this.#bounds;
    const [width, height, below, above, beside] = [
      prompt.width,
      prompt.height,
      prompt.below,
      prompt.above,
      prompt.beside,
    ].map((pixels) => pixels / this.#zoom) as [number, number, number, number, number];
    const levelX = Math.max(x, Math.min(card.x + (card.width - width) / 2, x + across - width));
    const levelY = Math.max(y, Math.min(card.y + (card.height - height) / 2, y + down - height));
    return [
      { x: levelX, y: card.y + card.height + below },
      { x: levelX, y: card.y - above - height },
      { x: card.x + card.width + beside, y: levelY },
      { x: card.x - beside - width, y: levelY },
    ].some((place) => this.#sees({ ...place, width, height }) && this.#isFree({ ...place, width, height }));
  }

  #isClear({ x, y, width, height }: Rectangle): boolean {
    return this.#others.every(
      (other) =>
        other.x + other.width <= x || other.x >= x + width || other.y + other.height <= y || other.y >= y + height,
    );
  }

  #isFree(place: Rectangle): boolean {
    return this.#takenIn(place) === 0;
  }

  /** The number of cells. */
  #takenIn(place: Rectangle): number {
    const { left, top, right, bottom } = this.#cellsOf(place);
    const taken = (column: number, row: number) => this.#taken[row * (this.#columns + 1) + column]!;
    return taken(right, bottom) - taken(left, bottom) - taken(right, top) + taken(left, top);
  }

  #count(others: readonly Rectangle[]): Int32Array {
    const stride = this.#columns + 1;
    const [over, taken] = [new Int32Array(stride * (this.#rows + 1)), new Int32Array(stride * (this.#rows + 1))];
    // First where cards begin and end, then how many lie over each cell.
    for (const other of others) {
      const { left, top, right, bottom } = this.#cellsOf(other);
      over[top * stride + left]! += 1;
      over[top * stride + right]! -= 1;
      over[bottom * stride + left]! -= 1;
      over[bottom * stride + right]! += 1;
    }
    for (let row = 0; row < this.#rows; row += 1) {
      for (let column = 0; column < this.#columns; column += 1) {
        const at = row * stride + column;
        if (column > 0) over[at]! += over[at - 1]!;
        if (row > 0) over[at]! += over[at - stride]!;
        if (column > 0 && row > 0) over[at]! -= over[at - stride - 1]!;
        const isTaken = over[at]! > 0 ? 1 : 0;
        taken[at + stride + 1] = taken[at + stride]! + taken[at + 1]! - taken[at]! + isTaken;
      }
    }
    return taken;
  }

  #cellsOf({ x, y, width, height }: Rectangle): { left: number; top: number; right: number; bottom: number } {
    const column = (at: number) => Math.max(0, Math.min(this.#columns, (at - this.#area.x) / this.#cell));
    const row = (at: number) => Math.max(0, Math.min(this.#rows, (at - this.#area.y) / this.#cell));
    return {
      left: Math.floor(column(x)),
      top: Math.floor(row(y)),
      right: Math.ceil(column(x + width)),
      bottom: Math.ceil(row(y + height)),
    };
  }
}
