import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { ImageTransformCrop } from '../../../../shared/contracts/image-transform.js';
import type { VevaviRelation, VevaviSight } from '../../../../shared/contracts/vevavi.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { type NewCard, RoomInSight } from '../../../../shared/vevavi/room-in-sight.js';
import { arrivalRowLength } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { farthestCoordinate, firstPlace, positionWithinVevavi, wholeCoordinate } from '../domain/vevavi-position.js';
import type { ArrivalInParts, ResultOrigin } from '../layout/arrival-rows.js';
import { cardsInLines, type LineGaps } from '../layout/cards-in-lines.js';
import { pieceCards } from '../layout/picture-pieces.js';
import {
  type Arrangement,
  fitsInto,
  type PastedCards,
  type PlacesAtHand,
  placesAtHand,
} from '../layout/places-at-hand.js';
import { RectangleGrid } from '../layout/rectangle-grid.js';
import { boundsOf, commonOf, grownBy, movedTo, overlapOf } from '../layout/rectangles.js';
import { nearestFreePosition, placementGap, positionsWithinVevavi } from '../layout/vevavi-fragment-placement.js';
import { groupBounds, groupEdges, openGroups, roomInGroup } from '../layout/vevavi-group-frames.js';
import { type LayoutAxes, layoutAxes } from '../layout/vevavi-layout-coordinates.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import type { VevaviGeometryMeasurementService } from './vevavi-geometry-measurement-service.js';

/** Leaves room for a card below as well, whose title stands above it. */
const gapBesideGroups = 48;
const resultsInRow = 4;
/** Room beyond a neighbour is near enough. What lies farther from its sources does not seem to belong to them. */
const besideReach = 4 * newCardGaps.beside;

export interface VevaviNodePlacementServiceDependencies {
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId'>;
  documents: Pick<VevaviDocumentRepository, 'listActiveDocumentNodes' | 'listEdges'>;
  measurements: Pick<VevaviGeometryMeasurementService, 'sizesFor'>;
}

/** One of the pieces that a picture is split into. */
export interface PicturePiece {
  pieces: readonly ImageTransformCrop[];
  index: number;
  /** The card of the first piece. The others lie beside it as they do in the picture. */
  firstNodeId: string;
}

/** More than pages leave free around the part in which cards come. */
const pixelsBeside = 100;

interface Card extends Rectangle {
  id: string;
  groupId?: string;
}

/** A card that is to come near others, if there are any. */
interface Wish {
  places: readonly Point[];
  card: NewCard;
  near?: readonly Card[];
  /** How far from these it may come. */
  reach?: number;
}

interface Canvas {
  vevaviId: string;
  nodes: readonly VevaviDocumentNode[];
  cards: readonly Card[];
}

/** Where a node goes that nobody has placed. */
export class VevaviNodePlacementService {
  readonly #deps: VevaviNodePlacementServiceDependencies;
  readonly #sights = new Map<string, VevaviSight>();

  constructor(deps: VevaviNodePlacementServiceDependencies) {
    this.#deps = deps;
  }

  /** New cards come where the user sees free room. Kept in memory: pages tell of it again after a start. */
  see(sessionOrVevaviId: string, sight: VevaviSight): void {
    this.#sights.set(this.#deps.identity.resolveVevaviId(sessionOrVevaviId), sight);
  }

