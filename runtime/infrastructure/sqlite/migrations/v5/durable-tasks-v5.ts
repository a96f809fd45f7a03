/*
 * Moves the background work of the old scheduler tables into the durable ones. Specs, tasks, items
 * and bindings are copied wholesale in SQL; attempts and leases follow item by item, because they
 * depend on whether `unprovenReason` finds a fault. Items with a fault are then failed in the new
 * tables, and their leases go to quarantine instead of being carried over. The old tables are only
 * read, so later steps still see the original state. At the end both sides are counted, and a
 * difference that the quarantine does not explain throws.
 */
import { sha256Hex } from '../../../../../platform/sha256-hex.js';
import type { SQLiteConnection } from '../../connection.js';
import { tableExists, tableRowCount } from '../../migration-engine/table-facts.js';
import { canonicalRow } from '../../migration-engine/workspace-table-digest.js';
import type { SQLiteRow } from '../../record-mappers.js';
import {
  type Lease,
  type LegacyTaskItem,
  type LegacyToolReceipt,
  type UnprovenReason,
  unprovenReason,
} from './durable-task-lease-proof-v5.js';
import { installDurableTaskSchemaV5 } from './durable-task-schema-v5.js';
import { hasLegacyScheduler } from './legacy-scheduler-tables-v5.js';
import { quarantineRows } from './workspace-migration-quarantine-v5.js';

/**
 * `assertNothingLost` goes through these keys, so a kind added here must be counted on both sides.
 */
export type DurableTaskCounts = Record<'specs' | 'tasks' | 'items' | 'attempts' | 'leases' | 'bindings', number>;

export interface MovedDurableTasks {
  source: DurableTaskCounts;
  migrated: DurableTaskCounts;
  /**
   * Makes up the difference between the leases of the source and those migrated.
   */
  quarantinedLeases: number;
  attentionItems: number;
}

/**
 * Installs the tables of durable tasks and fills them from those of schema 4. An item that cannot prove who worked on it
 * fails, and its task comes back to the user as a question. Needs the receipts as schema 4 has them.
 */
export function migrateDurableTasks(database: SQLiteConnection, timestamp: string): MovedDurableTasks {
  // Runs before the check for old tables, so that a database without them gets the new ones too.
  installDurableTaskSchemaV5(database);
  if (!hasLegacyScheduler(database)) {
    return { source: nothing, migrated: nothing, quarantinedLeases: 0, attentionItems: 0 };
  }
  // The copies must be there first: attempts and leases refer to the copied items, and `askAbout`
  // updates rows that are already in place.
  database.exec(copies);
  // Preparing fails on a table or column that does not exist. `attention_items` and the durable
  // columns of `agent_tool_calls` must therefore be there even when no item turns out to be
  // unproven.
  const statements = prepareStatements(database);
  const items = readItems(database);
  const unproven = items.filter((item): item is UnprovenItem => item.reason !== undefined);
  for (const item of items) {
    const { runId, itemId, reason = null, receipt } = item;
    // An item that never started has no attempt to record, and the new table refuses attempt 0.
    // One that did start gets a single row for its current attempt: attempt 3 gives one row with
    // number 3, not three rows.
    if (item.attempt > 0) {
      // The receipt comes before the item as the source of fence and lease. A missing fence or one
      // of 0 falls back to the attempt: fence 0 at attempt 3 is recorded as 3. The lower bound of
      // 1 is what the table's CHECK demands.
      statements.recordAttempt.run({
        runId,
        itemId,
        reason,
        fenceGeneration: Math.max(receipt?.fenceGeneration || item.attempt, 1),
        leaseToken: receipt?.leaseToken ?? item.leaseToken,
        leaseOwner: receipt?.leaseOwner ?? item.leaseOwner,
      });
    }
    // For a proven item that is not running this inserts nothing, since any lease left on it would
    // have made it unproven.
    if (reason === null) statements.keepLeases.run({ runId, itemId });
  }
  for (const item of unproven) askAbout(item, statements, timestamp);
  // Read from the old table, where the leases of unproven items still are.
  const lostLeases = unproven.flatMap(({ runId, itemId }) => statements.leases.all(runId, itemId)).map(canonicalRow);
  // Sorting the texts makes their order independent of the order of the items.
  const quarantinedLeases = quarantineRows(
    database,
    { sourceTable: 'workflow_scheduler_v2_resource_leases', reason: 'unproven_lease_identity', timestamp },
    lostLeases.sort(),
  );

  // Counting has to wait until all rows are written and the number of quarantined leases is known.
  const moved = { ...countBothSides(database), quarantinedLeases };
  assertNothingLost(moved);
  return { ...moved, attentionItems: unproven.length };
}

const nothing: DurableTaskCounts = { specs: 0, tasks: 0, items: 0, attempts: 0, leases: 0, bindings: 0 };

/**
 * Both sides of the copy use this one list, which keeps the columns of INSERT and SELECT in step.
 */
