/*
 * Shows that the verification accepts a complete workspace and that its error names the damage
 * done to one. Each test starts with a workspace of its own, changes it with plain SQL and reads
 * the outcome from the returned findings or the thrown message. The message contains the findings
 * as JSON, so the expected texts are fragments of that JSON.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../../../../testing/workspace-database.js';
import type { SQLiteConnection } from '../../connection.js';
import { SQLiteMigrationRunner } from '../../migration-engine/migration-runner.js';
import { verifyWorkspaceSchemaV5 } from './workspace-schema-v5-verification.js';

/**
 * Both are set anew before each test, so damage done in one cannot reach the next.
 */
let workspace: TestWorkspaceDatabase;
let database: SQLiteConnection;
afterEach(() => workspace.dispose());

describe('the verification', () => {
  beforeEach(() => {
    workspace = createWorkspaceDatabase();
    database = workspace.connection;
  });

  it('passes a new workspace, in which the memory tables are back', () => {
    expect(verifyWorkspaceSchemaV5(database)).toMatchObject({ remainingSources: [] });
  });

  it('passes an upgrade that was interrupted after the memory tables were made', () => {
    // Takes away the recorded version, as if the upgrade had stopped before its end. With no
    // completed journal entry either, the memory tables count as leftovers, which the next line
    // confirms.
    database.exec("DELETE FROM metadata WHERE key = 'workspace_schema_version'");
    expect(() => verifyWorkspaceSchemaV5(database)).toThrow('"remainingSources":["memories","memory_fts"');
    // Only the journal entry matters here: the id is the one the verification looks for, and the
    // step has nothing to do because the tables are already there.
    new SQLiteMigrationRunner(database).run({
      id: '2026-09-03.workspace-hermes-memory-search-v9',
      migrate: () => undefined,
      descriptor: { checksum: 'a'.repeat(64), introducedIn: '0.1.2', kind: 'schema' },
    });
    expect(verifyWorkspaceSchemaV5(database)).toMatchObject({ remainingSources: [] });
  });

  // Each case gives a title, the damage and a fragment of the message. A closing bracket in a
  // fragment matters: ["durable_resource_leases"] also proves that nothing else is missing. In the
  // conversation case the head stands at 3 while an event already carries 4, which makes one
  // regression. The last case expects another kind of message, since the tool receipt assertion
  // throws before any findings exist.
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
    // A text given to toThrow needs to be only a part of the message, so the other findings may
    // follow or precede it.
    expect(() => verifyWorkspaceSchemaV5(database)).toThrow(message);
  });
});