  /**
   * Beside its sources, or after everything else. What the user makes comes in sight, on top of others if need be: in the
   * middle of the view if it is made of nothing.
   */
  next(sessionOrVevaviId: string, sourceNodeIds: string | readonly string[] = [], card: NewCard = newCardSize): Point {
    const canvas = this.#open(sessionOrVevaviId);
    const { sources, places } = this.#placesAfter(canvas, sourceNodeIds, card);
    const wish = { places, card, near: sources };
    const seen = card.isByUser
      ? this.#findForUser(canvas, wish)
      : (this.#findBeside(canvas, wish) ?? this.#findInSight(canvas, wish));
    return seen ?? this.#findOutOfSight(canvas, wish);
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
    const canvas = this.#open(sessionOrVevaviId);
    const hasRoom = (cards: Arrangement) => {
      const block = boundsOf(cards);
      return this.#findInSight(canvas, { places: [block], card: block }) !== undefined;
    };
    const cards = arrangements.find(hasRoom) ?? arrangements[0]!;
    const { width, height } = boundsOf(cards);
    const place = this.next(sessionOrVevaviId, sourceNodeIds, { width, height, isByUser: !isForMessage });
    return movedTo(place, cards).map(inWhole);
  }

  /** Places for several new nodes of these sizes that follow from nothing: in rows to the right of everything. */
  nextForEach(
    sessionOrVevaviId: string,
    sizes: readonly Size[],
    { count = sizes.length, earlierNodeIds = [] }: ArrivalInParts = {},
  ): Point[] {
    const canvas = this.#open(sessionOrVevaviId);
    const { nodes, cards } = canvas;
    const earlier = cards.filter(({ id }) => earlierNodeIds.includes(id));
    const start =
      earlier.length > 0
        ? behind(boundsOf(earlier), layoutAxes.vertical)
        : cards.length > 0
          ? behind(boundsOf([...cards, ...groupFrames(nodes)]), layoutAxes.horizontal)
          : firstPlace;
    const rows = inRows(sizes, start, arrivalRowLength(count));
    const seen = count === sizes.length && this.#findInSight(canvas, { places: [start], card: boundsOf(rows) });
    return positionsWithinVevavi(seen ? movedTo(seen, rows) : rows, () => cards).map(inWhole);
  }

  /**
   * Finds places for results of one work that are to be compared: side by side, as a block that covers nothing. They go
   * on from the card that has the first result, or else stand where a new card would. Who has ordered them at that card and
   * sees it sees them come, if need be on top of others.
   */
  nextForResults(
    sessionOrVevaviId: string,
    sizes: readonly Size[],
    { sourceNodeIds, firstNodeId, isOfCard }: ResultOrigin,
  ): Point[] {
    const canvas = this.#open(sessionOrVevaviId);
    const { nodes, cards } = canvas;
    const first = cards.find(({ id }) => id === firstNodeId);
    // A draft takes the size of its result, which is mostly that of the others.
    const isDraft = nodes.find(({ id }) => id === firstNodeId)?.data.draft !== undefined;
    const taken = new RectangleGrid([...cards, ...groupFrames(nodes)], placementGap);
    const arrangements = first ? besideFirst({ ...first, ...(isDraft && sizes[0]) }, sizes) : [];
    const view = this.#sights.get(canvas.vevaviId)?.visibleBounds;
    const isSeen = (card: Rectangle) => !view || overlapOf(card, view) > 0.99 * card.width * card.height;
    const level = arrangements.find((places) => places.every((place) => taken.isFree(place) && isSeen(place)));
    if (level) return level.map(cornerOf);
    if (first && isOfCard && view && overlapOf(first, view) > 0) {
      const others = nodes.filter(({ id }) => id !== first.groupId);
      return placesAtHand(arrangements, { taken: [...shownCards(canvas), ...groupFrames(others)], view }).map(inWhole);
    }
    const results = arrangements[0] ?? inRows(sizes, firstPlace, resultsInRow);
    const block = boundsOf(results);
    const { sources, places } = this.#placesAfter(canvas, sourceNodeIds, block);
    const seen = this.#findInSight(canvas, {
      places: first ? [block] : places,
      card: block,
      near: first ? [first] : sources,
    });
    if (seen) return movedTo(seen, results).map(cornerOf);
    const wished = first
      ? results
      : movedTo(this.#findOutOfSight(canvas, { places, card: block, near: sources }), results);
    if (wished.every((result) => taken.isFree(result))) return wished.map(cornerOf);
    return asBlockBeside(taken, wished).map(positionWithinVevavi);
  }

