export interface Frame {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface PlacedCard extends Frame {
  id: string;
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

const gap = 48;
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
    const whole = stack(
      families(cards, relations).map((family) => blockOf(family, relations, leastRows)),
      wideGap,
    );
    return whole.width <= widest || leastRows >= cards.length ? whole : inRows(leastRows + 1);
  };
  const whole = inRows(1);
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

/** Where the first of the cards stands or, if the area would cover something there, beside or below everything. */
export function cornerFor(cards: readonly Frame[], others: readonly Frame[], area: Omit<Frame, 'x' | 'y'>) {
  if (cards.length === 0) return { x: 0, y: 0 };
  const corner = { x: Math.min(...cards.map(({ x }) => x)), y: Math.min(...cards.map(({ y }) => y)) };
  if (!others.some((other) => overlap({ ...area, ...corner }, other))) return corner;
  const right = Math.max(...others.map(({ x, width }) => x + width)) + wideGap;
  const bottom = Math.max(...others.map(({ y, height }) => y + height)) + wideGap;
  // Whoever knows the cards looks for them near their old places.
  return right - corner.x < bottom - corner.y ? { ...corner, x: right } : { ...corner, y: bottom };
}

/** The cards that lines join, directly or not; those without any line make up the last family. */
function families(cards: readonly PlacedCard[], relations: readonly Relation[]): PlacedCard[][] {
  const family = new Map(cards.map((card) => [card.id, card.id]));
  for (const { source, target } of relations) {
    const [kept, joined] = [family.get(source), family.get(target)];
    if (kept === undefined || joined === undefined) continue;
    for (const [id, name] of family) if (name === joined) family.set(id, kept);
  }
  const byName = new Map<string, PlacedCard[]>();
  for (const card of cards) {
    const name = family.get(card.id) as string;
    byName.set(name, [...(byName.get(name) ?? []), card]);
  }
  const all = [...byName.values()];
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
  const columns: PlacedCard[][] = [];
  for (const card of family) {
    const step = stepOf(card.id);
    columns[step] = [...(columns[step] ?? []), card];
  }
  const leastRows = columns.length > 1 ? longestColumn : rows;
  const blocks = columns.filter(Boolean).map((column) => gridOf(column, leastRows));
  // A line through several of them is straight at half their height.
  const isForked = columns.some((column) => column?.length > 1);
  return row(blocks, wideGap, isForked ? 'middle' : 'top');
}

/** About as many rows as columns, so that long lists stay in view. */
function gridOf(cards: readonly PlacedCard[], leastRows: number): Block {
  const rows = Math.max(leastRows, Math.ceil(Math.sqrt(cards.length)));
  const columns = Array.from({ length: Math.ceil(cards.length / rows) }, (_, index) =>
    cards.slice(index * rows, (index + 1) * rows),
  );
  const single = (card: PlacedCard): Block => ({ ...card, cards: [{ ...card, x: 0, y: 0 }] });
  return row(
    columns.map((column) => stack(column.map(single), gap)),
    gap,
    'top',
  );
}

function stack(blocks: readonly Block[], space: number): Block {
  let height = -space;
  const cards = blocks.flatMap((block) => {
    const top = height + space;
    height = top + block.height;
    return block.cards.map((card) => ({ ...card, y: card.y + top }));
  });
  return { width: Math.max(...blocks.map(({ width }) => width)), height, cards };
}

/** Side by side, with their tops in line or their middles. */
function row(blocks: readonly Block[], space: number, line: 'top' | 'middle'): Block {
  const height = Math.max(...blocks.map((block) => block.height));
  let width = -space;
  const cards = blocks.flatMap((block) => {
    const left = width + space;
    width = left + block.width;
    return block.cards.map((card) => ({
      ...card,
      x: card.x + left,
      y: card.y + (line === 'top' ? 0 : (height - block.height) / 2),
    }));
  });
  return { width, height, cards };
}

export const overlap = (one: Frame, other: Frame): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height;
