/*
 * Tests the rules that the schema 5 tables enforce themselves, by writing rows into a real
 * workspace database and expecting SQLite to take or refuse them. Every test gets a fresh database
 * with a small linked set of rows, on which the later inserts build. Most rules run through one
 * table of cases; the rest cover deletions, immutable rows and the checks that the receipt and
 * asset stores make of their schema. The insert helper fills in required columns, so a case names
 * only what matters to its rule.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { mediaKinds } from '../../../../../shared/files/media-formats.js';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../../../../testing/workspace-database.js';
import type { SQLiteConnection } from '../../connection.js';
import { assertAssetFabricSchemaV5, installAssetFabricSchemaV5 } from './asset-fabric-schema-v5.js';
import { assertToolReceiptSchemaV5 } from './tool-receipt-schema-v5.js';

type Row = Record<string, unknown>;
/**
 * One value serves for the digests in the shared rows, since no test here compares a digest with
 * any content.
 */
const hash = 'a'.repeat(64);

let workspace: TestWorkspaceDatabase;
/**
 * Replaced before each test; the helpers read it when they are called, so they reach the current
 * database.
 */
let database: SQLiteConnection;

/** What a column must hold is filled in: 'x' for texts, 1 for numbers. */
function insert(table: string, given: Row): void {
  // Columns that may be null or have a default are left out, so the schema's own defaults take
  // effect. The name notnull is quoted because it is also an SQL keyword.
  const required = database
    .prepare<[string], { name: string; type: string }>(
      'SELECT name, type FROM pragma_table_info(?) WHERE "notnull" AND dflt_value IS NULL',
    )
    .all(table);
  // Given values come last and win, even an explicit null. Since the filler is the same each time,
  // two rows agree in every column that a test leaves open; that is why some refused rows carry a
  // 'y', which keeps them from breaking a different unique key first.
  const row: Row = {
    ...Object.fromEntries(required.map(({ name, type }) => [name, type === 'TEXT' ? 'x' : 1])),
    ...given,
  };
  // Values are bound by name, but a table or column name cannot be bound and goes into the text.
  const columns = Object.keys(row);
  database
    .prepare(`INSERT INTO ${table} (${columns.join()}) VALUES (${columns.map((column) => `@${column}`).join()})`)
    .run(row);
}
const count = (table: string) => database.prepare(`SELECT count(*) FROM ${table}`).pluck().get();

/** A conversation whose run made a tool call, as a durable task; and a catalog that shows one asset of three. */
beforeEach(() => {
  // Parents go in before their children, because foreign keys are enforced.
  workspace = createWorkspaceDatabase();
  database = workspace.connection;
  insert('projects', { id: 'p' });
  insert('canvases', { id: 'c', project_id: 'p' });
  insert('sessions', { id: 's', project_id: 'p', vevavi_id: 'c' });
  // This run is active on node 'n', so the first case can add a failed run there but not a queued
  // one.
  insert('agent_runs', { id: 'r', session_id: 's', node_id: 'n', status: 'running' });
  insert('agent_tool_calls', { id: 'call', run_id: 'r', session_id: 's', tool_call_id: 'call' });
  insert('durable_task_specs', { task_id: 't', schema_name: 'ambrel.durable-task.v1', spec_json: '{}' });
  insert('durable_tasks', { task_id: 't', status: 'running' });
  insert('durable_task_items', { task_id: 't', item_id: 'i', status: 'pending' });
  insert('durable_task_bindings', binding({ item_id: 'i', tool_call_id: 'call', agent_tool_call_id: 'call' }));
  insert('agent_approval_decisions', decision({ approval_id: 'd' }));
  // Belongs to both the conversation and the tool call, and must outlive the deletion of either.
  insert('artifact_versions', { item_id: 'picture', session_id: 's', agent_tool_call_id: 'call' });
  insert('shell_runs', { id: 'shell', session_id: 's', access: 'read', status: 'completed' });

  insert('asset_fabric_tenants', { id: 'local', kind: 'local' });
  insert('asset_fabric_scopes', { id: 'home', tenant_id: 'local', kind: 'personal' });
  // Each asset gets one version, named after it: 'heron' has 'heron-1'. The asset id overrides the
  // one in the shared version.
  for (const asset of ['heron', 'shown', 'other']) {
    insert('asset_fabric_objects', { id: asset, tenant_id: 'local', shape: 'file' });
    insert('asset_fabric_versions', { ...version, id: `${asset}-1`, asset_id: asset });
  }
  // Version 'shown-1' contains 'heron-1', but not the other way round, and the catalog lists only
  // 'shown'. The cases on catalog, folder and member access depend on this difference.
  insert('asset_fabric_version_entries', { container_version_id: 'shown-1', member_version_id: 'heron-1' });
  insert('asset_fabric_catalog_entries', { scope_id: 'home', asset_id: 'shown', pinned_version_id: 'shown-1' });
  insert('asset_fabric_folders', { id: 'folder', scope_id: 'home' });
});
// Runs after a failed test too, so no workspace is left behind.
afterEach(() => workspace.dispose());

