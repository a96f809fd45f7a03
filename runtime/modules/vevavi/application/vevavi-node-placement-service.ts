import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { ImageTransformCrop } from '../../../../shared/contracts/image-transform.js';
import type { VevaviRelation } from '../../../../shared/contracts/vevavi.js';
import { newCardGaps } from '../../../../shared/vevavi/new-card-gaps.js';
import { arrivalRowLength, IMPORTED_ASSET_NODE_GAP } from '../../../../shared/vevavi/vevavi-node-geometry.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { firstPlace, positionWithinVevavi, wholeCoordinate } from '../domain/vevavi-position.js';
import type { ArrivalInParts } from '../layout/arrival-rows.js';
import { cardsInLines, type LineGaps } from '../layout/cards-in-lines.js';
import { pieceCards } from '../layout/picture-pieces.js';
import { RectangleGrid } from '../layout/rectangle-grid.js';
import { boundsOf, grownBy, overlapOf } from '../layout/rectangles.js';
import { nearestFreePosition, placementGap, positionsWithinVevavi } from '../layout/vevavi-fragment-placement.js';
import { groupBounds } from '../layout/vevavi-group-frames.js';
import { type LayoutAxes, layoutAxes } from '../layout/vevavi-layout-coordinates.js';
import { resolveVevaviNodeSize } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviDocumentIdentityService } from './vevavi-document-identity-service.js';
import type { VevaviGeometryMeasurementService } from './vevavi-geometry-measurement-service.js';

/** Leaves room for a card below as well, whose title stands above it. */
const gapBesideGroups = 48;
const resultsInRow = 4;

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

interface Card extends Rectangle {
  id: string;
}

/** Where a node goes that nobody has placed. */
export class VevaviNodePlacementService {
  readonly #deps: VevaviNodePlacementServiceDependencies;

  constructor(deps: VevaviNodePlacementServiceDependencies) {
    this.#deps = deps;
  }

  /** A place in the visible bounds, if they are given, comes before all others beside the sources. */
  next(sessionOrVevaviId: string, sourceNodeIds: string | readonly string[] = [], visibleBounds?: Rectangle): Point {
    const { identity, documents } = this.#deps;
    const vevaviId = identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = documents.listActiveDocumentNodes(vevaviId);
    const cards = this.#cards(vevaviId, nodes);
    if (cards.length === 0) return firstPlace;
    const sourceIds = new Set(typeof sourceNodeIds === 'string' ? [sourceNodeIds] : sourceNodeIds);
    const sources = cards.filter(({ id }) => sourceIds.has(id));
    const places =
      sources.length > 0
        ? besideSources(cards, sources, sourceIds, documents.listEdges(vevaviId), visibleBounds)
        : [inReadingOrder(cards)];
    const first = clearOfOthers(places[0]!, cards, nodes);
    const isVisible = (place: Point) => !visibleBounds || hasRoomAt(visibleBounds, place);
    const others = isVisible(first) ? [] : places.slice(1).map((place) => clearOfOthers(place, cards, nodes));
    const { x, y } = others.find(isVisible) ?? first;
    return { x: wholeCoordinate(x), y: wholeCoordinate(y) };
  }

  /** Places for several new nodes of these sizes that follow from nothing: in rows to the right of everything. */
  nextForEach(
    sessionOrVevaviId: string,
    sizes: readonly Size[],
    { count = sizes.length, earlierNodeIds = [] }: ArrivalInParts = {},
  ): Point[] {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = this.#deps.documents.listActiveDocumentNodes(vevaviId);
    const cards = this.#cards(vevaviId, nodes);
    const earlier = cards.filter(({ id }) => earlierNodeIds.includes(id));
    const start =
      earlier.length > 0
        ? behind(boundsOf(earlier), layoutAxes.vertical)
        : cards.length > 0
          ? behind(boundsOf([...cards, ...groupFrames(nodes)]), layoutAxes.horizontal)
          : firstPlace;
    return positionsWithinVevavi(inRows(sizes, start, arrivalRowLength(count)), () => cards).map(({ x, y }) => ({
      x: wholeCoordinate(x),
      y: wholeCoordinate(y),
    }));
  }

