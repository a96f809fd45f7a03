import { cardMembersOf } from '../../../../shared/contracts/card-data.js';
import type { VevaviNodeDraft } from '../../../../shared/contracts/vevavi.js';
import { isRecord } from '../../../../shared/values/is-record.js';
import { parseJson } from '../../../../shared/values/parse-json.js';
import { agentsEntryPrefix, isAgentsEntry } from '../../../../shared/vevavi/history-entries.js';
import {
  historyDifference,
  isEmptyDifference,
  isFilledBy,
  type VevaviHistoryDifference,
  type VevaviHistoryNode,
  type VevaviRows,
} from '../domain/vevavi-history-difference.js';
import type {
  StoredVevaviHistoryEntry,
  VevaviHistoryAuthor,
  VevaviHistorySnapshot,
} from '../ports/vevavi-history-repository.js';

export interface VevaviHistoryStep {
  /** What the canvas becomes. */
  next: VevaviRows;
  /** What the other stack keeps, so that the step can be taken back. */
  back: VevaviHistoryDifference;
}

type StoredStep = StoredVevaviHistoryEntry['step'];

/** Old entries are dropped without reading them, since each may be as large as the canvas. So their ids tell the author. */
export const historyAuthor = (entryId: string): VevaviHistoryAuthor => (isAgentsEntry(entryId) ? 'agent' : 'user');

/** What the ids begin with of all that the agent does for one order. */
export const prefixOfOrder = (orderedAt: string | undefined) =>
  orderedAt ? `${agentsEntryPrefix}${orderedAt}:` : agentsEntryPrefix;

/** What the id of the entry begins with, so that undo and redo pass it on to the other stack. */
export const prefixOf = (entryId: string) => entryId.slice(0, entryId.lastIndexOf(':') + 1);

/** Tells what the agent has done for one order from all else. */
export function orderOf(entryId: string): string | undefined {
  const prefix = prefixOf(entryId);
  return isAgentsEntry(prefix) && prefix !== agentsEntryPrefix ? prefix : undefined;
}

/** Earlier releases stored the whole canvas, so all of it has to be compared. */
export function isDifference(step: StoredStep): step is VevaviHistoryDifference {
  return 'addedNodeIds' in step;
}

export const isUnseenStep = (step: StoredStep): boolean => isDifference(step) && isEmptyDifference(step);

/**
 * One step of undo or redo. `present` has the rows that the step touches, all of them for a whole one. Nothing is deleted:
 * a node that did not exist then goes into the trash.
 */
export function takeHistoryStep(
  present: VevaviRows,
  stored: StoredStep,
  options: HistoryStepOptions,
): VevaviHistoryStep {
  const step = isDifference(stored) ? stored : touchedBy(stored, present);
  const nodes = new Map(present.nodes);
  for (const node of step.nodes) {
    const presentNode = present.nodes.get(node.id);
    nodes.set(node.id, presentNode ? restoredNode(presentNode, node, step.rewrittenTexts, options) : node);
  }
  // Several pictures of one order stay together, also those that have got cards of their own. So do the relations that have
  // come with them.
  const filledIds = step.nodes.filter((node) => keepsContent(node, nodes, step)).map(({ id }) => id);
  const isPaidFor = (id: string) => options.isPaidFor(nodes.get(id));
  const staying = new Set([
    ...filledIds.filter(isPaidFor),
    ...step.addedNodeIds.filter((id) => filledIds.length > 0 || isPaidFor(id)),
  ]);
  for (const id of step.addedNodeIds) {
    const node = nodes.get(id);
    if (node && !node.trashedAt && !staying.has(id)) nodes.set(id, { ...node, trashedAt: options.timestamp });
  }
  const edges = new Map(present.edges);
  for (const id of step.addedEdgeIds) if (!staying.has(edges.get(id)?.target ?? '')) edges.delete(id);
  for (const edge of step.edges) edges.set(edge.id, edge);
  const next = { nodes, edges };
  return { next, back: withAdditions(historyDifference(present, next), step) };
}

/** Cards that undo has taken away count as added again with redo, so that the next undo treats them as the first did. */
function withAdditions(back: VevaviHistoryDifference, step: VevaviHistoryDifference): VevaviHistoryDifference {
  const taken = new Set(step.takenNodeIds);
  return {
    ...back,
    nodes: back.nodes.filter(({ id }) => !taken.has(id)),
    addedNodeIds: [...back.addedNodeIds, ...back.nodes.flatMap(({ id }) => (taken.has(id) ? [id] : []))],
    takenNodeIds: step.addedNodeIds,
  };
}