  /**
   * Finds places for cards that the user puts on the canvas, given as they can lie around the hand. An open group under the
   * hand takes them in, but no other group. For copies, none grows.
   */
  atHand(
    sessionOrVevaviId: string,
    arrangements: readonly Arrangement[],
    copies?: Pick<PastedCards, 'isGroup'>,
  ): PlacesAtHand {
    const canvas = this.#open(sessionOrVevaviId);
    const block = boundsOf(arrangements[0]!);
    const hand = { x: block.x + block.width / 2, y: block.y + block.height / 2 };
    const takesIn = (group: VevaviDocumentNode) => !copies || (!copies.isGroup && fitsInto(roomInGroup(group), block));
    const group = openGroups(canvas.nodes).findLast((group) => lies(hand, groupBounds(group)) && takesIn(group));
    const { visibleBounds: view, zoom = 1 } = this.#sights.get(canvas.vevaviId) ?? {};
    const places = placesAtHand(arrangements, {
      taken: [...shownCards(canvas), ...groupFrames(canvas.nodes.filter((node) => node !== group))],
      // The user may have looked elsewhere since.
      view: view && lies(hand, grownBy(pixelsBeside / zoom, view)) ? view : undefined,
      room: group && roomInGroup(group),
    });
    return { places: places.map(inWhole), groupId: group?.id };
  }

  /** Copies lie at the hand, too. But who has not moved it from an original wants them beside that. */
  forCopies(sessionOrVevaviId: string, { width, height, originalIds, hand, isGroup }: PastedCards): PlacesAtHand {
    const canvas = this.#open(sessionOrVevaviId);
    const copied = new Set(originalIds);
    const originals = [
      ...canvas.nodes.filter((node) => hasFrame(node) && copied.has(node.id)).map(frameOf),
      ...canvas.cards.filter(({ id, groupId = '' }) => copied.has(id) && !copied.has(groupId)),
    ];
    if (hand && !originals.some((original) => lies(hand, original))) {
      const card = { x: hand.x - width / 2, y: hand.y - height / 2, width, height };
      return this.atHand(sessionOrVevaviId, [[card]], { isGroup });
    }
    const card = { width, height, isByUser: true };
    const places = originals.length > 0 ? sidesOf(originals, card) : [inReadingOrder(canvas.cards)];
    const wish = { places: places.map(inWhole), card, near: originals, reach: farthestCoordinate };
    return { places: [this.#findForUser(canvas, wish) ?? this.#findOutOfSight(canvas, wish)] };
  }

  /** The first piece moves to where all of them have room. Nothing when its card is gone. */
  nextForPiece(sessionOrVevaviId: string, { pieces, index, firstNodeId }: PicturePiece): Point | undefined {
    const canvas = this.#open(sessionOrVevaviId);
    const { nodes } = canvas;
    const first = canvas.cards.find(({ id }) => id === firstNodeId);
    // Out of its group it would not go by itself.
    if (!first || (index === 0 && first.groupId)) return first && cornerOf(nodes.find(({ id }) => id === firstNodeId)!);
    const corners = pieceCards(pieces);
    const lying = movedTo({ x: first.x - corners[0]!.x, y: first.y - corners[0]!.y }, corners);
    const others = { ...canvas, cards: canvas.cards.filter(({ id }) => index > 0 || id !== firstNodeId) };
    const view = this.#sights.get(canvas.vevaviId)?.visibleBounds;
    const around = {
      taken: [...shownCards(others), ...groupFrames(nodes.filter(({ id }) => id !== first.groupId))],
      view: view && overlapOf(first, view) > 0 ? view : undefined,
    };
    if (index > 0) return inWhole(placesAtHand([[lying[index]!]], around)[0]!);
    const block = boundsOf(lying);
    const place = this.#findBeside(others, { places: [block], card: { ...block, isByUser: true }, near: [first] });
    return inWhole((place ? movedTo(place, lying) : placesAtHand([lying], around))[0]!);
  }

  #open(sessionOrVevaviId: string): Canvas {
    const { identity, documents } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = documents.listActiveDocumentNodes(vevaviId);
    return { vevaviId, nodes, cards: this.#cards(vevaviId, nodes) };
  }

  /** Where a new card would stand in a good order, the best place first. */
  #placesAfter({ vevaviId, cards }: Canvas, sourceNodeIds: string | readonly string[], card: Size) {
    const sourceIds = new Set(typeof sourceNodeIds === 'string' ? [sourceNodeIds] : sourceNodeIds);
    const sources = cards.filter(({ id }) => sourceIds.has(id));
    const places =
      sources.length > 0
        ? besideSources(cards, sources, sourceIds, this.#deps.documents.listEdges(vevaviId), card)
        : [cards.length > 0 ? inReadingOrder(cards) : firstPlace];
    return { sources, places: places.map(inWhole) };
  }

  /** The nearest free place to the cards to which the new one belongs. What belongs to none does not lead the view far away. */
  #findOutOfSight(canvas: Canvas, { places, card, near = [] }: Wish): Point {
    const [place] = places as [Point];
    const sight = this.#sights.get(canvas.vevaviId);
    const view = sight?.visibleBounds;
    const { width, height } = card;
    if (!view) return clearOfOthers({ ...place, width, height }, canvas);
    if (near.length > 0) {
      const around = grownBy(Math.max(view.width, view.height), boundsOf(near));
      const taken = [...canvas.cards, ...groupFrames(canvas.nodes)];
      const room = new RoomInSight({ ...sight, visibleBounds: around }, taken);
      return room.find(places, card) ?? clearOfOthers({ ...place, width, height }, canvas);
    }
    const inView = {
      x: Math.max(view.x, Math.min(place.x, view.x + view.width)),
      y: Math.max(view.y, Math.min(place.y, view.y + view.height)),
    };
    const isFar = Math.hypot(place.x - inView.x, place.y - inView.y) > view.width / 2;
    return clearOfOthers({ ...(isFar ? inWhole(inView) : place), width, height }, canvas);
  }

  /** The user sees it come in any case: beside its sources or upon a corner of them, or else where there is room. */
  #findForUser(canvas: Canvas, { places, card, near = [], reach }: Wish): Point | undefined {
    const sight = this.#sights.get(canvas.vevaviId);
    if (!sight) return undefined;
    const { visibleBounds: view } = sight;
    const { width, height } = card;
    const taken = [...shownCards(canvas), ...groupFrames(canvas.nodes)];
    const seen = near.filter((other) => overlapOf(other, view) > 0);
    if (seen.length > 0) {
      const beside = this.#findBeside(canvas, { places, card, near: seen, reach });
      if (beside) return beside;
      const sources = boundsOf(seen);
      const corner = { x: sources.x + sources.width - width / 4, y: sources.y + sources.height - height / 4 };
      return inWhole(placesAtHand([[{ ...corner, width, height }]], { taken, view })[0]!);
    }
    const middle = inWhole({ x: view.x + (view.width - width) / 2, y: view.y + (view.height - height) / 2 });
    const roomWithGroups = new RoomInSight(sight, [
      ...shownCards(canvas),
      ...canvas.nodes.filter(hasFrame).flatMap(groupEdges),
    ]);
    return (
      this.#findInSight(canvas, { places: [middle], card }) ??
      roomWithGroups.find([middle], card) ??
      roomWithGroups.leastCovered(middle, card) ??
      middle
    );
  }