const itemColumns = `
  item_id, status, attempt, max_attempts, progress, next_attempt_at_ms, output_json, error, detail, lease_token,
  lease_owner, lease_expires_at_ms, resource_keys_json, created_at_ms, updated_at_ms`;

/**
 * Each table comes after the one it refers to. The schema name is changed inside `spec_json` as
 * well as in its column, so that the two agree. The owner and idempotency columns are not named,
 * so tasks get the owner kind `capability` and NULL for the rest.
 */
const copies = `
INSERT INTO durable_task_specs (task_id, schema_name, summary, spec_json, created_at_ms)
SELECT run_id, 'ambrel.durable-task.v1', summary, json_set(spec_json, '$.schema', 'ambrel.durable-task.v1'),
  created_at_ms
FROM workflow_scheduler_v2_specs ORDER BY rowid;

INSERT INTO durable_tasks (
  task_id, revision, status, progress, cancel_requested, fatal_item_id, created_at_ms, updated_at_ms
)
SELECT run_id, revision, status, progress, cancel_requested, fatal_item_id, created_at_ms, updated_at_ms
FROM workflow_scheduler_v2_runs ORDER BY rowid;

INSERT INTO durable_task_items (task_id, ${itemColumns})
SELECT run_id, ${itemColumns} FROM workflow_scheduler_v2_steps ORDER BY rowid;

INSERT INTO durable_task_bindings (
  task_id, item_id, agent_run_id, session_id, tool_call_id, capability, spec_version, model_tool_name, step_kind,
  agent_tool_call_id, created_at_ms
)
SELECT
  scheduler_run_id, item_id, agent_run_id, session_id, tool_call_id, capability, spec_version, model_tool_name,
  step_kind, projected_step_id, created_at_ms
FROM workflow_scheduler_v2_bindings ORDER BY rowid;
`;

type SourceItem = LegacyTaskItem & { runId: string; itemId: string };
type SettledItem = SourceItem & { receipt: LegacyToolReceipt | undefined; reason: UnprovenReason | undefined };
/**
 * Narrowed so that `askAbout` cannot be given an item without a reason.
 */
type UnprovenItem = SettledItem & { reason: UnprovenReason };

/**
 * The aliases match the fields of `Lease`, so that item, resource lease and receipt can be
 * compared field by field.
 */
const leaseColumns = 'lease_token AS leaseToken, lease_owner AS leaseOwner, lease_expires_at_ms AS leaseExpiresAtMs';

/** What the items have put out stays in the database: it can be large. */
function readItems(database: SQLiteConnection): SettledItem[] {
  const leases = database.prepare<[string, string], Lease & { resourceKey: string }>(
    `SELECT resource_key AS resourceKey, ${leaseColumns} FROM workflow_scheduler_v2_resource_leases
     WHERE run_id = ? AND item_id = ? ORDER BY resource_key`,
  );
  // Without a table of receipts, items are judged by their own lease and their resource leases
  // alone.
  const receipts = tableExists(database, 'tool_receipts')
    ? database.prepare<[string, string], LegacyToolReceipt>(
        `SELECT attempt, phase, fence_generation AS fenceGeneration, ${leaseColumns} FROM tool_receipts
         WHERE scheduler_run_id = ? AND item_id = ?`,
      )
    : undefined;
  // The order matters for `fatal_item_id`: if items `a` and `b` of a task are both unproven and it
  // has none yet, `a` is entered and `b` leaves it alone.
  return database
    .prepare<[], SourceItem>(
      `SELECT run_id AS runId, item_id AS itemId, status, attempt, resource_keys_json AS resourceKeysJson, ${leaseColumns}
       FROM workflow_scheduler_v2_steps ORDER BY run_id, item_id`,
    )
    .all()
    .map((item) => {
      const receipt = receipts?.get(item.runId, item.itemId);
      // A completed item with one resource lease left gets `orphan_resource_lease`; a running one
      // at attempt 2 with a receipt of attempt 1 gets `receipt_attempt_mismatch`.
      return { ...item, receipt, reason: unprovenReason(item, leases.all(item.runId, item.itemId), receipt) };
    });
}

function askAbout(
  { runId: taskId, itemId, reason }: UnprovenItem,
  statements: ReturnType<typeof prepareStatements>,
  timestamp: string,
): void {
  const message = `Workspace V5 cannot prove the legacy Durable Task lease/fence: ${reason}`;
  statements.stopTask.run({ taskId, itemId });
  // Clears the lease along with the status in one statement, as the CHECK of the items requires.
  statements.failItem.run({ taskId, itemId, message });
  statements.failCall.run({ taskId, itemId, message });
  // The id is derived from the item, so the same item gives the same id again. The NUL between the
  // parts keeps `ab` + `c` apart from `a` + `bc`.
  statements.ask.run({
    id: `migration:${sha256Hex(`${taskId}\0${itemId}`)}`,
    taskId,
    reason,
    detail: JSON.stringify({ source: 'workspace-schema-v5', taskId, itemId, reason }),
    timestamp,
  });
}

