import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import { DurableTaskResourceBusyError, leaseExpiredError, storedStepFailure } from './durable-task-errors.js';
import type { DurableTaskRecord, DurableTaskStep } from './durable-task-record.js';
import { jsonText, readDurableTaskRecord } from './durable-task-record-mapping.js';
import { DurableTaskSQLiteConflictError, invalid } from './durable-task-store-errors.js';

export interface LoadedDurableTask {
  record: DurableTaskRecord;
  revision: number;
}

/** A task in its tables: spec, task, items, attempts and resource leases. Runs inside the caller's transaction. */
export class DurableTaskRows {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  has(runId: string): boolean {
    return this.#statements.task.get(runId) !== undefined;
  }

  load(runId: string): LoadedDurableTask | undefined {
    const task = this.#statements.task.get(runId);
    if (!task) return undefined;
    return {
      record: readDurableTaskRecord(task, this.#statements.items.all(runId)),
      revision: task.revision as number,
    };
  }

  /** Inserts a task. Without an agent run it belongs to its capability. */
  insert(record: DurableTaskRecord, agentRunId?: string): void {
    this.#statements.insertSpec.run({
      taskId: record.id,
      summary: record.spec.summary,
      specJson: jsonText(record.spec, 'Durable Task spec'),
      createdAt: record.createdAt,
    });
    this.#statements.insertTask.run({
      ...taskColumns(record),
      ownerKind: agentRunId === undefined ? 'capability' : 'agent_run',
      ownerId: agentRunId ?? null,
      createdAt: record.createdAt,
    });
    const items = stepsInOrder(record).map((step) => itemColumns(record, step));
    for (const item of items) this.#statements.insertItem.run({ ...item, createdAt: record.createdAt });
    this.#writeAttempts(items);
    this.#writeResourceLeases(record, record.updatedAt);
  }

  /** Leases are judged at `timestamp`. */
  update({ record, revision }: LoadedDurableTask, timestamp: number): void {
    if (this.#statements.updateTask.run({ ...taskColumns(record), revision }).changes !== 1) {
      throw new DurableTaskSQLiteConflictError(record.id);
    }
    const items = stepsInOrder(record).map((step) => itemColumns(record, step));
    for (const item of items) {
      if (this.#statements.updateItem.run(item).changes !== 1) invalid(`Step ${item.itemId} persistence failed`);
    }
    this.#writeAttempts(items);
    this.#writeResourceLeases(record, timestamp);
  }

  /** Takes effect whatever the clock says. */
  expireLeases(): void {
    this.#statements.expireLeases.run();
    this.#statements.dropResourceLeases.run();
  }

  #writeAttempts(items: readonly ItemColumns[]): void {
    for (const item of items) {
      // An upgraded database has pending steps whose attempts are already on record.
      if (item.attempt < 1 || item.status === 'pending') continue;
      this.#statements.writeAttempt.run({
        ...item,
        finishedAt: item.status === 'running' ? null : item.updatedAt,
      });
      // The lease of an attempt may expire in the same change in which the next one begins.
      this.#statements.closeLostAttempts.run({ ...item, error: leaseExpiredError });
    }
  }

  /** A lease that has run out is still its holder's until somebody else takes the key: the machine may have slept. */
  #writeResourceLeases(record: DurableTaskRecord, timestamp: number): void {
    this.#statements.deleteResourceLeases.run(record.id);
    for (const { itemId, attempt, lease } of stepsInOrder(record)) {
      if (!lease || lease.expiresAt <= timestamp) continue;
      for (const resourceKey of lease.resourceKeys) {
        const holder = { taskId: record.id, itemId, attempt, token: lease.token, owner: lease.owner };
        const { changes } = this.#statements.insertResourceLease.run({
          ...holder,
          resourceKey,
          expiresAt: lease.expiresAt,
          timestamp,
        });
        if (changes !== 1) throw new DurableTaskResourceBusyError(resourceKey);
      }
    }
  }
}

function stepsInOrder(record: DurableTaskRecord): DurableTaskStep[] {
  return record.spec.items.map(({ id }) => record.steps[id]!);
}

function taskColumns(record: DurableTaskRecord) {
  return {
    taskId: record.id,
    status: record.status,
    progress: record.progress,
    cancelRequested: record.cancelRequested ? 1 : 0,
    fatalItemId: record.fatalItemId ?? null,
    updatedAt: record.updatedAt,
  };
}

type ItemColumns = ReturnType<typeof itemColumns>;

function itemColumns(record: DurableTaskRecord, step: DurableTaskStep) {
  const { lease } = step;
  return {
    taskId: record.id,
    itemId: step.itemId,
    status: step.status,
    attempt: step.attempt,
    maxAttempts: step.maxAttempts,
    progress: step.progress,
    nextAttemptAt: step.nextAttemptAt ?? null,
    outputJson: step.output === undefined ? null : jsonText(step.output, `Step ${step.itemId} output`),
    error: storedStepFailure(step) ?? null,
    detail: step.detail ?? null,
    leaseToken: lease?.token ?? null,
    leaseOwner: lease?.owner ?? null,
    leaseExpiresAt: lease?.expiresAt ?? null,
    resourceKeysJson: lease ? JSON.stringify(lease.resourceKeys) : null,
    updatedAt: record.updatedAt,
  };
}