  /**
   * Free room beside its sources, if the user sees it. In the group that has all of them, the new card joins that. What the
   * user makes may lie over the frame of that group where there is no other room.
   */
  #findBeside(canvas: Canvas, { places, card, near = [], reach = besideReach }: Wish): Point | undefined {
    const sight = this.#sights.get(canvas.vevaviId);
    if (!sight || near.length === 0) return undefined;
    const { x, y, width, height } = boundsOf(near);
    const [besideX, besideY] = [reach + card.width, reach + card.height];
    const around = { x: x - besideX, y: y - besideY, width: width + 2 * besideX, height: height + 2 * besideY };
    const visibleBounds = commonOf(sight.visibleBounds, around);
    const group = openGroups(canvas.nodes).find(({ id }) => near.every(({ groupId }) => groupId === id));
    const taken = [...shownCards(canvas), ...groupFrames(canvas.nodes.filter((node) => node !== group))];
    const find = (edges: readonly Rectangle[]) =>
      new RoomInSight({ ...sight, visibleBounds }, [...taken, ...edges]).find(places, card);
    return find(group ? groupEdges(group) : []) ?? (group && card.isByUser ? find([]) : undefined);
  }

  /** One of the places, or else the nearest to the first of them, where the user sees that there is room. */
  #findInSight(canvas: Canvas, { places, card, near = [] }: Wish): Point | undefined {
    const sight = this.#sights.get(canvas.vevaviId);
    // What belongs to cards that lie elsewhere comes there, too.
    const isElsewhere = near.length > 0 && !near.some((other) => sight && overlapOf(other, sight.visibleBounds) > 0);
    if (!sight || isElsewhere) return undefined;
    return new RoomInSight(sight, [...shownCards(canvas), ...groupFrames(canvas.nodes)]).find(places, card);
  }

  /**
   * Groups only count while there is nothing else: a new node belongs beside content, not beside a frame. Cards of agent
   * work do not count, because nobody sees them. The members of a collapsed group are where that is.
   */
  #cards(vevaviId: string, nodes: readonly VevaviDocumentNode[]): Card[] {
    const shown = nodes.filter(({ kind }) => kind !== 'operation');
    const content = shown.filter(({ kind }) => kind !== 'group');
    const counted = content.length > 0 ? content : shown;
    const measuredSizes = this.#deps.measurements.sizesFor(vevaviId, counted);
    const collapsed = collapsedGroups(nodes);
    const frames = new Map(nodes.filter(({ id }) => collapsed.has(id)).map((group) => [group.id, groupBounds(group)]));
    return counted.map((node) => ({
      id: node.id,
      groupId: node.groupId,
      x: node.x,
      y: node.y,
      ...resolveVevaviNodeSize(node, measuredSizes),
      ...frames.get(node.groupId ?? ''),
    }));
  }
}

