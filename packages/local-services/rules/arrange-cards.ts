import { records } from '../chat/chat-request.js';
import { isRecord, textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { captionsOf, type ReadCard } from './captions.js';
import { type Frame, isTidy, layOutCards, layOutWhole, lineUp, overlap, type PlacedCard } from './lay-out-cards.js';
import { numberIn, numberOf, numeral } from './numbers.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, sinceLast, tools } from './tool-results.js';

const largestPage = 100;
/** Some of the cards, in contrast to all: "these two". */
const someCards = new RegExp(
  `(?<!\\p{L})(?:these|those|both|selected|beiden?|diese|ausgewählt\\p{L}+|ces|sélectionn\\p{L}+|est[ao]s|seleccionad[ao]s|(?:first|last|other|${numeral}) (?:\\w+ )?(?:card|note|picture|image|photo|node|karte|notiz|bild|foto|carte|tarjeta)\\p{L}*)(?!\\p{L})|[这那こそ]の?[两二三四五六七八九几些\\d]|これら|选中|所选|選[ん択]|[两二三四五六七八九几\\d]\\s*[个张](?:卡片|节点|图|照片)`,
  'iu',
);

/** "One row", "two columns": 行 and 排 lie, 列 stands, but 一列に並べる is a row. */
const lines = new RegExp(
  `(${numeral}|(?<!\\p{L})(?:an?|un)(?!\\p{L}))\\s*(?:(?!in )\\p{L}+ )?(?:(?:row|line|reihe|rang|ligne|fila)|[行排]|列に|(?<column>column|spalte|colonne|列))`,
  'iu',
);

/** Puts the selected cards in order, or all of them: a single one has no order. */
export function arrangeCanvas(task: Task): ChatPart[] {
  const selected = task.canvas.selection.map(({ nodeId }) => nodeId);
  const ids = selected.length > 1 ? selected : undefined;
  const { say } = task.language;
  const some = ids ? undefined : wordsIn(task.events).find((words) => someCards.test(words));
  const view = readCanvas(task, ids);
  const { cards, groups, others, relations, inSight, nextPage } = view;
  const asked = [...cards, ...groups.flat()];
  // "These two" are clear where there are no others.
  const isUnclear = some !== undefined && nextPage === undefined && asked.length > 0 && numberIn(some) !== asked.length;
  if (isUnclear) return [{ text: say.whichCards }];
  const line = lines.exec(wordsIn(task.events).join('\n'));
  const captions = captionsOf(view.nodes.map(readCard), relations);
  // Whoever selects a text wants a place for it.
  const alongIds = new Set([...captions.values()].flat().flatMap(({ id }) => (ids?.includes(id) ? [] : id)));
  const stays = ({ id }: PlacedCard) => !alongIds.has(id);
  const along = (id: string) => (captions.get(id) ?? []).filter((card) => !stays(card));
  const withCaptions = (all: PlacedCard[]) => all.filter(stays).map((card) => blockOf(card, along(card.id)));
  const [single, grouped] = [withCaptions(cards), groups.map(withCaptions)];
  const blocks = [...single, ...grouped.flat()];
  // The frames of their groups go along.
  const elsewhere = others.filter(
    (other) => stays(other) && asked.every((card) => card.id !== other.id && card.groupId !== other.id),
  );
  // Somebody has put a group in order whose cards all can be seen.
  const piles = grouped.filter((group) =>
    group.some((card) => group.some((other) => card !== other && overlap(card, other))),
  );
  const around = { others: others.filter(stays), inSight };
  const spreadOut = (pile: PlacedCard[]) => layOutCards(pile, relations, { others: [] }, widthOf(pile));
  const withPile = (frame: PlacedCard) => {
    const pile = piles.find(([card]) => card?.groupId === frame.id);
    return { ...frame, ...(pile && { cards: spreadOut(pile) }) };
  };
  const places = line
    ? lineUp(
        blocks,
        { others: elsewhere, inSight },
        { count: numberOf(line[1]) ?? 1, axis: line.groups?.column ? 'y' : 'x' },
      )
    : isTidy(single, around.others)
      ? // Beside a group, others may stand in line with it.
        piles.flatMap(spreadOut)
      : ids
        ? [...layOutCards(single, relations, around), ...piles.flatMap(spreadOut)]
        : layOutWhole(single, relations, { groups: view.frames.map(withPile), inSight });
  const before = new Map([...blocks, ...view.frames].map((card) => [card.id, card]));
  const withThem = places.flatMap((place) => {
    const { x, y } = before.get(place.id)!;
    const moved = along(place.id).map((card) => ({ ...card, x: card.x + place.x - x, y: card.y + place.y - y }));
    return [place, ...moved];
  });
  return moveCards(task, view, withThem) ?? [{ text: asked.length > 0 ? say.arranged(asked.length) : say.emptyCanvas }];
}

/** A picture with the room that its captions take. */
const blockOf = (card: PlacedCard, captions: readonly Frame[]): PlacedCard => ({
  ...card,
  width: Math.max(card.width, ...captions.map(({ x, width }) => x + width - card.x)),
  height: Math.max(card.height, ...captions.map(({ y, height }) => y + height - card.y)),
});

const readCard = (node: Record<string, unknown>): ReadCard => ({
  ...placedCard(node),
  isText: textMember(node, 'modality') === 'text',
});

/** Moves the cards to these places, as soon as the whole canvas has been read. */
function moveCards(task: Task, { nextPage, nodes, frames }: CanvasView, places: PlacedCard[]): ChatPart[] | undefined {
  if (nextPage !== undefined) return callTool(task, tools.inspect, { cursor: nextPage, limit: largestPage });
  const asked = new Set(
    resultsOf(sinceLast(task, tools.inspect), tools.move).flatMap((call) =>
      records(call.arguments.positions).map(({ nodeId }) => nodeId),
    ),
  );
  const before = new Map([...frames, ...nodes.map(placedCard)].map((card) => [card.id, card]));
  const positions = places
    .filter(({ id, x, y }) => !asked.has(id) && (before.get(id)?.x !== x || before.get(id)?.y !== y))
    .map(({ id, x, y }) => ({ nodeId: id, x, y }));
  return positions.length > 0 ? callTool(task, tools.move, { positions: positions.slice(0, largestPage) }) : undefined;
}

interface CanvasView {
  nodes: Record<string, unknown>[];
  cards: PlacedCard[];
  /** The cards of each group. */
  groups: PlacedCard[][];
  /** Where groups stand. */
  frames: PlacedCard[];
  relations: { source: string; target: string }[];
  /** What the cards may not cover: groups, and cards that were not asked for. */
  others: PlacedCard[];
  /** What the user sees of it, if anybody knows. */
  inSight: Frame | undefined;
  /** Where to read on; `undefined` when everything has been read. */
  nextPage: number | undefined;
}

/** The canvas as inspected since the last card was made. */
export function readCanvas(task: Task, ids?: readonly string[]): CanvasView {
  const pages = resultsOf(sinceLast(task, tools.createCard), tools.inspect).map(({ result }) => result);
  const last = pages.at(-1);
  const cursor = isRecord(last?.page) ? last.page.nextCursor : undefined;
  const nodes = pages.flatMap((page) => records(page.nodes));
  const groups = pages.slice(0, 1).flatMap((page) => records(page.groups));
  const cardsOf = (group?: unknown) =>
    nodes.filter(({ id, groupId }) => groupId === group && (!ids || ids.includes(String(id)))).map(placedCard);
  const cards = cardsOf();
  return {
    nodes,
    cards,
    groups: groups.filter(({ collapsed }) => !collapsed).map(({ id }) => cardsOf(id)),
    frames: groups.map(placedCard),
    relations: pages.flatMap((page) =>
      records(page.edges).map((edge) => ({ source: String(edge.source), target: String(edge.target) })),
    ),
    others: [...groups, ...nodes.filter(({ id }) => cards.every((card) => card.id !== id))].map(placedCard),
    inSight: isRecord(last?.vevavi) ? frameIn(last.vevavi, 'inSight') : undefined,
    nextPage: !last ? 0 : typeof cursor === 'number' ? cursor : undefined,
  };
}

const widthOf = (cards: readonly Frame[]): number =>
  Math.max(...cards.map(({ x, width }) => x + width)) - Math.min(...cards.map(({ x }) => x));

export function placedCard(node: Record<string, unknown>): PlacedCard {
  const place = frameIn(node, 'frame') ?? { x: 0, y: 0, width: 0, height: 0 };
  return { id: textMember(node, 'id') ?? '', groupId: textMember(node, 'groupId'), ...place };
}

function frameIn(record: Record<string, unknown>, member: string): Frame | undefined {
  const frame = record[member];
  if (!isRecord(frame)) return undefined;
  const number = (name: string) => (typeof frame[name] === 'number' ? frame[name] : 0);
  return { x: number('x'), y: number('y'), width: number('width'), height: number('height') };
}
