/*
 * Builds workspace files as earlier schema versions left them, upgrades them with
 * `WorkspaceMigrationService`, and looks at what became of the rows. The measure of a finished
 * upgrade is the schema digest of a new workspace, taken once before the tests run. Beyond the
 * plain upgrade from each earlier version, the tests damage rows, fill the disk, or continue from
 * disk states recorded in the middle of an upgrade. A test changes its workspace through the open
 * connection first and upgrades it afterwards, often on that same connection.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { temporaryFolder } from '../../../../platform/temporary-folder.js';
import { currentWorkspaceSchemaVersion } from '../../../../shared/compatibility/workspace-schema-version.js';
import { writeEarlierWorkspace } from '../../../testing/earlier-workspace.js';
import { insertEarlierRow } from '../../../testing/earlier-workspace-rows.js';
import { createWorkspaceDatabase } from '../../../testing/workspace-database.js';
import { openSQLiteConnection, type SQLiteConnection } from '../connection.js';
import { tableRowCount } from '../migration-engine/table-facts.js';
import { readWorkspaceSchemaInventory } from '../migration-engine/workspace-schema-inventory.js';
import { digestWorkspaceTable } from '../migration-engine/workspace-table-digest.js';
import { recordDiskStates, writeDiskState } from './disk-states-fixture.js';
import { WorkspaceMigrationService } from './workspace-migration-service.js';

/**
 * Closing is left to `onTestFinished`, which Vitest accepts only while a test runs, so nothing at
 * the top level of the module may call this. A connection stays open until its test ends, even
 * when an expectation fails.
 */
function open(path: string): SQLiteConnection {
  const connection = openSQLiteConnection(path);
  onTestFinished(() => void connection.close());
  return connection;
}

/**
 * The file is written completely before it is opened. The path is returned too, for tests that
 * read the bytes or put further files beside it.
 */
function earlierWorkspace(schemaVersion: number) {
  const path = join(temporaryFolder(), 'workspace.sqlite');
  writeEarlierWorkspace(path, { schemaVersion });
  return { path, connection: open(path) };
}

/**
 * Each call makes a new service, so the report belongs to this run alone; it is read after
 * `migrate()`, which is what the `!` relies on. The fixed run id is the one that the test of
 * killed upgrades expects in the journal.
 */
function upgrade(database: SQLiteConnection) {
  const service = new WorkspaceMigrationService({ database, runId: 'upgrade' });
  service.migrate();
  return service.lastReport()!;
}

/**
 * `raw()` turns rows into arrays, so expectations depend on the order of the selected columns.
 */
const rows = (database: SQLiteConnection, sql: string) => database.prepare(sql).raw().all();
const schemaDigest = (database: SQLiteConnection) => readWorkspaceSchemaInventory(database).schemaDigest;

/** Everything but the times at which the upgrade itself ran. */
function contentDigests(database: SQLiteConnection) {
  const { objects } = readWorkspaceSchemaInventory(database);
  // These tables are left out whole, not just their time columns, so a difference in any of their
  // other columns goes unnoticed by the digests as well.
  const timed = [
    'migration_journal',
    'workspace_migration_quarantine',
    'attention_items',
    'project_package_outbox',
    'metadata',
  ];
  return objects
    .filter(({ type, name }) => type === 'table' && !timed.includes(name))
    .map(({ name }) => digestWorkspaceTable(database, name));
}

/**
 * Made and disposed of by hand, because there is no running test here that could close it.
 */
const newWorkspace = createWorkspaceDatabase();
const newSchemaDigest = schemaDigest(newWorkspace.connection);
newWorkspace.dispose();

/**
 * All versions before the current one: with a current version of 11, the indexes 0 to 9 become the
 * versions 1 to 10.
 */
