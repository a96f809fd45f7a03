import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviSight } from '../../../../shared/contracts/vevavi.js';
import { liesInFrame } from '../../../../shared/vevavi/lies-in-frame.js';
import { newCardSize } from '../../../../shared/vevavi/new-card-gaps.js';
import type { NewCard } from '../../../../shared/vevavi/room-in-sight.js';
import { arrivalRowLength } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import { firstPlace, wholeCoordinate } from '../domain/vevavi-position.js';
import type { ArrivalInParts, ResultOrigin } from '../layout/arrival-rows.js';
import { type CanvasCard, CanvasInSight, type Wish } from '../layout/canvas-in-sight.js';
import { nextInLine } from '../layout/next-in-line.js';
import { type PicturePiece, placeOfPiece } from '../layout/picture-pieces.js';
import { placeForBoard } from '../layout/place-for-board.js';
import { placeOfFilled } from '../layout/place-of-filled.js';
import {
  type AroundHand,
  type Arrangement,
  afterLast,
  areMany,
  beyondView,
  fitsInto,
  freeBesideBars,
  onTopAtHand,
  type PastedCards,
  type PlaceOfCopies,
  type PutByHand,
  placesAtHand,
} from '../layout/places-at-hand.js';
import { placesInGroup } from '../layout/places-in-group.js';
import {
  behind,
  besideSources,
  inGivenRows,
  inReadingOrder,
  inRows,
  resultsInRow,
  sidesOf,
} from '../layout/places-in-order.js';
import { boundsOf, grownBy, middleOf, movedAround, movedTo, overlapOf } from '../layout/rectangles.js';
import { besideSource, resultsBesideFirst } from '../layout/results-beside-first.js';
import { positionsWithinVevavi } from '../layout/vevavi-fragment-placement.js';
import { broughtInto, groupBounds, groupEdges, openGroups } from '../layout/vevavi-group-frames.js';
import { layoutAxes } from '../layout/vevavi-layout-coordinates.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import type { VevaviGeometryMeasurementService } from './vevavi-geometry-measurement-service.js';

export interface VevaviNodePlacementServiceDependencies {
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes' | 'listEdges'>;
  measurements: Pick<VevaviGeometryMeasurementService, 'sizesFor'>;
}

/** More than pages leave free around the part in which cards come. */
const pixelsBeside = 100;

/** What the agent makes covers nothing. Where the view is full, it comes out of sight. */
function placeByAgent(canvas: CanvasInSight, wish: Wish): Point {
  return canvas.roomBeside(wish) ?? canvas.roomInSight(wish) ?? canvas.nearestRoom(wish);
}

/** What the user makes comes in sight: beside the cards to which it belongs, or else in the middle. */
function placeByUser(canvas: CanvasInSight, wish: Wish): Point {
  const { card } = wish;
  const near = wish.near.filter((other) => canvas.sees(other));
  return near.length > 0
    ? (canvas.roomBeside({ ...wish, near }) ?? canvas.leastCoveredBeside(near, card) ?? uponCorner(canvas, near, card))
    : (canvas.placeInMiddle(card) ?? canvas.nearestRoom(wish));
}

/** Where nothing lies under a folded group when that is opened, if there is such room in sight and close by. */
function placeBesideFolded(canvas: CanvasInSight, wishFor: (canvas: CanvasInSight) => Wish): Point | undefined {
  const roomy = canvas.withRoomToUnfold();
  if (!roomy) return undefined;
  const wish = wishFor(roomy);
  const near = wish.near.filter((other) => roomy.sees(other));
  if (near.length > 0) return roomy.roomBeside({ ...wish, near, card: { ...wish.card, isByUser: false } });
  return wish.card.isByUser ? roomy.roomInMiddle(wish.card) : roomy.roomInSight(wish);
}

/** The canvas with room for its folded groups, where it has any, and as it is. */
const fromRoomiest = (canvas: CanvasInSight): CanvasInSight[] => [canvas.withRoomToUnfold() ?? [], canvas].flat();