function prepareStatements(database: SQLiteConnection) {
  // The bare names also work in the join of `keepLeases`, because `USING` merges the columns of
  // both tables into one.
  const ofItem = 'run_id = @runId AND item_id = @itemId';
  // `recordAttempt` turns `pending` into `needs_attention`, as attempts have no such status. An
  // end time is set only for a proven item that is neither running nor waiting to retry.
  return {
    leases: database
      .prepare<[string, string], SQLiteRow>(
        'SELECT * FROM workflow_scheduler_v2_resource_leases WHERE run_id = ? AND item_id = ?',
      )
      .safeIntegers(),
    recordAttempt: database.prepare(`
      INSERT INTO durable_task_attempts (
        task_id, item_id, attempt, status, fence_generation, lease_token, lease_owner, started_at_ms, finished_at_ms,
        result_json, error, created_at_ms
      )
      SELECT
        run_id, item_id, attempt,
        CASE WHEN @reason IS NOT NULL OR status = 'pending' THEN 'needs_attention' ELSE status END,
        @fenceGeneration, @leaseToken, @leaseOwner, created_at_ms,
        CASE WHEN @reason IS NULL AND status NOT IN ('running', 'retry_wait') THEN updated_at_ms END,
        output_json, coalesce(@reason, error), created_at_ms
      FROM workflow_scheduler_v2_steps WHERE ${ofItem}`),
    keepLeases: database.prepare(`
      INSERT INTO durable_resource_leases (
        resource_key, task_id, item_id, attempt, lease_token, lease_owner, lease_expires_at_ms
      )
      SELECT lease.resource_key, run_id, item_id, step.attempt, lease.lease_token, lease.lease_owner,
        lease.lease_expires_at_ms
      FROM workflow_scheduler_v2_resource_leases AS lease JOIN workflow_scheduler_v2_steps AS step USING (run_id, item_id)
      WHERE ${ofItem}`),
    stopTask: database.prepare(`
      UPDATE durable_tasks SET status = 'needs_attention', fatal_item_id = coalesce(fatal_item_id, @itemId)
      WHERE task_id = @taskId`),
    failItem: database.prepare(`
      UPDATE durable_task_items SET status = 'failed', progress = 100, next_attempt_at_ms = NULL, lease_token = NULL,
        lease_owner = NULL, lease_expires_at_ms = NULL, resource_keys_json = NULL, error = @message, detail = @message
      WHERE task_id = @taskId AND item_id = @itemId`),
    // Or the conversation would show for ever that the tool is at work.
    failCall: database.prepare(`
      UPDATE agent_tool_calls SET status = 'failed', error = @message, detail = @message
      WHERE durable_task_id = @taskId AND durable_task_item_id = @itemId
        AND status IN ('queued', 'running', 'waiting_approval')`),
    ask: database.prepare(`
      INSERT INTO attention_items (id, task_id, kind, reason_code, detail_json, status, created_at)
      VALUES (@id, @taskId, 'durable_task_migration', @reason, @detail, 'open', @timestamp)`),
  };
}

/**
 * The durable tables are counted whole, so rows that were in them before the copy would make the
 * check fail. Source attempts are counted by the same condition under which they are recorded.
 */
function countBothSides(database: SQLiteConnection): Pick<MovedDurableTasks, 'source' | 'migrated'> {
  const count = (table: string) => tableRowCount(database, table);
  return {
    source: {
      specs: count('workflow_scheduler_v2_specs'),
      tasks: count('workflow_scheduler_v2_runs'),
      items: count('workflow_scheduler_v2_steps'),
      attempts: database
        .prepare<[], number>('SELECT count(*) FROM workflow_scheduler_v2_steps WHERE attempt > 0')
        .pluck()
        .get()!,
      leases: count('workflow_scheduler_v2_resource_leases'),
      bindings: count('workflow_scheduler_v2_bindings'),
    },
    migrated: {
      specs: count('durable_task_specs'),
      tasks: count('durable_tasks'),
      items: count('durable_task_items'),
      attempts: count('durable_task_attempts'),
      leases: count('durable_resource_leases'),
      bindings: count('durable_task_bindings'),
    },
  };
}

function assertNothingLost(moved: Omit<MovedDurableTasks, 'attentionItems'>): void {
  const { source, migrated, quarantinedLeases } = moved;
  // With 5 leases in the source and 2 in quarantine, 3 must have been migrated; the other kinds
  // must match exactly.
  const expected: DurableTaskCounts = { ...source, leases: source.leases - quarantinedLeases };
  const isWhole = (Object.keys(expected) as (keyof DurableTaskCounts)[]).every(
    (kind) => migrated[kind] === expected[kind],
  );
  if (!isWhole) throw new Error(`Workspace V5 Durable Task conservation check failed: ${JSON.stringify(moved)}`);
}
