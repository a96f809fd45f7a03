import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import {
  checkBindingText,
  type DurableTaskBinding,
  pageCommandCalls,
  readDurableTaskBinding,
  type UnsettledDurableTask,
} from './durable-task-binding.js';
import type { DurableTaskStatus } from './durable-task-record.js';
import { isDurableTaskStatus } from './durable-task-record-mapping.js';
import { DurableTaskBindingConflictError, invalid } from './durable-task-store-errors.js';

/** Which item works for which tool call, and the tasks found through that. */
export class DurableTaskBindingRows {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  insert(binding: DurableTaskBinding): void {
    this.#statements.insert.run({
      ...binding,
      projectedAgentToolCallId: binding.projectedAgentToolCallId ?? null,
    });
  }

  read(durableTaskId: string, itemId: string): DurableTaskBinding | undefined {
    checkBindingText(durableTaskId, 'durableTaskId');
    checkBindingText(itemId, 'itemId');
    const row = this.#statements.read.get(durableTaskId, itemId);
    return row && readDurableTaskBinding(row);
  }

  find(agentRunId: string, toolCallId: string): DurableTaskBinding | undefined {
    checkBindingText(agentRunId, 'agentRunId');
    checkBindingText(toolCallId, 'toolCallId');
    const row = this.#statements.find.get(agentRunId, toolCallId);
    return row && readDurableTaskBinding(row);
  }

  listForAgentRun(agentRunId: string): DurableTaskBinding[] {
    checkBindingText(agentRunId, 'agentRunId');
    return this.#statements.listForAgentRun.all(agentRunId).map(readDurableTaskBinding);
  }

  listRunIds(statuses: readonly DurableTaskStatus[]): string[] {
    const unknown = statuses.find((status) => !isDurableTaskStatus(status));
    if (unknown !== undefined) invalid(`Durable Task Run status ${unknown} is invalid`);
    return statuses.length ? this.#statements.listRunIds.all(JSON.stringify(statuses)) : [];
  }

  listUnsettledTasks(): UnsettledDurableTask[] {
    return this.#statements.listUnsettledTasks.all(pageCommandCalls);
  }

  /** The first projection stays. */
  setProjectedStepId(durableTaskId: string, itemId: string, projectedAgentToolCallId: string): DurableTaskBinding {
    checkBindingText(projectedAgentToolCallId, 'projectedAgentToolCallId');
    const requireBinding = () => this.read(durableTaskId, itemId) ?? invalid('Durable Task binding does not exist');
    const binding = requireBinding();
    if (binding.projectedAgentToolCallId === projectedAgentToolCallId) return binding;
    if (binding.projectedAgentToolCallId !== undefined) throw new DurableTaskBindingConflictError(binding);
    try {
      this.#statements.setProjectedStepId.run({ durableTaskId, itemId, projectedAgentToolCallId });
    } catch (cause) {
      // The tool call is the projection of another item.
      if ((cause as { code?: unknown }).code !== 'SQLITE_CONSTRAINT_UNIQUE') throw cause;
      throw new DurableTaskBindingConflictError(binding, { cause });
    }
    const stored = requireBinding();
    if (stored.projectedAgentToolCallId !== projectedAgentToolCallId) throw new DurableTaskBindingConflictError(stored);
    return stored;
  }
}

/** Tasks that carry out a single tool call, which are all that the system makes today. */
const isSingleTool = `(
  SELECT count(*) FROM durable_task_bindings AS siblings WHERE siblings.task_id = durable_task_bindings.task_id
) = 1`;

const isOpen = "status IN ('queued', 'running', 'waiting_approval')";

function prepareStatements(database: SQLiteConnection) {
  return {
    insert: database.prepare(`
      INSERT INTO durable_task_bindings (task_id, item_id, agent_run_id, session_id, tool_call_id, capability,
        spec_version, model_tool_name, step_kind, agent_tool_call_id, created_at_ms)
      VALUES (@durableTaskId, @itemId, @agentRunId, @sessionId, @toolCallId, @capability, @specVersion,
        @modelToolName, @stepKind, @projectedAgentToolCallId, @createdAt)`),
    read: database.prepare<[string, string], SQLiteRow>(
      'SELECT * FROM durable_task_bindings WHERE task_id = ? AND item_id = ?',
    ),
    find: database.prepare<[string, string], SQLiteRow>(
      'SELECT * FROM durable_task_bindings WHERE agent_run_id = ? AND tool_call_id = ?',
    ),
    listForAgentRun: database.prepare<[string], SQLiteRow>(`
      SELECT * FROM durable_task_bindings WHERE agent_run_id = ? AND ${isSingleTool} ORDER BY created_at_ms, rowid`),
    listRunIds: database
      .prepare<[string], string>(`
        SELECT durable_tasks.task_id FROM durable_tasks JOIN durable_task_bindings USING (task_id)
        WHERE durable_tasks.status IN (SELECT value FROM json_each(?)) AND ${isSingleTool}
        ORDER BY durable_tasks.created_at_ms, durable_tasks.rowid`)
      .pluck(),
    // Recovery asks every few seconds, however many settled tasks there are. So open work is found through indexes, and of
    // runs the rowid alone is asked for, which spares reading their contexts. The last part would otherwise begin with all
    // completed tool calls. What has become of a task that needs attention, only the user can say.
    listUnsettledTasks: database.prepare<[typeof pageCommandCalls], UnsettledDurableTask>(`
      SELECT task.task_id AS durableTaskId, task.status, run.id AS agentRunId, run.status AS parentStatus
      FROM durable_tasks AS task
      JOIN durable_task_bindings USING (task_id)
      JOIN agent_runs AS run ON run.id = durable_task_bindings.agent_run_id
      WHERE ${isSingleTool} AND task.status <> 'needs_attention' AND task.task_id IN (
        SELECT task_id FROM durable_tasks WHERE ${isOpen}
        UNION
        SELECT durable_task_id FROM agent_tool_calls WHERE ${isOpen}
        UNION
        SELECT task_id FROM agent_runs JOIN durable_task_bindings ON agent_run_id = agent_runs.id
        WHERE agent_runs.rowid IN (SELECT rowid FROM agent_runs WHERE ${isOpen})
        UNION
        SELECT task_id FROM agent_runs
          CROSS JOIN durable_task_bindings AS binding ON binding.agent_run_id = agent_runs.id
          CROSS JOIN agent_tool_calls AS call ON call.id = binding.agent_tool_call_id
        WHERE agent_runs.rowid IN (SELECT rowid FROM agent_runs WHERE status = 'failed') AND call.status = 'completed'
          AND (binding.capability = @capability OR binding.tool_call_id GLOB @toolCallIdPrefix || '*')
          AND NOT EXISTS (SELECT 1 FROM agent_tool_calls WHERE run_id = call.run_id AND status IN ('failed', 'cancelled'))
      )
      ORDER BY task.created_at_ms, task.rowid`),
    setProjectedStepId: database.prepare(`
      UPDATE durable_task_bindings SET agent_tool_call_id = @projectedAgentToolCallId
      WHERE task_id = @durableTaskId AND item_id = @itemId AND agent_tool_call_id IS NULL`),
  };
}
