import { groupsBy } from './groups-by.js';

interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

export interface Frame extends Point, Size {}

export interface PlacedCard extends Frame {
  id: string;
  groupId?: string;
}

interface Relation {
  source: string;
  target: string;
}

export interface Surroundings {
  /** What the cards may not cover. */
  others: readonly Frame[];
  /** What the user sees, if anybody knows. */
  inSight?: Frame;
}

interface Block {
  width: number;
  height: number;
  /** Relative to the block's own corner. */
  cards: PlacedCard[];
}

/** Along which the cards of a line follow each other: those of a row along x, those of a column along y. */
type Axis = 'x' | 'y';
const across = { x: 'y', y: 'x' } as const;
const sides = { x: 'width', y: 'height' } as const;

export const gap = 48;
/** Room for the lines between cards, and between what does not belong together. */
const wideGap = 96;
/** The most cards in a column: a second one beside it would hide the lines that lead to the first. */
const longestColumn = 8;

/**
 * New places for the cards: related ones from left to right as their lines go, single ones below, all where the first card was
 * or, if something else stands there, close by.
 */
export function layOutCards(
  cards: readonly PlacedCard[],
  relations: readonly Relation[],
  around: Surroundings,
  /** Single cards take no more room than this as long as they can stand below each other. */
  widest = Number.POSITIVE_INFINITY,
): PlacedCard[] {
  if (cards.length === 0) return [];
  const inRows = (leastRows: number): Block => {
    const blocks = families(cards, relations).map((family) => blockOf(family, relations, leastRows));
    const whole = inLine('y', blocks, wideGap);
    return whole.width <= widest || leastRows >= cards.length ? whole : inRows(leastRows + 1);
  };
  return placedFrom(cards, around, inRows(1));
}

/** A group goes as one, or its cards alone where these get new places in it. */
export interface Group extends PlacedCard {
  cards?: readonly PlacedCard[];
}

/**
 * New places for all that is on the canvas: blocks of related cards, of single ones and groups, row after row as one reads them
 * now, in about the shape of what the user sees. The whole begins where it did, and stays in sight as far as it can.
 */
export function layOutWhole(
  cards: readonly PlacedCard[],
  relations: readonly Relation[],
  { groups, inSight }: { groups: readonly Group[]; inSight?: Frame },
): PlacedCard[] {
  if (cards.length + groups.length === 0) return [];
  const before = boundsOf([...cards, ...groups]);
  const isSeen = inSight && overlap(before, inSight);
  const room = isSeen ? inSight : before;
  const related = families(cards, relations);
  const fixed = groups.map((group) => ({ place: group, block: groupBlock(group) }));
  const most = Math.ceil(Math.sqrt(cards.length)) + 1;
  const wholes = Array.from({ length: most }, (_, rows) => {
    const loose = related.map((family) => ({ place: boundsOf(family), block: blockOf(family, relations, rows + 1) }));
    const blocks = inReadingOrder([...loose, ...fixed].map(({ place, block }) => ({ ...frameOf(place), block })));
    return inShape(
      blocks.map(({ block }) => block),
      room,
    );
  });
  const whole = wholes.reduce((best, one) => (fitOf(one, room) > fitOf(best, room) ? one : best));
  const within = (axis: Axis) => {
    const [start, end] = [room[axis], room[axis] + room[sides[axis]] - whole[sides[axis]]];
    return Math.max(Math.min(start, end), Math.min(before[axis], Math.max(start, end)));
  };
  const [x, y] = isSeen ? [within('x'), within('y')] : [before.x, before.y];
  return whole.cards.map((card) => ({ ...card, x: Math.round(x + card.x), y: Math.round(y + card.y) }));
}

const frameOf = ({ x, y, width, height }: Frame): Frame => ({ x, y, width, height });

function groupBlock({ cards, ...frame }: Group): Block {
  if (!cards) return { ...frame, cards: [{ ...frame, x: 0, y: 0 }] };
  const { x, y, width, height } = boundsOf(cards);
  const inGroup = cards.map((card) => ({ ...card, x: card.x - x + gap, y: card.y - y + gap }));
  return { width: width + 2 * gap, height: height + 2 * gap, cards: inGroup };
}

/** How large the block could be shown in the room. */
const fitOf = ({ width, height }: Size, room: Size) => Math.min(room.width / width, room.height / height);

