/*
 * Lays out the canvas of a session for a tool call and records the effect, so that a repeated call
 * gets the stored outcome. applyLayout compares the request with the frozen hash and opens one
 * synchronous unit of work, in which an earlier record is used or #apply does the work. That asks
 * for the right, checks the request and the limits, arranges the nodes, inserts the record and
 * settles. The record also keeps the algorithm version and a digest of the state that the layout
 * started from.
 */
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { VevaviEdge, VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { WorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import { canonicalToolJson, hashToolJson, type JsonRecord } from '../../kernel/tool-json.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import {
  type AtomicEffectParts,
  assertStoredToolEffect,
  createToolEffectRecord,
  fenceToolEffect,
  settleToolEffect,
  storedToolEffectOutcome,
} from '../../tool-runtime/atomic-tool-effect.js';
import type { DurableTaskAtomicEffectService } from '../../tool-runtime/durable-task-atomic-effect-service.js';
import type { ToolEffectExecution, ToolOutcome } from '../../tool-runtime/tool-effects.js';
import type { VevaviDocumentIdentityService } from '../vevavi/application/vevavi-document-identity-service.js';
import type { VevaviGeometryMeasurementService } from '../vevavi/application/vevavi-geometry-measurement-service.js';
import type { VevaviNodeGeometryMutationService } from '../vevavi/application/vevavi-node-geometry-mutation-service.js';
import { projectVevaviContentEdges } from '../vevavi/domain/project-vevavi-content-edges.js';
import { neededMoves } from '../vevavi/layout/needed-moves.js';
import { computeVevaviLayout } from '../vevavi/layout/vevavi-layout.js';
import { resolveVevaviNodeSize } from '../vevavi/layout/vevavi-node-size.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { SQLiteVevaviLayoutEffectRepository } from './sqlite-vevavi-layout-effect-repository.js';

export const VEVAVI_LAYOUT_AGENT_TOOL_NAME = 'vevavi_auto_layout';
/** Another one may place the same cards elsewhere, so calls that were begun under it are not taken up. */
export const VEVAVI_LAYOUT_ALGORITHM_VERSION = 'dag-grid-v1';

export type VevaviLayoutRequest = {
  scope: 'all' | 'connected' | 'nodes';
  direction: 'horizontal' | 'vertical';
  nodeIds?: string[];
};

export type VevaviLayoutOutcome = {
  /** The nodes that were moved, and the groups that were drawn anew around their members. */
  movedNodeIds: string[];
  /**
   * Sorted, and independent of movement: a selected node that already stood in its place is listed
   * here but not among the moved ones.
   */
  selectedNodeIds: string[];
  componentCount: number;
  bounds: JsonRecord<Rectangle>;
  direction: VevaviLayoutRequest['direction'];
};

export interface VevaviLayoutEffectDependencies extends AtomicEffectParts {
  effects: Pick<SQLiteVevaviLayoutEffectRepository, 'find' | 'insert'>;
  atomicEffects: Pick<DurableTaskAtomicEffectService, 'completeCanaryRun'>;
  documents: Pick<
    VevaviDocumentRepository,
    'countNodes' | 'listActiveNodeKinds' | 'findNodeRecords' | 'listDocumentEdges' | 'readHistory'
  >;
  identity: Pick<VevaviDocumentIdentityService, 'resolveVevaviId' | 'validateNodeIds'>;
  measurements: Pick<VevaviGeometryMeasurementService, 'sizesFor'>;
  geometryMutations: Pick<VevaviNodeGeometryMutationService, 'move'>;
  unitOfWork: UnitOfWork;
  copy: ConversationCopy;
  workspaceCopy: WorkspaceCopy;
}

const subject = 'Vevavi effect';
/** Everything happens in one transaction, while nobody else gets a turn. */
const mostNodes = 500;
const mostEdges = 5000;

/** Arranges a canvas by what was made from what, once for each call. */
export class VevaviLayoutEffectService {
  readonly #deps: VevaviLayoutEffectDependencies;

  constructor(deps: VevaviLayoutEffectDependencies) {
    this.#deps = deps;
  }

  /**
   * Nothing in here is awaited, so the lookup, the move and the record stay within a single turn
   * and a single unit of work.
   */
  applyLayout(execution: ToolEffectExecution, request: VevaviLayoutRequest): ToolOutcome {
    const { effects, ledger, unitOfWork, identity } = this.#deps;
    const vevaviId = identity.resolveVevaviId(execution.sessionId);
    if (hashToolJson('ambrel.tool-input.v1', request) !== execution.inputHash) {
      throw new Error('Vevavi effect request does not match the frozen Tool inputHash');
    }
    return unitOfWork.run(() => {
      const stored = effects.find(execution.effectId);
      if (!stored) return this.#apply(execution, vevaviId, request);
      const requestJson = canonicalToolJson(request);
      // The algorithm version is compared along with the execution and the request, so a record
      // made under another version is not used as the answer.
      assertStoredToolEffect(stored, execution, {
        subject,
        requestJson,
        algorithmVersion: VEVAVI_LAYOUT_ALGORITHM_VERSION,
      });
      return storedToolEffectOutcome(ledger, stored, { subject });
    });
  }

  #apply(execution: ToolEffectExecution, vevaviId: string, request: VevaviLayoutRequest): ToolOutcome {
    const { effects, atomicEffects, documents, copy } = this.#deps;
    // The lease covers one canvas: for the id v1 the key is vevavi:v1:mutation. The same key is
    // used for the fence and for the settlement.
    const resourceKeys = [`vevavi:${vevaviId}:mutation`];
    // The right comes before the checks of the request, so a lost lease is reported first and no
    // layout is computed for a call that may not change anything.
    const { timestamp, binding } = this.#requireRight(execution, resourceKeys);
    this.#checkRequest(vevaviId, request);

    const { result, sourceSnapshotHash } = this.#arrange(vevaviId, request);
    // Without a move this call adds nothing to the history, and its first entry would belong to
    // some earlier change. The list is therefore left empty and the revision id becomes null in
    // the row.
    const [undoEntry] = result.movedNodeIds.length > 0 ? documents.readHistory(vevaviId).entries : [];
    effects.insert({
      ...createToolEffectRecord(execution, { requestJson: canonicalToolJson(request), result, timestamp }),
      algorithmVersion: VEVAVI_LAYOUT_ALGORITHM_VERSION,
      sourceSnapshotHash,
      vevaviRevisionId: undoEntry?.id,
    });
    return settleToolEffect(this.#deps, {
      subject,
      execution,
      binding,
      agentToolCallId: binding.projectedAgentToolCallId,
      resourceKeys,
      result,
      timestamp,
      itemDetail: copy('durable.vevaviEffectAtomic'),
      toolCallDetail: copy('durable.vevaviLayoutCompleted'),
      eventPayload: { source: 'vevavi_effect_broker', effectId: execution.effectId },
      // #requireRight has made sure that the task has a single step, so settling this step can
      // complete the whole run.
      finishTask: (durableTaskId, time) => atomicEffects.completeCanaryRun(durableTaskId, time),
    });
  }

  #requireRight(execution: ToolEffectExecution, resourceKeys: readonly string[]) {
    const { effectGuards, fences } = this.#deps;
    effectGuards.requireRunningReceipt(execution, 'Vevavi effect Receipt identity, manifest, or fence is invalid');
    // Taken once and returned, so that the leases are judged at the same time that the record and
    // the settlement carry.
    const timestamp = Date.now();
    const binding = fenceToolEffect(this.#deps, {
      execution,
      resourceKeys,
      timestamp,
      binding: { modelToolName: VEVAVI_LAYOUT_AGENT_TOOL_NAME, stepKind: 'vevavi_mutation' },
      // A cancelled task is found when it is completed.
      messages: {
        itemLease: 'Durable Task Scheduler lease expired while executing the Vevavi effect',
        resourceLeases: 'Vevavi effect is missing a valid global Vevavi mutation lease',
        binding: 'Vevavi effect parent Agent Run, binding, or projection is stale',
      },
    });
    // The count must be exactly one, because the finishing step completes the run; a second step
    // would be left behind.
    if (fences.countItems(execution.durableTaskId) !== 1) {
      throw new Error('Vevavi effect canary allows only a single-Step Durable Task');
    }
    return { timestamp, binding };
  }

  #checkRequest(vevaviId: string, { scope, nodeIds }: VevaviLayoutRequest): void {
    const { documents, identity } = this.#deps;
    // The limits apply to the whole canvas, even when the request names a few nodes. Exactly 500
    // nodes and 5000 edges still pass; 501 nodes are refused.
    if (documents.countNodes(vevaviId) > mostNodes || documents.listDocumentEdges(vevaviId).length > mostEdges) {
      throw new Error(`Vevavi effect canary supports at most ${mostNodes} nodes and ${mostEdges} edges`);
    }
    // For the whole canvas even an empty nodeIds array is refused, since an array counts as
    // present.
    if (scope === 'all') {
      if (nodeIds) throw new Error('scope=all cannot include nodeIds');
      return;
    }
    // For the other scopes a missing list and an empty one are refused alike, before the ids are
    // checked against the canvas.
    if (!nodeIds?.length) throw new Error(`${scope} must include nodeIds`);
    identity.validateNodeIds(vevaviId, nodeIds);
  }

  /** Makes one change of the canvas, or none when everything stands in its place. */
  #arrange(vevaviId: string, request: VevaviLayoutRequest) {
    const { documents, measurements, geometryMutations, workspaceCopy } = this.#deps;
    const kinds = documents.listActiveNodeKinds(vevaviId);
    // The edges are projected with the kinds of all active nodes, operation cards included; those
    // cards are filtered out of the nodes afterwards.
    const edges = projectVevaviContentEdges(kinds, documents.listDocumentEdges(vevaviId));
    // Nobody sees the cards of agent work, and what lies in the trash keeps its place for its return.
    const shown = kinds.filter(({ kind }) => kind !== 'operation').map(({ id }) => id);
    const nodes = documents.findNodeRecords(vevaviId, shown);
    // The same measured sizes serve the layout and the digest, so the digest describes what the
    // layout really worked with.
    const measuredSizes = measurements.sizesFor(vevaviId, nodes);
    const { positions, ...layout } = computeVevaviLayout({ nodes, edges, options: request, measuredSizes });

    // Compares the computed positions with the present ones and leaves the moves still to be made.
    // An empty list means that the canvas is not touched.
    const moves = neededMoves(nodes, positions);
    const reason = workspaceCopy('vevavi.reason.dependencyLayout');
    // All moves go into one call with one reason. Without moves the empty object leaves delta
    // undefined, and the list of moved ids below becomes empty.
    const { delta } =
      moves.length > 0 ? geometryMutations.move({ sessionOrVevaviId: vevaviId, positions: moves, reason }) : {};
    // Takes the ids from what was really changed, not from the planned moves. Changes that carry
    // no nodeId are skipped.
    const movedNodeIds = delta?.changes.flatMap((change) => ('nodeId' in change ? change.nodeId : [])) ?? [];
    // One node may appear in several changes, so the ids are made unique and sorted: n2, n1, n2
    // becomes n1, n2. The stored result then does not depend on the order of the changes.
    const result: VevaviLayoutOutcome = {
      movedNodeIds: [...new Set(movedNodeIds)].sort(),
      selectedNodeIds: layout.selectedNodeIds.toSorted(),
      componentCount: layout.componentCount,
      bounds: layout.bounds,
      direction: request.direction,
    };
    const sizeOf = (node: VevaviNode) => resolveVevaviNodeSize(node, measuredSizes);
    // The nodes were read before the move, so the digest covers the positions that the layout
    // started from.
    return { result, sourceSnapshotHash: snapshotHash(nodes, edges, sizeOf) };
  }
}

