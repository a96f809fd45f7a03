import { isDeepStrictEqual } from 'node:util';
import type { AgentRunStatus, AgentToolCallStatus } from '../../../shared/contracts/agent-execution.js';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import type { VevaviRelationService } from '../vevavi/application/vevavi-relation-service.js';
import type { VevaviDocumentNode } from '../vevavi/domain/vevavi-document.js';
import { positionWithinVevavi } from '../vevavi/domain/vevavi-position.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';
import { connectToOperation, type OperationConnectionDeps } from './connect-to-operation.js';

export interface VevaviOperationServiceDependencies extends OperationConnectionDeps {
  database: SQLiteConnection;
  unitOfWork: UnitOfWork;
  relations: Pick<VevaviRelationService, 'connectSourcesToOperation'>;
  host: OperationConnectionDeps['host'] &
    Pick<VevaviHost, 'getVevaviId' | 'validateNodeIds' | 'expandGroupNodeIds' | 'insertNode' | 'copy'>;
  createId: () => string;
}

interface WorkState {
  id: string;
  sessionId: string;
  nodeId: string | null;
  status: string;
  progress: number;
  detail: string | null;
}
interface RunState extends WorkState {
  title: string;
  toolName: string | null;
}
interface ToolCallState extends WorkState {
  runId: string;
  runTitle: string;
  toolName: string;
  error: string | null;
}

const stateWords: Readonly<Partial<Record<string, string>>> = {
  running: 'LIVE',
  waiting_approval: 'APPROVAL',
  completed: 'COMPLETED',
  failed: 'FAILED',
  cancelled: 'STOPPED',
} satisfies Partial<Record<AgentRunStatus | AgentToolCallStatus, string>>;

const besideSources = 420;
const firstPlace: Point = { x: 170, y: 140 };

interface NewOperation {
  sourceNodeIds: readonly string[];
  data: VevaviNodeData;
}

/**
 * Cards for work of agents and tools. Pages do not show them and draw relations straight through them: they keep which
 * work led from which cards to which. So it cannot be undone that one was made or brought up to date, and pages do not hear
 * of it. What moves or joins cards that they show is a change of the canvas like any other.
 */
export class VevaviOperationService {
  readonly #deps: VevaviOperationServiceDependencies;

  constructor(deps: VevaviOperationServiceDependencies) {
    this.#deps = deps;
  }

  /** For a run that has no card of its own. Name it at the creation of the run, in the same unit of work. */
  addRunCard(sessionId: string, { title, sourceNodeIds }: { title: string; sourceNodeIds: readonly string[] }): string {
    const { host } = this.#deps;
    const description = host.copy('vevavi.operation.runDescription');
    return this.#add(host.getVevaviId(sessionId), { sourceNodeIds, data: { title, description } });
  }

  /** The card of a run, whatever its kind, joined to the sources. */
  ensureRunVevaviNode(runId: string, sourceNodeIds: readonly string[] = []): string {
    const { database, unitOfWork } = this.#deps;
    const run = this.#findRun(runId);
    if (!run) throw new Error('Operation Run does not exist');
    const present = this.#joinPresentCard(run, sourceNodeIds);
    if (present) return present;
    return unitOfWork.run(() => {
      const nodeId = this.addRunCard(run.sessionId, { title: run.title, sourceNodeIds });
      database.prepare('UPDATE agent_runs SET node_id = ? WHERE id = ?').run(nodeId, runId);
      this.showRun(runId);
      return nodeId;
    });
  }

  /** The same for a single tool call. */
  ensureAgentToolCallVevaviNode(stepId: string, sourceNodeIds: readonly string[] = []): string {
    const { unitOfWork, host } = this.#deps;
    const call = this.#findToolCall('step.id = ?', stepId);
    if (!call) throw new Error('Agent Tool Call does not exist');
    const present = this.#joinPresentCard(call, sourceNodeIds);
    if (present) return present;
    const { runId, runTitle: title, toolName: tool, detail, progress } = call;
    const description = detail || host.copy('vevavi.operation.stepDescription', { tool });
    const data = { title, description, status: 'running', progress, tool, agentToolCallId: stepId, agentRunId: runId };
    return unitOfWork.run(() => {
      const nodeId = this.#add(host.getVevaviId(call.sessionId), { sourceNodeIds, data });
      this.#bind(nodeId, runId, stepId);
      return nodeId;
    });
  }

