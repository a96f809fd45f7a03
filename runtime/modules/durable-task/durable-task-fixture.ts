/*
 * Puts the effect repositories on one connection, and builds the task records, bindings and rows
 * that tests start from. `testTask` gives a record in memory, `testBinding` derives a binding from
 * it, and `insertToolCall` writes a row from that binding; `insertAgentRun` writes a run under an
 * id that a binding can carry. The records and bindings themselves are not stored here.
 */
import type { ToolStepKind } from '../../../shared/contracts/agent-execution.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { DurableTaskBinding } from './durable-task-binding.js';
import { createDurableTaskRecord, type DurableTaskRecord } from './durable-task-record.js';
import type { DurableTaskItem } from './durable-task-spec.js';
import { SQLiteDurableTaskAtomicEffectRepository } from './sqlite-durable-task-atomic-effect-repository.js';
import { SQLiteDurableTaskFenceRepository } from './sqlite-durable-task-fence-repository.js';

/** What effects get of this module. */
export function effectRepositories(database: SQLiteConnection) {
  // Both share the caller's connection, so their statements can belong to one transaction.
  return {
    fences: new SQLiteDurableTaskFenceRepository(database),
    atomicEffects: new SQLiteDurableTaskAtomicEffectRepository(database),
  };
}

/** For tests: a task of plain items, each with what `members` says of it. */
export function testTask(id: string, ...members: Partial<DurableTaskItem>[]): DurableTaskRecord {
  // `given` is spread last and wins over the defaults, even over `id`. Two tasks whose items name
  // no ids both start at `item-0`.
  const items = members.map((given, index) => ({
    id: `item-${index}`,
    title: 'Test',
    capability: 'test.run',
    input: null,
    dependsOn: [],
    failurePolicy: 'fail_run' as const,
    ...given,
  }));
  return createDurableTaskRecord(id, { schema: 'ambrel.durable-task.v1', summary: 'Test', items });
}

/** For tests: binds the only item of a task to the tool call of that name in `agentRunId`. */
export function testBinding(
  { id, spec, createdAt }: DurableTaskRecord,
  agentRunId: string,
  members: Partial<DurableTaskBinding> = {},
): DurableTaskBinding {
  // Call ids contain the task id, so bindings of different tasks differ by default though they
  // share a session.
  return {
    durableTaskId: id,
    itemId: spec.items[0]!.id,
    agentRunId,
    sessionId: 'session',
    toolCallId: `call of ${id}`,
    capability: spec.items[0]!.capability,
    specVersion: 1,
    modelToolName: 'test_run',
    stepKind: 'creative',
    createdAt,
    ...members,
  };
}

const now = '2026-01-01T00:00:00.000Z';

export function insertAgentRun(database: SQLiteConnection, id: string, status = 'running'): void {
  database
    .prepare(`
      INSERT INTO agent_runs (id, session_id, owner_project_id, owner_vevavi_id, title, status, progress, created_at,
        updated_at)
      VALUES (?, 'session', 'project', 'canvas', 'Run', ?, 0, '${now}', '${now}')`)
    .run(id, status);
}

/** The tool call that shows the item of a binding. */
export function insertToolCall(
  database: SQLiteConnection,
  id: string,
  binding: DurableTaskBinding,
  { status = 'running', kind = binding.stepKind }: { status?: string; kind?: ToolStepKind } = {},
): void {
  // The named parameters come from the binding; `id`, `status` and `kind` are set after the
  // spread, so a test can give the call another kind than its binding has.
  database
    .prepare(`
      INSERT INTO agent_tool_calls (id, run_id, session_id, tool_call_id, tool_name, kind, execution_owner,
        durable_task_id, durable_task_item_id, status, attempt, max_attempts, created_at, updated_at)
      VALUES (@id, @agentRunId, @sessionId, @toolCallId, @capability, @kind, 'durable_task', @durableTaskId, @itemId,
        @status, 1, 1, '${now}', '${now}')`)
    .run({ ...binding, id, status, kind });
}
