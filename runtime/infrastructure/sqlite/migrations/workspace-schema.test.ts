/*
 * Checks the rules that the finished schema itself enforces, by inserting rows straight into a
 * workspace database without application code in between. One database is built and seeded for the
 * whole module, and each test runs in a transaction that is rolled back, so tests can reuse ids
 * such as 'a' and do not depend on their order. Most rules are rows of one table of cases;
 * indexes, triggers and full-text search have tests of their own.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { createWorkspaceDatabase, type TestWorkspaceDatabase } from '../../../testing/workspace-database.js';

/** The least that a row of the table needs. */
const blankRows = {
  canvases: { project_id: 'p', title: '', created_at: '', updated_at: '' },
  sessions: { project_id: 'p', vevavi_id: 'c', title: '', goal: '', status: '', created_at: '', updated_at: '' },
  messages: { session_id: 's', role: 'user', kind: 'message', content: '', created_at: '' },
  vevavi_edges: { vevavi_id: 'c', source: 'n', target: 'm' },
  workspace_path_operations: {
    vevavi_id: 'c',
    project_id: 'p',
    source_title: '',
    target_title: '',
    source_directory: '',
    target_directory: '',
    created_at: '',
    updated_at: '',
  },
  project_artifact_deliveries: {
    project_id: 'p',
    folder_id: 'f',
    content_hash: 'a'.repeat(64),
    total_bytes: 1,
    created_at: '',
    updated_at: '',
  },
  provider_executions: {
    session_id: 's',
    run_id: 'r',
    attempt: 1,
    provider: 'x',
    capability: 'image',
    input_json: '{}',
    input_hash: 'a'.repeat(64),
    phase: 'polling',
    created_at: '',
    updated_at: '',
  },
  memories: { content: 'The heron is blue', target: 'memory', created: '2026-01-01', last_referenced: '2026-01-01' },
};
type Row = Record<string, unknown>;

let workspace: TestWorkspaceDatabase;

/**
 * Lays the given values over the blank row, so a case names just what matters to its rule. An
 * explicit null replaces the default too, which is how the session without a project is made.
 */
function insert(table: keyof typeof blankRows, values: Row): void {
  const row: Row = { ...blankRows[table], ...values };
  const columns = Object.keys(row);
  workspace.connection
    .prepare(`INSERT INTO ${table} (${columns.join()}) VALUES (${columns.map((column) => `@${column}`).join()})`)
    .run(row);
}

beforeAll(() => {
  workspace = createWorkspaceDatabase();
  workspace.connection.exec(`
    INSERT INTO projects (id, name, created_at, updated_at) VALUES ('p', 'P', '', ''), ('q', 'Q', '', '');
    INSERT INTO project_folder_bindings (id, project_id, canonical_path, display_name, created_at, verified_at)
    VALUES ('f', 'p', '/p', 'p', '', '');
  `);
  // Canvases come before sessions, because a session is checked against the project of its canvas
  // as it is inserted. 'c' and 'other' share project 'p', so the cases with 'elsewhere' and 'far'
  // break the canvas rule and not the project rule.
  insert('canvases', { id: 'c', directory_path: 'Canvas' });
  insert('canvases', { id: 'other' });
  insert('sessions', { id: 's' });
  insert('sessions', { id: 'elsewhere', vevavi_id: 'other' });
  workspace.connection.exec(`
    INSERT INTO vevavi_nodes (id, vevavi_id, kind, x, y, data_json)
    VALUES ('n', 'c', 'text', 0, 0, '{}'), ('far', 'other', 'text', 0, 0, '{}');
  `);
});
beforeEach(() => {
  // A refused insert undoes its own statement and leaves this transaction open, so the rollback
  // after the test still has something to end.
  workspace.connection.exec('BEGIN');
});
afterEach(() => {
  workspace.connection.exec('ROLLBACK');
});
afterAll(() => workspace.dispose());

/**
 * This is 2 ** 53 - 1, the last accepted revision; the refused one in the table is exactly one
 * higher.
 */
const largest = Number.MAX_SAFE_INTEGER;
const foreignOwner = 'Session owner identity is inconsistent';

