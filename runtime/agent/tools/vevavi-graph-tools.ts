/*
 * Gives the agent its tools for linking cards and for setting their places and sizes. Links go
 * straight to the relation service. Explicit moves and the layout share one path, moveNodes, which
 * leaves out cards that the user has moved or deleted, swaps in the places that besideWhatCame
 * proposes, and writes the rest in one call. Resizing has a path of its own, but reports displaced
 * and overlapping cards with the same helpers. Optional keys appear in these answers only when
 * there is something to tell.
 */
import { type Static, Type } from '@sinclair/typebox';
import type { AgentTool } from '../../../packages/agent-loop/index.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeMove, VevaviRelation } from '../../../shared/contracts/vevavi.js';
import { VEVAVI_GROUP_RESIZE_BOUNDS, VEVAVI_TEXT_RESIZE_BOUNDS } from '../../../shared/contracts/vevavi-card-sizes.js';
import type { PlacedElsewhere } from '../../modules/vevavi/application/vevavi-node-geometry-mutation-service.js';
import { refineVevaviLayout } from '../../modules/vevavi/layout/vevavi-layout-refinement.js';
import { unseenText } from '../../modules/vevavi/layout/vevavi-node-size.js';
import { besideWhatCame } from './beside-what-came.js';
import { canvasChangeTool } from './canvas-change-tools.js';
import { overlapsOf } from './card-frame.js';
import { closedObject, listOf, oneOf } from './define-tool.js';
import { partsOfPictures } from './parts-of-pictures.js';
import type { PiRunContext } from './pi-run-context.js';

const nodeId = Type.String({ minLength: 1 });
/**
 * The limit is the same on both sides of 0. It guards the positions that a model names; places
 * computed by the layout do not pass through this schema.
 */
const coordinate = Type.Number({ minimum: -commandLimits.coordinate, maximum: commandLimits.coordinate });
/**
 * Shared by connecting and disconnecting, with 1 to 100 pairs in a call. The pairs are directed: a
 * to b is another relation than b to a.
 */
const relations = listOf(closedObject({ source: nodeId, target: nodeId }), 1, 100);
/**
 * Everything is optional, and nodeIds may also be empty, which refineLayout treats like a missing
 * list.
 */
const layoutParameters = closedObject({
  scope: Type.Optional(oneOf(['all', 'connected', 'nodes'])),
  direction: Type.Optional(oneOf(['horizontal', 'vertical'])),
  nodeIds: Type.Optional(listOf(nodeId, 0, 100)),
});

/** The widest bounds of any Node; each is kept within its own. */
function length(side: 'Width' | 'Height') {
  // The side completes the key of the bound: length('Width') reads minWidth of the text bounds and
  // maxWidth of the group bounds.
  return Type.Number({
    minimum: VEVAVI_TEXT_RESIZE_BOUNDS[`min${side}`],
    maximum: VEVAVI_GROUP_RESIZE_BOUNDS[`max${side}`],
  });
}

