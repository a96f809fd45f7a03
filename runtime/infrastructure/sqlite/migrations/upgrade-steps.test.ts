/*
 * Runs single upgrade steps and their verifications directly, without the migration service. Each
 * test starts from a fresh database with the baseline schema and one conversation, held in the
 * shared `workspace` and `database`. Since the baseline already has the columns that later steps
 * add, a test that needs an older table first drops or replaces the column. The verifications
 * return their findings when a step is in force and throw otherwise.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  createDatabase,
  createWorkspaceDatabase,
  type TestWorkspaceDatabase,
} from '../../../testing/workspace-database.js';
import type { SQLiteConnection } from '../connection.js';
import { MigrationPlanningService } from '../migration-engine/migration-planning-service.js';
import { workspaceSchemaV5MigrationId } from './v5/workspace-migration-quarantine-v5.js';
import {
  installWorkspaceConversationTimelineV4Schema,
  verifyWorkspaceConversationTimelineV4,
} from './workspace-conversation-timeline-v4.js';
import { installWorkspaceFoundationV3Schema, verifyWorkspaceFoundationV3 } from './workspace-foundation-v3.js';
import { applyWorkspaceHermesMemorySearchV9 } from './workspace-hermes-memory-search-v9.js';
import { installWorkspaceIdentityConstraints } from './workspace-identity-constraints.js';
import {
  applyWorkspaceMessageReferencesV11,
  verifyWorkspaceMessageReferencesV11,
} from './workspace-message-references-v11.js';
import { createWorkspaceMigrationRegistry } from './workspace-migration-registry.js';
import { applyWorkspaceProviderExecutionIdentityV8 } from './workspace-provider-execution-identity-v8.js';
import { installWorkspaceSchema } from './workspace-schema.js';
import {
  applyWorkspaceSessionThinkingV10,
  verifyWorkspaceSessionThinkingV10,
} from './workspace-session-thinking-v10.js';

let workspace: TestWorkspaceDatabase;
let database: SQLiteConnection;
/** Schema 4, with a conversation in it. */
beforeEach(() => {
  workspace = createDatabase();
  database = workspace.connection;
  installWorkspaceSchema(database);
  database.exec(`
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'P', '', '');
    INSERT INTO canvases (id, project_id, title, created_at, updated_at) VALUES ('c', 'p', 'C', '', '');
    INSERT INTO sessions (id, project_id, vevavi_id, title, goal, status, created_at, updated_at)
    VALUES ('s', 'p', 'c', '', '', '', '', '');
    INSERT INTO messages (id, session_id, role, kind, content, created_at) VALUES ('m', 's', 'user', 'message', '', '');
  `);
});
afterEach(() => workspace.dispose());

// The hash stands for the whole way from schema 1 to 11. It is written out because existing
// records refer to it: a different value means that the plan behind those records has changed.
it('keeps the plans that journals and upgrade records know', () => {
  const planning = new MigrationPlanningService(createWorkspaceMigrationRegistry());
  expect(planning.createPlan('workspace-db', 1, 11).hash).toBe(
    'cebcfc55c88338772d2ee6d7c3d4f52b7cc0b5f8b60e4fac51b3a5a130166024',
  );
});

// The steps are wrapped in functions because this table is built before `beforeEach` has set
// `database`; they read it only when called.
it.each([
  [
    'sessions.timeline_revision',
    0,
    () => {
      // Step 4 installs and verifies in two calls, whereas the other two return their findings
      // from the one that applies them.
      installWorkspaceConversationTimelineV4Schema(database);
      return verifyWorkspaceConversationTimelineV4(database);
    },
    { schemaVersion: 4, timelineRevisionColumn: true, invalidRows: 0, foreignKeyViolations: 0 },
  ],
  [
    'sessions.thinking_level',
    null,
    () => applyWorkspaceSessionThinkingV10(database),
    { schemaVersion: 10, hasThinkingLevel: true, invalidRows: 0, foreignKeyViolations: 0 },
  ],
  [
    'messages.references_json',
    null,
    () => applyWorkspaceMessageReferencesV11(database),
    { schemaVersion: 11, hasReferences: true, invalidRows: 0, foreignKeyViolations: 0 },
  ],
] as const)('adds %s to older tables, and changes nothing the second time', (name, initialValue, apply, findings) => {
  const [table, column] = name.split('.');
  // Puts the table back to the form before the step, as the baseline already includes the column.
  database.exec(`ALTER TABLE ${table} DROP COLUMN ${column}`);
  expect(apply()).toEqual(findings);
  // SQLite refuses to add a column twice, so the second run has to notice that it exists and still
  // report the same findings.
  expect(apply()).toEqual(findings);
  // The one row that was there before the column gets the initial value: 0 for the revision, NULL
  // for the others.
  expect(database.prepare(`SELECT ${column} FROM ${table}`).pluck().all()).toEqual([initialValue]);
});

