import type { AgentRunStatus } from '../../../shared/contracts/agent-execution.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import { readDurableTaskBinding } from './durable-task-binding.js';
import type {
  DurableTaskEffectBinding,
  DurableTaskFence,
  DurableTaskFenceRepository,
  DurableTaskItemLease,
  DurableTaskResourceLease,
} from './durable-task-fence-repository.js';
import type { DurableTaskStatus, DurableTaskStepStatus } from './durable-task-record.js';

export class SQLiteDurableTaskFenceRepository implements DurableTaskFenceRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  getItemLease(durableTaskId: string, itemId: string): DurableTaskItemLease | undefined {
    const row = this.#statements.itemLease.get(durableTaskId, itemId);
    if (!row) return undefined;
    return {
      status: row.status as DurableTaskStepStatus,
      attempt: row.attempt as number,
      ...(typeof row.lease_token === 'string' && { leaseToken: row.lease_token }),
      ...(typeof row.resource_keys_json === 'string' && { resourceKeysJson: row.resource_keys_json }),
    };
  }

  getTaskFence(durableTaskId: string): { status: DurableTaskStatus; cancelRequested: boolean } | undefined {
    const row = this.#statements.taskFence.get(durableTaskId);
    return row && { status: row.status as DurableTaskStatus, cancelRequested: row.cancel_requested !== 0 };
  }

  getResourceLease(resourceKey: string): DurableTaskResourceLease | undefined {
    return this.#statements.resourceLease.get(resourceKey);
  }

  getBinding(durableTaskId: string, itemId: string): DurableTaskEffectBinding | undefined {
    const row = this.#statements.binding.get(durableTaskId, itemId);
    if (!row) return undefined;
    const { createdAt: _, ...binding } = readDurableTaskBinding(row);
    return { ...binding, parentStatus: row.parent_status as AgentRunStatus };
  }

  countItems(durableTaskId: string): number {
    return this.#statements.countItems.get(durableTaskId)!;
  }

  completeItem(item: DurableTaskFence & { outputJson: string; detail: string; timestamp: number }): boolean {
    if (this.#statements.completeItem.run(item).changes !== 1) return false;
    this.#statements.completeAttempt.run(item);
    return true;
  }

  releaseResourceLease(resourceKey: string, fence: DurableTaskFence): boolean {
    return this.#statements.releaseResourceLease.run({ ...fence, resourceKey }).changes === 1;
  }
}

function prepareStatements(database: SQLiteConnection) {
  return {
    itemLease: database.prepare<[string, string], SQLiteRow>(`
      SELECT status, attempt, lease_token, resource_keys_json
      FROM durable_task_items WHERE task_id = ? AND item_id = ?`),
    taskFence: database.prepare<[string], SQLiteRow>(
      'SELECT status, cancel_requested FROM durable_tasks WHERE task_id = ?',
    ),
    resourceLease: database.prepare<[string], DurableTaskResourceLease>(`
      SELECT resource_key AS resourceKey, task_id AS durableTaskId, item_id AS itemId, lease_token AS leaseToken
      FROM durable_resource_leases WHERE resource_key = ?`),
    binding: database.prepare<[string, string], SQLiteRow>(`
      SELECT durable_task_bindings.*, agent_runs.status AS parent_status
      FROM durable_task_bindings JOIN agent_runs ON agent_runs.id = durable_task_bindings.agent_run_id
      WHERE task_id = ? AND item_id = ?`),
    countItems: database.prepare<[string], number>('SELECT count(*) FROM durable_task_items WHERE task_id = ?').pluck(),
    completeItem: database.prepare(`
      UPDATE durable_task_items SET status = 'completed', progress = 100, output_json = @outputJson, error = NULL,
        detail = @detail, lease_token = NULL, lease_owner = NULL, lease_expires_at_ms = NULL,
        resource_keys_json = NULL, updated_at_ms = @timestamp
      WHERE task_id = @durableTaskId AND item_id = @itemId AND status = 'running' AND attempt = @attempt
        AND lease_token = @leaseToken`),
    completeAttempt: database.prepare(`
      UPDATE durable_task_attempts SET status = 'completed', finished_at_ms = @timestamp, result_json = @outputJson,
        error = NULL
      WHERE task_id = @durableTaskId AND item_id = @itemId AND attempt = @attempt AND lease_token = @leaseToken`),
    releaseResourceLease: database.prepare(`
      DELETE FROM durable_resource_leases
      WHERE resource_key = @resourceKey AND task_id = @durableTaskId AND item_id = @itemId AND attempt = @attempt
        AND lease_token = @leaseToken`),
  };
}