/** Whether the step has filled the card, and undo leaves it so. */
function keepsContent(
  card: VevaviHistoryNode,
  nodes: VevaviRows['nodes'],
  step: Pick<VevaviHistoryDifference, 'rewrittenTexts'>,
): boolean {
  const node = nodes.get(card.id);
  return isFilledBy(step, card) && Boolean(node?.currentRevisionId && !node.trashedAt);
}

interface HistoryStepOptions {
  timestamp: string;
  /** Whether a card that was empty is so again. Otherwise it keeps what it has got. */
  isEmptied: (node: VevaviHistoryNode) => boolean;
  /** Whether it shows what was generated for points. That never goes, also where the step made its card as an empty one. */
  isPaidFor: (node: VevaviHistoryNode | undefined) => boolean;
  /** Whether the card's text of this revision is still there. */
  hasText: (nodeId: string, revisionId: string) => boolean;
}

function touchedBy({ nodes, edges, rewrittenTexts = {} }: VevaviHistorySnapshot, present: VevaviRows) {
  const other = {
    nodes: new Map(nodes.map((node) => [node.id, node])),
    edges: new Map(edges.map((edge) => [edge.id, edge])),
  };
  return { ...historyDifference(other, present), rewrittenTexts };
}

function restoredNode(
  present: VevaviHistoryNode,
  stored: VevaviHistoryNode,
  rewrittenTexts: VevaviHistoryDifference['rewrittenTexts'],
  { hasText, timestamp, isEmptied }: HistoryStepOptions,
): VevaviHistoryNode {
  const { id, currentRevisionId } = stored;
  const isUntouched = rewrittenTexts[id] !== undefined && rewrittenTexts[id] === present.currentRevisionId;
  if (isUntouched && !currentRevisionId && isEmptied(present)) return stored;
  // Nothing is lost with it: the tool makes the same picture again, and for nothing.
  if (isUntouched && !currentRevisionId && isImageToolDraft(stored)) return { ...present, trashedAt: timestamp };
  if (isUntouched && currentRevisionId && hasText(id, currentRevisionId)) {
    return { ...stored, filePath: present.filePath };
  }
  if (!isFilledBy({ rewrittenTexts }, stored)) return withPresentFile(present, stored);
  // Its place and size have come with what it shows. They go in first, since the order of the data counts as a difference.
  const { x, y, width, height } = present;
  const dataJson = withMembersOf(present.dataJson, sizeMembers, stored.dataJson);
  return withPresentFile(present, { ...stored, x, y, width, height, dataJson });
}

const sizeMembers = ['width', 'height', 'resizeMode'];

function isImageToolDraft({ dataJson }: VevaviHistoryNode): boolean {
  const data = parseJson(dataJson) as { draft?: VevaviNodeDraft } | undefined;
  return data?.draft?.imageTransform !== undefined;
}

function withPresentFile(present: VevaviHistoryNode, stored: VevaviHistoryNode): VevaviHistoryNode {
  const { filePath, currentRevisionId } = present;
  if (filePath === undefined && currentRevisionId === undefined) return stored;
  if (stored.filePath === undefined || currentRevisionId !== stored.currentRevisionId) {
    // Since then something else has written the file, which has a history of its own. Kind and data belong to its content.
    const dataJson = withMembersOf(stored.dataJson, membersOfCard, present.dataJson);
    // So does the size that pages have measured, as long as nobody has chosen another one.
    const { width, height } = dataJson === present.dataJson ? present : stored;
    return { ...stored, kind: present.kind, filePath, currentRevisionId, dataJson, width, height };
  }
  if (filePath === stored.filePath) return stored;
  return { ...stored, filePath, dataJson: withMembersOf(present.dataJson, membersOfFile, stored.dataJson) };
}

const membersOfCard = cardMembersOf('card');
/** The file may have got another name since. */
const membersOfFile = cardMembersOf('file');

function withMembersOf(source: string, members: readonly string[], target: string): string {
  if (source === target) return target;
  const [given, data] = [source, target].map(parseJson);
  // Damaged data have no members that could be taken over.
  if (!isRecord(given) || !isRecord(data)) return target;
  for (const member of members) {
    if (given[member] === undefined) delete data[member];
    else data[member] = given[member];
  }
  return JSON.stringify(data);
}
