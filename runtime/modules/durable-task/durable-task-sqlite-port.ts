import {
  openSQLiteConnection,
  type SQLiteConnection,
  withSQLiteTransaction,
} from '../../infrastructure/sqlite/connection.js';
import {
  checkDurableTaskBindings,
  type DurableTaskBinding,
  type UnsettledDurableTask,
} from './durable-task-binding.js';
import type { DurableTaskRecord, DurableTaskStatus } from './durable-task-record.js';
import { checkDurableTaskRecord, checkDurableTaskState } from './durable-task-record-mapping.js';
import type { DurableTaskSchedulerPort } from './durable-task-scheduler-port.js';
import { invalid } from './durable-task-store-errors.js';
import { DurableTaskBindingRows } from './sqlite-durable-task-bindings.js';
import { DurableTaskRows } from './sqlite-durable-task-rows.js';

export {
  DurableTaskBindingConflictError,
  DurableTaskSQLiteConflictError,
  DurableTaskSQLitePortError,
} from './durable-task-store-errors.js';

/** The tasks of the workspace. Joins a transaction of the caller with a savepoint of its own. */
export class DurableTaskSQLitePort implements DurableTaskSchedulerPort {
  readonly #database: SQLiteConnection;
  readonly #ownsDatabase: boolean;
  readonly #tasks: DurableTaskRows;
  readonly #bindings: DurableTaskBindingRows;
  #isClosed = false;

  /** A path is opened, and closed again with the port. */
  constructor(database: SQLiteConnection | string, { busyTimeoutMs = 5000 }: { busyTimeoutMs?: number } = {}) {
    this.#ownsDatabase = typeof database === 'string';
    this.#database = typeof database === 'string' ? openDatabase(database, busyTimeoutMs) : database;
    try {
      requireSchema(this.#database);
      this.#tasks = new DurableTaskRows(this.#database);
      this.#bindings = new DurableTaskBindingRows(this.#database);
    } catch (error) {
      if (this.#ownsDatabase) this.#database.close();
      throw error;
    }
  }

  async create(record: DurableTaskRecord): Promise<void> {
    this.#requireOpen();
    this.#create(record, []);
  }

  /**
   * Creates a task with one binding for each item. It gives no promise, so that a caller can begin the task in a
   * transaction of its own.
   */
  createBound(record: DurableTaskRecord, bindings: readonly DurableTaskBinding[]): void {
    this.#requireOpen();
    checkDurableTaskBindings(record, bindings);
    this.#create(record, bindings);
  }

  async read(runId: string): Promise<DurableTaskRecord | undefined> {
    this.#requireOpen();
    return this.#inTransaction(() => this.#tasks.load(runId)?.record, 'deferred');
  }

  async transact<T>(runId: string, change: (record: DurableTaskRecord) => T, timestamp?: number): Promise<T> {
    this.#requireOpen();
    return this.#inTransaction(() => {
      const task = this.#tasks.load(runId) ?? invalid(`Durable Task Run ${runId} does not exist`);
      const { record } = task;
      const checkUnchanged = rememberIdentity(record);
      const result = change(record);
      if (isThenable(result)) invalid('Durable Task Port transaction mutator must be synchronous');
      checkUnchanged();
      checkDurableTaskState(record);
      this.#tasks.update(task, timestamp ?? record.updatedAt);
      return result;
    });
  }

  readBinding(durableTaskId: string, itemId: string): DurableTaskBinding | undefined {
    this.#requireOpen();
    return this.#bindings.read(durableTaskId, itemId);
  }

  findBinding(agentRunId: string, toolCallId: string): DurableTaskBinding | undefined {
    this.#requireOpen();
    return this.#bindings.find(agentRunId, toolCallId);
  }

  listSingleToolBindingsForAgentRun(agentRunId: string): DurableTaskBinding[] {
    this.#requireOpen();
    return this.#bindings.listForAgentRun(agentRunId);
  }

  /** Oldest first, like the next one. */
  listSingleToolBoundRunIds(statuses: readonly DurableTaskStatus[]): string[] {
    this.#requireOpen();
    return this.#bindings.listRunIds(statuses);
  }

