import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  createDatabase,
  createWorkspaceDatabase,
  type TestWorkspaceDatabase,
} from '../../../../testing/workspace-database.js';
import type { SQLiteConnection } from '../../connection.js';
import { SQLiteMigrationRunner } from '../../migration-engine/migration-runner.js';
import { readWorkspaceSchemaInventory } from '../../migration-engine/workspace-schema-inventory.js';
import { installWorkspaceSchema } from '../workspace-schema.js';
import { createCoreTargets, rebuildAgentDependents } from './core-targets-v5.js';
import { applyWorkspaceSchemaV5, migrateWorkspaceSchemaV5 } from './workspace-schema-v5.js';
import { preflightWorkspaceSchemaV5 } from './workspace-schema-v5-preflight.js';
import { verifyWorkspaceSchemaV5 } from './workspace-schema-v5-verification.js';

let workspace: TestWorkspaceDatabase;
let database: SQLiteConnection;
afterEach(() => workspace.dispose());

describe('a workspace of schema 4', () => {
  beforeEach(() => {
    workspace = createDatabase();
    database = workspace.connection;
    installWorkspaceSchema(database);
  });
  const migrate = () => migrateWorkspaceSchemaV5(database, new SQLiteMigrationRunner(database));
  const digest = () => readWorkspaceSchemaInventory(database).schemaDigest;

  it('is taken over once while nobody has worked in it', () => {
    const source = preflightWorkspaceSchemaV5(database);
    expect(source).toMatchObject({ targetTablesAlreadyPresent: [], foreignKeyViolations: 0, warnings: [] });
    expect(migrate()).toBe(true);
    expect(migrate()).toBe(false);
    expect(verifyWorkspaceSchemaV5(database)).toMatchObject({ schemaVersion: 5, integrity: 'ok', quarantineRows: 0 });
  });

  it.each([
    ['a project', "INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'P', '', '')", 'projects'],
    [
      'a journal of its own',
      'CREATE TABLE provider_execution_journal_meta (key, value)',
      'provider_execution_journal_meta',
    ],
  ])('is refused and left as it is with %s', (_, sql, found) => {
    database.exec(sql);
    new SQLiteMigrationRunner(database).ensureJournalSchema();
    const before = digest();
    const refusal = `cannot upgrade workspace data from before schema 5 yet (found ${found})`;
    expect(() => preflightWorkspaceSchemaV5(database)).toThrow(refusal);
    expect(migrate).toThrow(refusal);
    expect(digest()).toBe(before);
  });

  it.each([
    ['DROP TABLE workflow_steps', 'Workspace V5 is missing core sources: workflow_steps'],
    ['CREATE TABLE agent_runs (id)', 'Workspace V5 detected unknown targets: agent_runs'],
  ])('is refused after %s', (sql, refusal) => {
    database.exec('PRAGMA foreign_keys = OFF');
    database.exec(sql);
    expect(() => applyWorkspaceSchemaV5(database)).toThrow(refusal);
  });

  it('loses no row to a table that is replaced', () => {
    createCoreTargets(database);
    database.exec(`
      PRAGMA foreign_keys = OFF;
      INSERT INTO agent_inputs (id, run_id, session_id, content, status, created_at)
      VALUES ('i', 'r', 's', 'Draw a heron', 'queued', '');
    `);
    expect(() => rebuildAgentDependents(database)).toThrow('found agent_inputs');
    expect(database.prepare('SELECT content FROM agent_inputs').pluck().all()).toEqual(['Draw a heron']);
  });
});

describe('the verification', () => {
  beforeEach(() => {
    workspace = createWorkspaceDatabase();
    database = workspace.connection;
  });

  it('passes a new workspace, in which the memory tables are back', () => {
    expect(verifyWorkspaceSchemaV5(database)).toMatchObject({ remainingSources: [] });
  });

  it('passes an upgrade that was interrupted after the memory tables were made', () => {
    database.exec("DELETE FROM metadata WHERE key = 'workspace_schema_version'");
    expect(() => verifyWorkspaceSchemaV5(database)).toThrow('"remainingSources":["memories","memory_fts"');
    new SQLiteMigrationRunner(database).run({
      id: '2026-09-03.workspace-hermes-memory-search-v9',
      migrate: () => undefined,
      descriptor: { checksum: 'a'.repeat(64), introducedIn: '0.1.2', kind: 'schema' },
    });
    expect(verifyWorkspaceSchemaV5(database)).toMatchObject({ remainingSources: [] });
  });

  it.each([
    ['a lost index', 'DROP INDEX idx_agent_runs_node_active', '"missingTargets":["idx_agent_runs_node_active"]'],
    ['a lost table', 'DROP TABLE durable_resource_leases', '"missingTargets":["durable_resource_leases"]'],
    ['a table of schema 4', 'CREATE TABLE operation_runs (id)', '"remainingSources":["operation_runs"]'],
    [
      'an audit table that goes with its conversation',
      'ALTER TABLE agent_runs ADD COLUMN talk TEXT REFERENCES sessions(id) ON DELETE CASCADE',
      '"retainedOwnersWithSessionCascade":["agent_runs"]',
    ],
    [
      'a reference to nothing',
      "INSERT INTO vevavi_edges (id, vevavi_id, source, target) VALUES ('e', 'gone', 'a', 'b')",
      '"foreignKeyViolations":1',
    ],
    [
      'a running item without its attempt',
      `INSERT INTO durable_task_specs VALUES ('t', 'ambrel.durable-task.v1', '', '{}', 1);
       INSERT INTO durable_tasks (task_id, status, progress, cancel_requested, created_at_ms, updated_at_ms)
       VALUES ('t', 'running', 0, 0, 1, 1);
       INSERT INTO durable_task_items (task_id, item_id, status, attempt, max_attempts, progress, lease_token,
         lease_owner, lease_expires_at_ms, resource_keys_json, created_at_ms, updated_at_ms)
       VALUES ('t', 'i', 'running', 1, 3, 0, 'token', 'owner', 9, '[]', 1, 1)`,
      '"invalidRunningTaskItems":1',
    ],
    [
      'a task that nobody was told of',
      `INSERT INTO durable_task_specs VALUES ('t', 'ambrel.durable-task.v1', '', '{}', 1);
       INSERT INTO durable_tasks (task_id, status, progress, cancel_requested, created_at_ms, updated_at_ms)
       VALUES ('t', 'needs_attention', 0, 0, 1, 1)`,
      '"unattendedTasks":1',
    ],
    [
      'a conversation behind its own messages',
      `INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'P', '', '');
       INSERT INTO canvases (id, project_id, title, created_at, updated_at) VALUES ('c', 'p', 'C', '', '');
       INSERT INTO sessions (id, project_id, vevavi_id, title, goal, status, timeline_revision, created_at, updated_at)
       VALUES ('s', 'p', 'c', '', '', '', 3, '', '');
       INSERT INTO domain_event_outbox (event_id, aggregate_type, aggregate_id, aggregate_revision, event_type,
         schema_version, payload_json, correlation_id, occurred_at, available_at)
       VALUES ('e', 'ConversationTimeline', 's', 4, 'MessageAppended', 1, '{}', 'x', '', '')`,
      '"conversationTimelineRevisionRegressions":1',
    ],
    ['lost receipts', 'DROP TABLE tool_events', 'Tool Receipt requires a completed Workspace Schema V5: tool_events'],
  ])('finds %s', (_, sql, message) => {
    database.exec('PRAGMA foreign_keys = OFF');
    database.exec(sql);
    expect(() => verifyWorkspaceSchemaV5(database)).toThrow(message);
  });
});