const earlierVersions = Array.from({ length: currentWorkspaceSchemaVersion - 1 }, (_, index) => index + 1);
describe.each(earlierVersions)('a workspace of schema %i', (version) => {
  it('gets the schema of a new one and keeps what the user has made', () => {
    const { connection } = earlierWorkspace(version);
    const { steps } = upgrade(connection);
    // One step leads from each version to the next, so going from 4 to 11 would take seven.
    expect(steps).toHaveLength(currentWorkspaceSchemaVersion - version);
    expect(schemaDigest(connection)).toBe(newSchemaDigest);
    expect(connection.pragma('foreign_key_check')).toEqual([]);

    expect(rows(connection, 'SELECT project_id, canonical_path FROM project_folder_bindings')).toEqual([
      ['herons', '/projects/Herons'],
    ]);
    // The ids are text, so ordering by `rowid` shows the order in which the rows were written. A
    // step that copies the cards into a rebuilt table has to keep that order.
    expect(rows(connection, 'SELECT id, vevavi_id FROM vevavi_nodes ORDER BY rowid')).toEqual([
      ['heron', 'studies'],
      ['reeds', 'studies'],
      ['sketch', 'first-talk'],
    ]);
    expect(rows(connection, 'SELECT id, reason FROM vevavi_revisions')).toEqual([['undo', 'Added "Reeds"']]);
    expect(
      rows(connection, 'SELECT id, forked_from_session_id, opened_from_session_id, thinking_level FROM sessions'),
    ).toEqual([
      ['talk', null, null, null],
      ['first-talk', null, null, null],
      ['fork', 'talk', null, null],
      ['about-heron', null, 'talk', null],
    ]);
    expect(rows(connection, "SELECT id FROM messages WHERE kind = 'message' ORDER BY rowid")).toEqual([
      ['question'],
      ['answer'],
    ]);
    expect(rows(connection, 'SELECT id, kernel, owner_project_id, owner_vevavi_id FROM agent_runs')).toEqual([
      ['run', 'tool_runtime', 'herons', 'studies'],
      ['pi-run', 'pi', 'herons', 'studies'],
    ]);
    expect(rows(connection, 'SELECT session_id, source_approval_id FROM agent_approval_session_grants')).toEqual([
      ['talk', 'approval'],
    ]);
  });
});

it('brings every row of schema 4 to its place, or into quarantine', () => {
  const { connection } = earlierWorkspace(4);
  upgrade(connection);

  // One generation was on record without the number under which its result can be fetched.
  expect(rows(connection, 'SELECT id, phase, external_execution_id FROM provider_executions')).toEqual([
    ['paid', 'submitting', 'remote-1'],
    ['migrated-observation:seen-done', 'committed', 'remote-2'],
  ]);
  // The next expectations follow the same two tasks. `proven` keeps its lease and goes on running
  // with its tool call. `unproven` loses its lease, its tool call fails, and an attention item
  // gives the reason.
  expect(rows(connection, 'SELECT task_id, status FROM durable_tasks')).toEqual([
    ['proven', 'running'],
    ['unproven', 'needs_attention'],
  ]);
  expect(rows(connection, 'SELECT status FROM agent_tool_calls WHERE durable_task_id IS NOT NULL')).toEqual([
    ['running'],
    ['failed'],
  ]);
  expect(rows(connection, 'SELECT resource_key, lease_token FROM durable_resource_leases')).toEqual([
    ['proven', 'token'],
  ]);
  expect(rows(connection, "SELECT task_id, reason_code FROM attention_items WHERE kind LIKE '%migration'")).toEqual([
    ['unproven', 'running_lease_identity_mismatch'],
  ]);
  // The unqualified names work only while `receipt_id` and `id` each occur in just one of the two
  // tables; otherwise SQLite reports an ambiguous column.
  expect(rows(connection, 'SELECT durable_task_id FROM tool_receipts JOIN tool_events ON receipt_id = id')).toEqual([
    ['proven'],
  ]);
  expect(rows(connection, 'SELECT agent_run_id, agent_tool_call_id, status FROM artifact_verifications')).toEqual([
    ['run', 'step', 'passed'],
  ]);
  expect(rows(connection, 'SELECT agent_tool_call_id, owner_kind FROM artifact_object_manifests')).toEqual([
    ['step', 'agent_tool_call'],
  ]);
  expect(rows(connection, "SELECT content FROM messages WHERE kind = 'event'")).toEqual([['I draw the heron now.']]);
  // Seven messages were committed before, and the words of the run are the eighth.
  expect(rows(connection, "SELECT timeline_revision FROM sessions WHERE id = 'talk'")).toEqual([[8]]);
  expect(rows(connection, "SELECT document_revision FROM canvases WHERE id = 'studies'")).toEqual([[4]]);
  expect(rows(connection, 'SELECT integrity_status FROM asset_fabric_versions')).toEqual([['unverified']]);
  expect(rows(connection, "SELECT value FROM metadata WHERE key = 'asset_fabric.installed_at'")).toEqual([
    ['2026-08-01T12:00:00.000Z'],
  ]);
  // `GROUP BY 1, 2` means the first two selected columns, table and reason. The counts add up to
  // seven rows, so a row set aside without need would show here.
  expect(
    rows(connection, 'SELECT source_table, reason, count(*) FROM workspace_migration_quarantine GROUP BY 1, 2'),
  ).toEqual([
    ['asset_fabric_schema_state', 'superseded_schema_metadata', 1],
    ['asset_fabric_scope_grants', 'broken_asset_reference', 1],
    ['memories', 'retired_memory_state', 2],
    ['pi_ambrel_execution_observations', 'provider_identity_unresolved', 1],
    ['workflow_scheduler_v2_resource_leases', 'unproven_lease_identity', 1],
    ['workflow_step_edges', 'retired_workflow_plan_edge', 1],
  ]);
  // Takes the only column of the first row. The counts above have already shown that there is
  // exactly one such edge.
  const [[payload]] = rows(
    connection,
    "SELECT payload_json FROM workspace_migration_quarantine WHERE source_table = 'workflow_step_edges'",
  ) as [[string]];
  // The payload holds the whole old row under its old column names, so an edge without a place in
  // the new schema can still be read.
  expect(JSON.parse(payload)).toEqual({
    id: 'order',
    run_id: 'run',
    source_step_id: 'step',
    target_step_id: 'step-2',
    relation: 'relation',
  });
});