  /**
   * Finds places for results of one work that are to be compared: side by side, as a block that covers nothing. They go
   * on from the card that has the first result, or else stand where a new card would.
   */
  nextForResults(
    sessionOrVevaviId: string,
    sizes: readonly Size[],
    { sourceNodeIds, firstNodeId }: { sourceNodeIds: readonly string[]; firstNodeId?: string },
  ): Point[] {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = this.#deps.documents.listActiveDocumentNodes(vevaviId);
    const cards = this.#cards(vevaviId, nodes);
    const first = cards.find(({ id }) => id === firstNodeId);
    // A draft takes the size of its result, which is mostly that of the others.
    const isDraft = nodes.find(({ id }) => id === firstNodeId)?.data.draft !== undefined;
    const results = first
      ? inRows([isDraft ? sizes[0]! : first, ...sizes], first, resultsInRow).slice(1)
      : inRows(sizes, this.next(vevaviId, sourceNodeIds), resultsInRow);
    const taken = new RectangleGrid([...cards, ...groupFrames(nodes)], placementGap);
    if (results.every((result) => taken.isFree(result))) return results.map(({ x, y }) => ({ x, y }));
    return asBlockBeside(taken, results).map(positionWithinVevavi);
  }

  /**
   * Finds places for cards that somebody puts here: together they go just beside what they would hide. Only an open
   * group may have them in its frame, if there is room for all.
   */
  clearOfHidden(sessionOrVevaviId: string, cards: readonly Rectangle[]): Point[] {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = this.#deps.documents.listActiveDocumentNodes(vevaviId);
    const collapsed = new Set(nodes.filter(({ data }) => data.collapsed).map(({ id }) => id));
    const seen = this.#cards(
      vevaviId,
      nodes.filter(({ kind, groupId = '' }) => kind !== 'group' && !collapsed.has(groupId)),
    );
    const block = boundsOf(cards);
    const hasRoomForAll = (group: VevaviDocumentNode) =>
      !collapsed.has(group.id) && overlapOf(groupBounds(group), block) === block.width * block.height;
    const frames = groupFrames(nodes.filter((node) => !hasRoomForAll(node)));
    const hidden = new RectangleGrid([...seen.map(withTitle), ...frames]);
    if (cards.every((card) => hidden.isFree(withTitle(card)))) return cards.map(({ x, y }) => ({ x, y }));
    // As much as they keep among themselves: titles stand above cards.
    const taken = new RectangleGrid([...seen, ...groupFrames(nodes)], IMPORTED_ASSET_NODE_GAP);
    return asBlockBeside(taken, cards);
  }

  /** The first piece moves to where all of them have room. Nothing when its card is gone. */
  nextForPiece(sessionOrVevaviId: string, { pieces, index, firstNodeId }: PicturePiece): Point | undefined {
    const vevaviId = this.#deps.identity.resolveVevaviId(sessionOrVevaviId);
    const nodes = this.#deps.documents.listActiveDocumentNodes(vevaviId);
    const first = nodes.find(({ id }) => id === firstNodeId);
    // Out of its group it would not go by itself.
    if (!first || (index === 0 && first.groupId)) return first && { x: first.x, y: first.y };
    const cards = pieceCards(pieces);
    const [firstCard, card] = [cards[0]!, cards[index]!];
    const others = this.#cards(vevaviId, nodes).filter(({ id }) => index > 0 || id !== firstNodeId);
    const taken = new RectangleGrid([...others, ...groupFrames(nodes)], placementGap);
    const findPlace = (place: Point, size: Size) => nearestFreePosition(place, size, taken, placementGap);
    const corner = { x: first.x - firstCard.x, y: first.y - firstCard.y };
    if (index > 0) return findPlace({ x: corner.x + card.x, y: corner.y + card.y }, card);
    const { x, y } = findPlace(corner, boundsOf(cards));
    return { x: x + firstCard.x, y: y + firstCard.y };
  }

  /**
   * Groups only count while there is nothing else: a new node belongs beside content, not beside a frame. Cards of agent
   * work do not count, because nobody sees them.
   */
  #cards(vevaviId: string, nodes: readonly VevaviDocumentNode[]): Card[] {
    const shown = nodes.filter(({ kind }) => kind !== 'operation');
    const content = shown.filter(({ kind }) => kind !== 'group');
    const counted = content.length > 0 ? content : shown;
    const measuredSizes = this.#deps.measurements.sizesFor(vevaviId, counted);
    return counted.map((node) => ({
      id: node.id,
      x: node.x,
      y: node.y,
      ...resolveVevaviNodeSize(node, measuredSizes),
    }));
  }
}