  /** Says that a card was made by the tool call. */
  connectAgentToolCallToNode(stepId: string, nodeId: string): void {
    const { documents, host } = this.#deps;
    const call = this.#findToolCall('step.id = ?', stepId);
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
    const { documents, host } = this.#deps;
    const operationId = this.ensureRunVevaviNode(runId);
    const vevaviId = host.getVevaviId(this.#findRun(runId)!.sessionId);
    const operation = documents.findActiveDocumentNode(vevaviId, operationId);
    if (!operation || !documents.findActiveDocumentNode(vevaviId, nodeId)) {
      throw new Error('Cannot connect a Vevavi node that does not belong to the current Operation');
    }
    const reason = host.copy('vevavi.reason.updateOperationRelations');
    connectToOperation(this.#deps, { vevaviId, operation, nodeId, side, reason });
  }

  /** Brings the card of a run up to date, if it has one of this kind. */
  showRun(runId: string): void {
    const run = this.#findRun(runId);
    if (run?.nodeId) this.#update(run, run.nodeId, (data) => showRunState(data, run));
  }

  /** Joins the change of the tool call. Most calls have no card. */
  updateAgentToolCallVevaviNode(stepId: string): void {
    const call = this.#findToolCall('step.id = ?', stepId);
    if (call?.nodeId) this.#update(call, call.nodeId, (data) => showToolCall(data, call));
  }

  /** After cards were thrown away or brought back: those that are there are bound to their work again. */
  reconcile(sessionOrVevaviId: string): void {
    const { database, unitOfWork, documents, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionOrVevaviId);
    const cards = database
      .prepare<[string], { id: string; isActive: number }>(
        `SELECT id, trashed_at IS NULL AS isActive FROM vevavi_nodes
         WHERE vevavi_id = ? AND kind = 'operation' ORDER BY rowid`,
      )
      .all(vevaviId);
    if (cards.length === 0) return;
    const nodes = new Map(
      documents
        .findDocumentNodes(
          vevaviId,
          cards.map(({ id }) => id),
        )
        .map((node) => [node.id, node]),
    );
    unitOfWork.run(() => {
      for (const { id, isActive } of cards) {
        const { agentRunId, agentToolCallId } = nodes.get(id)!.data;
        const run = typeof agentRunId === 'string' ? this.#findRun(agentRunId) : undefined;
        const ownRun = run && host.getVevaviId(run.sessionId) === vevaviId ? run : undefined;
        if (!isActive) {
          if (ownRun) this.#release(ownRun.id, id);
          continue;
        }
        // Both are looked up through the run: tool calls have no index of their own for cards.
        const call =
          ownRun &&
          (this.#findToolCall('step.run_id = ? AND step.id = ?', ownRun.id, String(agentToolCallId)) ??
            this.#findToolCall('step.run_id = ? AND step.vevavi_node_id = ?', ownRun.id, id));
        if (ownRun) this.#bind(id, ownRun.id, call?.id);
        this.#update({ sessionId: vevaviId }, id, (data) => {
          delete data.agentToolCallId;
          delete data.agentRunId;
          if (ownRun) showRunState(data, ownRun);
          if (call) showToolCall(data, call);
        });
      }
    });
  }

  /** Nothing when the work has no card, or its card lies in the trash. */
  #joinPresentCard({ sessionId, nodeId }: WorkState, sourceNodeIds: readonly string[]): string | undefined {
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
    const place = positionWithinVevavi(this.#nextPosition(vevaviId, sourceIds));
    const provider = host.copy('vevavi.operation.provider');
    host.insertNode({
      vevaviId,
      id,
      kind: 'operation',
      ...place,
      data: { eyebrow: eyebrow('running'), ...data, provider },
    });
    for (const source of sourceIds) host.insertEdge(vevaviId, source, id);
    return id;
  }

  /** Right of the sources at their middle height, or right of everything at its top. */
  #nextPosition(vevaviId: string, sourceIds: readonly string[]): Point {
    const { documents } = this.#deps;
    const sources = documents.findDocumentNodes(vevaviId, sourceIds);
    const beside = sources.length > 0 ? sources : documents.listActiveDocumentNodes(vevaviId);
    if (beside.length === 0) return firstPlace;
    return {
      x: beside.reduce((right, { x }) => Math.max(right, x), -Infinity) + besideSources,
      y: sources.length > 0 ? middleHeight(sources) : beside.reduce((top, { y }) => Math.min(top, y), Infinity),
    };
  }

