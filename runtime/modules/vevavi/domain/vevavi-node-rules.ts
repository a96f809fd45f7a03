/*
 * Works out what a request to create, trash, restore, move, resize or measure nodes would change,
 * and changes nothing itself. The functions take the document state as it is and return nodes, ids
 * or changes for the caller to apply. A request that is refused throws before anything is
 * returned, so a batch counts as a whole or not at all. Moves, resizes and measurements leave out
 * what is already so; an empty list of changes means there is nothing to store.
 */
import type { Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import {
  normalizeVevaviNodeResize,
  shapedVevaviNodeSize,
  vevaviNodeResizeBounds,
} from '../../../../shared/vevavi/vevavi-node-geometry.js';
import {
  activeNode,
  distinctIds,
  heldNode,
  requireNode,
  requireNodes,
  type VevaviDocumentNode,
  type VevaviDocumentState,
} from './vevavi-document-state.js';
import { isFinitePoint, positionWithinVevavi } from './vevavi-position.js';

export type NewVevaviNode = Pick<VevaviDocumentNode, 'id' | 'kind' | 'x' | 'y' | 'data'> & Partial<VevaviDocumentNode>;

/**
 * Serves for the size asked for, the size measured and the change that comes back.
 */
export interface VevaviNodeResize extends Size {
  nodeId: string;
}

const idsOf = (nodes: readonly VevaviDocumentNode[]) => nodes.map((node) => node.id);

export function createNodes(
  state: VevaviDocumentState,
  nodes: readonly NewVevaviNode[],
): { nodes: readonly VevaviDocumentNode[] } {
  const created = new Map<string, VevaviDocumentNode>();
  for (const node of nodes) {
    // Trimmed before it is compared, so 'a' and ' a ' clash. The check covers this batch as well
    // as the nodes held in the state.
    const id = node.id.trim();
    if (!id) throw new Error('Vevavi Document Node id must not be empty');
    if (created.has(id) || heldNode(state, id)) {
      throw new Error(`Vevavi Document Node identity is duplicated: ${id}`);
    }
    if (!node.kind.trim()) throw new Error(`Node ${id} kind must not be empty`);
    if (!isFinitePoint(node)) throw new Error(`Node ${id} position is invalid`);
    // What follows the spread overrides it: the trimmed id, and the position rounded and kept
    // within the canvas, so x 10.5 becomes 11. This has to come after the finite check, because
    // clamping lets NaN through. The copy of data is shallow; nested values are still shared with
    // the caller.
    created.set(id, { ...node, id, ...positionWithinVevavi(node), data: { ...node.data } });
  }
  return { nodes: [...created.values()] };
}

/** A group takes its members along. */
export function trashNodes(
  state: VevaviDocumentState,
  nodeIds: readonly string[],
): { targetNodeIds: readonly string[]; changedNodeIds: readonly string[] } {
  const requested = requireNodes(distinctIds(nodeIds), (nodeId) => heldNode(state, nodeId));
  // Only a group that is not yet in the trash takes members along. Trashing one again leaves cards
  // alone that have been restored since.
  const groupIds = new Set(idsOf(requested.filter((node) => node.kind === 'group' && !node.trashedAt)));
  const members = state.nodes.filter((node) => !node.trashedAt && node.groupId && groupIds.has(node.groupId));
  // The Set compares objects, not ids: a member that was also requested itself appears once as
  // long as both lookups yield the same object.
  const targets = [...new Set([...requested, ...members])];
  return { targetNodeIds: idsOf(targets), changedNodeIds: idsOf(targets.filter((node) => !node.trashedAt)) };
}

/**
 * One id that is unknown or not in the trash refuses the whole request. Restoring a group does not
 * bring back its members; they have to be named.
 */
export function restoreNodes(state: VevaviDocumentState, nodeIds: readonly string[]): { nodeIds: readonly string[] } {
  const requested = distinctIds(nodeIds);
  const notInTrash = requested.filter((nodeId) => !heldNode(state, nodeId)?.trashedAt);
  if (notInTrash.length > 0) {
    throw new Error(`Some Nodes are not in Trash or do not exist: ${notInTrash.join(', ')}`);
  }
  return { nodeIds: requested };
}

/** Whether the revision is one of the node's own, the caller has looked up. */
export function selectNodeRevision(
  state: VevaviDocumentState,
  givenNodeId: string,
  givenRevisionId: string,
): { nodeId: string; revisionId: string; changed: boolean } {
  const nodeId = givenNodeId.trim();
  const revisionId = givenRevisionId.trim();
  if (!nodeId || !revisionId) throw new Error('Vevavi Node and Revision identities must not be empty');
  const node = activeNode(state, nodeId);
  if (!node) throw new Error(`Active Vevavi Node does not exist: ${nodeId}`);
  return { nodeId, revisionId, changed: node.currentRevisionId !== revisionId };
}

/** The last position given for a node counts. */
export function moveNodes(
  state: VevaviDocumentState,
  moves: readonly VevaviNodeMove[],
): { changes: readonly VevaviNodeMove[] } {
  // The Map keeps the last move for a node, but at the place where the node was first named.
  const requested = new Map(moves.map((move) => [move.nodeId, move]));
  requireNodes([...requested.keys()], (nodeId) => heldNode(state, nodeId));
  const changes: VevaviNodeMove[] = [];
  // Requested moves come before those derived from them, so a group with an invalid target is
  // reported under its own id rather than that of a member.
  for (const move of [...requested.values(), ...movesOfMembers(state, requested)]) {
    const { nodeId } = move;
    if (!isFinitePoint(move)) throw new Error(`Node ${nodeId} position is invalid`);
    const { x, y } = positionWithinVevavi(move);
    const node = heldNode(state, nodeId)!;
    // Compared after rounding and clamping: a node at 10 that is asked to go to 10.4 does not
    // change.
    if (x !== node.x || y !== node.y) changes.push({ nodeId, x, y });
  }
  return { changes };
}

/** Members go as far as their group was asked to, unless they were given a place of their own. */
function movesOfMembers(
  state: VevaviDocumentState,
  requested: ReadonlyMap<string, VevaviNodeMove>,
): readonly VevaviNodeMove[] {
  const movesByGroup = new Map<string, VevaviNodeMove[]>();
  for (const nodeId of requested.keys()) {
    if (heldNode(state, nodeId)?.kind === 'group') movesByGroup.set(nodeId, []);
  }
  if (movesByGroup.size === 0) return [];
  for (const member of state.nodes) {
    const groupId = member.groupId ?? '';
    const moves = movesByGroup.get(groupId);
    if (!moves || requested.has(member.id)) continue;
    const group = heldNode(state, groupId)!;
    const target = requested.get(groupId)!;
    // The offset comes from the target as given, before rounding. With a group going from 100 to
    // 130.4, a member at 20 gets 50.4, which the caller rounds to 50.
    moves.push({ nodeId: member.id, x: member.x + (target.x - group.x), y: member.y + (target.y - group.y) });
  }
  return [...movesByGroup.values()].flat();
}

export function resizeNode(
  state: VevaviDocumentState,
  { nodeId, width, height }: VevaviNodeResize,
): { changes: readonly VevaviNodeResize[] } {
  const node = requireNode(state, nodeId);
  const wanted = normalizeVevaviNodeResize(width, height, vevaviNodeResizeBounds(node));
  const size = wanted && (shapedVevaviNodeSize(node, wanted) ?? wanted);
  if (!size) throw new Error(`Node ${nodeId} dimensions are invalid`);
  // A collapsed group keeps its size, yet invalid dimensions have thrown by now even for it.
  const keepsSize = node.kind === 'group' && node.data.collapsed === true;
  return { changes: keepsSize || hasSize(node, size) ? [] : [{ nodeId, ...size }] };
}

/**
 * Takes sizes as they were measured, without the bounds and shapes that a resize goes through, and
 * compares them with the stored size alone.
 */
export function measureNodes(
  state: VevaviDocumentState,
  sizes: readonly VevaviNodeResize[],
): { changes: readonly VevaviNodeResize[] } {
  return {
    changes: sizes.filter(({ nodeId, width, height }) => {
      const node = requireNode(state, nodeId);
      return node.width !== width || node.height !== height;
    }),
  };
}

/** A group grows with its members in its data alone, so its stored size may be one that it no longer has. */
function hasSize(node: VevaviDocumentNode, { width, height }: Size): boolean {
  if (node.width !== width || node.height !== height) return false;
  // A group stored 400 wide whose data says 520 does not have the size 400, so resizing it to 400
  // is a change. Where the data names no size, the stored one decides.
  return node.kind !== 'group' || ((node.data.width ?? width) === width && (node.data.height ?? height) === height);
}
