/*
 * Applies one revision of changes to a canvas and returns a new canvas, without writing to the old
 * one. After the checks of id and revision, the lists go into a `Draft`, each change alters that
 * in the order of the delta, and the finished lists are put into the result. An error in any
 * change ends the whole delta, so no half-applied canvas gets out. Edges are checked against the
 * nodes once at the end, and only if `isConnected` no longer holds.
 */
import type { ArtifactItem } from '../contracts/assets.js';
import { isContentNode } from '../contracts/is-content-node.js';
import type { ActiveVevavi, VevaviEdge, VevaviNode } from '../contracts/vevavi.js';
import type { VevaviChange, VevaviDocumentDelta, VevaviNodeGeometryChange } from '../contracts/vevavi-document.js';
import { layOver } from './lay-over.js';
import { ListDraft } from './list-draft.js';
import { advancesByOne } from './revisioned-delta.js';

/**
 * Thrown when a delta does not start where the canvas stands, as a class of its own so that
 * callers can tell it from a refused change. `expectedRevision` is the revision of the canvas,
 * `receivedRevision` the one the delta starts from.
 */
export class VevaviDocumentDeltaGapError extends Error {
  readonly expectedRevision: number;
  readonly receivedRevision: number;

  constructor(expectedRevision: number, receivedRevision: number) {
    super(`Vevavi delta revision gap: expected ${expectedRevision}, received ${receivedRevision}`);
    this.name = 'VevaviDocumentDeltaGapError';
    this.expectedRevision = expectedRevision;
    this.receivedRevision = receivedRevision;
  }
}

/** The canvas while a delta changes it; the canvas of the caller stays as it is, whatever a change refuses. */
interface Draft extends Pick<ActiveVevavi, 'nodeCount' | 'vevaviView' | 'vevaviHistory'> {
  nodes: ListDraft<VevaviNode>;
  trash: ListDraft<VevaviNode>;
  edges: ListDraft<VevaviEdge>;
  /** Whether every edge is known to end at active nodes. */
  isConnected: boolean;
}

/** Lists of edges that were found to end at these nodes. Moving one node must not check thousands of edges again. */
const connectedNodes = new WeakMap<readonly VevaviEdge[], readonly VevaviNode[]>();

/** The canvas after one committed revision; the same object when the delta is for another canvas or known already. */
export function applyVevaviDocumentDelta(
  vevavi: ActiveVevavi | undefined,
  delta: VevaviDocumentDelta,
): ActiveVevavi | undefined {
  // Also covers a missing canvas, whose id is undefined. This comes before the revision checks, as
  // the revisions of another canvas say nothing about this one.
  if (vevavi?.id !== delta.vevaviId) return vevavi;
  if (!advancesByOne(delta)) throw new Error('Vevavi document delta revision must advance by exactly one');
  if (vevavi.documentRevision === delta.toRevision) return vevavi;
  // With the canvas at 4, the step 3 to 4 has returned above and 4 to 5 goes on. Any other start
  // is a gap, whether earlier or later.
  if (vevavi.documentRevision !== delta.fromRevision) {
    throw new VevaviDocumentDeltaGapError(vevavi.documentRevision, delta.fromRevision);
  }
  const draft = draftOf(vevavi);
  for (const change of delta.changes) applyChange(draft, change);
  // Has to wait for the last change, since an edge may come before its node.
  if (!draft.isConnected) dropLooseEdges(draft);
  const nodes = draft.nodes.finish();
  const edges = draft.edges.finish();
  // The finished lists are remembered as a pair, because `draftOf` compares them by identity when
  // the next delta comes. After a mere move the edge list may be the same object, and is then
  // bound to the new node list.
  connectedNodes.set(edges, nodes);
  const { nodeCount, vevaviView, vevaviHistory } = draft;
  const documentRevision = delta.toRevision;
  return {
    ...vevavi,
    documentRevision,
    nodeCount,
    nodes,
    trash: draft.trash.finish(),
    edges,
    vevaviView,
    vevaviHistory,
  };
}

/**
 * `isConnected` starts true only without edges or for a pair of lists that an earlier delta has
 * returned; otherwise the edges are checked at the end. A `nodeCount` that is no safe integer is
 * replaced by counting.
 */
