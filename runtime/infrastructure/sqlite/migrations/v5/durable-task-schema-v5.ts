/*
 * Declares the tables and indexes of durable tasks as two SQL texts and runs them on the given
 * connection. The tables form a chain: a spec has a task, a task has items, and an item has its
 * attempts, resource leases and binding, all joined by `task_id` and, from the items down, by
 * `item_id`. Most rules about states live in CHECK constraints, so a writer that breaks one gets
 * an error from SQLite instead of leaving a half-changed row.
 */
import type { SQLiteConnection } from '../../connection.js';

/**
 * Background work that survives a crash. Needs `agent_runs` and `agent_tool_calls` for its references.
 *
 * An item holds a lease exactly while it runs. `durable_task_bindings.session_id` is no foreign key: what was done stays
 * on record after its conversation is deleted.
 */
export function installDurableTaskSchemaV5(database: SQLiteConnection): void {
  // `IF NOT EXISTS` lets this run again without error, but a table that is already there keeps its
  // columns and constraints, even where they differ from the text below.
  database.exec(durableTaskTables);
  // Comes after the tables, since SQLite refuses an index on a table that does not exist.
  database.exec(durableTaskIndexes);
}

/**
 * The last CHECK of `durable_task_items` ties four columns to the status: token, owner, expiry and
 * resource keys are all set while it is `running` and all NULL otherwise. An UPDATE that ends a
 * run must therefore clear all four in the same statement. An item may stand at attempt 0, but a
 * row in the attempts or the leases needs at least 1. `resource_key` alone is the primary key of
 * the leases, so two items cannot hold one resource. With foreign keys on, deleting a spec takes
 * everything below it along.
 */
