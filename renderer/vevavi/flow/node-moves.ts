/*
 * Takes a picture of the canvas when a move begins and, when it ends, turns the final positions
 * into one command. `moveStart` has to come first, because `sendMove` compares with its nodes to
 * find out whether anything moved and where the cards were taken from.
 */
import type { VevaviNode, VevaviNodeMove } from '../../../shared/contracts/vevavi.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { type GeometryChanges, withGeometryChanges } from '../rules/geometry-changes.js';
import { type GroupDropAssignment, nodeMoveCommand } from '../rules/group-assignment.js';
import { deepEqualIgnoringFunctions as isSame } from './deep-equal.js';

/** The canvas as it was when a move began: what arrives meanwhile must not shift the ground under the card. */
export interface MoveStart {
  vevaviId: string;
  sessionId: string;
  nodes: VevaviNode[];
}

export function moveStart({ conversation, geometry }: VevaviContext): MoveStart | undefined {
  if (!conversation) return undefined;
  const { id: sessionId, vevaviId, nodes } = conversation;
  // Geometry changes that the conversation does not hold yet are laid over it, so the start is
  // what the user saw.
  return { vevaviId, sessionId, nodes: withGeometryChanges(nodes, geometry.getState()) };
}

/** A move that ends on another canvas than it began moves nothing. */
export function isStillOpen({ conversation }: VevaviContext, start: MoveStart): boolean {
  return conversation?.vevaviId === start.vevaviId && conversation.id === start.sessionId;
}

export function movedPlaces(positions: VevaviNodeMove[]): GeometryChanges {
  return new Map(positions.map(({ nodeId, x, y }) => [nodeId, { position: { x, y } }]));
}

export async function sendMove(
  { conversation, geometry, ownMoves }: VevaviContext,
  start: MoveStart,
  move: { positions: VevaviNodeMove[]; assignments?: readonly GroupDropAssignment[] },
): Promise<void> {
  const before = new Map(start.nodes.map(({ id, position }) => [id, position]));
  // A card that was not there at the start has no earlier place and counts as moved.
  const isUnmoved = ({ nodeId, x, y }: VevaviNodeMove) => before.get(nodeId)?.x === x && before.get(nodeId)?.y === y;
  if (!move.assignments?.length && move.positions.every(isUnmoved)) return;
  const from = new Map(move.positions.map(({ nodeId }) => [nodeId, { position: before.get(nodeId) }]));
  // Names the starting place only for cards outside groups whose place in the conversation differs
  // from it by now: one taken at (0, 0) that the conversation has at (50, 0) is sent with (0, 0).
  const takenFrom = conversation?.nodes.flatMap(({ id: nodeId, groupId, position: now }) => {
    const taken = from.get(nodeId)?.position;
    return taken && !groupId && !isSame(taken, now) ? { nodeId, ...taken } : [];
  });
  const command = nodeMoveCommand({ sessionId: start.sessionId, ...move, takenFrom });
  const to = movedPlaces(move.positions);
  await ownMoves.make({ from, to }, () => geometry.send([command], to));
}
