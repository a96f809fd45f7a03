/*
 * Extends the basic run setup with the repositories and services for completion, cancellation,
 * approval, durable tasks and recovery. They are built on the same database, session and clock, so
 * a run started by the inner fixture can be ended by a service from here. Beside them stand
 * helpers that read rows back as stored and helpers that put rows in directly, for states a test
 * needs to begin with. The wider `parts` object again goes whole to each service.
 */
import { insertRow } from '../infrastructure/sqlite/insert-row.js';
import { AgentApprovalGates } from '../modules/agent-execution/application/agent-approval-gates.js';
import { AgentApprovalService } from '../modules/agent-execution/application/agent-approval-service.js';
import { AgentRunCancellationService } from '../modules/agent-execution/application/agent-run-cancellation-service.js';
import { AgentRunCleanupFailureService } from '../modules/agent-execution/application/agent-run-cleanup-failure-service.js';
import { AgentRunCompletionService } from '../modules/agent-execution/application/agent-run-completion-service.js';
import { DurableTaskProjectionService } from '../modules/agent-execution/application/durable-task-projection-service.js';
import { PiAmbrelExecutionObservationService } from '../modules/agent-execution/application/pi-ambrel-execution-observation-service.js';
import { RuntimeRecoveryService } from '../modules/agent-execution/application/runtime-recovery-service.js';
import { SQLiteAgentApprovalRepository } from '../modules/agent-execution/sqlite/sqlite-agent-approval-repository.js';
import { SQLiteAgentRunCancellationRepository } from '../modules/agent-execution/sqlite/sqlite-agent-run-cancellation-repository.js';
import { SQLiteAgentToolBatchRepository } from '../modules/agent-execution/sqlite/sqlite-agent-tool-batch-repository.js';
import { SQLiteDurableTaskProjectionRepository } from '../modules/agent-execution/sqlite/sqlite-durable-task-projection-repository.js';
import { SQLitePiAmbrelExecutionObservationRepository } from '../modules/agent-execution/sqlite/sqlite-pi-ambrel-execution-observation-repository.js';
import { SQLiteRuntimeRecoveryRepository } from '../modules/agent-execution/sqlite/sqlite-runtime-recovery-repository.js';
import { SQLiteSessionRepository } from '../modules/conversation/sqlite-session-repository.js';
import { testBinding, testTask } from '../modules/durable-task/durable-task-fixture.js';
import { DurableTaskSQLitePort } from '../modules/durable-task/durable-task-sqlite-port.js';
import { SQLiteDurableTaskFenceRepository } from '../modules/durable-task/sqlite-durable-task-fence-repository.js';
import { openAgentExecution } from './agent-execution-fixture.js';

/** For tests: what `openAgentExecution` gives, and the services that end, stop, pause and recover its runs. */
export function openAgentRunEndings() {
  // Opened once and reused below; a second call would create another database, in which these
  // services would not find the runs.
  const opened = openAgentExecution();
  const { database, sessionId, timestamp } = opened;
  // The spread comes first, so the `identity` that follows replaces the inner one and has to
  // repeat its members. Its `validateNodeIds` accepts each id it is given and returns a new array,
  // which the caller may change without touching its own input.
  const parts = {
    ...opened,
    identity: { ...opened.identity, validateNodeIds: (_id: string, nodeIds: readonly string[]) => [...nodeIds] },
    sessions: new SQLiteSessionRepository(database),
    toolBatches: new SQLiteAgentToolBatchRepository(database),
    approvals: new SQLiteAgentApprovalRepository(database),
    cancellations: new SQLiteAgentRunCancellationRepository(database),
    projections: new SQLiteDurableTaskProjectionRepository(database),
    recovery: new SQLiteRuntimeRecoveryRepository(database),
    observations: new SQLitePiAmbrelExecutionObservationRepository(database),
    bindings: new SQLiteDurableTaskFenceRepository(database),
  };
  // Writes a row without any service, so the caller must supply each column that the table
  // requires.
  const insert = (table: string, row: Record<string, string | number | null>) => insertRow(database, table, row);
  // Only `bindTask` uses this port; it is not among the returned members.
  const durableTasks = new DurableTaskSQLitePort(database);
  return {
    ...parts,
    completion: new AgentRunCompletionService(parts),
    cleanupFailures: new AgentRunCleanupFailureService(parts),
    cancellation: new AgentRunCancellationService(parts),
    approvalService: new AgentApprovalService(parts),
    gates: new AgentApprovalGates(parts),
    taskProjections: new DurableTaskProjectionService(parts),
    runtimeRecovery: new RuntimeRecoveryService(parts),
    executions: new PiAmbrelExecutionObservationService(parts),
    insert,
    /** The stored columns of a run. */
    run: (runId: string) =>
      database.prepare<[string], Record<string, unknown>>('SELECT * FROM agent_runs WHERE id = ?').get(runId)!,
    // A run without a stored context gives `null`, because the text `null` is parsed in its place.
    context: (runId: string): unknown => JSON.parse(opened.runs.getContext(runId) ?? 'null'),
    // Ordered by rowid because the fixed clock gives messages equal times, which could not tell
    // their order.
    messages: () =>
      database.prepare('SELECT role, kind, content FROM messages ORDER BY rowid').all() as Record<string, string>[],
    /** A durable task for this call of the run. */
    bindTask: async (
      runId: string,
      toolCallId: string,
      { capability = 'vevavi.inspect', modelToolName = 'vevavi_inspect' } = {},
    ) => {
      // The task id follows from the call: `c1` gives `task-c1`. Two bindings for the same call id
      // in one test would therefore ask for the same task id, even if they belong to different
      // runs.
      const task = testTask(`task-${toolCallId}`, { id: 'item', capability });
      const binding = testBinding(task, runId, { sessionId, toolCallId, modelToolName });
      // Task and binding are handed over in one call, and the binding is returned only after that
      // has finished, so a test must await this helper before it looks for either.
      await durableTasks.createBound(task, [binding]);
      return binding;
    },
    /** A group of tool calls from older workspaces, still running, with one open item for each id. */
    addBatch: (runId: string, ...toolCallIds: string[]) => {
      const times = { created_at: timestamp, updated_at: timestamp };
      // Derived from the run alone, so a second call for the same run would repeat the id. Give
      // all the tool calls of a run in one call.
      const id = `batch of ${runId}`;
      // The batch goes in before its items, which refer to it by `batch_id`.
      insert('agent_tool_batches', { id, run_id: runId, turn_ordinal: 0, batch_hash: '', status: 'running', ...times });
      // The ordinal is the position among the arguments: `addBatch(runId, 'a', 'b')` stores `a`
      // with 0 and `b` with 1. Without any ids the batch stays empty.
      for (const [ordinal, toolCallId] of toolCallIds.entries()) {
        insert('agent_tool_batch_items', {
          batch_id: id,
          run_id: runId,
          ordinal,
          tool_call_id: toolCallId,
          tool_name: 'vevavi_inspect',
          raw_input_json: '{}',
          raw_input_hash: '',
          normalized_input_json: '{}',
          normalized_input_hash: '',
          status: 'pending',
          ...times,
        });
      }
    },
  };
}