/**
 * The row is spread last in these helpers, so a test can override any of the shared values.
 */
const binding = (row: Row) => ({ task_id: 't', agent_run_id: 'r', session_id: 's', step_kind: 'read', ...row });
const decision = (row: Row) => ({
  run_id: 'r',
  session_id: 's',
  execution_owner: 'tool_loop',
  input_hash: hash,
  ...row,
});
const version = { asset_id: 'heron', media_kind: 'image', manifest_digest: hash, integrity_status: 'verified' };
/**
 * A complete lease. The case of the running item sets only the owner to null and is refused, so a
 * lease in part is not enough.
 */
const lease = { lease_token: 'x', lease_owner: 'x', lease_expires_at_ms: 1, resource_keys_json: '[]' };
/**
 * Has neither consumer kind nor consumer id, which the schema accepts; the refused case adds the
 * id alone.
 */
const manifest = {
  agent_tool_call_id: 'call',
  owner_kind: 'agent_tool_call',
  manifest_hash: hash,
  status: 'published',
};

// The message is a part of the error that SQLite raises: the column for a unique key, the
// expression for a check, and the trigger's own words otherwise. Thus a row refused for another
// reason does not pass. Two cases can share a message, as a tool loop with a task and a durable
// call without one break the same check.
it.each<[rule: string, table: string, accepted: Row, refused: Row, message: string]>([
  [
    'a canvas node has one active run',
    'agent_runs',
    { id: 'a', node_id: 'n', status: 'failed' },
    { id: 'b', node_id: 'n', status: 'queued' },
    'agent_runs.node_id',
  ],
  [
    'a project has one folder',
    'project_folder_bindings',
    { id: 'a', project_id: 'p' },
    { id: 'b', project_id: 'p', canonical_path: 'y' },
    'project_folder_bindings.project_id',
  ],
  [
    'the tool loop names no task',
    'agent_tool_calls',
    { id: 'a', run_id: 'r' },
    { id: 'b', run_id: 'r', tool_call_id: 'y', durable_task_id: 't', durable_task_item_id: 'i' },
    "execution_owner = 'tool_loop'",
  ],
  [
    'a durable call names its task',
    'agent_tool_calls',
    { id: 'a', run_id: 'r', execution_owner: 'durable_task', durable_task_id: 't', durable_task_item_id: 'i' },
    { id: 'b', run_id: 'r', execution_owner: 'durable_task', tool_call_id: 'y' },
    "execution_owner = 'tool_loop'",
  ],
  [
    'a running item holds a lease',
    'durable_task_items',
    { task_id: 't', item_id: 'a', status: 'running', ...lease },
    { task_id: 't', item_id: 'b', status: 'running', ...lease, lease_owner: null },
    "status = 'running' AND lease_token IS NOT NULL",
  ],
  [
    'no other item does',
    'durable_task_items',
    { task_id: 't', item_id: 'a', status: 'pending' },
    { task_id: 't', item_id: 'b', status: 'pending', lease_owner: 'x' },
    "status = 'running' AND lease_token IS NOT NULL",
  ],
  [
    'progress ends at 100',
    'durable_task_items',
    { task_id: 't', item_id: 'a', status: 'pending', progress: 100 },
    { task_id: 't', item_id: 'b', status: 'pending', progress: 100.5 },
    'progress <= 100',
  ],
  [
    'an open item is not resolved',
    'attention_items',
    { id: 'a', task_id: 't' },
    { id: 'b', task_id: 't', resolved_at: 'now' },
    'resolved_at IS NULL',
  ],
  ['attention is owed to someone', 'attention_items', { id: 'a', session_id: 's' }, { id: 'b' }, 'task_id IS NOT NULL'],
  [
    'a run has one running batch',
    'agent_tool_batches',
    { id: 'a', run_id: 'r', status: 'running' },
    { id: 'b', run_id: 'r', status: 'running', turn_ordinal: 2, batch_hash: 'y' },
    'agent_tool_batches.run_id',
  ],
  [
    'a consumer has kind and id',
    'artifact_object_manifests',
    { ...manifest, execution_id: 'a' },
    { ...manifest, execution_id: 'b', execution_key: 'y', consumer_id: 'x' },
    'consumer_kind IS NULL',
  ],
  [
    'a task item has one receipt',
    'tool_receipts',
    { id: 'a', phase: 'running' },
    { id: 'b', phase: 'running', invocation_id: 'y' },
    'tool_receipts.item_id',
  ],
  [
    'fences start at 1',
    'tool_receipts',
    { id: 'a', phase: 'running' },
    { id: 'b', phase: 'running', invocation_id: 'y', item_id: 'y', fence_generation: 0 },
    'fence_generation >= 1',
  ],
  [
    'a remote execution is known once',
    'provider_executions',
    { id: 'a', phase: 'polling', external_execution_id: 'e' },
    { id: 'b', phase: 'polling', external_execution_id: 'e', idempotency_key: 'y', attempt: 2 },
    'provider_executions.external_execution_id',
  ],
  [
    'an asset version is verified, unverified or offline',
    'asset_fabric_versions',
    { id: 'v3', ...version, version_number: 3 },
    { id: 'v4', ...version, version_number: 4, integrity_status: 'unverified_legacy' },
    'integrity_status',
  ],
  [
    'a catalog shows a version of the same asset',
    'asset_fabric_catalog_entries',
    { scope_id: 'home', asset_id: 'heron', pinned_version_id: 'heron-1' },
    { scope_id: 'home', asset_id: 'other', pinned_version_id: 'heron-1' },
    'Asset catalog pinned version mismatch',
  ],
  [
    'a folder holds assets of its scope',
    'asset_fabric_folder_members',
    { folder_id: 'folder', asset_id: 'shown' },
    { folder_id: 'folder', asset_id: 'heron', ordinal: 2 },
    'Asset folder member scope mismatch',
  ],
  [
    'a scope opens only members of the version',
    'asset_fabric_member_access',
    { scope_id: 'home', container_version_id: 'shown-1', member_version_id: 'heron-1' },
    { scope_id: 'home', container_version_id: 'heron-1', member_version_id: 'shown-1' },
    'Asset member access manifest mismatch',
  ],
])('%s', (_, table, accepted, refused, message) => {
  // This row must go in and then stays, so the rule is shown not to refuse everything. For a
  // unique key it is also what the second row collides with: execution 'e' is entered once and
  // refused the next time.
  insert(table, accepted);
  // Checks refuse the row by itself: progress of 100 was taken just before, and 100.5 is past the
  // end.
  expect(() => insert(table, refused)).toThrow(message);
});

