import { records } from '../chat/chat-request.js';
import { isRecord, textMember } from '../http/service-route.js';
import type { ChatPart } from '../service-script.js';
import { type Frame, isTidy, layOutCards, type PlacedCard } from './lay-out-cards.js';
import { numberIn } from './numbers.js';
import { type Task, wordsIn } from './task.js';
import { callTool } from './tool-call.js';
import { resultsOf, sinceLast, tools } from './tool-results.js';

const largestPage = 100;

/** Puts the selected cards in order, or all of them: a single one has no order. */
export function arrangeCanvas(task: Task): ChatPart[] {
  const selected = task.canvas.selection.map(({ nodeId }) => nodeId);
  const ids = selected.length > 1 ? selected : undefined;
  const { say, grammar } = task.language;
  const some = ids ? undefined : wordsIn(task.events).find((words) => grammar.someCards.test(words));
  const { cards, others, nextPage } = readCanvas(task, ids);
  // "These two" are clear where there are no others.
  const isUnclear = some !== undefined && nextPage === undefined && cards.length > 0 && numberIn(some) !== cards.length;
  if (isUnclear) return [{ text: say.whichCards }];
  const isDone = nextPage === undefined && isTidy(cards, others);
  const next = isDone ? undefined : arrangeCards(task, ids);
  return next ?? [{ text: cards.length > 0 ? say.arranged(cards.length) : say.emptyCanvas }];
}

/** The next call that brings these cards in order; `undefined` when they are, or when nothing can be done about it. */
export function arrangeCards(task: Task, ids?: readonly string[]): ChatPart[] | undefined {
  const { cards, relations, others, nextPage } = readCanvas(task, ids);
  if (nextPage !== undefined) return callTool(task, tools.inspect, { cursor: nextPage, limit: largestPage });
  const asked = new Set(
    resultsOf(sinceLast(task, tools.inspect), tools.move).flatMap((call) =>
      records(call.arguments.positions).map(({ nodeId }) => nodeId),
    ),
  );
  const places = new Map(cards.map((card) => [card.id, card]));
  const positions = layOutCards(cards, relations, others)
    .filter(({ id, x, y }) => !asked.has(id) && (places.get(id)?.x !== x || places.get(id)?.y !== y))
    .map(({ id, x, y }) => ({ nodeId: id, x, y }));
  return positions.length > 0 ? callTool(task, tools.move, { positions: positions.slice(0, largestPage) }) : undefined;
}

interface CanvasView {
  cards: PlacedCard[];
  relations: { source: string; target: string }[];
  /** What stays where it is: groups with their cards, and cards that were not asked for. */
  others: Frame[];
  /** Where to read on; `undefined` when everything has been read. */
  nextPage: number | undefined;
}

/** The canvas as inspected since the last card was made. */
export function readCanvas(task: Task, ids?: readonly string[]): CanvasView {
  const pages = resultsOf(sinceLast(task, tools.createCard), tools.inspect).map(({ result }) => result);
  const last = pages.at(-1);
  const cursor = isRecord(last?.page) ? last.page.nextCursor : undefined;
  const isMine = (node: Record<string, unknown>) =>
    !node.groupId && (!ids || ids.includes(textMember(node, 'id') ?? ''));
  const nodes = pages.flatMap((page) => records(page.nodes));
  const groups = pages.slice(0, 1).flatMap((page) => records(page.groups));
  return {
    cards: nodes.filter(isMine).map((node) => ({ id: textMember(node, 'id') ?? '', ...frameOf(node) })),
    relations: pages.flatMap((page) =>
      records(page.edges).map((edge) => ({ source: String(edge.source), target: String(edge.target) })),
    ),
    others: [...groups, ...nodes.filter((node) => !isMine(node))].map(frameOf),
    nextPage: !last ? 0 : typeof cursor === 'number' ? cursor : undefined,
  };
}

function frameOf({ frame }: Record<string, unknown>): Frame {
  const number = (name: string) => (isRecord(frame) && typeof frame[name] === 'number' ? frame[name] : 0);
  return { x: number('x'), y: number('y'), width: number('width'), height: number('height') };
}
