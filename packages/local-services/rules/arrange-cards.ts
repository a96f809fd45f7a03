import { records } from '../chat/chat-request.js';
import { isRecord, textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { type Frame, isTidy, layOutCards, lineUp, overlap, type PlacedCard } from './lay-out-cards.js';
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
  const { cards, groups, others, relations, nextPage } = view;
  const asked = [...cards, ...groups.flat()];
  // "These two" are clear where there are no others.
  const isUnclear = some !== undefined && nextPage === undefined && asked.length > 0 && numberIn(some) !== asked.length;
  if (isUnclear) return [{ text: say.whichCards }];
  const line = lines.exec(wordsIn(task.events).join('\n'));
  // The frames of their groups go along.
  const elsewhere = others.filter(({ id }) => asked.every((card) => card.id !== id && card.groupId !== id));
  // Somebody has put a group in order whose cards all can be seen.
  const piles = groups.filter((group) =>
    group.some((card) => group.some((other) => card !== other && overlap(card, other))),
  );
  const places = line
    ? lineUp(asked, elsewhere, numberOf(line[1]) ?? 1, line.groups?.column ? 'y' : 'x')
    : [
        ...(isTidy(cards, others) ? [] : layOutCards(cards, relations, others)),
        // Beside a group, others may stand in line with it.
        ...piles.flatMap((pile) => layOutCards(pile, relations, [], widthOf(pile))),
      ];
  return moveCards(task, view, places) ?? [{ text: asked.length > 0 ? say.arranged(asked.length) : say.emptyCanvas }];
}

/** Moves the cards to these places, as soon as the whole canvas has been read. */
function moveCards(task: Task, { nextPage, cards, groups }: CanvasView, places: PlacedCard[]): ChatPart[] | undefined {
  if (nextPage !== undefined) return callTool(task, tools.inspect, { cursor: nextPage, limit: largestPage });
  const asked = new Set(
    resultsOf(sinceLast(task, tools.inspect), tools.move).flatMap((call) =>
      records(call.arguments.positions).map(({ nodeId }) => nodeId),
    ),
  );
  const before = new Map([...cards, ...groups.flat()].map((card) => [card.id, card]));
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
  relations: { source: string; target: string }[];
  /** What the cards may not cover: groups, and cards that were not asked for. */
  others: PlacedCard[];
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
    relations: pages.flatMap((page) =>
      records(page.edges).map((edge) => ({ source: String(edge.source), target: String(edge.target) })),
    ),
    others: [...groups, ...nodes.filter(({ id }) => cards.every((card) => card.id !== id))].map(placedCard),
    nextPage: !last ? 0 : typeof cursor === 'number' ? cursor : undefined,
  };
}

const widthOf = (cards: readonly Frame[]): number =>
  Math.max(...cards.map(({ x, width }) => x + width)) - Math.min(...cards.map(({ x }) => x));

export function placedCard(node: Record<string, unknown>): PlacedCard {
  const { frame } = node;
  const number = (name: string) => (isRecord(frame) && typeof frame[name] === 'number' ? frame[name] : 0);
  const place = { x: number('x'), y: number('y'), width: number('width'), height: number('height') };
  return { id: textMember(node, 'id') ?? '', groupId: textMember(node, 'groupId'), ...place };
}