it('takes every kind of media', () => {
  // The kinds come from the shared list, so a kind added there but not to the table's check makes
  // this fail. Numbers start at 2 and rise by one, so the versions of the same asset stay
  // distinct.
  for (const [index, kind] of mediaKinds.entries()) {
    insert('asset_fabric_versions', { ...version, id: kind, media_kind: kind, version_number: 2 + index });
  }
});

it('holds an asset to its rules when it is changed too', () => {
  // The catalog holds a single entry, for 'shown', and 'heron-1' is a version of another asset.
  // The insert was tested above; this shows that an update cannot get round the rule.
  expect(() => database.exec("UPDATE asset_fabric_catalog_entries SET pinned_version_id = 'heron-1'")).toThrow(
    'Asset catalog pinned version mismatch',
  );
});

it('keeps what was done when its conversation is deleted, and drops it with the run', () => {
  // A queued input is the contrast to the facts below: it goes with the conversation, while they
  // remain.
  insert('agent_inputs', { id: 'input', run_id: 'r', session_id: 's', status: 'queued' });
  insert('agent_activity_events', { event_id: 'e', run_id: 'r', session_id: 's', activity_json: '{}' });
  // Each of these tables holds exactly one row at this point, so a count of 1 afterwards means
  // that nothing was lost.
  const facts = [
    'agent_runs',
    'agent_tool_calls',
    'agent_activity_events',
    'agent_approval_decisions',
    'artifact_versions',
    'shell_runs',
    'durable_task_bindings',
  ];
  // The order of the deletions matters: first the conversation, then the call, then the run, so
  // that each effect is seen by itself.
  database.exec("DELETE FROM sessions WHERE id = 's'");
  expect(count('agent_inputs')).toBe(0);
  expect(facts.map(count)).toEqual(facts.map(() => 1));

  database.exec("DELETE FROM agent_tool_calls WHERE id = 'call'");
  // The binding outlives its tool call and loses only the reference to it.
  expect(database.prepare('SELECT agent_tool_call_id FROM durable_task_bindings').pluck().get()).toBeNull();
  database.exec("DELETE FROM agent_runs WHERE id = 'r'");
  // What describes the run goes with it, while the artifact version stays although its
  // conversation, call and run are all gone.
  expect(['agent_activity_events', 'agent_approval_decisions', 'durable_task_bindings'].map(count)).toEqual([0, 0, 0]);
  expect(count('artifact_versions')).toBe(1);

  // Deleting the specification of a task takes its items along.
  database.exec('DELETE FROM durable_task_specs');
  expect(count('durable_task_items')).toBe(0);
});