it('is finished by the next start, wherever the upgrade was killed, and no step runs twice', () => {
  const workspace = earlierWorkspace(1);
  // The recorder runs the upgrade to its end while it collects the states. The digests taken next
  // therefore describe an uninterrupted upgrade, which every resumed one has to match.
  const states = recordDiskStates(workspace, () => upgrade(workspace.connection));
  const expected = contentDigests(workspace.connection);
  const journal = 'SELECT id, started_at FROM migration_journal ORDER BY id';

  // Without this, an empty recording would pass, because the loop below would have nothing to
  // check.
  expect(states.length).toBeGreaterThan(10);
  for (const [ordinal, state] of states.entries()) {
    // Each state gets a file of its own, since the connections to the earlier ones stay open until
    // the test ends.
    const path = `${workspace.path}-killed-${ordinal}`;
    writeDiskState(path, state);
    const connection = open(path);
    // Read before the upgrade goes on, or the entries of this run would count as done already.
    // When there is no count, the SELECT is not even prepared.
    const done = tableRowCount(connection, 'migration_journal') ? rows(connection, journal) : [];
    const { steps } = upgrade(connection);
    expect(contentDigests(connection)).toEqual(expected);
    expect(schemaDigest(connection)).toBe(newSchemaDigest);
    // Entries present at the kill must keep their id and start time; `arrayContaining` lets the
    // resumed run add its own.
    expect(rows(connection, journal)).toEqual(expect.arrayContaining(done));
    // Steps that the journal already had are reported with `applied: false`: three entries at the
    // kill make three such steps. A state from the very end of the upgrade leaves no steps to
    // report, and then zero is expected although the journal is full.
    expect(steps.filter(({ result }) => result.details?.applied === false)).toHaveLength(
      steps.length ? done.length : 0,
    );
    for (const { verification } of steps) expect(verification.details).toMatchObject({ journalRunId: 'upgrade' });
  }
});

it('takes over what the rules of today would have forbidden', () => {
  const { connection } = earlierWorkspace(1);
  const add = (table: string, row: Parameters<typeof insertEarlierRow>[2]) => insertEarlierRow(connection, table, row);
  // `twice` repeats the ends of the fixture's `edge` and is dropped, while `back` survives: the
  // same two cards in the other direction are a different edge.
  add('vevavi_edges', { id: 'twice', vevavi_id: 'studies', source: 'heron', target: 'reeds' });
  add('vevavi_edges', { id: 'back', vevavi_id: 'studies', source: 'reeds', target: 'heron' });
  const onHeron = { session_id: 'talk', node_id: 'heron' };
  // Inserted first although created later, so an upgrade that kept the last inserted run of the
  // card would keep `crashed` and fail here. Of the three runs on `heron`, only this one stays
  // open.
  add('operation_runs', {
    ...onHeron,
    id: 'newest',
    status: 'waiting_approval',
    created_at: '2026-08-03T12:00:00.000Z',
  });
  add('operation_runs', { ...onHeron, id: 'crashed', status: 'running', created_at: '2026-08-02T12:00:00.000Z' });
  add('workflow_steps', { id: 'cut-off', run_id: 'crashed', session_id: 'talk', status: 'running' });

  upgrade(connection);
  expect(rows(connection, 'SELECT id FROM vevavi_edges ORDER BY rowid')).toEqual([['edge'], ['back']]);
  expect(rows(connection, "SELECT id, status FROM agent_runs WHERE node_id = 'heron' ORDER BY id")).toEqual([
    ['crashed', 'failed'],
    ['newest', 'waiting_approval'],
    ['pi-run', 'failed'],
  ]);
  // The step goes down with its run, and gets a sentence that a user can read as its error.
  expect(rows(connection, "SELECT status, error FROM agent_tool_calls WHERE id = 'cut-off'")).toEqual([
    ['failed', 'The app restart interrupted this operation. Start it again'],
  ]);
});