/** The size of a card that has no content yet. */
const newCardSize: Size = { width: 220, height: 160 };

function hasRoomAt(bounds: Rectangle, { x, y }: Point): boolean {
  const last = { x: bounds.x + bounds.width - newCardSize.width, y: bounds.y + bounds.height - newCardSize.height };
  return x >= bounds.x && x <= last.x && y >= bounds.y && y <= last.y;
}

/** Upon a card it would hide it, and within a frame it would look like a member. */
function clearOfOthers(place: Point, cards: readonly Card[], nodes: readonly VevaviDocumentNode[]): Point {
  const withGap = (others: readonly Rectangle[]) => others.map((other) => grownBy(gapBesideGroups, other));
  const frames = withGap(groupFrames(nodes));
  if (new RectangleGrid([...cards, ...frames]).overlapping({ ...place, ...newCardSize }).length === 0) return place;
  const taken = new RectangleGrid([...withGap(cards), ...frames]);
  return nearestFreePosition(place, newCardSize, taken, gapBesideGroups);
}

/** The title stands above its card. */
function withTitle({ x, y, width, height }: Rectangle): Rectangle {
  return { x, y: y - titleHeight, width, height: height + titleHeight };
}

const titleHeight = 20;

/** All of them at the nearest place where none covers what is taken. */
function asBlockBeside(taken: RectangleGrid, cards: readonly Rectangle[]): Point[] {
  const block = boundsOf(cards);
  const place = nearestFreePosition(block, block, taken, placementGap);
  return cards.map(({ x, y }) => ({ x: x - block.x + place.x, y: y - block.y + place.y }));
}

function groupFrames(nodes: readonly VevaviDocumentNode[]): Rectangle[] {
  return nodes.filter(({ kind }) => kind === 'group').map(groupBounds);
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
 * these. Then those on all sides of both.
 */
function besideSources(
  cards: readonly Card[],
  sources: readonly Card[],
  sourceIds: ReadonlySet<string>,
  relations: readonly VevaviRelation[],
  view?: Rectangle,
): Point[] {
  const feeding = new Map<string, Set<string>>();
  for (const { source, target } of relations) {
    feeding.set(target, (feeding.get(target) ?? new Set()).add(source));
  }
  const siblings = cards.filter(({ id }) => haveSameMembers(feeding.get(id), sourceIds));
  const bounds = boundsOf(sources);
  const around = (others: Rectangle) => (view ? aroundAll(others, view) : []);
  if (siblings.length > 0) return [inColumns(siblings), ...around(boundsOf(siblings)), ...around(bounds)];
  const place = behind(bounds, layoutAxes.horizontal);
  const isBeside = place.y === bounds.y;
  const level = sources.reduce((sum, source) => sum + source.y, 0) / sources.length;
  return [isBeside ? { x: place.x, y: level } : place, ...around(bounds)];
}

/** The places for a new card to the right of, below, to the left of and above these, as level as the view allows. */
function aroundAll({ x, y, width, height }: Rectangle, view: Rectangle): Point[] {
  const { beside, below } = newCardGaps;
  const levelX = Math.max(Math.ceil(view.x), Math.min(x, Math.floor(view.x + view.width - newCardSize.width)));
  const levelY = Math.max(Math.ceil(view.y), Math.min(y, Math.floor(view.y + view.height - newCardSize.height)));
  return [
    { x: x + width + beside, y: levelY },
    { x: levelX, y: y + height + below },
    { x: x - newCardSize.width - beside, y: levelY },
    { x: levelX, y: y - newCardSize.height - below },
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
