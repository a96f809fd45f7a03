import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { DurableTaskAtomicEffectRepository, ToolEffectIdentity } from './durable-task-atomic-effect-repository.js';
import type { DurableTaskStatus, DurableTaskStep } from './durable-task-record.js';

type AggregateStep = Pick<DurableTaskStep, 'itemId' | 'status' | 'progress'>;

export class SQLiteDurableTaskAtomicEffectRepository implements DurableTaskAtomicEffectRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  listAggregateSteps(durableTaskId: string): AggregateStep[] {
    return this.#statements.steps.all(durableTaskId);
  }

  getSpecJson(durableTaskId: string): string | undefined {
    return this.#statements.specJson.get(durableTaskId);
  }

  getToolEffectIdentity(durableTaskId: string, itemId: string): ToolEffectIdentity | undefined {
    return this.#statements.identity.get(durableTaskId, itemId);
  }

  updateRunAggregate(task: {
    durableTaskId: string;
    status: DurableTaskStatus;
    progress: number;
    timestamp: number;
  }): boolean {
    return this.#statements.update.run(task).changes === 1;
  }

  completeCanaryRun(durableTaskId: string, timestamp: number): boolean {
    return this.updateRunAggregate({ durableTaskId, status: 'completed', progress: 100, timestamp });
  }
}

function prepareStatements(database: SQLiteConnection) {
  return {
    steps: database.prepare<[string], AggregateStep>(
      'SELECT item_id AS itemId, status, progress FROM durable_task_items WHERE task_id = ? ORDER BY rowid',
    ),
    specJson: database.prepare<[string], string>('SELECT spec_json FROM durable_task_specs WHERE task_id = ?').pluck(),
    identity: database.prepare<[string, string], ToolEffectIdentity>(`
      SELECT bindings.agent_run_id AS agentRunId, bindings.session_id AS sessionId, bindings.capability,
        bindings.model_tool_name AS modelToolName, bindings.agent_tool_call_id AS projectedAgentToolCallId,
        agent_tool_calls.id AS agentToolCallId
      FROM durable_task_bindings AS bindings JOIN agent_tool_calls ON agent_tool_calls.id = bindings.agent_tool_call_id
      WHERE bindings.task_id = ? AND bindings.item_id = ? AND agent_tool_calls.execution_owner = 'durable_task'
        AND agent_tool_calls.durable_task_id = bindings.task_id
        AND agent_tool_calls.durable_task_item_id = bindings.item_id`),
    // The clock may have been set back since the task began; a task that ends before its beginning is unreadable.
    update: database.prepare(`
      UPDATE durable_tasks SET revision = revision + 1, status = @status, progress = @progress,
        fatal_item_id = CASE @status WHEN 'failed' THEN fatal_item_id END,
        updated_at_ms = max(created_at_ms, @timestamp)
      WHERE task_id = @durableTaskId AND status IN ('queued', 'running') AND cancel_requested = 0`),
  };
}