function draftOf({ nodes, trash = [], edges = [], nodeCount, vevaviView, vevaviHistory }: ActiveVevavi): Draft {
  return {
    nodes: new ListDraft(nodes),
    trash: new ListDraft(trash),
    edges: new ListDraft(edges),
    isConnected: edges.length === 0 || connectedNodes.get(edges) === nodes,
    nodeCount: Number.isSafeInteger(nodeCount) ? nodeCount : countContent(nodes),
    vevaviView,
    vevaviHistory,
  };
}

function applyChange(draft: Draft, change: VevaviChange): void {
  // Geometry changes are the ones without a `type`.
  if (!('type' in change)) {
    changeGeometry(draft, change);
    return;
  }
  switch (change.type) {
    case 'node.upsert':
      upsertNode(draft, change.node, change.beforeNodeId);
      break;
    case 'nodes.trashed':
      trashNodes(draft, change.nodeIds, change.trashedAt);
      break;
    case 'nodes.removed':
      takeNodes(draft, change.nodeIds);
      // A node removed for good may lie on the canvas or in the trash, so both are cleared.
      for (const id of change.nodeIds) draft.trash.remove(id);
      break;
    case 'edge.upsert':
      upsertEdge(draft, change.edge);
      break;
    case 'edges.removed':
      for (const id of change.edgeIds) draft.edges.remove(id);
      break;
    case 'history.replaced':
      replaceHistory(draft, change.vevaviHistory);
      break;
    case 'document.replaced':
      replaceDocument(draft, change);
      break;
    default:
      // `satisfies never` stops compilation when a change type has no case above; the error is for
      // types that turn up only at run time.
      throw new Error(`Vevavi document change is unknown: ${(change satisfies never as { type: string }).type}`);
  }
}

function countContent(nodes: readonly VevaviNode[]): number {
  return nodes.filter(isContentNode).length;
}

function changeGeometry(draft: Draft, change: VevaviNodeGeometryChange): void {
  // Only active nodes are searched: a change for one that is trashed or unknown has no effect.
  const node = draft.nodes.find(change.nodeId);
  if (!node) return;
  const { x, y, width, height, dataSize, dataPatch } = change;
  // A size needs both numbers; a width alone counts as none.
  const size = width === undefined || height === undefined ? undefined : { width, height };
  // The patch is spread last and wins over `dataSize`: heights 200 and 9 give 9 in the data.
  const data = dataSize || dataPatch ? layOver(node.data, { ...dataSize, ...dataPatch?.set }) : node.data;
  draft.nodes.put(layOver(node, { position: { x, y }, size, data }));
}

function upsertNode(draft: Draft, told: VevaviNode, beforeNodeId?: string): void {
  if (told.trashedAt) throw new Error('Vevavi node.upsert must not contain a trashed Node');
  const present = draft.nodes.find(told.id);
  // Must come before the node leaves the trash below, as its known revisions may be found only
  // there.
  const node = withEarlierRevisions(told, present ?? draft.trash.find(told.id));
  const isNew = !present;
  // Pages do not show operations: one that is there is kept up to date, a new one is not added.
  if (!isNew || node.kind !== 'operation') draft.nodes.put(node, beforeNodeId);
  // A node back from the trash counts again, because trashing it had lowered the count.
  if (isNew && isContentNode(node)) draft.nodeCount += 1;
  // Done even for an operation that was not added, so no id is left both active and trashed.
  draft.trash.remove(node.id);
}

/**
 * Completes a revision list that was sent shortened, and drops the flag that says so. Revisions
 * told now win over known ones with the same id: told 5 and known 5, 4, 3 give 5, 4, 3 with the
 * told 5. Without a known node only the told ones remain.
 */
function withEarlierRevisions(node: VevaviNode, known: VevaviNode | undefined): VevaviNode {
  if (!node.file?.omitsEarlierRevisions) return node;
  const { omitsEarlierRevisions, ...file } = node.file;
  const told = new Set(file.revisions.map(({ id }) => id));
  const earlier = known?.file?.revisions.filter(({ id }) => !told.has(id)) ?? [];
  const revisions = [...file.revisions, ...earlier].sort((one, other) => other.number - one.number);
  return { ...node, file: { ...file, revisions } };
}