/** The size of a card that has no content yet. */
const newCardSize: Size = { width: 220, height: 160 };

const cornerOf = ({ x, y }: Point): Point => ({ x, y });
const inWhole = ({ x, y }: Point): Point => ({ x: wholeCoordinate(x), y: wholeCoordinate(y) });

const lies = ({ x, y }: Point, on: Rectangle) => overlapOf({ x, y, width: 1, height: 1 }, on) > 0;

function shownCards({ nodes, cards }: Canvas): Card[] {
  const collapsed = collapsedGroups(nodes);
  const groups = new Set(nodes.filter(hasFrame).map(({ id }) => id));
  return cards.filter(({ id, groupId = '' }) => !groups.has(id) && !collapsed.has(groupId));
}

const collapsedGroups = (nodes: readonly VevaviDocumentNode[]) =>
  new Set(nodes.filter(({ data }) => data.collapsed).map(({ id }) => id));

/** Upon a card it would hide it, and within a frame it would look like a member. */
function clearOfOthers(place: Rectangle, { cards, nodes }: Canvas): Point {
  const withGap = (others: readonly Rectangle[]) => others.map((other) => grownBy(gapBesideGroups, other));
  const frames = withGap(groupFrames(nodes));
  if (new RectangleGrid([...cards, ...frames]).overlapping(place).length === 0) return cornerOf(place);
  const taken = new RectangleGrid([...withGap(cards), ...frames]);
  return nearestFreePosition(place, place, taken, gapBesideGroups);
}

/** All of them at the nearest place where none covers what is taken. */
function asBlockBeside(taken: RectangleGrid, cards: readonly Rectangle[]): Point[] {
  const block = boundsOf(cards);
  return movedTo(nearestFreePosition(block, block, taken, placementGap), cards).map(cornerOf);
}

const hasFrame = ({ kind }: VevaviDocumentNode) => kind === 'group';
const frameOf = (group: VevaviDocumentNode): Card => ({ id: group.id, ...groupBounds(group) });

function groupFrames(nodes: readonly VevaviDocumentNode[]): Rectangle[] {
  return nodes.filter(hasFrame).map(groupBounds);
}

/** Who compares results looks along a line. Where it has no room, they stand in shorter ones that begin with the first. */
function besideFirst(first: Rectangle, sizes: readonly Size[]): Rectangle[][] {
  const onRight = (rowLength: number) => inRows([first, ...sizes], first, rowLength).slice(1);
  const others = inRows(sizes, first, resultsInRow - 1);
  const onLeft = movedTo({ x: first.x - newCardGaps.beside - boundsOf(others).width, y: first.y }, others);
  return [onRight(resultsInRow), onLeft, onRight(3), onRight(2), onRight(1)];
}