// Accepted rows are inserted first and stay while the refused row is tried, so in the UNIQUE cases
// they can be what it collides with. Edges n to m and m to n both fit, and 'd' fails as a second n
// to m. A canvas move marked 'completed' does not block another, while 'moved' blocks 'planned'.
// The folder 'Canvas' is free in project 'q' but already taken in 'p' by the seeded canvas.
it.each<[rule: string, table: keyof typeof blankRows, accepted: Row[], refused: Row, message: string]>([
  [
    'a node session names its node',
    'sessions',
    [{ id: 'a', scope: 'node', bound_node_id: 'n' }],
    { scope: 'node' },
    'CHECK',
  ],
  ['a canvas session has no node', 'sessions', [{ id: 'a' }], { bound_node_id: 'n' }, 'CHECK'],
  ['a session is in the project of its canvas', 'sessions', [], { project_id: 'q' }, foreignOwner],
  ['a session has a project', 'sessions', [], { project_id: null }, foreignOwner],
  ['a node session stays on its canvas', 'sessions', [], { scope: 'node', bound_node_id: 'far' }, foreignOwner],
  [
    'a fork stays on its canvas',
    'sessions',
    [{ id: 'a', forked_from_session_id: 's' }],
    { forked_from_session_id: 'elsewhere' },
    foreignOwner,
  ],
  [
    'so does an opened session',
    'sessions',
    [{ id: 'a', opened_from_session_id: 's' }],
    { opened_from_session_id: 'elsewhere' },
    foreignOwner,
  ],
  [
    'revisions are safe integers',
    'sessions',
    [{ id: 'a', timeline_revision: largest }],
    { timeline_revision: 2 ** 53 },
    'CHECK',
  ],
  ['revisions are whole', 'sessions', [], { timeline_revision: 1.5 }, 'CHECK'],
  [
    'thinking levels are known',
    'sessions',
    [{ id: 'a', thinking_level: 'xhigh' }],
    { thinking_level: 'extreme' },
    'CHECK',
  ],
  ['references are a list', 'messages', [{ id: 'a', references_json: '[]' }], { references_json: '{}' }, 'CHECK'],
  ['references are JSON', 'messages', [{ id: 'a' }], { references_json: 'node' }, 'CHECK'],
  ['an edge exists once', 'vevavi_edges', [{ id: 'a' }, { id: 'b', source: 'm', target: 'n' }], { id: 'd' }, 'UNIQUE'],
  [
    'canvases of a project have their own folders',
    'canvases',
    [{ id: 'a', project_id: 'q', directory_path: 'Canvas' }],
    { directory_path: 'Canvas' },
    'UNIQUE',
  ],
  [
    'a canvas moves once at a time',
    'workspace_path_operations',
    [
      { id: 'a', phase: 'completed' },
      { id: 'b', phase: 'moved' },
    ],
    { phase: 'planned' },
    'UNIQUE',
  ],
  [
    'a completed delivery has a path',
    'project_artifact_deliveries',
    [{ version_id: 'a', status: 'completed', relative_path: 'x' }],
    { version_id: 'b', status: 'completed' },
    'CHECK',
  ],
  [
    'a failed delivery has an error',
    'project_artifact_deliveries',
    [{ version_id: 'a', status: 'pending' }],
    { version_id: 'b', status: 'failed' },
    'CHECK',
  ],
])('%s', (_, table, accepted, refused, message) => {
  for (const row of accepted) insert(table, row);
  // The message is matched as a part of the error, which shows that the row fails by the kind of
  // rule meant and not, say, for a missing column.
  expect(() => insert(table, refused)).toThrow(message);
});

// Both rows take session, phase and input hash from the blank row and differ in tool call and
// idempotency key. A unique index over live inputs would make the second insert throw.
it('lets two live executions share their input', () => {
  insert('provider_executions', { id: 'a', agent_tool_call_id: 't1', idempotency_key: 'k1' });
  insert('provider_executions', { id: 'b', agent_tool_call_id: 't2', idempotency_key: 'k2' });
});

it('finds what names a deleted asset, scope or conversation without reading whole tables', () => {
  // When a parent row is deleted, SQLite looks up the rows that refer to it, and it can search an
  // index for them when the column comes first there, hence `seqno = 0`. References to tenants are
  // left out. The result names the offending columns as table.column, so a failure says where an
  // index is needed.
  const withoutIndex = workspace.connection.prepare(`
    SELECT owner.name || '.' || reference."from"
    FROM sqlite_schema AS owner, pragma_foreign_key_list(owner.name) AS reference
    WHERE owner.name LIKE 'asset_fabric_%' AND reference."table" <> 'asset_fabric_tenants' AND NOT EXISTS (
      SELECT 1 FROM pragma_index_list(owner.name) AS list, pragma_index_info(list.name) AS indexed
      WHERE indexed.seqno = 0 AND indexed.name = reference."from"
    )`);
  expect(withoutIndex.pluck().all()).toEqual([]);
});

it('never lets an event consumer go back', () => {
  const { connection } = workspace;
  // Writing the same sequence 5 again must pass, so a repeated checkpoint is harmless; 4 is the
  // first value refused.
  connection.exec(`
    INSERT INTO event_consumer_checkpoints VALUES ('pages', 5, '');
    UPDATE event_consumer_checkpoints SET last_sequence = 5;
  `);
  expect(() => connection.exec('UPDATE event_consumer_checkpoints SET last_sequence = 4')).toThrow(
    'event consumer checkpoint cannot move backwards',
  );
});

it('finds memories by any three letters, also after they change', () => {
  const find = (text: string) =>
    workspace.connection.prepare('SELECT rowid FROM memory_fts WHERE memory_fts MATCH ?').pluck().all(text);
  // The memory belongs to 'q', which has no other seeded rows, so deleting that project later
  // tests the memory alone.
  insert('memories', { id: 1, project: 'q' });
  expect(find('ero')).toEqual([1]);
  workspace.connection.exec("UPDATE memories SET content = 'The stork is white'");
  // 'ero' occurs in heron and 'tor' in stork. The first must stop matching, or the index would
  // still hold the old text.
  expect([find('ero'), find('tor')]).toEqual([[], [1]]);
  // The memory goes with its project, and its index entry has to go as well although no statement
  // here deletes from `memories`.
  workspace.connection.exec("DELETE FROM projects WHERE id = 'q'");
  expect(find('tor')).toEqual([]);
});