/** Takes nodes off the canvas, with every relation to them. */
function takeNodes(draft: Draft, nodeIds: readonly string[]): VevaviNode[] {
  const ids = new Set(nodeIds);
  const taken = draft.nodes.take(({ id }) => ids.has(id));
  // Edges go in both directions along with the nodes, which is why `isConnected` need not be reset
  // here.
  draft.edges.take(({ source, target }) => ids.has(source) || ids.has(target));
  // The count may come from the caller and be lower than what is taken, so it stops at 0.
  draft.nodeCount = Math.max(0, draft.nodeCount - countContent(taken));
  return taken;
}

function trashNodes(draft: Draft, nodeIds: readonly string[], trashedAt: string): void {
  for (const node of takeNodes(draft, nodeIds)) {
    // Groups have left the canvas by now but are not kept, and a node already in the trash stays
    // as it lies there.
    if (!isContentNode(node) || draft.trash.find(node.id)) continue;
    const { data } = node;
    const items = data.items?.map(withoutSaving);
    draft.trash.put({ ...node, trashedAt, data: items ? { ...data, items } : data });
  }
}

/** What lies in the trash can be seen, but not saved. */
const withoutSaving = ({ exportToken, downloadable, ...item }: ArtifactItem): ArtifactItem => item;

/**
 * An edge id is bound to its two ends for good. The same ends again change nothing, and the stored
 * edge stays.
 */
function upsertEdge(draft: Draft, edge: VevaviEdge): void {
  const known = draft.edges.find(edge.id);
  if (!known) {
    draft.edges.put(edge);
    // Its nodes may still follow in the same delta.
    draft.isConnected = false;
  } else if (known.source !== edge.source || known.target !== edge.target) {
    throw new Error('Vevavi Edge identity is bound to a different relation');
  }
}

function dropLooseEdges({ nodes, edges }: Draft): void {
  edges.take(({ source, target }) => !nodes.find(source) || !nodes.find(target));
}

function replaceHistory(draft: Draft, history: ActiveVevavi['vevaviHistory']): void {
  const { undoAvailable, redoAvailable, entries } = history;
  // The history is replaced as a whole and not merged, so all three members must be present.
  if (typeof undoAvailable !== 'boolean' || typeof redoAvailable !== 'boolean' || !Array.isArray(entries)) {
    throw new Error('Vevavi History replacement is invalid');
  }
  draft.vevaviHistory = history;
}

/**
 * All checks come before the first assignment. Changes earlier in the same delta are lost with the
 * old lists, while later ones act on the new document.
 */
function replaceDocument(draft: Draft, document: Extract<VevaviChange, { type: 'document.replaced' }>): void {
  const { nodes, trash, edges, nodeCount, vevaviView, vevaviHistory } = document;
  if (!Number.isSafeInteger(nodeCount) || nodeCount < 0) {
    throw new Error('Vevavi document replacement nodeCount is invalid');
  }
  // Checked over both lists together, as an id may not be active and trashed at once.
  if (!haveDistinctIds([...nodes, ...trash])) {
    throw new Error('Vevavi document replacement contains duplicate Node identities');
  }
  if (nodes.some((node) => node.trashedAt) || trash.some((node) => !node.trashedAt)) {
    throw new Error('Vevavi document replacement active and Trash state is invalid');
  }
  if (nodeCount !== countContent(nodes)) {
    throw new Error('Vevavi document replacement nodeCount does not match its content');
  }
  const active = new Set(nodes.map(({ id }) => id));
  if (!haveDistinctIds(edges) || !edges.every(({ source, target }) => active.has(source) && active.has(target))) {
    throw new Error('Vevavi document replacement Edge identity or endpoint is invalid');
  }
  draft.nodes = new ListDraft(nodes);
  draft.trash = new ListDraft(trash);
  draft.edges = new ListDraft(edges);
  // The edges were checked just above, so an edge upsert earlier in the delta no longer calls for
  // a check at the end.
  draft.isConnected = true;
  draft.nodeCount = nodeCount;
  draft.vevaviView = vevaviView;
  draft.vevaviHistory = vevaviHistory;
}

/**
 * A set drops repeats: `a b a` leaves 2 of 3, so the sizes differ.
 */
function haveDistinctIds(entries: readonly { id: string }[]): boolean {
  return new Set(entries.map(({ id }) => id)).size === entries.length;
}
