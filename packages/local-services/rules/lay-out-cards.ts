import { groupsBy } from './groups-by.js';

export interface Frame {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface PlacedCard extends Frame {
  id: string;
  groupId?: string;
}

interface Relation {
  source: string;
  target: string;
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
 * or, if something else stands there, beside everything.
 */
export function layOutCards(
  cards: readonly PlacedCard[],
  relations: readonly Relation[],
  others: readonly Frame[],
  /** Single cards take no more room than this as long as they can stand below each other. */
  widest = Number.POSITIVE_INFINITY,
): PlacedCard[] {
  if (cards.length === 0) return [];
  const inRows = (leastRows: number): Block => {
    const blocks = families(cards, relations).map((family) => blockOf(family, relations, leastRows));
    const whole = inLine('y', blocks, wideGap);
    return whole.width <= widest || leastRows >= cards.length ? whole : inRows(leastRows + 1);
  };
  return placedFrom(cards, others, inRows(1));
}

/** Places for the cards in rows or columns, in the order in which one reads them. The first one stays. */
export function lineUp(cards: readonly PlacedCard[], others: readonly Frame[], count: number, axis: Axis) {
  const read = inReadingOrder(cards);
  return placedFrom(read.slice(0, 1), others, inLines(axis, linesOf(read, Math.ceil(cards.length / count))));
}

/** Row after row, although the cards of a row may not be quite in line. */
export function inReadingOrder<Card extends Frame>(cards: readonly Card[]): Card[] {
  const above = ({ y }: Frame) => cards.filter((other) => other.y + other.height / 2 < y).length;
  return cards
    .map((card) => ({ card, row: above(card) }))
    .sort((one, other) => one.row - other.row || one.card.x - other.card.x)
    .map(({ card }) => card);
}

function placedFrom(cards: readonly Frame[], others: readonly Frame[], whole: Block): PlacedCard[] {
  const corner = cornerFor(cards, others, whole);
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

/** Where the first of the cards stands or, if the area would cover something there, the nearest place beside or below that. */
function cornerFor(cards: readonly Frame[], others: readonly Frame[], area: Omit<Frame, 'x' | 'y'>) {
  if (cards.length === 0) return { x: 0, y: 0 };
  const corner = { x: Math.min(...cards.map(({ x }) => x)), y: Math.min(...cards.map(({ y }) => y)) };
  const room = { width: area.width + leastGap, height: area.height + leastGap };
  const freeAlong = (axis: Axis, place = corner): typeof corner => {
    const inWay = others.filter((other) => overlap({ ...room, ...place }, other));
    const end = Math.max(...inWay.map((other) => other[axis] + other[sides[axis]]));
    return inWay.length > 0 ? freeAlong(axis, { ...place, [axis]: end + wideGap }) : place;
  };
  const [beside, below] = [freeAlong('x'), freeAlong('y')];
  return beside.x - corner.x < below.y - corner.y ? beside : below;
}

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