function prepareStatements(database: SQLiteConnection) {
  return {
    task: database.prepare<[string], SQLiteRow>(`
      SELECT durable_tasks.*, durable_task_specs.spec_json
      FROM durable_tasks JOIN durable_task_specs USING (task_id) WHERE task_id = ?`),
    items: database.prepare<[string], SQLiteRow>('SELECT * FROM durable_task_items WHERE task_id = ? ORDER BY rowid'),
    insertSpec: database.prepare(`
      INSERT INTO durable_task_specs (task_id, schema_name, summary, spec_json, created_at_ms)
      VALUES (@taskId, 'ambrel.durable-task.v1', @summary, @specJson, @createdAt)`),
    insertTask: database.prepare(`
      INSERT INTO durable_tasks (task_id, revision, status, progress, cancel_requested, fatal_item_id, owner_kind,
        owner_id, created_at_ms, updated_at_ms)
      VALUES (@taskId, 0, @status, @progress, @cancelRequested, @fatalItemId, @ownerKind, @ownerId, @createdAt,
        @updatedAt)`),
    updateTask: database.prepare(`
      UPDATE durable_tasks SET revision = revision + 1, status = @status, progress = @progress,
        cancel_requested = @cancelRequested, fatal_item_id = @fatalItemId, updated_at_ms = @updatedAt
      WHERE task_id = @taskId AND revision = @revision`),
    insertItem: database.prepare(`
      INSERT INTO durable_task_items (task_id, item_id, status, attempt, max_attempts, progress, next_attempt_at_ms,
        output_json, error, detail, lease_token, lease_owner, lease_expires_at_ms, resource_keys_json, created_at_ms,
        updated_at_ms)
      VALUES (@taskId, @itemId, @status, @attempt, @maxAttempts, @progress, @nextAttemptAt, @outputJson, @error,
        @detail, @leaseToken, @leaseOwner, @leaseExpiresAt, @resourceKeysJson, @createdAt, @updatedAt)`),
    updateItem: database.prepare(`
      UPDATE durable_task_items SET status = @status, attempt = @attempt, max_attempts = @maxAttempts,
        progress = @progress, next_attempt_at_ms = @nextAttemptAt, output_json = @outputJson, error = @error,
        detail = @detail, lease_token = @leaseToken, lease_owner = @leaseOwner,
        lease_expires_at_ms = @leaseExpiresAt, resource_keys_json = @resourceKeysJson, updated_at_ms = @updatedAt
      WHERE task_id = @taskId AND item_id = @itemId`),
    writeAttempt: database.prepare(`
      INSERT INTO durable_task_attempts (task_id, item_id, attempt, status, fence_generation, lease_token, lease_owner,
        started_at_ms, finished_at_ms, result_json, error, created_at_ms)
      VALUES (@taskId, @itemId, @attempt, @status, @attempt, @leaseToken, @leaseOwner, @updatedAt, @finishedAt,
        @outputJson, @error, @updatedAt)
      ON CONFLICT (task_id, item_id, attempt) DO UPDATE SET status = excluded.status,
        lease_token = coalesce(lease_token, excluded.lease_token),
        lease_owner = coalesce(lease_owner, excluded.lease_owner),
        finished_at_ms = excluded.finished_at_ms, result_json = excluded.result_json, error = excluded.error`),
    closeLostAttempts: database.prepare(`
      UPDATE durable_task_attempts SET status = 'retry_wait', finished_at_ms = @updatedAt, error = @error
      WHERE task_id = @taskId AND item_id = @itemId AND attempt < @attempt AND status = 'running'`),
    deleteResourceLeases: database.prepare('DELETE FROM durable_resource_leases WHERE task_id = ?'),
    insertResourceLease: database.prepare(`
      INSERT INTO durable_resource_leases (resource_key, task_id, item_id, attempt, lease_token, lease_owner,
        lease_expires_at_ms)
      VALUES (@resourceKey, @taskId, @itemId, @attempt, @token, @owner, @expiresAt)
      ON CONFLICT (resource_key) DO UPDATE SET task_id = excluded.task_id, item_id = excluded.item_id,
        attempt = excluded.attempt, lease_token = excluded.lease_token, lease_owner = excluded.lease_owner,
        lease_expires_at_ms = excluded.lease_expires_at_ms
      WHERE lease_expires_at_ms <= @timestamp`),
    expireLeases: database.prepare("UPDATE durable_task_items SET lease_expires_at_ms = 0 WHERE status = 'running'"),
    dropResourceLeases: database.prepare('DELETE FROM durable_resource_leases'),
  };
}