  /**
   * Tasks that are open or shown as open, tasks of open agent runs, and calls of a page's command that have succeeded
   * although their run failed.
   */
  listUnsettledSingleToolTasks(): UnsettledDurableTask[] {
    this.#requireOpen();
    return this.#bindings.listUnsettledTasks();
  }

  /** Records which agent tool call shows the item. */
  setProjectedStepId(durableTaskId: string, itemId: string, projectedAgentToolCallId: string): DurableTaskBinding {
    this.#requireOpen();
    return this.#bindings.setProjectedStepId(durableTaskId, itemId, projectedAgentToolCallId);
  }

  /**
   * Ends all leases at the start of the runtime, before any task runs: the instance lock proves that every holder of
   * one is dead, so nobody need wait for them.
   */
  expireLeases(): void {
    this.#requireOpen();
    this.#inTransaction(() => this.#tasks.expireLeases());
  }

  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    if (this.#ownsDatabase) this.#database.close();
  }

  #create(record: DurableTaskRecord, bindings: readonly DurableTaskBinding[]): void {
    checkDurableTaskRecord(record);
    try {
      this.#inTransaction(() => {
        this.#tasks.insert(record, bindings[0]?.agentRunId);
        for (const binding of bindings) this.#bindings.insert(binding);
      });
    } catch (cause) {
      if (this.#tasks.has(record.id)) invalid(`Durable Task Run ${record.id} already exists`, { cause });
      throw cause;
    }
  }

  #inTransaction<T>(operation: () => T, mode: 'immediate' | 'deferred' = 'immediate'): T {
    return withSQLiteTransaction(this.#database, operation, { mode, nesting: 'savepoint' });
  }

  #requireOpen(): void {
    if (this.#isClosed) invalid('Durable Task SQLite Port is closed');
  }
}

/** Gives the check that what identifies the task is as it was. */
function rememberIdentity(record: DurableTaskRecord): () => void {
  const { id, createdAt } = record;
  const specText = JSON.stringify(record.spec);
  const steps = Object.entries(record.steps).map(([itemId, { maxAttempts }]) => ({ itemId, maxAttempts }));
  return () => {
    if (record.id !== id) invalid('Durable Task Run ID is immutable');
    if (JSON.stringify(record.spec) !== specText) invalid('Durable Task spec is immutable after creation');
    if (record.createdAt !== createdAt) invalid('Durable Task Run createdAt is immutable after creation');
    for (const { itemId, maxAttempts } of steps) {
      const step = record.steps[itemId];
      if (step?.itemId !== itemId || step.maxAttempts !== maxAttempts) {
        invalid(`Step ${itemId} identity is immutable after creation`);
      }
    }
  };
}

function isThenable(value: unknown): boolean {
  return typeof (value as { then?: unknown } | null | undefined)?.then === 'function';
}

function openDatabase(databasePath: string, busyTimeoutMs: number): SQLiteConnection {
  if (!databasePath.trim()) invalid('SQLite databasePath must not be empty');
  if (!Number.isInteger(busyTimeoutMs) || busyTimeoutMs < 1 || busyTimeoutMs > 60_000) {
    invalid('busyTimeoutMs must be 1–60000');
  }
  return openSQLiteConnection(databasePath, { busyTimeoutMs });
}

const requiredColumns: Readonly<Record<string, readonly string[]>> = {
  durable_task_specs: ['task_id', 'schema_name', 'spec_json'],
  durable_tasks: ['task_id', 'owner_kind', 'owner_id', 'idempotency_key'],
  durable_task_items: ['task_id', 'item_id', 'attempt'],
  durable_task_attempts: ['task_id', 'item_id', 'attempt', 'fence_generation'],
  durable_resource_leases: ['task_id', 'item_id', 'attempt'],
  durable_task_bindings: ['task_id', 'item_id', 'agent_tool_call_id'],
};

function requireSchema(database: SQLiteConnection): void {
  const columnsOf = database.prepare<[string], string>('SELECT name FROM pragma_table_xinfo(?)').pluck();
  const missing = Object.entries(requiredColumns).flatMap(([table, columns]) => {
    const present = new Set(columnsOf.all(table));
    if (!present.size) return [table];
    return columns.filter((column) => !present.has(column)).map((column) => `${table}.${column}`);
  });
  if (missing.length) invalid(`Durable Task requires a completed Workspace Schema V5: ${missing.join(', ')}`);
}
