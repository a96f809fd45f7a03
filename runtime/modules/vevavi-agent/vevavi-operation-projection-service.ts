import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { VevaviRelationService } from '../vevavi/application/vevavi-relation-service.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { besideAll, positionWithinVevavi } from '../vevavi/domain/vevavi-position.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import { connectToOperation, type OperationConnectionDeps } from './connect-to-operation.js';
import type { SQLiteVevaviOperationRepository, VevaviOperationWork } from './sqlite-vevavi-operation-repository.js';
import { operationEyebrow, showRunState, showToolCall, updateOperationData } from './vevavi-operation-data.js';

export interface VevaviOperationProjectionServiceDependencies extends OperationConnectionDeps {
  operations: SQLiteVevaviOperationRepository;
  unitOfWork: UnitOfWork;
  relations: Pick<VevaviRelationService, 'connectSourcesToOperation'>;
  host: OperationConnectionDeps['host'] &
    Pick<VevaviHost, 'getVevaviId' | 'validateNodeIds' | 'expandGroupNodeIds' | 'insertNode' | 'copy'>;
  createId: () => string;
}

const operationDistance = 420;

interface NewOperation {
  sourceNodeIds: readonly string[];
  data: VevaviNodeData;
}

/**
 * Cards for work of agents and tools. Pages do not show them and draw relations straight through them: they keep which
 * work led from which cards to which. So it cannot be undone that one was made or brought up to date, and pages do not hear
 * of it. What moves or joins cards that they show is a change of the canvas like any other.
 */
export class VevaviOperationProjectionService {
  readonly #deps: VevaviOperationProjectionServiceDependencies;

  constructor(deps: VevaviOperationProjectionServiceDependencies) {
    this.#deps = deps;
  }

  /** Adds a card for a run that has none of its own. Name it at the creation of the run, in the same unit of work. */
  addRunCard(sessionId: string, { title, sourceNodeIds }: { title: string; sourceNodeIds: readonly string[] }): string {
    const { host } = this.#deps;
    const description = host.copy('vevavi.operation.runDescription');
    return this.#add(host.getVevaviId(sessionId), { sourceNodeIds, data: { title, description } });
  }

  /** The card of a run, whatever its kind, joined to the sources. */
  ensureRunVevaviNode(runId: string, sourceNodeIds: readonly string[] = []): string {
    const { operations, unitOfWork } = this.#deps;
    const run = operations.findRun(runId);
    if (!run) throw new Error('Operation Run does not exist');
    const present = this.#joinPresentCard(run, sourceNodeIds);
    if (present) return present;
    return unitOfWork.run(() => {
      const nodeId = this.addRunCard(run.sessionId, { title: run.title, sourceNodeIds });
      operations.bindRunNode(runId, nodeId);
      this.projectRunStateToVevaviNode(runId);
      return nodeId;
    });
  }

  /** Finds or adds the card of a single tool call. */
  ensureAgentToolCallVevaviNode(stepId: string, sourceNodeIds: readonly string[] = []): string {
    const { operations, unitOfWork, host } = this.#deps;
    const call = operations.findAgentToolCall(stepId);
    if (!call) throw new Error('Agent Tool Call does not exist');
    const present = this.#joinPresentCard(call, sourceNodeIds);
    if (present) return present;
    const { runId, runTitle: title, toolName: tool, detail, progress } = call;
    const description = detail || host.copy('vevavi.operation.stepDescription', { tool });
    const data = { title, description, status: 'running', progress, tool, agentToolCallId: stepId, agentRunId: runId };
    return unitOfWork.run(() => {
      const nodeId = this.#add(host.getVevaviId(call.sessionId), { sourceNodeIds, data });
      operations.bindAgentToolCallNode(stepId, nodeId);
      operations.bindRunNode(runId, nodeId, true);
      return nodeId;
    });
  }