  #bind(nodeId: string, runId: string, toolCallId: string | undefined): void {
    const { database } = this.#deps;
    database.prepare('UPDATE agent_runs SET node_id = ? WHERE id = ? AND node_id IS NULL').run(nodeId, runId);
    if (toolCallId === undefined) return;
    database.prepare('UPDATE agent_tool_calls SET vevavi_node_id = ? WHERE id = ?').run(nodeId, toolCallId);
  }

  /** The work of a card in the trash goes on without it. */
  #release(runId: string, nodeId: string): void {
    const { database } = this.#deps;
    database.prepare('UPDATE agent_runs SET node_id = NULL WHERE id = ? AND node_id = ?').run(runId, nodeId);
    database
      .prepare('UPDATE agent_tool_calls SET vevavi_node_id = NULL WHERE run_id = ? AND vevavi_node_id = ?')
      .run(runId, nodeId);
  }

  #findRun(runId: string): RunState | undefined {
    return this.#deps.database
      .prepare<[string], RunState>(
        `SELECT id, session_id AS sessionId, node_id AS nodeId, title, status, progress, detail, tool_name AS toolName
         FROM agent_runs WHERE id = ?`,
      )
      .get(runId);
  }

  #findToolCall(selection: string, ...values: string[]): ToolCallState | undefined {
    return this.#deps.database
      .prepare<string[], ToolCallState>(
        `SELECT step.id, step.session_id AS sessionId, step.vevavi_node_id AS nodeId, step.status, step.progress,
           step.detail, step.error, step.run_id AS runId, run.title AS runTitle, step.tool_name AS toolName
         FROM agent_tool_calls step JOIN agent_runs run ON run.id = step.run_id WHERE ${selection}`,
      )
      .get(...values);
  }

  /** Writes only what has changed: a written row is one more that undo keeps. */
  #update({ sessionId }: { sessionId: string }, nodeId: string, change: (data: VevaviNodeData) => void): void {
    const { documents, host } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const [node] = documents.findDocumentNodes(vevaviId, [nodeId]);
    if (node?.kind !== 'operation') return;
    const data = structuredClone(node.data);
    change(data);
    if (!isDeepStrictEqual(data, node.data)) documents.updateNodeData(vevaviId, nodeId, data);
  }
}

function showRunState(data: VevaviNodeData, { id, toolName, detail, ...state }: RunState): void {
  showState(data, state);
  data.agentRunId = id;
  if (detail) data.description = detail;
  if (toolName) data.tool = toolName;
}

function showToolCall(data: VevaviNodeData, { id, detail, error, ...state }: ToolCallState): void {
  showState(data, state);
  data.agentToolCallId = id;
  data.description = detail || error || data.description;
}

function showState(data: VevaviNodeData, { status, progress }: Pick<WorkState, 'status' | 'progress'>): void {
  Object.assign(data, { eyebrow: eyebrow(status), status, progress });
}

const middleHeight = (nodes: readonly VevaviDocumentNode[]) => nodes.reduce((sum, { y }) => sum + y, 0) / nodes.length;

const eyebrow = (status: string) => `AGENT OPERATION · ${stateWords[status] ?? 'QUEUED'}`;
