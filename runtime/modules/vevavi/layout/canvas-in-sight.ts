import type { Point, Rectangle, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviSight } from '../../../../shared/contracts/vevavi.js';
import { newCardGaps, newCardSize } from '../../../../shared/vevavi/new-card-gaps.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { captionRoom, type NewCard, RoomInSight } from '../../../../shared/vevavi/room-in-sight.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { farthestCoordinate } from '../domain/vevavi-position.js';
import { type AroundHand, type Arrangement, fitsInto, grownAlong, isHidden } from './places-at-hand.js';
import { boundsOf, commonOf, grownBy, movedTo, overlapOf } from './rectangles.js';
import { nearestFreePosition, placementGap } from './vevavi-fragment-placement.js';
import { groupBounds, groupEdges, openGroups, unfolded } from './vevavi-group-frames.js';
import { resolveVevaviNodeSize, type VevaviNodeSizes } from './vevavi-node-size.js';

export interface CanvasCard extends Rectangle {
  id: string;
  groupId?: string;
  isText?: boolean;
}

/** What somebody wants who looks for a place. */
export interface Wish {
  card: NewCard;
  /** Where the card would stand in a good order, the best place first. */
  places: readonly [Point, ...Point[]];
  /** The cards to which it belongs. */
  near: readonly CanvasCard[];
}

/** Room beyond a neighbour is near enough. What lies farther from its sources does not seem to belong to them. */
const besideReach = 4 * newCardGaps.beside;
/** A card that lies beside another one, for want of room, may leave the view by a third. */
const leastInSight = 2 / 3;
/** Leaves room for a card below as well, whose title stands above it. */
const gapOutOfSight = 48;

/**
 * A canvas with what is taken on it and the part that the user sees. Each search for a place is a method. Those in sight find
 * nothing while nobody knows that part.
 */
export class CanvasInSight {
  readonly nodes: readonly VevaviDocumentNode[];
  readonly groups: readonly VevaviDocumentNode[];
  /** What a new card stands in order with. The members of a collapsed group are where that is. */
  readonly cards: readonly CanvasCard[];
  readonly #drawnCards: readonly CanvasCard[];
  readonly #measuredSizes: VevaviNodeSizes;
  readonly #sight: VevaviSight | undefined;

