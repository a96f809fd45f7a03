/*
 * Runs the workspace migration against real SQLite databases and compares what is left on disk, in
 * the schema and in the metadata. Tests get a database from one of two factories, one without
 * workspace tables and one at the present schema, and then age or damage it with plain SQL before
 * they migrate. Databases passed through `open` are disposed after the test, so a failed
 * expectation leaves none of them behind. The cases go from first start, through repair at an
 * unchanged version and refusal of newer data, to an upgrade with an injected step and the checks
 * on the host's declaration.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it } from 'vitest';
import { sha256Hex } from '../../../../platform/sha256-hex.js';
import { MigrationRegistry } from '../../../../shared/compatibility/migration-registry.js';
import { currentWorkspaceSchemaVersion as current } from '../../../../shared/compatibility/workspace-schema-version.js';
import {
  createDatabase,
  createWorkspaceDatabase,
  type TestWorkspaceDatabase,
} from '../../../testing/workspace-database.js';
import { openSQLiteConnection, type SQLiteConnection } from '../connection.js';
import { MigrationPlanningService } from '../migration-engine/migration-planning-service.js';
import { recordDiskStates, writeDiskState } from './disk-states-fixture.js';
import type { MigrationExecutionContext } from './workspace-migration-descriptor.js';
import { WorkspaceMigrationService } from './workspace-migration-service.js';

/**
 * Both are derived from the present version, so the cases still lie one below and one above it
 * after the schema moves on.
 */
const previous = current - 1;
const newer = current + 1;

const opened: TestWorkspaceDatabase[] = [];
const open = (database: TestWorkspaceDatabase) => {
  opened.push(database);
  return database;
};
afterEach(() => {
  // `splice(0)` empties the list as it hands the databases over, so the hook after the next test
  // does not dispose them again.
  for (const database of opened.splice(0)) database.dispose();
});

/**
 * Declares no versions, so the service accepts recorded versions from 1 up to the present one.
 * Each call builds a fresh service, as a new start would.
 */
const migrate = (database: SQLiteConnection) => new WorkspaceMigrationService({ database }).migrate();
/**
 * `raw()` gives rows as [key, value] arrays, which is the shape that `Object.fromEntries` takes.
 */
const metadata = (database: SQLiteConnection) =>
  Object.fromEntries(database.prepare('SELECT key, value FROM metadata').raw().all() as [string, string][]);
/**
 * Sorted, because an index that was dropped and made again would otherwise stand at another place
 * and fail the comparison.
 */
const schema = (database: SQLiteConnection) =>
  database.prepare('SELECT type, name, sql FROM sqlite_schema ORDER BY type, name').all();

describe('a new database', () => {
  it('gets its tables, its version record and an empty journal', () => {
    const { connection } = open(createDatabase());
    // Declaring the present version as the source works on an empty database, because the service
    // counts a database without a workspace schema as up to date.
    const service = new WorkspaceMigrationService({
      database: connection,
      runId: 'first-start',
      sourceVersion: current,
    });

    expect(service.migrate()).toBe(`${current}`);
    // SQLite lists the helper tables of a full-text index under the type 'shadow', so `memory_fts`
    // is named here without its helpers.
    const tables = connection
      .prepare<[], string>("SELECT name FROM pragma_table_list WHERE type IN ('table', 'virtual') AND schema = 'main'")
      .pluck()
      .all();
    // The expected list is declared at the end of the module, which works because this callback
    // runs after the whole module has been evaluated.
    expect(tables.filter((name) => !name.startsWith('sqlite_')).sort()).toEqual(tablesOfNewDatabase);
    expect(metadata(connection)).toMatchObject({
      workspace_schema_version: `${current}`,
      workspace_minimum_reader_version: '6',
    });
    // The journal table must exist from the start, but a plan from the present version to itself
    // has no steps that could leave rows in it.
    expect(connection.prepare('SELECT count(*) FROM migration_journal').pluck().get()).toBe(0);
    // The hash is worked out here from its input text, which pins that text: without steps it ends
    // after the line with the two versions. A change to it would also stop a plan prepared earlier
    // from being recognised, since `migrate` compares hashes.
    expect(service.lastReport()).toEqual({
      sourceVersion: current,
      targetVersion: current,
      planHash: sha256Hex(`ambrel.migration-plan.v1\nworkspace-db\n${current}->${current}`),
      steps: [],
    });
  });

  it('can be finished by the next start, whenever the first one was killed', () => {
    const first = open(createDatabase());
    const states = recordDiskStates(first, () => migrate(first.connection));

    // Without this an empty recording would skip the loop and the test would pass without trying
    // anything.
    expect(states.length).toBeGreaterThan(1);
    for (const [ordinal, state] of states.entries()) {
      const path = join(first.folder, `killed-${ordinal}.sqlite`);
      writeDiskState(path, state);
      const connection = openSQLiteConnection(path);
      try {
        // Tables and version record are committed in one transaction, so a later start should not
        // meet the one without the other. Whichever state it finds, it must end with the same
        // schema as the undisturbed run.
        expect(migrate(connection)).toBe(`${current}`);
        expect(schema(connection)).toEqual(schema(first.connection));
      } finally {
        // This connection is not in `opened`, so the hook would not close it when an expectation
        // fails.
        connection.close();
      }
    }
  });
});