const durableTaskTables = `
CREATE TABLE IF NOT EXISTS durable_task_specs (
  task_id TEXT PRIMARY KEY,
  schema_name TEXT NOT NULL CHECK (schema_name = 'ambrel.durable-task.v1'),
  summary TEXT NOT NULL,
  spec_json TEXT NOT NULL CHECK (json_valid(spec_json)),
  created_at_ms INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS durable_tasks (
  task_id TEXT PRIMARY KEY REFERENCES durable_task_specs(task_id) ON DELETE CASCADE,
  revision INTEGER NOT NULL DEFAULT 0 CHECK (revision >= 0),
  status TEXT NOT NULL CHECK (status IN ('queued', 'running', 'completed', 'failed', 'cancelled', 'needs_attention')),
  progress REAL NOT NULL CHECK (progress >= 0 AND progress <= 100),
  cancel_requested INTEGER NOT NULL CHECK (cancel_requested IN (0, 1)),
  fatal_item_id TEXT,
  owner_kind TEXT NOT NULL DEFAULT 'capability',
  owner_id TEXT,
  idempotency_key TEXT,
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS durable_task_items (
  task_id TEXT NOT NULL REFERENCES durable_tasks(task_id) ON DELETE CASCADE,
  item_id TEXT NOT NULL,
  status TEXT NOT NULL CHECK (
    status IN ('pending', 'running', 'retry_wait', 'completed', 'failed', 'skipped', 'cancelled')
  ),
  attempt INTEGER NOT NULL CHECK (attempt >= 0),
  max_attempts INTEGER NOT NULL CHECK (max_attempts >= 1),
  progress REAL NOT NULL CHECK (progress >= 0 AND progress <= 100),
  next_attempt_at_ms INTEGER,
  output_json TEXT CHECK (output_json IS NULL OR json_valid(output_json)),
  error TEXT,
  detail TEXT,
  lease_token TEXT,
  lease_owner TEXT,
  lease_expires_at_ms INTEGER,
  resource_keys_json TEXT CHECK (resource_keys_json IS NULL OR json_valid(resource_keys_json)),
  created_at_ms INTEGER NOT NULL,
  updated_at_ms INTEGER NOT NULL,
  PRIMARY KEY (task_id, item_id),
  CHECK (
    (status = 'running' AND lease_token IS NOT NULL AND lease_owner IS NOT NULL
      AND lease_expires_at_ms IS NOT NULL AND resource_keys_json IS NOT NULL)
    OR (status <> 'running' AND lease_token IS NULL AND lease_owner IS NULL
      AND lease_expires_at_ms IS NULL AND resource_keys_json IS NULL)
  )
);

CREATE TABLE IF NOT EXISTS durable_task_attempts (
  task_id TEXT NOT NULL,
  item_id TEXT NOT NULL,
  attempt INTEGER NOT NULL CHECK (attempt >= 1),
  status TEXT NOT NULL CHECK (
    status IN ('running', 'retry_wait', 'completed', 'failed', 'skipped', 'cancelled', 'needs_attention')
  ),
  fence_generation INTEGER NOT NULL CHECK (fence_generation >= 1),
  lease_token TEXT,
  lease_owner TEXT,
  started_at_ms INTEGER NOT NULL,
  finished_at_ms INTEGER,
  result_json TEXT CHECK (result_json IS NULL OR json_valid(result_json)),
  error TEXT,
  created_at_ms INTEGER NOT NULL,
  PRIMARY KEY (task_id, item_id, attempt),
  FOREIGN KEY (task_id, item_id) REFERENCES durable_task_items(task_id, item_id) ON DELETE CASCADE
);

CREATE TABLE IF NOT EXISTS durable_resource_leases (
  resource_key TEXT PRIMARY KEY,
  task_id TEXT NOT NULL,
  item_id TEXT NOT NULL,
  attempt INTEGER NOT NULL CHECK (attempt >= 1),
  lease_token TEXT NOT NULL,
  lease_owner TEXT NOT NULL,
  lease_expires_at_ms INTEGER NOT NULL,
  FOREIGN KEY (task_id, item_id) REFERENCES durable_task_items(task_id, item_id) ON DELETE CASCADE
);

CREATE TABLE IF NOT EXISTS durable_task_bindings (
  task_id TEXT NOT NULL,
  item_id TEXT NOT NULL,
  agent_run_id TEXT NOT NULL REFERENCES agent_runs(id) ON DELETE CASCADE,
  session_id TEXT NOT NULL,
  tool_call_id TEXT NOT NULL,
  capability TEXT NOT NULL,
  spec_version INTEGER NOT NULL,
  model_tool_name TEXT NOT NULL,
  step_kind TEXT NOT NULL CHECK (step_kind IN ('read', 'vevavi_mutation', 'creative')),
  agent_tool_call_id TEXT REFERENCES agent_tool_calls(id) ON DELETE SET NULL,
  created_at_ms INTEGER NOT NULL,
  PRIMARY KEY (task_id, item_id),
  UNIQUE (agent_run_id, tool_call_id),
  FOREIGN KEY (task_id, item_id) REFERENCES durable_task_items(task_id, item_id) ON DELETE CASCADE
);
`;

/**
 * The columns stand in the order of a search: equal values first, then the range, as in the items
 * of one task with status `retry_wait` whose time has come. The unique index at the end allows one
 * binding at most for a tool call, while any number of bindings may have none. Two copied bindings
 * with the same tool call would fail on it; `releaseUnboundToolCalls` empties the later duplicates
 * in the old table.
 */
const durableTaskIndexes = `
CREATE INDEX IF NOT EXISTS idx_durable_tasks_status ON durable_tasks (status, updated_at_ms);
CREATE INDEX IF NOT EXISTS idx_durable_task_items_ready ON durable_task_items (task_id, status, next_attempt_at_ms);
CREATE INDEX IF NOT EXISTS idx_durable_task_items_lease ON durable_task_items (status, lease_expires_at_ms);
CREATE INDEX IF NOT EXISTS idx_durable_task_attempts_status ON durable_task_attempts (status, created_at_ms);
CREATE INDEX IF NOT EXISTS idx_durable_resource_owner ON durable_resource_leases (task_id, item_id, lease_token);
CREATE INDEX IF NOT EXISTS idx_durable_task_bindings_agent ON durable_task_bindings (agent_run_id, created_at_ms);
CREATE INDEX IF NOT EXISTS idx_durable_task_bindings_session ON durable_task_bindings (session_id, created_at_ms);
CREATE UNIQUE INDEX IF NOT EXISTS idx_durable_task_bindings_tool_call
  ON durable_task_bindings (agent_tool_call_id) WHERE agent_tool_call_id IS NOT NULL;
`;