it.each([1, 4, 10])('gives conversations back to the project of their canvas (schema %i)', (version) => {
  const { connection } = earlierWorkspace(version);
  // The trigger has to go first, because it may reject the UPDATE. Conversations about a card are
  // also pointed at `sketch` and all others at no card, so the project must be found again on rows
  // whose other links have changed too.
  connection.exec(`
    DROP TRIGGER IF EXISTS trg_sessions_owner_update;
    UPDATE sessions SET project_id = NULL, bound_node_id = iif(scope = 'node', 'sketch', NULL);
  `);
  upgrade(connection);
  // DISTINCT would list a remaining NULL as a row of its own, so this single row covers every
  // conversation.
  expect(rows(connection, 'SELECT DISTINCT project_id FROM sessions')).toEqual([['herons']]);
  expect(schemaDigest(connection)).toBe(newSchemaDigest);
});

it('keeps one look at a canvas that several conversations had shown', () => {
  const { connection } = earlierWorkspace(1);
  // Here the look belongs to a conversation, while the upgraded table has one for each canvas.
  // `talk` and `fork` both show `studies`, and the `lines` of `fork` remain. The row without a
  // canvas goes to the canvas that has the id of its conversation, `first-talk`.
  connection.exec(`
    DROP TABLE vevavi_views;
    CREATE TABLE vevavi_views (
      session_id TEXT PRIMARY KEY, vevavi_id TEXT, background TEXT NOT NULL, viewport_x REAL, viewport_y REAL,
      viewport_zoom REAL
    );
    INSERT INTO vevavi_views (session_id, vevavi_id, background)
    VALUES ('talk', 'studies', 'dots'), ('fork', 'studies', 'lines'), ('first-talk', NULL, 'plain');
  `);
  upgrade(connection);
  expect(rows(connection, 'SELECT vevavi_id, background FROM vevavi_views ORDER BY rowid')).toEqual([
    ['studies', 'lines'],
    ['first-talk', 'plain'],
  ]);
});

it('goes on after a full disk', () => {
  const { connection } = earlierWorkspace(4);
  // Leaves room for five more pages, too few for the upgrade, so SQLite itself raises the error in
  // the middle of the work.
  connection.pragma(`max_page_count = ${(connection.pragma('page_count', { simple: true }) as number) + 5}`);
  expect(() => upgrade(connection)).toThrow('database or disk is full');
  // The old table still has both of its rows, so the failed upgrade has not taken away what the
  // next attempt starts from.
  expect(rows(connection, 'SELECT id FROM operation_runs')).toHaveLength(2);
  // The second attempt uses the same connection, so the first must not have left a transaction
  // open on it.
  connection.pragma('max_page_count = 1000000');
  upgrade(connection);
  expect(schemaDigest(connection)).toBe(newSchemaDigest);
});

const withoutReferences = (sql: string) => `PRAGMA foreign_keys = OFF; ${sql}; PRAGMA foreign_keys = ON;`;

it.each([
  ['DROP TABLE project_folders', 'is missing core sources: project_folders'],
  ['CREATE TABLE agent_runs (id)', 'detected unknown targets: agent_runs'],
  ['DROP TABLE workflow_scheduler_v2_bindings', 'detected an incomplete legacy Scheduler V2 table set'],
])('refuses data before it changes anything: %s', (sql, refusal) => {
  const { connection, path } = earlierWorkspace(4);
  connection.exec(withoutReferences(sql));
  // Moves what is still in the write-ahead log into the main file. Both checkpoints are needed for
  // the comparison: the first completes the bytes to compare with, the second brings out anything
  // that the refused upgrade may have written.
  connection.pragma('wal_checkpoint(TRUNCATE)');
  const before = readFileSync(path);
  expect(() => upgrade(connection)).toThrow(`Workspace V5 ${refusal}`);
  connection.pragma('wal_checkpoint(TRUNCATE)');
  expect(readFileSync(path).equals(before)).toBe(true);
});