/** Tools for how cards are connected, and where they stand. */
export function createVevaviGraphTools(context: PiRunContext): AgentTool[] {
  const { services, sessionId, vevaviId } = context;
  return [
    canvasChangeTool(context, {
      name: 'vevavi_connect',
      label: 'Connect Vevavi Nodes',
      description: 'Connect Vevavi Nodes with directed relationships.',
      promptSnippet: 'Connect Vevavi Nodes',
      parameters: closedObject({ relations }),
      change({ relations: wished }) {
        const { connected } = services.vevaviRelations.connect(sessionId, wished);
        // Both ends must match in their direction, so a new relation from a to b does not make a
        // wished one from b to a count as new.
        const isNew = (relation: VevaviRelation) =>
          connected.some(({ source, target }) => source === relation.source && target === relation.target);
        // What the service does not return as connected was there before. If a to b and b to c are
        // wished and only b to c comes back, the answer lists a to b here.
        const alreadyConnected = wished.filter((relation) => !isNew(relation));
        return { connected, ...(alreadyConnected.length > 0 && { alreadyConnected }) };
      },
    }),
    canvasChangeTool(context, {
      name: 'vevavi_disconnect',
      label: 'Disconnect Vevavi Nodes',
      description: 'Disconnect directed relationships between Vevavi Nodes.',
      promptSnippet: 'Disconnect Vevavi Nodes',
      parameters: closedObject({ relations }),
      change: (args) => services.vevaviRelations.disconnect(sessionId, args.relations),
    }),
    canvasChangeTool(context, {
      name: 'vevavi_move_nodes',
      label: 'Move Vevavi Nodes',
      description: 'Move one or more Vevavi Nodes to explicit positions.',
      promptSnippet: 'Move Vevavi Nodes',
      parameters: closedObject({ positions: listOf(closedObject({ nodeId, x: coordinate, y: coordinate }), 1, 100) }),
      change: ({ positions }) => {
        const reason = services.workspaceCopy('vevavi.reason.agentMove');
        // An explicit move takes the parts of pictures along, which the layout does not ask for.
        return moveNodes(context, positions, { reason, withParts: true });
      },
    }),
    canvasChangeTool(context, {
      name: 'vevavi_resize_node',
      label: 'Resize Vevavi Node',
      description:
        'Resize the displayed dimensions of a Vevavi Node. A picture or film keeps its shape within them: the answer has its size.',
      promptSnippet: 'Resize a Vevavi Node',
      parameters: closedObject({
        nodeId,
        width: length('Width'),
        height: length('Height'),
      }),
      change(args) {
        // A function and not a value, since the card is looked up twice: before the resize for its
        // place, and afterwards for its new state.
        const find = () => services.vevaviDocuments.findActiveDocumentNode(vevaviId, args.nodeId);
        // A card that is not found gets the place 0, 0 here, and the call still goes on to the
        // resize service.
        const { x = 0, y = 0 } = find() ?? {};
        // Asks with the present place and the wished size, as args brings nodeId, width and
        // height. One card goes in, so the first entry is the one that matters; without an entry,
        // position is undefined below.
        const aside = besideWhatCame(context, [{ x, y, ...args }]);
        const resized = services.vevaviNodeGeometryMutations.resize({
          sessionOrVevaviId: sessionId,
          isByAgent: true,
          position: aside[0],
          ...args,
        });
        const node = find();
        const overlapping = overlapsOf({ services, vevaviId }, [args.nodeId]);
        // The order of the spreads matters: withAside comes after resized, so that its merged
        // placedElsewhere replaces the list that the service returned.
        return {
          ...resized,
          ...withAside(resized, aside),
          ...(overlapping.length > 0 && { overlapping }),
          ...(node && unseenText(node)),
        };
      },
    }),
    canvasChangeTool(context, {
      name: 'vevavi_layout',
      label: 'Layout Vevavi',
      description:
        'Apply a lightweight local finish to existing positions: snap to a 24px grid and repair Node collisions without rebuilding semantic layout from dependencies. For Vevavi organization, first use vevavi_inspect, then decide clusters, upstream/downstream placement, and group layout with vevavi_move_nodes. Call this Tool only for final alignment when needed.',
      promptSnippet: 'Refine alignment and repair local collisions',
      parameters: layoutParameters,
      change: (args) => refineLayout(context, args),
    }),
  ];
}

/**
 * Computes places for the cards in scope, drops those that would change nothing, and sends the
 * rest through moveNodes, so that cards moved by the user are respected here too.
 */
function refineLayout(context: PiRunContext, args: Static<typeof layoutParameters>): object {
  const { services, vevaviId } = context;
  // With no scope given, a filled nodeIds leads to the scope 'nodes', and an empty or missing one
  // to 'all'. A scope in args wins, because args is spread last into the options.
  const { direction = 'horizontal', nodeIds = [] } = args;
  // Runs before anything is read or moved. Its result is not used, so a bad id can stop the layout
  // only by an error.
  services.vevaviDocumentIdentity.validateNodeIds(vevaviId, nodeIds);
  // Whoever names cards means these alone.
  const options = { scope: nodeIds.length > 0 ? 'nodes' : 'all', ...args } as const;
  // With the groups, which stand for their members.
  const { nodes, edges } = services.vevaviStateReads.getVevavi(vevaviId, { includeStructureNodes: true });
  const measuredSizes = services.vevaviGeometryMeasurements.sizesFor(vevaviId, nodes);
  // Positions are taken out of the result, so that the answer carries the other findings of the
  // layout but not the whole list of places.
  const { positions, ...layout } = refineVevaviLayout({ nodes, edges, options, measuredSizes });

  const present = new Map(nodes.map(({ id, position }) => [id, position]));
  // Cards that already stand where the layout wants them are no moves. On a canvas that is already
  // aligned, nothing is left, and moveNodes is not called at all.
  const moves = positions.filter((move) => !isAt(present.get(move.nodeId), move));
  const reason = services.workspaceCopy('vevavi.reason.agentLayout');
  const moved = moves.length > 0 ? moveNodes(context, moves, { reason }) : { movedNodeIds: [] };
  return { ...moved, ...layout, direction };
}