it('never changes an approval', () => {
  // The one decision comes from the setup, so the update does reach a row; an update that met none
  // would raise no error.
  expect(() => database.exec('UPDATE agent_approval_decisions SET approved = 0')).toThrow(
    'approval decision is immutable',
  );
});

it('keeps a tool call that a file manifest names', () => {
  // The same deletion succeeds in the test above where no manifest exists, so it is the manifest
  // that holds the call back.
  insert('artifact_object_manifests', { ...manifest, execution_id: 'a' });
  expect(() => database.exec('DELETE FROM agent_tool_calls')).toThrow('FOREIGN KEY constraint failed');
});

it('asks the store of receipts for a complete schema', () => {
  // Takes away a table, an index and a column. The expected message names the column and the
  // table, but not the index.
  database.exec(
    'DROP TABLE tool_events; DROP INDEX idx_tool_receipts_phase; ALTER TABLE tool_receipts DROP COLUMN attempt',
  );
  expect(() => assertToolReceiptSchemaV5(database)).toThrow(
    'Tool Receipt requires a completed Workspace Schema V5: tool_receipts.attempt, tool_events',
  );
});

it('completes an asset catalog of an early version, and keeps the time of its installation', () => {
  // Puts a table with four bare columns in place of the full one and gives it a row, so that
  // completing it has existing data to keep. The installation time is set to a value that can be
  // recognised later.
  database.exec(`
    DROP TABLE asset_fabric_catalog_entries;
    CREATE TABLE asset_fabric_catalog_entries (scope_id, asset_id, pinned_version_id, updated_at);
    INSERT INTO asset_fabric_catalog_entries VALUES ('home', 'shown', 'shown-1', '');
    UPDATE metadata SET value = 'first' WHERE key = 'asset_fabric.installed_at';
  `);
  // The check only reports what is absent, here three columns; the installation below is what adds
  // them.
  expect(() => assertAssetFabricSchemaV5(database)).toThrow(
    'Asset Fabric requires a completed Workspace Schema V5: asset_fabric_catalog_entries.favorite, ' +
      'asset_fabric_catalog_entries.last_used_at, asset_fabric_catalog_entries.removed_at',
  );
  // The time passed here is 'second', yet 'first' must still be on record afterwards.
  installAssetFabricSchemaV5(database, 'second');
  // The row from before is still there and has the default of the new column, 0 for favorite.
  expect(database.prepare('SELECT favorite, removed_at FROM asset_fabric_catalog_entries').get()).toEqual({
    favorite: 0,
    removed_at: null,
  });
  // Sorted by key, the installation time comes first and the other asset_fabric entry, with value
  // '1', second.
  expect(
    database.prepare("SELECT value FROM metadata WHERE key LIKE 'asset_fabric.%' ORDER BY key").pluck().all(),
  ).toEqual(['first', '1']);
});

it('asks the store of assets for tables that go with their conversation', () => {
  // The new table has the column but no foreign key, so its rows would stay behind when the
  // conversation is deleted.
  database.exec('DROP TABLE asset_fabric_ingests; CREATE TABLE asset_fabric_ingests (session_id TEXT)');
  // The pattern is tied to the end of the message, so the absent foreign key must be the only
  // thing reported.
  expect(() => assertAssetFabricSchemaV5(database)).toThrow(/V5: asset_fabric_ingests.session_id_fk$/);
});