// Each case names the damage, a query, and the single row that the query must return after the
// upgrade. What is kept depends on the table: a card with the broken JSON `{` stays and gets
// `{"title":"Heron"}`, whereas a canvas revision with a broken snapshot leaves the table, so its
// count is 0. A second folder for `herons` still ends in one binding.
it.each<[sql: string, query: string, kept: unknown[]]>([
  [
    "UPDATE vevavi_nodes SET data_json = '{', file_path = 'Heron.md' WHERE id = 'heron'",
    "SELECT data_json, file_mtime_ms FROM vevavi_nodes WHERE id = 'heron'",
    ['{"title":"Heron"}', null],
  ],
  ["UPDATE vevavi_revisions SET snapshot_json = '{'", 'SELECT count(*) FROM vevavi_revisions', [0]],
  ["UPDATE node_revisions SET source_revision_ids_json = ''", 'SELECT count(*) > 0 FROM node_revisions', [1]],
  [
    "UPDATE provider_executions SET input_json = ''",
    "SELECT phase FROM provider_executions WHERE id = 'paid'",
    ['submitting'],
  ],
  [
    "UPDATE workflow_steps SET status = 'paused'",
    "SELECT DISTINCT status FROM agent_tool_calls WHERE execution_owner = 'tool_loop'",
    ['failed'],
  ],
  [
    "UPDATE workflow_scheduler_v2_bindings SET projected_step_id = 'step'",
    "SELECT count(*) FROM agent_tool_calls WHERE execution_owner = 'durable_task'",
    [1],
  ],
  [
    "INSERT INTO project_folders VALUES ('other', 'herons', '/other', 'Other', '')",
    'SELECT count(*) FROM project_folder_bindings',
    [1],
  ],
  [
    "INSERT INTO project_folders SELECT 'other', 'storks', path, name, '' FROM project_folders",
    'SELECT project_id FROM project_folder_bindings',
    ['herons'],
  ],
  [
    "INSERT INTO extension_contributions VALUES ('x', 'x', 'x', 1, '{}', printf('%064d', 0))",
    'SELECT count(*) FROM projects',
    [1],
  ],
  ["DELETE FROM sessions WHERE id = 'talk'", 'SELECT count(*) > 0 FROM vevavi_nodes', [1]],
])('sets a damaged row aside and opens the rest: %s', (sql, query, kept) => {
  const { connection } = earlierWorkspace(4);
  connection.exec(withoutReferences(sql));
  upgrade(connection);
  expect(rows(connection, query)).toEqual([kept]);
  expect(connection.pragma('foreign_key_check')).toEqual([]);
  // Checks only that something was set aside as damaged, not which row. SQLite returns comparisons
  // as integers, hence the 1.
  const setAside = "SELECT count(*) > 0 FROM workspace_migration_quarantine WHERE reason LIKE 'damaged_%'";
  expect(rows(connection, setAside)).toEqual([[1]]);
});

it.each([1, 2, 3])('sets damaged cards of schema %i aside, too', (version) => {
  const { connection } = earlierWorkspace(version);
  connection.exec("UPDATE vevavi_nodes SET data_json = '{'");
  upgrade(connection);
  // All three cards were damaged. The count shows that none is lost, and the minimum is 1 only if
  // the JSON of each one is valid again.
  expect(rows(connection, 'SELECT count(*), min(json_valid(data_json)) FROM vevavi_nodes')).toEqual([[3, 1]]);
});

it('gives canvases that share a folder one each', () => {
  const { connection } = earlierWorkspace(2);
  connection.exec("UPDATE canvases SET directory_path = 'Studies'");
  // Compared as text, `2031` comes after timestamps such as `2026-08-01`, which makes `studies`
  // the canvas changed last. It keeps the folder, and the others are left without one.
  connection.exec("UPDATE canvases SET updated_at = '2031' WHERE id = 'studies'");
  upgrade(connection);
  expect(rows(connection, 'SELECT id FROM canvases WHERE directory_path IS NOT NULL')).toEqual([['studies']]);
});

it('removes noise from conversations, however much years of work have left', () => {
  const { connection } = earlierWorkspace(6);
  const add = connection.prepare(
    `INSERT INTO messages (id, session_id, role, kind, content, created_at)
     VALUES (?, 'talk', 'system', 'event', 'SYNCED to the project working directory: /', '')`,
  );
  // One transaction for all the rows; otherwise each of the 50,000 inserts would be a commit of
  // its own.
  connection.transaction(() => {
    for (let count = 0; count < 50_000; count += 1) add.run(`noise-${count}`);
  })();
  upgrade(connection);
  expect(rows(connection, "SELECT id FROM messages WHERE role = 'system'")).toEqual([]);
});