describe('a database at the present schema', () => {
  it('is left as it is', () => {
    const { connection } = open(createWorkspaceDatabase());
    const before = [schema(connection), metadata(connection)];
    migrate(connection);
    expect([schema(connection), metadata(connection)]).toEqual(before);
  });

  it('gets back indexes and triggers that were lost', () => {
    const { connection } = open(createWorkspaceDatabase());
    const before = schema(connection);
    // The version stays the present one, so no step runs. What was dropped has to come back from
    // the work that `migrate` does at each start, whatever the plan holds.
    connection.exec(`
      DROP INDEX idx_sessions_scope;
      DROP INDEX idx_asset_fabric_ingests_asset_id;
      DROP TRIGGER trg_project_package_v1_messages_insert;
    `);
    migrate(connection);
    expect(schema(connection)).toEqual(before);
  });

  it.each([
    ['en-US', '\n[Ambrel] Runtime restarted, so the previous command was terminated.'],
    ['fr-FR', '\n[Ambrel] Runtime 已重启，先前的命令已终止。'],
  ])('fails the shell commands that the previous runtime left running (%s)', (locale, notice) => {
    const { connection } = open(createWorkspaceDatabase());
    // The two rows differ in status, so the finished one shows that its output and its empty
    // `finished_at` are left alone. The locale in the metadata selects the notice.
    connection.exec(`
      INSERT INTO metadata VALUES ('app_locale', '${locale}');
      INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'P', '', '');
      INSERT INTO shell_runs (id, session_id, project_id, command, cwd_id, cwd_label, access, status, output, started_at)
      VALUES ('cut', 's', 'p', 'make', 'c', 'c', 'write', 'running', 'half', ''),
             ('done', 's', 'p', 'make', 'c', 'c', 'write', 'completed', 'all', '');
    `);
    // The second run must change nothing: the row is 'failed' by then, and a notice appended twice
    // would show in the output.
    migrate(connection);
    migrate(connection);
    expect(connection.prepare('SELECT status, output, finished_at FROM shell_runs ORDER BY id').all()).toEqual([
      { status: 'failed', output: `half${notice}`, finished_at: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/) },
      { status: 'completed', output: 'all', finished_at: null },
    ]);
  });
});

describe('data that this version cannot take', () => {
  it.each([
    ['a newer schema', 'workspace_schema_version', `Workspace data version is too new: schema=${newer}, reader=6`],
    ['a newer reader', 'workspace_minimum_reader_version', `too new: schema=${current}, reader=${newer}`],
  ])('is refused before anything is written: %s', (_, key, message) => {
    const { connection, path } = open(createWorkspaceDatabase());
    connection.prepare('UPDATE metadata SET value = ? WHERE key = ?').run(`${newer}`, key);
    // Gives `migrate` something to repair, so that a repair made before the version check would
    // show up in the file.
    connection.exec('DROP TRIGGER trg_sessions_owner_insert;');
    // Moves the pages of the write-ahead log into the main file. Without it the bytes read next
    // could lack the changes just made, and without the same call after the refusal a stray write
    // could stay in the log unnoticed.
    connection.pragma('wal_checkpoint(TRUNCATE)');
    const before = readFileSync(path);

    expect(() => migrate(connection)).toThrow(message);
    connection.pragma('wal_checkpoint(TRUNCATE)');
    expect(readFileSync(path).equals(before)).toBe(true);
  });
});

