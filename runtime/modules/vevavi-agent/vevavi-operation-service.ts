import { isDeepStrictEqual } from 'node:util';
import type { AgentRunStatus, AgentToolCallStatus } from '../../../shared/contracts/agent-execution.js';
import type { VevaviNodeData } from '../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { positionWithinVevavi } from '../vevavi/domain/vevavi-position.js';
import type { VevaviDocumentRepository } from '../vevavi/ports/vevavi-document-repository.js';
import type { VevaviHost } from '../vevavi/ports/vevavi-host.js';

export interface VevaviOperationServiceDependencies {
  database: SQLiteConnection;
  unitOfWork: UnitOfWork;
  documents: Pick<VevaviDocumentRepository, 'findDocumentNodes' | 'updateNodeData'>;
  host: Pick<VevaviHost, 'getVevaviId' | 'expandGroupNodeIds' | 'insertNode' | 'insertEdge' | 'copy'>;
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
  toolName: string | null;
}
interface ToolCallState extends WorkState {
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

/**
 * Cards for work of agents and tools. Pages do not show them and draw relations straight through them: they keep which
 * work led from which cards to which. So nothing that is done here can be undone, advances the canvas or is told to pages.
 */
export class VevaviOperationService {
  readonly #deps: VevaviOperationServiceDependencies;

  constructor(deps: VevaviOperationServiceDependencies) {
    this.#deps = deps;
  }

  /** For a run that has no card of its own. Name it at the creation of the run, in the same unit of work. */
  addRunCard(sessionId: string, { title, sourceNodeIds }: { title: string; sourceNodeIds: readonly string[] }): string {
    const { documents, host, createId } = this.#deps;
    const vevaviId = host.getVevaviId(sessionId);
    const sourceIds = host.expandGroupNodeIds(vevaviId, sourceNodeIds);
    const sources = documents.findDocumentNodes(vevaviId, sourceIds);
    const id = createId();
    const place = positionWithinVevavi({
      x: Math.max(...sources.map(({ x }) => x)) + besideSources,
      y: sources.reduce((sum, { y }) => sum + y, 0) / sources.length,
    });
    const data: VevaviNodeData = {
      eyebrow: eyebrow('running'),
      title,
      description: host.copy('vevavi.operation.runDescription'),
      provider: host.copy('vevavi.operation.provider'),
    };
    host.insertNode({ vevaviId, id, kind: 'operation', ...place, data });
    for (const source of sourceIds) host.insertEdge(vevaviId, source, id);
    return id;
  }

  /** Brings the card of a run up to date, if it has one of this kind. */
  showRun(runId: string): void {
    const run = this.#findRun(runId);
    if (run?.nodeId) this.#update(run, run.nodeId, (data) => showRunState(data, run));
  }

  /** Joins the change of the tool call. Most calls have no card. */
  updateAgentToolCallVevaviNode(stepId: string): void {
    const call = this.#findToolCall('id = ?', stepId);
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
          (this.#findToolCall('run_id = ? AND id = ?', ownRun.id, String(agentToolCallId)) ??
            this.#findToolCall('run_id = ? AND vevavi_node_id = ?', ownRun.id, id));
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
        `SELECT id, session_id AS sessionId, node_id AS nodeId, status, progress, detail, tool_name AS toolName
         FROM agent_runs WHERE id = ?`,
      )
      .get(runId);
  }

  #findToolCall(selection: string, ...values: string[]): ToolCallState | undefined {
    return this.#deps.database
      .prepare<string[], ToolCallState>(
        `SELECT id, session_id AS sessionId, vevavi_node_id AS nodeId, status, progress, detail, error
         FROM agent_tool_calls WHERE ${selection}`,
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

const eyebrow = (status: string) => `AGENT OPERATION · ${stateWords[status] ?? 'QUEUED'}`;