/** The blocks in rows, as long as shows them largest in the room. */
function inShape(blocks: readonly Block[], room: Size): Block {
  const wholes = blocks.map((_, index) => {
    const longest = blocks.slice(0, index + 1).reduce((sum, { width }) => sum + width + wideGap, 0);
    const rows: Block[][] = [];
    let length = Number.POSITIVE_INFINITY;
    for (const block of blocks) {
      length += block.width + wideGap;
      if (length > longest) {
        rows.push([]);
        length = block.width + wideGap;
      }
      rows.at(-1)!.push(block);
    }
    return inLine(
      'y',
      rows.map((row) => inLine('x', row, wideGap)),
      wideGap,
    );
  });
  return wholes.reduce((best, one) => (fitOf(one, room) > fitOf(best, room) ? one : best));
}

/** Places for the cards in rows or columns, in the order in which one reads them. Lines that are there stay. */
export function lineUp(
  cards: readonly PlacedCard[],
  { others, inSight }: Surroundings,
  { count, axis }: { count: number; axis: Axis },
): PlacedCard[] {
  const whole = inLines(axis, linesOf(inReadingOrder(cards), Math.ceil(cards.length / count)));
  const inPlace = placedFrom(cards, { others: [] }, whole);
  const areThere = inPlace.every(({ id, x, y }) =>
    cards.some((card) => card.id === id && card.x === x && card.y === y),
  );
  return areThere ? inPlace : placedFrom(cards, { others, inSight }, whole);
}

/** Row after row, although the cards of a row may not be quite in line. */
export function inReadingOrder<Card extends Frame>(cards: readonly Card[]): Card[] {
  const above = ({ y }: Frame) => cards.filter((other) => other.y + other.height / 2 < y).length;
  return cards
    .map((card) => ({ card, row: above(card) }))
    .sort((one, other) => one.row - other.row || one.card.x - other.card.x)
    .map(({ card }) => card);
}

function placedFrom(cards: readonly Frame[], around: Surroundings, whole: Block): PlacedCard[] {
  const corner = cornerFor(cards, around, whole);
  return whole.cards.map((card) => ({ ...card, x: Math.round(corner.x + card.x), y: Math.round(corner.y + card.y) }));
}

/** Room for the title above a card. */
const leastGap = 24;

/** Tells whether all stand clear of each other, and each in line with another one: somebody has given them these places. */
export function isTidy(cards: readonly PlacedCard[], others: readonly Frame[]): boolean {
  return cards.every((card) => {
    const neighbours = cards.filter((other) => other !== card);
    const room = { ...card, width: card.width + leastGap, height: card.height + leastGap };
    const isClear = ![...neighbours, ...others].some((other) => overlap(room, other));
    return isClear && (neighbours.length === 0 || neighbours.some(({ x, y }) => x === card.x || y === card.y));
  });
}

/**
 * Where the cards begin or, if the area would cover something there, the nearest free place: among what the user sees, if they
 * stand there and fit, or else on any side.
 */
function cornerFor(cards: readonly Frame[], { others, inSight }: Surroundings, area: Size): Point {
  if (cards.length === 0) return { x: 0, y: 0 };
  const corner = cornerOf(cards);
  const isSeen = inSight && cards.some((card) => overlap(card, inSight));
  const places = (isSeen && placesInSight(corner, { others, inSight }, area)) || [];
  const [place] = places.length > 0 ? places : placesAround(corner, others, area);
  return place ?? corner;
}

/** The free places within what the user sees, the nearest one first. */
function placesInSight(corner: Point, { others, inSight }: Required<Surroundings>, area: Size): Point[] {
  const seen = others.filter((other) => overlap(other, inSight));
  const along = (axis: Axis): number[] => {
    const side = sides[axis];
    const [least, most] = [inSight[axis], inSight[axis] + inSight[side] - area[side]];
    const beside = seen.flatMap((other) => [other[axis] + other[side] + gap, other[axis] - area[side] - gap]);
    const all = new Set([Math.max(least, Math.min(most, corner[axis])), ...beside]);
    return [...all].filter((place) => place >= least && place <= most);
  };
  const ys = along('y');
  const places = along('x').flatMap((x) => ys.map((y) => ({ x, y })));
  return nearestFirst(corner, places).filter((place) => !seen.some((other) => overlap(withRoom(place, area), other)));
}

/** The first free places on the four sides, the nearest one first. */
function placesAround(corner: Point, others: readonly Frame[], area: Size): Point[] {
  const freeAlong = (axis: Axis, isForwards: boolean, place = corner): Point => {
    const inWay = others.filter((other) => overlap(withRoom(place, area), other));
    if (inWay.length === 0) return place;
    const next = isForwards
      ? Math.max(...inWay.map((other) => other[axis] + other[sides[axis]])) + gap
      : Math.min(...inWay.map((other) => other[axis])) - area[sides[axis]] - gap;
    return freeAlong(axis, isForwards, { ...place, [axis]: next });
  };
  const axes = ['x', 'y'] as const;
  return nearestFirst(
    corner,
    axes.flatMap((axis) => [freeAlong(axis, true), freeAlong(axis, false)]),
  );
}