describe('an existing database', () => {
  it('goes through its steps before the new version is recorded', () => {
    const { connection } = open(createWorkspaceDatabase());
    // Lowers the recorded version alone; the tables are already the present ones, so the injected
    // step has nothing real to change.
    connection.exec(`UPDATE metadata SET value = '${previous}' WHERE key = 'workspace_schema_version'`);
    const seen: unknown[] = [];
    const registry = new MigrationRegistry<MigrationExecutionContext>([
      {
        id: 'some-step',
        ownerModule: 'workspace',
        resource: 'workspace-db',
        mode: 'transactional',
        startupBudget: 'blocking-short',
        backup: 'database',
        from: previous,
        to: current,
        introducedIn: '0.1.0',
        checksum: sha256Hex('some-step'),
        preflight: () => ({
          requiredFreeBytes: 7,
          estimatedDurationMs: 1,
          requiresExclusiveAccess: true,
          warnings: [],
        }),
        // Reads the version while the step runs. It must still be the previous one, because a
        // start that is cut off here has to find the step still to be done.
        execute: ({ database, runId, planHash }) => {
          seen.push({ runId, planHash, version: metadata(database).workspace_schema_version });
          // Steps that rebuild tables depend on this.
          expect(database.inTransaction).toBe(false);
        },
        verify: () => ({ ok: true }),
      },
    ]);
    const planning = new MigrationPlanningService(registry);
    // The declared source lies one below the recorded version. It is just a lower bound: the plan
    // starts at what the database records, as the preflight and the report show.
    const service = new WorkspaceMigrationService({
      database: connection,
      planning,
      runId: 'upgrade',
      sourceVersion: previous - 1,
    });

    expect(service.preflight()).toMatchObject({
      plan: { sourceVersion: previous },
      requiredFreeBytes: 7,
      steps: [{ descriptor: { id: 'some-step' } }],
    });
    expect(service.migrate()).toBe(`${current}`);
    const report = service.lastReport();
    expect(report).toMatchObject({
      sourceVersion: previous,
      targetVersion: current,
      steps: [{ id: 'some-step', ordinal: 0 }],
    });
    // A single entry proves that the step ran once, although `preflight` had already been called,
    // and that it saw the run id and the hash of the reported plan.
    expect(seen).toEqual([{ runId: 'upgrade', planHash: report?.planHash, version: `${previous}` }]);
  });

  it('must lie between the versions that the host has declared', () => {
    const { connection } = open(createWorkspaceDatabase());
    // 4 lies below the declared source 5, so planning stops before a step is looked up.
    connection.exec("UPDATE metadata SET value = '4' WHERE key = 'workspace_schema_version'");
    const service = new WorkspaceMigrationService({ database: connection, sourceVersion: 5, targetVersion: current });
    expect(() => service.migrate()).toThrow('Current Workspace version is outside the declared migration plan');
  });
});

// The checks run in a fixed order, which decides the message: with both versions 0 the source is
// named first. 129 characters is one more than a run id may have, and a blank one counts as empty.
it.each([
  [{ runId: ' ' }, 'Workspace migration runId is invalid'],
  [{ runId: 'x'.repeat(129) }, 'Workspace migration runId is invalid'],
  [{ sourceVersion: 0, targetVersion: 0 }, 'Workspace migration sourceVersion is invalid'],
  [{ targetVersion: 1.5 }, 'Workspace migration targetVersion is invalid'],
  [{ targetVersion: previous }, 'Workspace migration targetVersion must be the current Schema'],
  [{ sourceVersion: newer, targetVersion: current }, 'Workspace migration sourceVersion must not exceed targetVersion'],
])('refuses a declaration that cannot hold: %o', (options, message) => {
  const { connection } = open(createDatabase());
  // The constructor itself throws, so a bad declaration is refused before the database is read.
  expect(() => new WorkspaceMigrationService({ database: connection, ...options })).toThrow(message);
});

/**
 * Kept in the order that `sort()` gives, since the comparison is by position. A new table has to
 * be entered at its sorted place, and `trim` keeps the split from yielding empty names at the
 * ends.
 */
const tablesOfNewDatabase = `
  agent_activity_events agent_approval_decisions agent_approval_session_grants agent_inputs agent_runs
  agent_tool_batch_items agent_tool_batches agent_tool_calls agent_turns artifact_lineage artifact_object_manifests
  artifact_verifications artifact_versions asset_fabric_catalog_entries asset_fabric_collect_effects
  asset_fabric_folder_members asset_fabric_folders asset_fabric_ingests asset_fabric_member_access asset_fabric_objects
  asset_fabric_replicas asset_fabric_scope_grants asset_fabric_scopes asset_fabric_session_refs asset_fabric_tenants
  asset_fabric_version_entries asset_fabric_version_gates asset_fabric_versions attention_items canvases
  domain_event_outbox durable_resource_leases durable_task_attempts durable_task_bindings durable_task_items
  durable_task_specs durable_tasks event_consumer_checkpoints memories memory_fts messages metadata migration_journal
  node_revisions project_artifact_deliveries project_folder_bindings project_package_outbox projects
  provider_executions session_transcripts sessions shell_runs tool_asset_effects tool_events tool_receipts
  tool_vevavi_effects vevavi_edges vevavi_fragments vevavi_nodes vevavi_revisions vevavi_views
  workspace_migration_quarantine workspace_path_operations
`
  .trim()
  .split(/\s+/);
