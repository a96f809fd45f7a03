import type { Point, Size } from '../../../../shared/contracts/foundation.js';
import type { VevaviNodeMove } from '../../../../shared/contracts/vevavi.js';
import type { VevaviDocumentDelta } from '../../../../shared/contracts/vevavi-document.js';
import { aggregateRevision } from '../../../kernel/aggregate-revision.js';
import type { UnitOfWork } from '../../../kernel/unit-of-work.js';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { positionWithinVevavi } from '../domain/vevavi-position.js';
import { groupBounds, roomInOrder } from '../layout/vevavi-group-frames.js';
import { resolveVevaviNodeSize, sizeWithWholeText } from '../layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import type { VevaviHost } from '../ports/vevavi-host.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import { groupByPlace } from './group-by-place.js';
import { layOnTop } from './lay-on-top.js';
import {
  countGroupMembers,
  type GroupRefit,
  type GroupRefitDeps,
  groupIdsOf,
  refitVevaviGroups,
} from './refit-vevavi-groups.js';
import { placeOf, storedSize, vevaviGeometryChanges } from './vevavi-geometry-changes.js';
import type { MutateVevavi } from './vevavi-mutation-coordinator.js';

export interface VevaviNodeGeometryMutationServiceDependencies {
  documents: VevaviDocumentRepository;
  unitOfWork: UnitOfWork;
  mutateVevavi: MutateVevavi;
  host: Pick<VevaviHost, 'getVevaviId' | 'clearMeasuredNodeGeometry' | 'measuredVevaviNodeSizes' | 'copy'>;
}

export interface VevaviMoveInput {
  sessionOrVevaviId: string;
  positions: readonly VevaviNodeMove[];
  /** Where undo puts cards that were elsewhere when the user took hold of them. */
  takenFrom?: readonly VevaviNodeMove[];
  /** What the list of changes shows for it. */
  reason?: string;
  /** The revision that the caller saw; the move is refused when the canvas has changed since. */
  expectedRevision?: number;
  /** Frames of groups make room for the cards where they can, also by shrinking around members that were all placed. */
  isByAgent?: boolean;
  /** Cards that are put in order stay in their groups, whose frames grow around them. */
  isInOrder?: boolean;
  /** Cards that come into groups with it, by their ids. */
  joining?: ReadonlyMap<string, string>;
}

export interface VevaviResizeInput extends Size {
  sessionOrVevaviId: string;
  nodeId: string;
  position?: Point;
  /** Set when the card gets as high as its text: that lies on top then, to be read. */
  showsAllText?: boolean;
  isByAgent?: boolean;
}

export interface PlacedElsewhere {
  /** What frames have pushed away, and groups that stand around their members instead of where they were asked to. */
  placedElsewhere?: VevaviNodeMove[];
}

/** Where nodes stand, and how large they are. */
export class VevaviNodeGeometryMutationService {
  readonly #deps: VevaviNodeGeometryMutationServiceDependencies;

  constructor(deps: VevaviNodeGeometryMutationServiceDependencies) {
    this.#deps = deps;
  }