function inRows(sizes: readonly Size[], start: Point, rowLength: number): Rectangle[] {
  const rows: Rectangle[][] = [];
  for (let first = 0; first < sizes.length; first += rowLength) {
    const row = sizes.slice(first, first + rowLength).map((size) => [{ ...start, ...size }]);
    rows.push(cardsInLines(row, start, layoutAxes.horizontal, gapsAlong(layoutAxes.horizontal)));
  }
  return cardsInLines(rows, start, layoutAxes.vertical, gapsAlong(layoutAxes.vertical));
}

function gapsAlong({ along }: LayoutAxes): LineGaps {
  const { beside, below } = newCardGaps;
  return along === 'x' ? { inLine: beside, betweenLines: below } : { inLine: below, betweenLines: beside };
}

/** Four written cards. More could not be read without coming closer. */
const rowWidth = 1_200;

/** The place to the right of everything or, once that makes a row too long to be read, where the next row goes on. */
function inReadingOrder(cards: readonly Card[]): Point {
  const bounds = boundsOf(cards);
  const beside = behind(bounds, layoutAxes.horizontal);
  if (beside.x + newCardSize.width <= bounds.x + rowWidth) return beside;
  const top = cards.reduce((lowest, { y }) => Math.max(lowest, y), -Infinity);
  const lastRow = boundsOf(cards.filter(({ y, height }) => y + height > top));
  const next = { x: lastRow.x + lastRow.width + newCardGaps.beside, y: top };
  const hasRoom = next.x + newCardSize.width <= bounds.x + Math.max(rowWidth, bounds.width);
  return top > bounds.y && hasRoom ? next : behind(bounds, layoutAxes.vertical);
}

const columnHeight = rowWidth;

/** The place below the last of these cards, or beside all of them once nobody could see that column at a glance. */
function inColumns(cards: readonly Card[]): Point {
  const bounds = boundsOf(cards);
  const lastX = cards.reduce((furthest, { x }) => Math.max(furthest, x), -Infinity);
  const below = behind(boundsOf(cards.filter(({ x, width }) => x + width > lastX)), layoutAxes.vertical);
  return below.y + newCardSize.height <= bounds.y + columnHeight ? below : behind(bounds, layoutAxes.horizontal);
}

/**
 * First the place after what was made from just the same sources, so that variants form columns, or else to the right of
 * these. Then their other sides.
 */
function besideSources(
  cards: readonly Card[],
  sources: readonly Card[],
  sourceIds: ReadonlySet<string>,
  relations: readonly VevaviRelation[],
  card: Size,
): Point[] {
  const feeding = new Map<string, Set<string>>();
  for (const { source, target } of relations) {
    feeding.set(target, (feeding.get(target) ?? new Set()).add(source));
  }
  const siblings = cards.filter(({ id }) => haveSameMembers(feeding.get(id), sourceIds));
  return [...(siblings.length > 0 ? [inColumns(siblings)] : []), ...sidesOf(sources, card)];
}

function sidesOf(sources: readonly Card[], { width, height }: Size): Point[] {
  const bounds = boundsOf(sources);
  const place = behind(bounds, layoutAxes.horizontal);
  const isBeside = place.y === bounds.y;
  const level = sources.reduce((sum, source) => sum + source.y, 0) / sources.length;
  const beside = isBeside ? { x: place.x, y: level } : place;
  return [
    beside,
    behind(bounds, layoutAxes.vertical),
    { x: bounds.x - width - newCardGaps.beside, y: bounds.y },
    { x: bounds.x, y: bounds.y - height - newCardGaps.below },
  ];
}

/** The next place in the line that these cards form, or the first one of the next line where the canvas ends. */
function behind(cards: Rectangle, axes: LayoutAxes): Point {
  const next = { x: 0, y: 0, width: 0, height: 0 };
  return cardsInLines([[cards], [next]], cards, axes, gapsAlong(axes))[1]!;
}

function haveSameMembers(one: ReadonlySet<string> | undefined, other: ReadonlySet<string>): boolean {
  return one?.size === other.size && [...one].every((member) => other.has(member));
}