it.each([
  ['sessions', 'timeline_revision TEXT', 'x', verifyWorkspaceConversationTimelineV4, 'Conversation Timeline V4'],
  ['sessions', 'thinking_level TEXT', 'extreme', verifyWorkspaceSessionThinkingV10, 'Session Thinking V10'],
  ['messages', 'references_json TEXT', 'not JSON', verifyWorkspaceMessageReferencesV11, 'Message References V11'],
])('refuses what an earlier build left in %s.%s', (table, definition, value, verify, title) => {
  const [column] = definition.split(' ');
  // The new column has the right name but is plain text without any check, so the UPDATE can store
  // a value that the verification must reject, such as the thinking level `extreme`.
  database.exec(`ALTER TABLE ${table} DROP COLUMN ${column}; ALTER TABLE ${table} ADD COLUMN ${definition};`);
  database.prepare(`UPDATE ${table} SET ${column} = ?`).run(value);
  expect(() => verify(database)).toThrow(`Workspace ${title} verification failed`);
});

it('stops at broken references, whichever table they are in', () => {
  // Neither step below deals with canvases. They fail all the same, because the foreign keys of
  // the whole database are checked. Enforcement is off for the UPDATE, which would otherwise be
  // rejected.
  database.exec("PRAGMA foreign_keys = OFF; UPDATE canvases SET project_id = 'lost'; PRAGMA foreign_keys = ON;");
  expect(() => applyWorkspaceProviderExecutionIdentityV8(database)).toThrow('verification failed');
  expect(() => applyWorkspaceHermesMemorySearchV9(database)).toThrow('verification failed');
});

describe('the foundation', () => {
  it('counts the bytes of what commands have put out', () => {
    // Three characters of three bytes each in UTF-8 make the expected 9, where counting characters
    // would give 3. The row is written before the step runs, so the step has to fill in the size
    // for existing output.
    database.exec(`
      INSERT INTO shell_runs (id, session_id, project_id, command, cwd_id, cwd_label, access, status, output, started_at)
      VALUES ('x', 's', 'p', '', '', '', 'read', 'completed', '画布上', '');
    `);
    installWorkspaceFoundationV3Schema(database);
    expect(database.prepare('SELECT output_bytes FROM shell_runs').pluck().get()).toBe(9);
  });

  it('is proved by its tables, indexes, triggers and columns', () => {
    expect(verifyWorkspaceFoundationV3(database)).toEqual({
      schemaVersion: 3,
      tables: 7,
      indexes: 7,
      missingTables: [],
      missingIndexes: [],
      missingTriggers: [],
      missingColumns: [],
      invalidJsonRows: 0,
      foreignKeyViolations: 0,
    });
    // A single missing trigger is enough to turn the findings into an error.
    database.exec('DROP TRIGGER trg_event_consumer_checkpoint_monotonic');
    expect(() => verifyWorkspaceFoundationV3(database)).toThrow('Workspace Foundation V3 verification failed');
  });

  it('no longer needs the extension tables once step 5 is completed', () => {
    const upgraded = createWorkspaceDatabase();
    try {
      // Schema 5 no longer has the extension tables, and the journal has no completed entry for
      // step 5 yet, so they count as missing. The entry added next is what lifts the demand.
      expect(() => verifyWorkspaceFoundationV3(upgraded.connection)).toThrow('verification failed');
      upgraded.connection
        .prepare("INSERT INTO migration_journal (id, status, started_at) VALUES (?, 'completed', '')")
        .run(workspaceSchemaV5MigrationId);
      expect(verifyWorkspaceFoundationV3(upgraded.connection)).toMatchObject({ missingTables: [] });
    } finally {
      // `afterEach` disposes only of the shared workspace, so this second one needs its own
      // cleanup, also after a failed expectation.
      upgraded.dispose();
    }
  });
});

it('installs the identity constraints in the vocabulary before schema 5 too', () => {
  installWorkspaceIdentityConstraints(database);
  // Indexes that SQLite makes by itself for keys have no `sql` and are filtered out. The table
  // itself is listed too, which is why the test looks for one name and does not compare the whole
  // list.
  const indexes = database.prepare(
    "SELECT name FROM sqlite_schema WHERE tbl_name = 'workflow_steps' AND sql IS NOT NULL",
  );
  expect(indexes.pluck().all()).toContain('idx_workflow_steps_scheduler_identity');
});