  /** Says that a card was made by the tool call. */
  connectAgentToolCallToNode(stepId: string, nodeId: string): void {
    const { operations, documents, host } = this.#deps;
    const call = operations.findAgentToolCall(stepId);
    if (!call?.nodeId) throw new Error('Agent Tool Call has not created a Vevavi Operation');
    const vevaviId = host.getVevaviId(call.sessionId);
    host.validateNodeIds(vevaviId, [nodeId]);
    const operation = documents.findActiveDocumentNode(vevaviId, call.nodeId);
    if (!operation) throw new Error('Durable Task Operation node does not exist');
    const reason = host.copy('vevavi.reason.connectDurableOutput');
    connectToOperation(this.#deps, { vevaviId, operation, nodeId, side: 'output', reason });
  }

  /** Says that a run began with a card, or has made it. */
  connectRunNode(runId: string, nodeId: string, side: 'input' | 'output'): void {
    const { operations, documents, host } = this.#deps;
    const operationId = this.ensureRunVevaviNode(runId);
    const vevaviId = host.getVevaviId(operations.findRun(runId)!.sessionId);
    const operation = documents.findActiveDocumentNode(vevaviId, operationId);
    if (!operation || !documents.findActiveDocumentNode(vevaviId, nodeId)) {
      throw new Error('Cannot connect a Vevavi node that does not belong to the current Operation');
    }
    const reason = host.copy('vevavi.reason.updateOperationRelations');
    connectToOperation(this.#deps, { vevaviId, operation, nodeId, side, reason });
  }

  /** Brings the card of a run up to date, if it has one of this kind. */
  projectRunStateToVevaviNode(runId: string): void {
    const run = this.#deps.operations.findRun(runId);
    if (run) this.#update(run, (data) => showRunState(data, run));
  }

  /** Joins the change of the tool call. Most calls have no card. */
  updateAgentToolCallVevaviNode(stepId: string): void {
    const call = this.#deps.operations.findAgentToolCall(stepId);
    if (call) this.#update(call, (data) => showToolCall(data, call));
  }

  #update({ sessionId, nodeId }: VevaviOperationWork, change: (data: VevaviNodeData) => void): void {
    const { documents, host } = this.#deps;
    if (nodeId) updateOperationData(documents, host.getVevaviId(sessionId), nodeId, change);
  }

  /** Nothing when the work has no card, or its card lies in the trash. */
  #joinPresentCard({ sessionId, nodeId }: VevaviOperationWork, sourceNodeIds: readonly string[]): string | undefined {
    const { documents, relations, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const card = nodeId ? documents.findActiveDocumentNode(vevaviId, nodeId) : undefined;
    if (card) relations.connectSourcesToOperation(vevaviId, card.id, sourceNodeIds);
    return card?.id;
  }

  #add(vevaviId: string, { sourceNodeIds, data }: NewOperation): string {
    const { host, createId } = this.#deps;
    const sourceIds = host.expandGroupNodeIds(vevaviId, sourceNodeIds);
    const id = createId();
    const place = positionWithinVevavi(this.#nextOperationPosition(vevaviId, sourceIds));
    const provider = host.copy('vevavi.operation.provider');
    host.insertNode({
      vevaviId,
      id,
      kind: 'operation',
      ...place,
      data: { eyebrow: operationEyebrow('running'), ...data, provider },
    });
    for (const source of sourceIds) host.insertEdge(vevaviId, source, id);
    return id;
  }

  /** Right of the sources at their middle height, or right of everything at its top. */
  #nextOperationPosition(vevaviId: string, sourceIds: readonly string[]): Point {
    const { documents } = this.#deps;
    const sources = documents.findDocumentNodes(vevaviId, sourceIds);
    if (sources.length === 0) return besideAll(documents.listActiveDocumentNodes(vevaviId), operationDistance);
    return { x: besideAll(sources, operationDistance).x, y: middleHeight(sources) };
  }
}

const middleHeight = (nodes: readonly VevaviDocumentNode[]) => nodes.reduce((sum, { y }) => sum + y, 0) / nodes.length;