/** Upon the lower right corner of cards that fill the view, so that they stay in sight as well. */
function uponCorner(canvas: CanvasInSight, cards: readonly Rectangle[], { width, height }: Size): Point {
  const { x, y, width: across, height: down } = boundsOf(cards);
  const corner = { x: x + across - width / 4, y: y + down - height / 4, width, height };
  return placesAtHand([[corner]], { taken: canvas.taken(), view: canvas.view })[0]!;
}

/** Whose card it is: one that the user has ordered comes later, when the hand may be about to put down another. */
type Maker = 'agent' | 'order' | 'user' | 'hand';

/** What the user makes may come close to the edges of the view, and what the hand puts down may lie under a tool bar. */
function sightFor({ stage, ...sight }: VevaviSight, maker: Maker): VevaviSight {
  if (maker === 'agent') return sight;
  return {
    ...sight,
    visibleBounds: stage?.bounds ?? sight.visibleBounds,
    stage: maker === 'hand' ? undefined : stage,
    hand: maker === 'order' ? sight.hand : undefined,
  };
}

const placeFor = (canvas: CanvasInSight, wish: Wish): Point =>
  inWhole(wish.card.isByUser ? placeByUser(canvas, wish) : placeByAgent(canvas, wish));

/** Where a node goes that nobody has placed. */
export class VevaviNodePlacementService {
  readonly #deps: VevaviNodePlacementServiceDependencies;
  readonly #sights = new Map<string, VevaviSight>();
  /** What the hand has put on a canvas last, and where. */
  #lastPut?: { hand: Point; cards: readonly Rectangle[] };

  constructor(deps: VevaviNodePlacementServiceDependencies) {
    this.#deps = deps;
  }

  /** New cards come where the user sees free room. Kept in memory: pages tell of it again after a start. */
  see(sessionOrVevaviId: string, sight: VevaviSight): void {
    this.#sights.set(this.#deps.identity.resolveVevaviId(sessionOrVevaviId), sight);
  }

  /** The part that the user sees, if a page has told of it. */
  seenPart(sessionOrVevaviId: string): Rectangle | undefined {
    return this.#sightOf(sessionOrVevaviId)?.visibleBounds;
  }