const withRoom = ({ x, y }: Point, { width, height }: Size): Frame => ({
  x: x - leastGap,
  y: y - leastGap,
  width: width + 2 * leastGap,
  height: height + 2 * leastGap,
});

function nearestFirst(from: Point, places: readonly Point[]): Point[] {
  const wayTo = ({ x, y }: Point) => Math.hypot(x - from.x, y - from.y);
  return places.toSorted((one, other) => wayTo(one) - wayTo(other));
}

export function boundsOf(frames: readonly Frame[]): Frame {
  const { x, y } = cornerOf(frames);
  const [right, bottom] = [frames.map((one) => one.x + one.width), frames.map((one) => one.y + one.height)];
  return { x, y, width: Math.max(...right) - x, height: Math.max(...bottom) - y };
}

const cornerOf = (cards: readonly Point[]): Point => ({
  x: Math.min(...cards.map(({ x }) => x)),
  y: Math.min(...cards.map(({ y }) => y)),
});

/** The cards that lines join, directly or not; those without any line make up the last family. */
function families(cards: readonly PlacedCard[], relations: readonly Relation[]): PlacedCard[][] {
  const family = new Map(cards.map((card) => [card.id, card.id]));
  for (const { source, target } of relations) {
    const [kept, joined] = [family.get(source), family.get(target)];
    if (kept === undefined || joined === undefined) continue;
    for (const [id, name] of family) if (name === joined) family.set(id, kept);
  }
  const all = groupsBy(cards, ({ id }) => family.get(id));
  const single = all.filter(({ length }) => length === 1).flat();
  return [...all.filter(({ length }) => length > 1), ...(single.length > 0 ? [single] : [])];
}

/** One column of cards for each step along the lines. */
function blockOf(family: readonly PlacedCard[], relations: readonly Relation[], rows: number): Block {
  const steps = new Map<string, number>();
  const ids = new Set(family.map(({ id }) => id));
  const stepOf = (id: string): number => {
    const known = steps.get(id);
    if (known !== undefined) return known;
    steps.set(id, 0); // ends the search where lines run in a circle
    const before = relations.filter(({ source, target }) => target === id && source !== id && ids.has(source));
    const step = Math.max(-1, ...before.map(({ source }) => stepOf(source))) + 1;
    steps.set(id, step);
    return step;
  };
  const inSteps = family.toSorted((one, other) => stepOf(one.id) - stepOf(other.id));
  const columns = groupsBy(inSteps, ({ id }) => stepOf(id));
  const leastRows = columns.length > 1 ? longestColumn : rows;
  const blocks = columns.map((column) => {
    // About as many rows as columns, so that long lists stay in view.
    const length = Math.max(leastRows, Math.ceil(Math.sqrt(column.length)));
    return inLines('y', linesOf(column, length));
  });
  // A line through several of them is straight at half their height.
  const isForked = columns.some((column) => column.length > 1);
  return inLine('x', blocks, wideGap, isForked);
}

export const linesOf = <Card>(cards: readonly Card[], length: number): Card[][] =>
  cards.flatMap((_, index) => (index % length === 0 ? [cards.slice(index, index + length)] : []));

/** The cards of a line follow each other along the axis, those of a group together, and the lines stand side by side. */
function inLines(axis: Axis, lines: PlacedCard[][], space = gap): Block {
  const single = (card: PlacedCard): Block => ({ ...card, cards: [{ ...card, x: 0, y: 0 }] });
  const groups = lines.map((line) => groupsBy(line, ({ groupId }) => groupId));
  const blocks = groups.map((line) => line.map((cards) => inLine(axis, cards.map(single), space)));
  const wholeLines = blocks.map((line) => inLine(axis, line, wideGap));
  return inLine(across[axis], wholeLines);
}

/** One after the other along the axis, with their beginnings in line or their middles. */
function inLine(axis: Axis, blocks: readonly Block[], space = gap, isCentered = false): Block {
  const [side, breadth] = [sides[axis], sides[across[axis]]];
  const whole = { width: 0, height: 0, [side]: -space, [breadth]: Math.max(...blocks.map((block) => block[breadth])) };
  const cards = blocks.flatMap((block) => {
    const begin = whole[side] + space;
    const margin = isCentered ? (whole[breadth] - block[breadth]) / 2 : 0;
    whole[side] = begin + block[side];
    return block.cards.map((card) => ({
      ...card,
      [axis]: card[axis] + begin,
      [across[axis]]: card[across[axis]] + margin,
    }));
  });
  return { ...whole, cards };
}

export const overlap = (one: Frame, other: Frame): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height;