  /** `movedNodeIds` has the members that went along with their group, but not what was pushed out of the way. */
  move({
    sessionOrVevaviId,
    positions,
    takenFrom = [],
    reason,
    expectedRevision,
    isByAgent,
    isInOrder,
    joining = new Map(),
  }: VevaviMoveInput): {
    movedNodeIds: string[];
    revision: number;
    delta?: VevaviDocumentDelta;
  } & PlacedElsewhere {
    const { documents, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    if (expectedRevision !== undefined) aggregateRevision(expectedRevision);
    let placedElsewhere: VevaviNodeMove[] = [];
    const { plan, delta } = mutateVevavi({
      vevaviId,
      read: () => ({ nodes: this.#readMoving(vevaviId, positions) }),
      plan(document) {
        const moved = document.moveNodes(positions, expectedRevision);
        // Frames may have to grow around cards that stay.
        return isInOrder ? { ...moved, toRevision: document.measureNodes([]).toRevision } : moved;
      },
      reason: reason ?? host.copy('vevavi.reason.moveNodes', { count: positions.length }),
      prepare({ changes }) {
        const movedIds = new Set(changes.map(idOfNode));
        const places = takenFrom.filter(({ nodeId }) => movedIds.has(nodeId));
        documents.updateNodePositions(
          vevaviId,
          places.map(({ nodeId, ...place }) => ({ nodeId, ...positionWithinVevavi(place) })),
        );
      },
      write: ({ changes }, { before }) => {
        documents.updateNodePositions(vevaviId, changes);
        const movedIds = changes.map(idOfNode);
        const nodeIds = positions.map(idOfNode);
        const joinedIds = this.#join(vevaviId, joining);
        const { changedNodeIds, pushedAway } = isByAgent
          ? refitVevaviGroups(this.#deps, vevaviId, groupIdsOf(before.nodes), { nodeIds, arePlaced: true, isByAgent })
          : isInOrder
            ? refitVevaviGroups(this.#deps, vevaviId, groupIdsOf(before.nodes), { nodeIds, leastRoom: roomInOrder })
            : nothingRefitted;
        const isByHand = !isByAgent && !isInOrder;
        const regroupedIds = isByHand ? this.#regroup(vevaviId, movedAlone(before.nodes, nodeIds), nodeIds) : [];
        const raisedIds = isByAgent ? [] : layOnTop(documents, vevaviId, { nodeIds: movedIds, before: before.nodes });
        const told = vevaviGeometryChanges(documents, vevaviId, [...movedIds, ...changedNodeIds, ...raisedIds]);
        placedElsewhere = elsewhere(told, { positions, pushedAway });
        return [...told, ...changedVevaviNodeUpserts(documents, vevaviId, [...joinedIds, ...regroupedIds])];
      },
    });
    return {
      movedNodeIds: plan.changes.map(idOfNode),
      revision: plan.toRevision,
      delta,
      ...placedElsewhereOf(placedElsewhere),
    };
  }

  /**
   * Answers the size that the node has afterwards: within the bounds for its kind, in the shape of a single picture, and for
   * a group that an agent resizes around its members. With a position when it was drawn larger to the left or upwards, which
   * also moves it.
   */
  resize({ sessionOrVevaviId, nodeId, position, showsAllText, isByAgent, ...size }: VevaviResizeInput): {
    nodeId: string;
  } & Partial<Size> &
    PlacedElsewhere {
    const { documents, unitOfWork, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const node = documents.findActiveDocumentNode(vevaviId, nodeId);
    // Many cards have never been given the size at which they are drawn. To ask for it changes nothing.
    const drawn = node && { ...node, ...resolveVevaviNodeSize(node, host.measuredVevaviNodeSizes(vevaviId, [node])) };
    const wanted = drawn && !isByAgent ? sizeWithWholeText(drawn, drawn, size) : size;
    let placedElsewhere: VevaviNodeMove[] = [];
    mutateVevavi({
      vevaviId,
      read: () => ({ nodes: drawn ? [drawn] : [] }),
      plan(document) {
        const resized = document.resizeNode({ nodeId, ...wanted });
        const moved = document.moveNodes(position ? [{ nodeId, ...position }] : []);
        const toRevision = Math.max(resized.toRevision, moved.toRevision);
        return { ...resized, toRevision, moves: moved.changes };
      },
      reason: host.copy('vevavi.reason.resizeNode'),
      write: ({ changes, moves }) => {
        for (const { width, height } of changes) {
          // From now on, its words change nothing about its size.
          const data = { ...node!.data, width, height, ...(node!.data.fitsWords && { fitsWords: false }) };
          documents.updateNodeSize({ vevaviId, nodeId, width, height, data });
        }
        documents.updateNodePositions(vevaviId, moves);
        const groupDeps = this.#withoutSizeOf(nodeId);
        const { changedNodeIds, pushedAway } = isByAgent
          ? refitVevaviGroups(groupDeps, vevaviId, groupIdsOf([node!]), { nodeIds: [nodeId], isByAgent })
          : nothingRefitted;
        placedElsewhere = pushedAway;
        // The measured size goes before anybody hears of the change: it is that of the old card.
        unitOfWork.afterCommit(
          () => host.clearMeasuredNodeGeometry(vevaviId, [nodeId]),
          (error) => console.error(`The measured size of Vevavi node ${nodeId} is out of date`, error),
        );
        // Around a frame that the user has drawn, all cards may join or leave the group. A card stays where it belongs.
        const regroupedIds =
          isByAgent || node!.kind !== 'group'
            ? []
            : groupByPlace(this.#deps, vevaviId, {
                nodes: documents.findDocumentNodes(vevaviId, [nodeId]),
                cards: documents.listActiveDocumentNodes(vevaviId),
                before: [node!],
              });
        const placed = { nodeIds: [nodeId], ...(showsAllText ? { before: [node!] } : { areResized: true }) };
        const raisedIds = isByAgent ? [] : layOnTop(documents, vevaviId, placed);
        return [
          ...vevaviGeometryChanges(documents, vevaviId, [nodeId, ...changedNodeIds, ...raisedIds]),
          ...changedVevaviNodeUpserts(documents, vevaviId, regroupedIds),
        ];
      },
    });
    const resized = documents.findActiveDocumentNode(vevaviId, nodeId)!;
    const { width, height } = resized.kind === 'group' ? groupBounds(resized) : { ...drawn, ...storedSize(resized) };
    return { nodeId, width, height, ...placedElsewhereOf(placedElsewhere) };
  }

  /** Whether a card keeps the shape of its picture while it is resized. */
  setResizeMode(
    sessionOrVevaviId: string,
    nodeId: string,
    mode: 'preserve' | 'free',
  ): { nodeId: string; mode: 'preserve' | 'free' } {
    const { documents, mutateVevavi, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    mutateVevavi({
      vevaviId,
      read: () => ({ nodes: documents.findDocumentNodes(vevaviId, [nodeId]) }),
      plan: (document) => document.setNodeResizeMode(nodeId, mode),
      reason: host.copy(mode === 'free' ? 'vevavi.reason.freeAspect' : 'vevavi.reason.lockAspect'),
      write: ({ changes }) => {
        documents.updateNodeDataBatch(vevaviId, changes);
        const nodes = documents.findDocumentNodes(vevaviId, [nodeId]);
        return nodes.map((node) => ({ ...placeOf(node), dataPatch: { set: { resizeMode: mode } } }));
      },
    });
    return { nodeId, mode };
  }

  /** Cards that the user has moved leave groups and join others, but for those that were moved along. */
  #join(vevaviId: string, joining: ReadonlyMap<string, string>): string[] {
    const { documents } = this.#deps;
    documents.updateNodeGroups(
      vevaviId,
      [...joining].map(([nodeId, groupId]) => ({ nodeId, groupId })),
    );
    return [...joining.keys(), ...countGroupMembers(documents, vevaviId, [...new Set(joining.values())])];
  }

  #regroup(vevaviId: string, moved: readonly VevaviDocumentNode[], movedIds: readonly string[]): string[] {
    if (moved.length === 0) return [];
    const cards = this.#deps.documents.findDocumentNodes(
      vevaviId,
      moved.map(({ id }) => id),
    );
    const nodes = this.#listGroups(vevaviId).filter(({ id }) => !movedIds.includes(id));
    return groupByPlace(this.#deps, vevaviId, { nodes, cards, before: moved, areMoved: true });
  }

  #listGroups(vevaviId: string): VevaviDocumentNode[] {
    const { documents } = this.#deps;
    const groups = documents.listActiveNodeKinds(vevaviId).filter(({ kind }) => kind === 'group');
    return documents.findDocumentNodes(
      vevaviId,
      groups.map(({ id }) => id),
    );
  }

  /** Leaves out the measured size of a resized card: until pages have drawn it, that is the size of the old one. */
  #withoutSizeOf(nodeId: string): GroupRefitDeps {
    const { documents, host } = this.#deps;
    return {
      documents,
      host: {
        measuredVevaviNodeSizes: (vevaviId, nodes) =>
          host.measuredVevaviNodeSizes(
            vevaviId,
            nodes.filter(({ id }) => id !== nodeId),
          ),
      },
    };
  }

  /** What the positions are for, and the members that groups among them take along. */
  #readMoving(vevaviId: string, positions: readonly VevaviNodeMove[]): VevaviDocumentNode[] {
    const { documents } = this.#deps;
    const nodeIds = positions.map(({ nodeId }) => nodeId);
    const members = documents.listActiveGroupMembers(vevaviId, nodeIds).map(({ id }) => id);
    return documents.findDocumentNodes(vevaviId, [...nodeIds, ...members]).filter((node) => !node.trashedAt);
  }
}

/** The cards that have not just gone along with their group. */
function movedAlone(nodes: readonly VevaviDocumentNode[], movedIds: readonly string[]): VevaviDocumentNode[] {
  const moved = new Set(movedIds);
  return nodes.filter(({ id, kind, groupId = '' }) => kind !== 'group' && moved.has(id) && !moved.has(groupId));
}

const nothingRefitted: GroupRefit = { resizedGroupIds: [], changedNodeIds: [], pushedAway: [] };

/** What stands neither where it was asked to nor, unasked, where it did. */
function elsewhere(
  places: readonly VevaviNodeMove[],
  { positions, pushedAway }: { positions: readonly VevaviNodeMove[]; pushedAway: readonly VevaviNodeMove[] },
): VevaviNodeMove[] {
  const pushedIds = new Set(pushedAway.map(idOfNode));
  const wanted = new Map(positions.map((move) => [move.nodeId, positionWithinVevavi(move)]));
  const isElsewhere = ({ nodeId, x, y }: VevaviNodeMove) => {
    const place = wanted.get(nodeId);
    return place ? place.x !== x || place.y !== y : pushedIds.has(nodeId);
  };
  return places.filter(isElsewhere).map(({ nodeId, x, y }) => ({ nodeId, x, y }));
}

export const placedElsewhereOf = (placedElsewhere: VevaviNodeMove[]): PlacedElsewhere =>
  placedElsewhere.length > 0 ? { placedElsewhere } : {};

const idOfNode = ({ nodeId }: { nodeId: string }) => nodeId;
