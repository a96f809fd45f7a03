import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { VevaviSight, VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { FlowControl } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { openMapOn } from '../node/open-map.js';
import { nodeElement } from '../rules/node-element.js';
import { onCanvas, onScreen, overlaps, placeOf } from '../rules/rectangles.js';
import { deepEqualIgnoringFunctions as isSame } from './deep-equal.js';
import { isTuckedAway } from './far/far-view.js';
import { edgesBesideMap, type FreeEdges, inPixels } from './room-beside-map.js';

interface FitView {
  minZoom: number;
  maxZoom: number;
  duration?: number;
}

/** Room for tool bars, the titles above cards and the plus beside them, in pixels of the stage. */
const clearOf = { side: 44, top: 84, bottom: 72 } as const;
const usualEdges: FreeEdges = {
  left: clearOf.side,
  right: clearOf.side,
  top: clearOf.top,
  bottom: clearOf.bottom,
};

/** How close the user sees the whole canvas, and from how far away. */
export const wholeZoom = { minZoom: 0.05, maxZoom: 0.96 };

/** Brings the whole canvas into view, beside the map if that is open. */
export async function fitVevavi(flow: FlowControl, stage: HTMLElement, view: FitView): Promise<void> {
  const all = allCards(flow);
  await fitCards(flow, all, view, edgesForWhole(flow, stage, all, view));
}

function edgesForWhole(flow: FlowControl, stage: HTMLElement, all: string[], view: FitView): FreeEdges {
  const map = openMapOn(stage);
  if (!map) return usualEdges;
  const shown = [...new Set(shownFor(flow, all))];
  // The ground of an open group may lie under it.
  const cards = shown.flatMap((id) => {
    const [node, card] = [flow.getNode(id), flow.getInternalNode(id)];
    return card && (node?.data.kind !== 'group' || node.data.collapsed) ? placeOf(card) : [];
  });
  const size = { width: stage.clientWidth, height: stage.clientHeight };
  return edgesBesideMap({ whole: flow.getNodesBounds(shown), cards }, { ...view, stage: size, map, edges: usualEdges });
}

export const allCards = (flow: FlowControl) => flow.getNodes().map(({ id }) => id);

/** Brings a few cards into view, with room around them. */
export async function fitCards(
  flow: FlowControl,
  nodeIds: string[],
  view: FitView,
  edges: FreeEdges = usualEdges,
): Promise<void> {
  const nodes = shownFor(flow, nodeIds).map((id) => ({ id }));
  await flow.fitView({ ...view, nodes, includeHiddenNodes: true, padding: inPixels(edges) });
}

/** What the user sees of these cards: for one in a collapsed group, the group. */
export function shownFor(flow: FlowControl, nodeIds: string[]): string[] {
  return nodeIds.map((id) => {
    const node = flow.getNode(id);
    return node?.parentId && isTuckedAway(node) ? node.parentId : id;
  });
}

/** The part of the canvas in which a card can come without the view moving to it. */
export function boundsInSight({ flow, stage: { current } }: VevaviContext): Rectangle | undefined {
  if (!flow || !current) return undefined;
  const { clientWidth, clientHeight } = current;
  const { side, top, bottom } = clearOf;
  const [width, height] = [Math.max(1, clientWidth - 2 * side), Math.max(1, clientHeight - top - bottom)];
  return onCanvas({ x: side, y: top, width, height }, flow.getViewport());
}

/** All that can be seen of the canvas, but for the room that titles and handles of cards take at its edges. */
export function stageInSight({ flow, stage: { current } }: VevaviContext): VevaviSight['stage'] {
  if (!flow || !current) return undefined;
  const view = flow.getViewport();
  const [width, height] = [Math.max(1, current.clientWidth - 24), Math.max(1, current.clientHeight - 36)];
  return {
    bounds: onCanvas({ x: 12, y: 24, width, height }, view),
    bars: barsOver(current).map((bar) => onCanvas(bar, view)),
  };
}

/**
 * Moves the view no further than is needed to see these cards, and goes back only as far as they need to fit. With another
 * zoom they stay where they are on the screen, and what lies around them stays around them.
 */
export async function bringIntoView(
  flow: FlowControl,
  stage: HTMLElement,
  nodeIds: string[],
  view: Partial<FitView> & { zoom?: number } = {},
): Promise<void> {
  const { zoom: wished = flow.getZoom(), maxZoom = wished, duration = 240 } = view;
  const areMany = nodeIds.length > 1 || nodeIds.some((id) => flow.getNode(id)?.data.kind === 'group');
  const { minZoom = areMany ? wholeZoom.minZoom : wished } = view;
  const zoom = Math.max(minZoom, Math.min(wished, maxZoom, zoomToSee(flow, stage, nodeIds)));
  const cards = flow.getNodesBounds(shownFor(flow, nodeIds));
  const before = flow.getViewport();
  const x = before.x + (cards.x + cards.width / 2) * (before.zoom - zoom);
  const y = before.y + (cards.y + cards.height / 2) * (before.zoom - zoom);
  const { clientWidth, clientHeight } = stage;
  const { side, top, bottom } = clearOf;
  const [left, width] = [x + cards.x * zoom, cards.width * zoom];
  // What lies only too high or too low comes straight up or down.
  const isBeside = zoom !== before.zoom || left < 0 || left + width > clientWidth;
  const move = {
    x: isBeside ? nearestMove(left, width, side, clientWidth - side) : 0,
    y: nearestMove(y + cards.y * zoom, cards.height * zoom, top, clientHeight - bottom),
  };
  if (!move.x && !move.y && zoom === before.zoom) return;
  await flow.setViewport({ x: x + move.x, y: y + move.y, zoom }, { duration });
}

/**
 * Moves the view no further than needed to see all of them, and not at all where a part of one is enough and seen. Then it also
 * goes to one of them only, rather than so far away that all can be seen.
 */
export async function showCards(
  { flow, stage: { current: stage } }: VevaviContext,
  nodeIds: string[],
  isOneEnough = false,
): Promise<void> {
  await appearance(() => nodeIds.every((id) => flow?.getInternalNode(id)?.measured.width));
  if (!flow || !stage) return;
  const shown = shownFor(flow, nodeIds);
  if (isOneEnough && seenCards(flow, stage, shown).length) return;
  if (cardsInView(flow, stage, shown).length === shown.length) return;
  const fit = zoomToSee(flow, stage, nodeIds) >= flow.getZoom();
  const one = isOneEnough && !fit ? nearestCard(flow, stage, nodeIds) : undefined;
  await bringIntoView(flow, stage, one ? [one] : nodeIds);
}

/** The one that is nearest to what the user sees, and rather a card than a group. */
function nearestCard(
  flow: FlowControl,
  { clientWidth: width, clientHeight: height }: HTMLElement,
  nodeIds: string[],
): string | undefined {
  const seen = onCanvas({ x: 0, y: 0, width, height }, flow.getViewport());
  const distance = (id: string) => {
    const card = flow.getNodesBounds(shownFor(flow, [id]));
    const x = Math.max(seen.x - card.x - card.width, card.x - seen.x - seen.width, 0);
    const y = Math.max(seen.y - card.y - card.height, card.y - seen.y - seen.height, 0);
    return Math.hypot(x, y);
  };
  const cards = nodeIds.filter((id) => flow.getNode(id)?.data.kind !== 'group');
  return (cards.length > 0 ? cards : nodeIds).toSorted((one, other) => distance(one) - distance(other))[0];
}

const mostFrames = 30;

/** Cards are drawn some frames after they have come or the view has moved: looks in each until there is something. */
export async function appearance<Value>(look: () => Value | undefined): Promise<Value | undefined> {
  for (let frame = 0; frame < mostFrames; frame += 1) {
    await new Promise(requestAnimationFrame);
    const found = look();
    if (found) return found;
  }
  return undefined;
}

/** How the view has gone along with changes of the user's, the newest last, each with the entry that takes the change back. */
let followed: readonly { entryId: string; from: VevaviViewport; to: VevaviViewport }[] = [];
const mostFollowed = 60;

export function noteFollowed(entryId: string | undefined, from: VevaviViewport, to: VevaviViewport): void {
  if (entryId && !isSame(from, to)) followed = [...followed.slice(1 - mostFollowed), { entryId, from, to }];
}

/** Lets the view go after the last change. It stays under a hand that holds something. */
export async function goAfter({ flow, stage, conversation }: VevaviContext, go: () => Promise<unknown>): Promise<void> {
  if (!flow || stage.current?.matches(':active')) return;
  const from = flow.getViewport();
  await go();
  noteFollowed(conversation?.vevaviHistory.entries[0]?.id, from, flow.getViewport());
}

/** Brings the view back from where it has gone along with these changes, if no hand has moved it since. */
export async function comeBack({ flow, stage }: VevaviContext, takenIds: ReadonlySet<string>): Promise<void> {
  if (!flow || stage.current?.matches(':active')) return;
  let earlier: VevaviViewport | undefined;
  for (const { entryId, from, to } of followed.toReversed()) {
    if (takenIds.has(entryId) && isSame(to, earlier ?? flow.getViewport())) earlier = from;
  }
  if (earlier) await flow.setViewport(earlier, { duration: 240 });
}

/** How far something has to move to lie between the two ends. */
function nearestMove(start: number, length: number, from: number, to: number): number {
  if (start < from || length > to - from) return from - start;
  return Math.min(0, to - (start + length));
}

/** How large cards would be if all of them were brought into view. */
export function zoomToSee(flow: FlowControl, stage: HTMLElement, nodeIds: string[]): number {
  const { width, height } = flow.getNodesBounds(shownFor(flow, nodeIds));
  const { clientWidth, clientHeight } = stage;
  const { side, top, bottom } = clearOf;
  return Math.min((clientWidth - 2 * side) / width, (clientHeight - top - bottom) / height);
}

/** Smaller than this, cards cannot be told apart. */
export const recognisableZoom = 0.3;
const newestCards = 4;

/** Shows all of a canvas that nobody has looked at yet, or its newest cards if the whole would be too small. */
export async function showFirst(flow: FlowControl, stage: HTMLElement): Promise<void> {
  const all = allCards(flow);
  const isLarge = zoomToSee(flow, stage, all) < recognisableZoom;
  await fitCards(flow, isLarge ? all.slice(-newestCards) : all, wholeZoom);
}

/** The cards of which the user sees at least a part. */
export function seenCards(
  flow: FlowControl,
  { clientWidth: width, clientHeight: height }: HTMLElement,
  nodeIds = allCards(flow),
  viewport = flow.getViewport(),
): string[] {
  const seen = onCanvas({ x: 0, y: 0, width, height }, viewport);
  return nodeIds.filter((id) => {
    const [node, card] = [flow.getNode(id), flow.getInternalNode(id)];
    return node && card && !isTuckedAway(node) && overlaps(placeOf(card), seen);
  });
}

/** Whether any card is to be seen. True as well where there is none, or nothing can be seen yet. */
export const isSomethingInView = (flow: FlowControl, stage: HTMLElement, viewport?: VevaviViewport) =>
  flow.getNodes().length === 0 || stage.clientWidth === 0 || seenCards(flow, stage, undefined, viewport).length > 0;

/** What the tools of the canvas cover of the stage. */
const barsOver = ({ clientWidth, clientHeight }: HTMLElement): Rectangle[] => [
  { x: clientWidth / 2 - 150, y: 0, width: 300, height: 52 },
  { x: 0, y: clientHeight - 56, width: 262, height: 56 },
];

/** The cards that are wholly to be seen, with no part behind a tool bar. */
export function cardsInView(flow: FlowControl, stage: HTMLElement, nodeIds: readonly string[]): string[] {
  const [viewport, bars] = [flow.getViewport(), barsOver(stage)];
  const { clientWidth: width, clientHeight: height } = stage;
  return nodeIds.filter((id) => {
    const node = flow.getInternalNode(id);
    const card = node && onScreen(placeOf(node), viewport);
    if (!card || bars.some((bar) => overlaps(card, bar))) return false;
    return card.x >= 0 && card.y >= 0 && card.x + card.width <= width && card.y + card.height <= height;
  });
}

/** Arrow keys move the selected cards only from one that has the focus. */
export function focusSelection({ view, flow, stage }: VevaviContext): void {
  const { selectedNodeIds: nodeIds } = view.getState();
  const [first = nodeIds[0]] = flow && stage.current ? cardsInView(flow, stage.current, nodeIds) : [];
  if (first) nodeElement(first)?.focus({ preventScroll: true });
}