  #sightOf(sessionOrVevaviId: string): VevaviSight | undefined {
    return this.#sights.get(this.#deps.identity.resolveVevaviId(sessionOrVevaviId));
  }

  /** A place for one new card: beside its sources or, if it has none, in order after everything else. */
  next(sessionOrVevaviId: string, sourceNodeIds: readonly string[] = [], card: NewCard = newCardSize): Point {
    const canvas = this.#open(sessionOrVevaviId, card.isByUser ? 'user' : 'agent');
    const wishFor = (there: CanvasInSight) => this.#wishFor(sessionOrVevaviId, there, sourceNodeIds, card);
    const clear = placeBesideFolded(canvas, wishFor);
    return clear ? inWhole(clear) : placeFor(canvas, wishFor(canvas));
  }

  /**
   * Places for cards that the user brings without pointing anywhere, in the arrangement for which there is room in sight.
   * Those for a message cover nothing: without room they come out of sight.
   */
  nextTogether(
    sessionOrVevaviId: string,
    arrangements: readonly Arrangement[],
    sourceNodeIds: readonly string[] = [],
    isForMessage = false,
  ): Point[] {
    const canvas = this.#open(sessionOrVevaviId, isForMessage ? 'agent' : 'user');
    const hasRoom = (cards: Arrangement) => {
      const block = boundsOf(cards);
      return canvas.roomInSight({ places: [block], card: block, near: [] }) !== undefined;
    };
    const cards = arrangements.find(hasRoom) ?? arrangements[0]!;
    const { width, height } = boundsOf(cards);
    const place = this.next(sessionOrVevaviId, sourceNodeIds, { width, height, isByUser: !isForMessage });
    return this.#clearOfOthers(sessionOrVevaviId, movedTo(place, cards)).map(inWhole);
  }

  /** Places for several new nodes of these sizes that follow from nothing: in rows to the right of everything. */
  nextForEach(
    sessionOrVevaviId: string,
    sizes: readonly Size[],
    { count = sizes.length, earlierNodeIds = [] }: ArrivalInParts = {},
  ): Point[] {
    const canvas = this.#open(sessionOrVevaviId);
    const { cards, groups } = canvas;
    const earlier = cards.filter(({ id }) => earlierNodeIds.includes(id));
    const start =
      earlier.length > 0
        ? behind(boundsOf(earlier), layoutAxes.vertical)
        : cards.length > 0
          ? behind(boundsOf([...cards, ...groups.map(groupBounds)]), layoutAxes.horizontal)
          : firstPlace;
    const rows = inRows(sizes, start, arrivalRowLength(count));
    const isAll = count === sizes.length;
    const seen = isAll ? canvas.roomInSight({ places: [start], card: boundsOf(rows), near: [] }) : undefined;
    return positionsWithinVevavi(seen ? movedTo(seen, rows) : rows, () => cards).map(inWhole);
  }

  /**
   * Places for results of one work that are to be compared: side by side. They go on from the card that gets the first one, or
   * else stand as a block where a new card would.
   */
  nextForResults(
    sessionOrVevaviId: string,
    sizes: readonly Size[],
    { sourceNodeIds, firstNodeId, isOfCard }: ResultOrigin,
  ): Point[] {
    const drawn = this.#open(sessionOrVevaviId, isOfCard ? 'order' : 'agent');
    const filled = drawn.nodes.find(({ id }) => id === firstNodeId);
    if (filled) {
      // What is made for a card in a folded group comes into that.
      const canvas = drawn.withOpenGroup(filled.groupId);
      const [size, ...others] = sizes;
      // A finished card does not give way to the tool bars under which it may lie just now.
      const around = filled.data.draft ? canvas : this.#open(sessionOrVevaviId, 'hand').withOpenGroup(filled.groupId);
      const place = inWhole(placeOfFilled(around, { node: filled, sizes, sourceNodeIds }));
      if (others.length === 0) return [place];
      const after = canvas.with(filled.id, { ...place, ...size! });
      const first = after.cards.find(({ id }) => id === firstNodeId)!;
      return [place, ...resultsBesideFirst(after, first, others).map(inWhole)];
    }
    const rowLengths = Array.from({ length: resultsInRow }, (_, shorter) => resultsInRow - shorter);
    const arrangements = rowLengths.map((length) => inRows(sizes, firstPlace, length));
    const wishFor = (canvas: CanvasInSight, cards: Arrangement) =>
      this.#wishFor(sessionOrVevaviId, canvas, sourceNodeIds, boundsOf(cards));
    for (const canvas of fromRoomiest(drawn)) {
      for (const cards of arrangements) {
        const place = canvas.roomInSight(wishFor(canvas, cards));
        if (place) return movedTo(place, cards).map(inWhole);
      }
    }
    const [usual] = arrangements;
    return movedTo(drawn.nearestRoom(wishFor(drawn, usual!)), usual!).map(inWhole);
  }

  /**
   * Places for cards that an agent makes at once, in the rows that it wants: in the first of these arrangements of which the
   * user sees most. They keep them: nothing moves afterwards.
   */
  nextInRows(sessionOrVevaviId: string, arrangements: readonly (readonly (readonly Size[])[])[]): Point[] {
    const canvas = this.#open(sessionOrVevaviId);
    const { view } = canvas;
    const boards = fromRoomiest(canvas).flatMap((there) =>
      arrangements.map((rows) => {
        const cards = inGivenRows(rows, firstPlace);
        const block = boundsOf(cards);
        const place = placeForBoard(there, block);
        const seen = view ? overlapOf({ ...block, ...place }, view) / (block.width * block.height) : 0;
        return { places: movedTo(place, cards).map(inWhole), seen };
      }),
    );
    return boards.reduce((best, board) => (board.seen > best.seen + 0.01 ? board : best)).places;
  }

  /** A place for a card that an agent makes after these, in line with them if it can be. */
  nextInLine(sessionOrVevaviId: string, before: readonly CanvasCard[], size: Size): Point | undefined {
    const canvases = fromRoomiest(this.#open(sessionOrVevaviId));
    const [place] = canvases.flatMap((canvas) => nextInLine(canvas, before, size) ?? []);
    return place && inWhole(place);
  }

  /**
   * Places for cards that the user puts on the canvas, given as they can lie around the hand. An open group under the hand
   * takes them in, wholly where its frame has room there, but no other group. A card at the end of a line from others only says
   * to what it belongs: it rather goes to free room than on top.
   */
  atHand(
    sessionOrVevaviId: string,
    wished: readonly Arrangement[],
    { hand = middleOf(boundsOf(wished[0]!)), isGroup = false, sourceNodeIds = [] }: PutByHand = {},
  ): Point[] {
    const canvas = this.#open(sessionOrVevaviId, 'hand');
    const groups = isGroup ? [] : openGroups(canvas.groups);
    const isUnderHand = (frame: Rectangle) => liesInFrame({ ...hand, width: 0, height: 0 }, frame);
    const frames = groups.map(groupBounds);
    const { view, zoom } = canvas;
    const group = frames.findLast(isUnderHand);
    const arrangements = group ? wished.map((cards) => broughtInto(group, cards)) : wished;
    const around: AroundHand = {
      taken: canvas.taken(...groups.map(({ id }) => id)),
      // The user may have looked elsewhere since.
      view: view && lies(hand, grownBy(pixelsBeside / zoom, view)) ? view : undefined,
      group,
      besideGroups: frames.filter((frame) => !isUnderHand(frame)),
    };
    const bars = this.#sightOf(sessionOrVevaviId)?.stage?.bars ?? [];
    const last = this.#lastPut;
    const isAgain = last && isSamePoint(last.hand, hand) && areAsLarge(last.cards, wished[0]!);
    const free =
      (isAgain ? afterLast(last.cards, around) : undefined) ??
      placesInGroup(arrangements, { around, bars, hand }) ??
      freeBesideBars(arrangements, around, bars);
    const endsLine = sourceNodeIds.length > 0;
    const isOnPurpose = !endsLine && arrangements.length === 1 && !areMany(arrangements);
    const close = free || isOnPurpose ? undefined : canvas.roomAtHand(arrangements, around);
    if (endsLine && !free && !close) {
      const card = { ...boundsOf(wished[0]!), isByUser: true };
      return [this.next(sessionOrVevaviId, sourceNodeIds, card)];
    }
    const cards = (free ?? close ?? onTopAtHand(arrangements, around)).map((card) => ({ ...card, ...inWhole(card) }));
    this.#lastPut = { hand, cards };
    return cards.map(inWhole);
  }

  /** Copies lie at the hand, too. But who has not moved it from an original wants them beside that. */
  forCopies(
    sessionOrVevaviId: string,
    { cards, originalIds, hand, isGroup, isForMessage }: PastedCards,
  ): PlaceOfCopies {
    const canvas = this.#open(sessionOrVevaviId, isForMessage ? 'agent' : 'user');
    const block = boundsOf(cards);
    const copied = new Set(originalIds);
    const originals = [
      ...canvas.groups.filter(({ id }) => copied.has(id)).map((group) => ({ id: group.id, ...groupBounds(group) })),
      ...canvas.cards.filter(({ id, groupId = '' }) => copied.has(id) && !copied.has(groupId)),
    ];
    if (hand && !originals.some((original) => lies(hand, original))) {
      const [first] = this.atHand(sessionOrVevaviId, [movedAround(hand, cards)], { hand, isGroup });
      return { x: first!.x - cards[0]!.x, y: first!.y - cards[0]!.y, hand };
    }
    const card = { width: block.width, height: block.height, isByUser: !isForMessage };
    const places: Wish['places'] = originals.length > 0 ? sidesOf(originals, card) : [inReadingOrder(canvas.cards)];
    const place = placeFor(canvas, { places, card, near: originals });
    const [first] = this.#clearOfOthers(sessionOrVevaviId, movedTo(place, cards));
    return { x: first!.x - cards[0]!.x, y: first!.y - cards[0]!.y };
  }

  /**
   * Many cards lie on no other, nor on the edge of a group, also where no hand has put them. Those that are too many for the
   * view begin there.
   */
  #clearOfOthers(sessionOrVevaviId: string, cards: readonly Rectangle[]): readonly Rectangle[] {
    if (!areMany([cards])) return cards;
    const canvas = this.#open(sessionOrVevaviId, 'hand');
    const groups = openGroups(canvas.groups);
    const others = [...canvas.taken(...groups.map(({ id }) => id)), ...groups.flatMap(groupEdges)];
    const isClear = others.every((other) => cards.every((card) => overlapOf(card, other) === 0));
    const { view } = canvas;
    const isTooLarge = view && !fitsInto(view, boundsOf(cards));
    return isClear && !isTooLarge ? cards : beyondView(cards, { taken: canvas.taken(), view });
  }

  /** The place for what a tool makes from a picture. It covers nothing, like all results. */
  nextForTool(sessionOrVevaviId: string, sourceNodeId: string, size: Size): Point {
    const canvas = this.#open(sessionOrVevaviId, 'order');
    const source = canvas.cards.find(({ id }) => id === sourceNodeId);
    return source ? inWhole(besideSource(canvas, source, size)) : this.next(sessionOrVevaviId, [], size);
  }

  /** Nothing when the card of the first piece is gone. */
  nextForPiece(sessionOrVevaviId: string, piece: PicturePiece): Point | undefined {
    const relations = this.#deps.documents.listEdges(this.#deps.identity.resolveVevaviId(sessionOrVevaviId));
    const sourceId = relations.find(({ target }) => target === piece.firstNodeId)?.source;
    const place = placeOfPiece(this.#open(sessionOrVevaviId, 'order'), piece, sourceId);
    return place && inWhole(place);
  }

  #open(sessionOrVevaviId: string, maker: Maker = 'agent'): CanvasInSight {
    const { identity, documents, measurements } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = documents.listActiveDocumentNodes(vevaviId);
    const sight = this.#sights.get(vevaviId);
    return new CanvasInSight(nodes, measurements.sizesFor(vevaviId, nodes), sight && sightFor(sight, maker));
  }

  #wishFor(sessionOrVevaviId: string, canvas: CanvasInSight, sourceNodeIds: readonly string[], card: NewCard): Wish {
    const { identity, documents } = this.#deps;
    const { cards } = canvas;
    const sourceIds = new Set(sourceNodeIds);
    const near = cards.filter(({ id }) => sourceIds.has(id));
    if (near.length === 0) return { places: [cards.length > 0 ? inReadingOrder(cards) : firstPlace], card, near };
    const relations = documents.listEdges(identity.resolveVevaviId(sessionOrVevaviId));
    return { places: besideSources(cards, sourceIds, relations, card), card, near };
  }
}

const isSamePoint = (one: Point, other: Point) => one.x === other.x && one.y === other.y;
const areAsLarge = (cards: readonly Size[], others: readonly Size[]) =>
  cards.length === others.length &&
  cards.every(({ width, height }, at) => width === others[at]!.width && height === others[at]!.height);
const lies = ({ x, y }: Point, on: Rectangle) => overlapOf({ x, y, width: 1, height: 1 }, on) > 0;
const inWhole = ({ x, y }: Point): Point => ({ x: wholeCoordinate(x), y: wholeCoordinate(y) });