/** The digest of everything that decides where cards go. */
function snapshotHash(
  nodes: readonly VevaviNode[],
  edges: readonly VevaviEdge[],
  sizeOf: (node: VevaviNode) => { width: number; height: number },
): string {
  const placed = nodes.map((node) => {
    // A node without a group gets null instead of undefined, so the field is present in the hashed
    // JSON for each node.
    const { id, kind, groupId = null, position } = node;
    const { width, height } = sizeOf(node);
    return { id, kind, groupId, x: position.x, y: position.y, width, height };
  });
  // Just the two ends of an edge count. Other fields of an edge do not alter the digest, but two
  // edges between the same nodes are both kept.
  const relations = edges.map(({ source, target }) => ({ source, target }));
  // Sorting makes the digest independent of the order in which nodes and edges were read. The NUL
  // character keeps the ends of an edge apart: without it, ab to c and a to bc would have the same
  // key.
  return hashToolJson('ambrel.vevavi-layout-source.v1', {
    nodes: sortedBy(placed, ({ id }) => id),
    edges: sortedBy(relations, ({ source, target }) => `${source}\0${target}`),
  });
}

/**
 * Compares by code units and not by locale, so the order is the same on every machine. The input
 * stays as it is, and values with equal keys keep their order.
 */
function sortedBy<T>(values: readonly T[], keyOf: (value: T) => string): T[] {
  return values.toSorted((one, other) => {
    const [key, otherKey] = [keyOf(one), keyOf(other)];
    return key === otherKey ? 0 : key < otherKey ? -1 : 1;
  });
}