  constructor(nodes: readonly VevaviDocumentNode[], measuredSizes: VevaviNodeSizes, sight: VevaviSight | undefined) {
    this.nodes = nodes;
    this.groups = nodes.filter(({ kind }) => kind === 'group');
    this.#measuredSizes = measuredSizes;
    this.#sight = sight;
    const collapsedGroups = this.groups.filter(({ data }) => data.collapsed);
    const collapsed = new Map(collapsedGroups.map((group) => [group.id, groupBounds(group)]));
    // Nobody sees the cards of agent work.
    const content = nodes.filter(({ kind }) => kind !== 'group' && kind !== 'operation');
    const cards = content.map((node) => ({
      id: node.id,
      groupId: node.groupId,
      isText: isTextCard(node),
      x: node.x,
      y: node.y,
      ...resolveVevaviNodeSize(node, measuredSizes),
      ...collapsed.get(node.groupId ?? ''),
    }));
    const growingIds = new Set(content.flatMap(({ id, data }) => (data.draft?.requestedKind === 'text' ? id : [])));
    this.#drawnCards = [
      ...cards
        .filter(({ groupId = '' }) => !collapsed.has(groupId))
        // A text becomes wider while the user writes it.
        .map((card) => (growingIds.has(card.id) ? { ...card, width: Math.max(card.width, newCardSize.width) } : card)),
      ...[...(sight?.stage?.bars ?? []), ...(sight?.hand ? [sight.hand] : [])].map((part) => ({ id: '', ...part })),
    ];
    // A new card belongs beside content. Frames only count while there is nothing else.
    this.cards = cards.length > 0 ? cards : this.groups.map((group) => ({ id: group.id, ...groupBounds(group) }));
  }

  /** The canvas as it is while this card is taken up to be laid elsewhere. */
  without(nodeId: string): CanvasInSight {
    const others = this.nodes.filter(({ id }) => id !== nodeId);
    return new CanvasInSight(others, this.#measuredSizes, this.#sight);
  }

  /** The canvas as it is once this card has that place and size. */
  with(nodeId: string, { x, y, width, height }: Rectangle): CanvasInSight {
    const nodes = this.nodes.map((node) => (node.id === nodeId ? { ...node, x, y } : node));
    return new CanvasInSight(nodes, new Map([...this.#measuredSizes, [nodeId, { width, height }]]), this.#sight);
  }

  /** The canvas as it is while this group is open. */
  withOpenGroup(groupId: string | undefined): CanvasInSight {
    const nodes = this.nodes.map((node) => (node.id === groupId ? unfolded(node) : node));
    return new CanvasInSight(nodes, this.#measuredSizes, this.#sight);
  }

  /**
   * The canvas as if each folded group took the room that it needs when it is open, as one card. What comes outside that does
   * not lie under its members later. Nothing where no group is folded.
   */
  withRoomToUnfold(): CanvasInSight | undefined {
    const folded = this.groups.filter(({ data }) => data.collapsed);
    if (folded.length === 0) return undefined;
    const frames = new Map(folded.map((group) => [group.id, groupBounds(unfolded(group))]));
    const sizes = new Map(this.#measuredSizes);
    const nodes = this.nodes.map((node) => {
      const frame = frames.get(node.groupId ?? '');
      if (!frame) return unfolded(node);
      sizes.set(node.id, frame);
      return { ...node, x: frame.x, y: frame.y, groupId: undefined };
    });
    return new CanvasInSight(nodes, sizes, this.#sight);
  }

  /** The canvas as if the user saw so much more of it on each side that this part of a card there is out of sight. */
  withMoreInSight(part: number, { width, height }: Size): CanvasInSight {
    const sight = this.#sight && {
      ...this.#sight,
      visibleBounds: grownAlong(this.#sight.visibleBounds, part * width, part * height),
    };
    return new CanvasInSight(this.nodes, this.#measuredSizes, sight);
  }

  /** Where a card lies, even if a collapsed group hides it. */
  boundsOf(node: VevaviDocumentNode): Rectangle {
    return { x: node.x, y: node.y, ...resolveVevaviNodeSize(node, this.#measuredSizes) };
  }

  /** The part that the user sees, if anybody knows. */
  get view(): Rectangle | undefined {
    return this.#sight?.visibleBounds;
  }

  get zoom(): number {
    return this.#sight?.zoom ?? 1;
  }

  sees(card: Rectangle): boolean {
    return this.view !== undefined && overlapOf(card, this.view) > 0;
  }

  /** All that a new card could cover. Groups into which it may come are not in its way, but the members are. */
  taken(...openGroupIds: readonly (string | undefined)[]): Rectangle[] {
    return [...this.#drawnCards, ...this.groups.filter(({ id }) => !openGroupIds.includes(id)).map(groupBounds)];
  }

  /**
   * Free room in sight, close to the cards to which the new one belongs: in the group that has all of them, or beside it. What
   * the user makes comes farther away where there is no other room, and only then over the frame of that group.
   */
  roomBeside(wish: Wish): Point | undefined {
    const group = openGroups(this.groups).find(({ id }) => wish.near.every(({ groupId }) => groupId === id));
    const inGroup = this.taken(group?.id);
    const taken = group ? [...inGroup, ...groupEdges(group)] : inGroup;
    // Rather a little farther away than wedged between others.
    const close = this.#roomWithin(besideReach, { ...wish, card: { ...wish.card, isByUser: false } }, taken);
    if (close || !wish.card.isByUser) return close;
    return (
      this.#roomWithin(farthestCoordinate, wish, taken) ??
      (group ? this.#roomWithin(farthestCoordinate, wish, inGroup) : undefined)
    );
  }

  #roomWithin(reach: number, { places, card, near }: Wish, taken: readonly Rectangle[]): Point | undefined {
    if (!this.#sight || near.length === 0) return undefined;
    const { x, y, width, height } = boundsOf(near);
    const [besideX, besideY] = [reach + card.width, reach + card.height];
    const around = { x: x - besideX, y: y - besideY, width: width + 2 * besideX, height: height + 2 * besideY };
    const sight = { ...this.#sight, visibleBounds: commonOf(this.#sight.visibleBounds, around) };
    return new RoomInSight(sight, taken).find(places, card);
  }

  /**
   * Right beside one of these cards, where the new one covers least of others and most of it is in sight. Never upon these:
   * who makes one from another compares them. Nothing where they fill the view.
   */
  leastCoveredBeside(near: readonly Rectangle[], { width, height }: Size): Point | undefined {
    const { view } = this;
    if (!view) return undefined;
    const others: readonly (Rectangle & { isText?: boolean })[] = [
      ...this.#drawnCards,
      ...this.groups.flatMap(groupEdges),
    ];
    const grid = new RectangleGrid(others);
    const covered = (place: Rectangle) =>
      grid.numbersAt(captionRoom(place)).reduce((sum, number) => {
        const other = others[number]!;
        const common = overlapOf(other, captionRoom(place));
        // Half of a photo can still be recognised. Half of a line cannot be read.
        return sum + common * (other.isText ? 4 : 1) + (isHidden(common, other) ? width * height : 0);
      }, 0);
    const rated = near
      .flatMap((source) => placesAround(source, { width, height }))
      .filter((place) => overlapOf(place, view) >= leastInSight * width * height)
      .filter((place) => near.every((source) => overlapOf(source, place) === 0))
      .map((place) => ({ place, rating: covered(place) }));
    const [first, ...rest] = rated;
    return first && rest.reduce((best, one) => (one.rating < best.rating ? one : best), first).place;
  }

  /**
   * Free room for cards that come together, in one of their arrangements, no farther from the hand than they are large.
   */
  roomAtHand(
    arrangements: readonly Arrangement[],
    { taken, besideGroups = [], group }: AroundHand,
  ): Rectangle[] | undefined {
    if (!this.#sight) return undefined;
    let nearest: Rectangle[] | undefined;
    let least = Infinity;
    for (const cards of arrangements) {
      const block = boundsOf(cards);
      const near = grownBy(Math.sqrt(block.width * block.height), block);
      const visibleBounds = commonOf(
        this.#sight.visibleBounds,
        group ? commonOf(near, roomAround(group, block)) : near,
      );
      if (!fitsInto(visibleBounds, block)) continue;
      const place = new RoomInSight({ ...this.#sight, visibleBounds }, [...taken, ...besideGroups]).find([block], {
        ...block,
        isByUser: true,
      });
      const way = place ? Math.hypot(place.x - block.x, place.y - block.y) : Infinity;
      if (!place || way >= least) continue;
      nearest = movedTo(place, cards);
      least = way;
    }
    return nearest;
  }

  /** Free room anywhere in sight, beside `placed` as well. What belongs to cards that lie elsewhere comes there, too. */
  roomInSight({ places, card, near }: Wish, placed: readonly Rectangle[] = []): Point | undefined {
    const isElsewhere = near.length > 0 && !near.some((other) => this.sees(other));
    if (!this.#sight || isElsewhere) return undefined;
    // Close to others, what belongs to none would seem to be a caption.
    const farther = near.length === 0 ? 3 : undefined;
    return new RoomInSight(this.#sight, [...this.taken(), ...placed]).find(places, card, farther);
  }

  /** Free room close to the middle of the view, beside all groups. */
  roomInMiddle(card: NewCard): Point | undefined {
    if (!this.#sight) return undefined;
    const { visibleBounds } = this.#sight;
    const room = new RoomInSight(this.#sight, this.taken());
    const find = (width = card.width) => room.find([inMiddle(visibleBounds, { ...card, width })], { ...card, width });
    return find() ?? find(card.leastWidth);
  }

  /** Close to the middle of the view: where there is room, or else within a group, or else where the card covers least. */
  placeInMiddle(card: NewCard): Point | undefined {
    if (!this.#sight) return undefined;
    const withinGroups = new RoomInSight(this.#sight, [...this.#drawnCards, ...this.groups.flatMap(groupEdges)]);
    const middle = inMiddle(this.#sight.visibleBounds, card);
    return (
      this.roomInMiddle(card) ?? withinGroups.find([middle], card) ?? withinGroups.leastCovered(middle, card) ?? middle
    );
  }

  /** The nearest free place, whether in sight or not. */
  nearestRoom({ places, card, near }: Wish): Point {
    const [place] = places;
    const { view } = this;
    if (!view) return this.#clearOfOthers(place, card);
    if (near.length === 0) return this.#clearOfOthers(notFarFrom(view, place), card);
    const visibleBounds = grownBy(Math.max(view.width, view.height), boundsOf(near));
    const around = new RoomInSight({ visibleBounds, zoom: this.zoom }, this.taken());
    return around.find(places, card) ?? this.#clearOfOthers(place, card);
  }

  /** There, or else at the nearest place with more room. Close to a frame it would look like a member. */
  #clearOfOthers(place: Point, { width, height }: NewCard): Point {
    const wished = { ...place, width, height };
    const cards = new RectangleGrid(this.#drawnCards, placementGap);
    const frames = new RectangleGrid(this.groups.map(groupBounds), gapOutOfSight);
    if (cards.isFree(wished) && frames.isFree(wished)) return place;
    return nearestFreePosition(place, wished, new RectangleGrid(this.taken(), gapOutOfSight), gapOutOfSight);
  }
}

/** Whether it has a text, or is to get one. */
export const isTextCard = ({ kind, data: { draft } }: Pick<VevaviDocumentNode, 'kind' | 'data'>): boolean =>
  kind === 'instruction' && (!draft || draft.requestedKind === 'text');

const inMiddle = ({ x, y, width, height }: Rectangle, card: Size): Point => ({
  x: Math.round(x + (width - card.width) / 2),
  y: Math.round(y + (height - card.height) / 2),
});

/** Where cards can lie whose middle is in the frame. */
function roomAround({ x, y, width, height }: Rectangle, card: Size): Rectangle {
  return {
    x: x - card.width / 2,
    y: y - card.height / 2,
    width: width + card.width,
    height: height + card.height,
  };
}

/** What belongs to no other card does not lead the view far away: then it is the edge of that. */
function notFarFrom(view: Rectangle, place: Point): Point {
  const x = Math.max(view.x, Math.min(place.x, view.x + view.width));
  const y = Math.max(view.y, Math.min(place.y, view.y + view.height));
  const isFar = Math.hypot(place.x - x, place.y - y) > view.width / 2;
  return isFar ? { x, y } : place;
}

/** Places that touch none of the sides but are close to one, first those that are level with the card. */
function placesAround({ x, y, width, height }: Rectangle, card: Size): Rectangle[] {
  const gap = newCardGaps.below / 2;
  const [right, below] = [x + width + gap, y + height + gap];
  const [left, above] = [x - gap - card.width, y - gap - card.height];
  const shares = [0, 1, -1, 2, -2, 3, -3, 4, -4].map((eighths) => eighths / 8);
  return shares.flatMap((share) => {
    const alongX = x + (width - card.width) / 2 + share * (width + card.width);
    const alongY = y + (height - card.height) / 2 + share * (height + card.height);
    return [
      { ...card, x: right, y: alongY },
      { ...card, x: alongX, y: below },
      { ...card, x: left, y: alongY },
      { ...card, x: alongX, y: above },
    ];
  });
}