/** Cards that the user has moved since the agent last heard of them stay there, and the answer names their places. */
function moveNodes(
  { services, vevaviId, knownCards }: PiRunContext,
  wished: readonly VevaviNodeMove[],
  { reason, withParts = false }: { reason: string; withParts?: boolean },
): {
  movedNodeIds: string[];
  movedAlong?: VevaviNodeMove[];
  movedByUser?: VevaviNodeMove[];
  deletedByUser?: string[];
  overlapping?: [string, string][];
} & PlacedElsewhere {
  const wishedIds = wished.map(({ nodeId }) => nodeId);
  const deletedByUser = knownCards.findDeletedByUser(wishedIds);
  const movedByUser = knownCards.takeMovedByUser(wishedIds);
  // Cards in this set are left out of the move. If a, b and c are wished, a was deleted and b was
  // moved by the user, only c remains in positions.
  const isLeft = new Set([...deletedByUser, ...movedByUser.map(({ nodeId }) => nodeId)]);
  const positions = wished.filter(({ nodeId }) => !isLeft.has(nodeId));
  // Looked up for the remaining positions only, so that a picture which stays where the user put
  // it does not lose its parts to the move.
  const movedAlong = withParts ? partsOfPictures({ services, vevaviId }, positions) : [];
  const aside = besideWhatCame({ services, vevaviId, knownCards }, positions);
  const asideIds = new Set(aside.map(({ nodeId }) => nodeId));
  // A place in aside replaces the wished one of the same card instead of standing next to it. With
  // positions for a and b and an aside place for a, the list is b as wished, a from aside, then
  // the parts.
  const places = [...positions.filter(({ nodeId }) => !asideIds.has(nodeId)), ...aside, ...movedAlong];
  const move = { sessionOrVevaviId: vevaviId, positions: places, reason, isByAgent: true };
  // With no places left, the service is not called, and the empty list keeps the answer in the
  // same shape. Taking movedNodeIds out leaves just what withAside needs.
  const { movedNodeIds, ...moved }: { movedNodeIds: string[] } & PlacedElsewhere =
    places.length > 0 ? services.vevaviNodeGeometryMutations.move(move) : { movedNodeIds: [] };
  // Must follow the move, and starts from the ids that the service reports as moved, not from
  // those that were wished.
  const overlapping = overlapsOf({ services, vevaviId }, movedNodeIds);
  return {
    movedNodeIds,
    ...(movedAlong.length > 0 && { movedAlong }),
    ...withAside(moved, aside),
    ...(movedByUser.length > 0 && { movedByUser }),
    ...(deletedByUser.length > 0 && { deletedByUser }),
    ...(overlapping.length > 0 && { overlapping }),
  };
}

/**
 * Merges two sources of changed places into one list with one word per card from either side. The
 * service wins, as it had the last say: if it tells of a, and aside holds a and b, the result has
 * the place of a from the service and b from aside. With nothing to tell, the key is missing
 * altogether.
 */
function withAside({ placedElsewhere = [] }: PlacedElsewhere, aside: readonly VevaviNodeMove[]): PlacedElsewhere {
  const isTold = ({ nodeId }: VevaviNodeMove) => placedElsewhere.some((place) => place.nodeId === nodeId);
  const all = [...placedElsewhere, ...aside.filter((place) => !isTold(place))];
  return all.length > 0 ? { placedElsewhere: all } : {};
}

/**
 * Only the stored position is rounded: a card at 23.6 counts as standing at 24, while a wished
 * place with a fraction never matches. A card without a known position is not at any place, so its
 * move is kept.
 */
function isAt(position: Point | undefined, place: Point): boolean {
  return position !== undefined && Math.round(position.x) === place.x && Math.round(position.y) === place.y;
}
