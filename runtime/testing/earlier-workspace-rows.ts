/*
 * Fills a database with a small workspace whose rows are written once, as schema 4 would hold
 * them, and fitted to the older schemas on insertion. Each row names only the columns that matter
 * to it; `insertEarlierRow` asks the database which columns exist, drops the rest and fills the
 * required ones with `requiredValue`. `fillEarlierWorkspace` runs this in one transaction with
 * foreign keys off, so the tables must be there before it is called. For schema 1 the rows are
 * then rewritten in place by `moveToFirstSchema`. Ids such as `talk`, `run` and `step` tie the
 * rows together across tables, so a changed id must be changed wherever it is referred to.
 */
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import {
  agentDataTranscriptLayoutVersion,
  piSessionTranscriptRelativeLocator,
} from '../modules/conversation/session-storage.js';
import { localAccountKey, type SessionStorageIdentity } from '../project-folder/storage-identities.js';

/**
 * A key that is absent and a key that is null differ: the first lets `insertEarlierRow` pick a
 * value, the second stores NULL.
 */
type Row = Record<string, string | number | null>;

/**
 * A fixed instant instead of the clock, so the rows come out the same on each run.
 */
const noon = '2026-08-01T12:00:00.000Z';
/**
 * The same instant for the columns that count milliseconds: 1785585600000.
 */
const noonMs = Date.parse(noon);
/**
 * It has the length of a SHA-256 digest in hex, but no content was hashed for it.
 */
const hash = 'a'.repeat(64);

/** What a column must hold and the row does not say: a time, a hash, JSON, or the name of the column. */
function requiredValue({ name, type }: { name: string; type: string }): string | number {
  // This must come before the test of the type: `created_at_ms` is an INTEGER and would otherwise
  // become 1. For a row of `tool_receipts` the order of tests gives `attempt` 1, `manifest_json`
  // '{}', `input_hash` the 64 letters and `adapter_id` the text 'adapter_id'. The values are the
  // same for each row, so a second row in a table with a UNIQUE column has to give that column
  // itself.
  if (name.endsWith('_ms')) return noonMs;
  if (type !== 'TEXT') return 1;
  if (name.endsWith('_at') || name === 'created') return noon;
  if (name.endsWith('_json')) return '{}';
  return /_(hash|digest)$/.test(name) ? hash : name;
}

/** Leaves out what the schema does not have yet. */
export function insertEarlierRow(database: SQLiteConnection, table: string, given: Row): void {
  // A column is required if it is NOT NULL and has no default. SQLite does not report a plain TEXT
  // PRIMARY KEY as NOT NULL, so a row has to name its own key. A table that does not exist gives
  // no columns here rather than an error.
  const columns = database
    .prepare<[string], { name: string; type: string; isRequired: number }>(
      'SELECT name, type, "notnull" AND dflt_value IS NULL AS isRequired FROM pragma_table_info(?)',
    )
    .all(table);
  // The filter starts from the columns of the table, so a key of the row that this schema lacks is
  // dropped silently, and so is a misspelt one. Optional columns that are not given are left to
  // their default.
  const filled = columns.filter(({ name, isRequired }) => name in given || isRequired);
  // Reached with nothing to fill when the table is missing; the row is then skipped, since the
  // INSERT below would fail.
  if (!filled.length) return;
  // `??` alone would treat a given null as missing. The second test keeps it:
  // `external_execution_id: null` stays NULL even where the column has no default.
  const values = filled.map((column) => given[column.name] ?? (column.name in given ? null : requiredValue(column)));
  const names = filled.map(({ name }) => name);
  // Names of tables and columns cannot be bound as parameters, so they go into the SQL unquoted;
  // the values are bound, in the same order as the names.
  database.prepare(`INSERT INTO ${table} (${names.join()}) VALUES (${names.map(() => '?').join()})`).run(...values);
}

/**
 * Used for the card and again in the state that undo restores, so both hold the same text for this
 * node.
 */
const heron = { title: 'Heron', description: 'Stands in the shallow water and waits.' };
const reeds = { title: 'Reeds', description: 'Higher than the bird.' };

/**
 * `data_json` is itself JSON text, as the column stores it. The first card also serves as the
 * pattern for `sketch` on the other canvas, with its id replaced.
 */
const cards = [
  { id: 'heron', kind: 'instruction', x: 0, y: 0, data_json: JSON.stringify(heron) },
  { id: 'reeds', kind: 'instruction', x: 400, y: 0, data_json: JSON.stringify(reeds) },
];

/** The canvas before the reeds were drawn, as undo brings it back. */
const earlierState = JSON.stringify({
  view: { background: 'dots' },
  nodes: [{ id: 'heron', kind: 'instruction', x: 0, y: 0, dataJson: JSON.stringify(heron) }],
  edges: [],
});

/**
 * A function, because the path of the project goes into a row and because it uses constants
 * declared further down, which exist only once the module has loaded. Some rows are odd on purpose
 * of the data: one scope grant names a session that has no row, the observation `seen-lost` names
 * a tool call without a step, and `paid` has no remote id while the observation of its call `draw`
 * has `remote-1`. The canvas `first-talk` shares its id with a session, which `moveToFirstSchema`
 * relies on.
 */
const rowsOfSchema4 = (projectFolder: string): [table: string, row: Row][] => [
  ['metadata', { key: 'app_locale', value: 'en-US' }],
  ['projects', { id: 'herons', name: 'Herons' }],
  ['project_folders', { id: 'folder', project_id: 'herons', path: projectFolder, name: 'Herons' }],
  ['canvases', { id: 'studies', project_id: 'herons', title: 'Studies' }],
  ['canvases', { id: 'first-talk', project_id: 'herons', title: 'Sketches', updated_at: '2026-07-01T12:00:00.000Z' }],
  ['vevavi_views', { vevavi_id: 'studies', background: 'lines' }],
  ...cards.map((card): [string, Row] => ['vevavi_nodes', { ...card, vevavi_id: 'studies' }]),
  ['vevavi_nodes', { ...cards[0]!, id: 'sketch', vevavi_id: 'first-talk' }],
  ['vevavi_edges', { id: 'edge', vevavi_id: 'studies', source: 'heron', target: 'reeds' }],
  ['vevavi_revisions', { id: 'undo', vevavi_id: 'studies', reason: 'Added "Reeds"', snapshot_json: earlierState }],
  ['vevavi_fragments', { id: 'fragment', vevavi_id: 'studies', title: 'Bird' }],
  ['node_revisions', { id: 'revision', node_id: 'heron', origin: 'user', availability: 'metadata_only' }],

  ['sessions', { id: 'talk', project_id: 'herons', vevavi_id: 'studies', title: 'Plumage', status: 'idle' }],
  ['sessions', { id: 'first-talk', project_id: 'herons', vevavi_id: 'first-talk', title: 'First', status: 'idle' }],
  [
    'sessions',
    {
      id: 'fork',
      project_id: 'herons',
      vevavi_id: 'studies',
      forked_from_session_id: 'talk',
      title: 'Fork',
      status: 'idle',
    },
  ],
  [
    'sessions',
    {
      id: 'about-heron',
      project_id: 'herons',
      vevavi_id: 'studies',
      scope: 'node',
      bound_node_id: 'heron',
      opened_from_session_id: 'talk',
      title: 'About the heron',
      status: 'idle',
    },
  ],
  ['session_transcripts', transcriptOf({ sessionId: 'talk', scope: 'vevavi' })],
  ['session_transcripts', transcriptOf({ sessionId: 'about-heron', scope: 'node', boundNodeId: 'heron' })],
  ['messages', { id: 'question', session_id: 'talk', role: 'user', kind: 'message', content: 'Which colour?' }],
  ['messages', { ...answer, session_id: 'talk' }],
  [
    'messages',
    { id: 'sync', session_id: 'talk', role: 'system', kind: 'event', content: '已同步到 Project 工作目录：/' },
  ],
  [
    'messages',
    {
      id: 'notice',
      session_id: 'talk',
      role: 'system',
      kind: 'event',
      content: 'Synced to the Project working directory: /projects/Herons',
    },
  ],

  ['operation_runs', { id: 'run', session_id: 'talk', status: 'completed', context_json: runContext }],
  [
    'operation_runs',
    { id: 'pi-run', session_id: 'about-heron', runtime_kind: 'pi', node_id: 'heron', status: 'failed' },
  ],
  ['workflow_steps', { id: 'step', run_id: 'run', session_id: 'talk', tool_call_id: 'draw', ...imageStep }],
  ['workflow_steps', { id: 'step-2', run_id: 'run', session_id: 'talk', tool_call_id: 'redraw', ...imageStep }],
  ['workflow_step_edges', { id: 'order', run_id: 'run', source_step_id: 'step', target_step_id: 'step-2' }],
  ['agent_activity_events', { event_id: 'event', session_id: 'talk', run_id: 'run', activity_id: 'activity' }],
  ['agent_inputs', { id: 'input', run_id: 'run', session_id: 'talk', content: 'And larger', status: 'queued' }],
  ['agent_turns', { id: 'turn', run_id: 'run', status: 'completed' }],
  ['attention_items', { id: 'attention', session_id: 'talk', run_id: 'run' }],
  [
    'agent_approval_decisions',
    { approval_id: 'approval', run_id: 'run', session_id: 'talk', tool_call_id: 'draw', execution_owner: 'tool_loop' },
  ],
  [
    'agent_approval_session_grants',
    { session_id: 'talk', capability: 'image.generate', grant_key: 'key', source_approval_id: 'approval' },
  ],
  ['agent_tool_batches', { id: 'batch', run_id: 'run', status: 'completed' }],
  ['agent_tool_batch_items', { batch_id: 'batch', run_id: 'run', tool_call_id: 'draw', status: 'succeeded' }],
  ['shell_runs', { id: 'shell', session_id: 'talk', project_id: 'herons', access: 'read', status: 'completed' }],

  ['artifact_versions', { item_id: 'picture', session_id: 'talk', workflow_step_id: 'step', agent_run_id: 'run' }],
  ['artifact_versions', { item_id: 'larger', session_id: 'talk', version_number: 2, workflow_step_id: 'step-2' }],
  ['artifact_lineage', { child_item_id: 'larger', parent_item_id: 'picture' }],
  [
    'artifact_object_manifests',
    {
      execution_id: 'manifest',
      session_id: 'talk',
      workflow_step_id: 'step',
      owner_kind: 'workflow_step',
      owner_id: 'step',
      status: 'committed',
    },
  ],
  [
    'artifact_verifications',
    { id: 'verdict', session_id: 'talk', run_id: 'run', workflow_step_id: 'step', status: 'passed' },
  ],
  [
    'project_artifact_deliveries',
    { version_id: 'asset-1', project_id: 'herons', folder_id: 'folder', status: 'pending' },
  ],
  ['tool_vevavi_effects', { effect_id: 'move', session_id: 'talk' }],
  ['tool_asset_effects', { effect_id: 'deliver', session_id: 'talk' }],
  ['memories', { id: 1, content: 'The user draws herons', target: 'memory' }],
  ['memories', { id: 2, content: 'They are grey', target: 'user' }],

  ['provider_executions', { id: 'paid', workflow_step_id: 'step', phase: 'submitting', ...generation }],
  ['pi_ambrel_execution_observations', { id: 'seen-paid', tool_call_id: 'draw', phase: 'polling', ...observation }],
  [
    'pi_ambrel_execution_observations',
    { id: 'seen-done', tool_call_id: 'redraw', phase: 'delivered', ...observation, external_execution_id: 'remote-2' },
  ],
  [
    'pi_ambrel_execution_observations',
    { id: 'seen-lost', tool_call_id: 'gone', phase: 'polling', ...observation, external_execution_id: 'remote-3' },
  ],
  ['provider_execution_journal_meta', { key: 'installed_at', value: noon }],
  [
    'domain_event_outbox',
    {
      event_id: 'said',
      aggregate_type: 'ConversationTimeline',
      aggregate_id: 'talk',
      aggregate_revision: 7,
      event_type: 'MessageAppended',
      payload_json: JSON.stringify({ sessionId: 'talk', fromRevision: 6, toRevision: 7, message: lastMessage }),
    },
  ],
  [
    'domain_event_outbox',
    {
      event_id: 'drawn',
      aggregate_type: 'VevaviDocument',
      aggregate_id: 'studies',
      aggregate_revision: 4,
      event_type: 'VevaviDocumentChanged',
    },
  ],
  ['event_consumer_checkpoints', { consumer_id: 'pages', last_sequence: 1 }],

  ...durableTask('proven', { lease_token: 'token' }),
  ...durableTask('unproven', { lease_token: 'of somebody else' }),
  ['tool_receipts', { id: 'receipt', scheduler_run_id: 'proven', item_id: 'item', phase: 'running', ...lease }],
  ['tool_events', { receipt_id: 'receipt', sequence: 1 }],

  ['asset_fabric_schema_state', { version: 1, installed_at: '2026-01-01T00:00:00.000Z' }],
  ['asset_fabric_schema_state', { version: 2, installed_at: noon }],
  ['asset_fabric_tenants', { id: 'local', kind: 'local' }],
  ['asset_fabric_scopes', { id: 'home', tenant_id: 'local', kind: 'personal' }],
  ['asset_fabric_scope_grants', { scope_id: 'home', session_id: 'talk', role: 'owner' }],
  ['asset_fabric_scope_grants', { scope_id: 'home', session_id: 'deleted long ago', role: 'owner' }],
  ['asset_fabric_objects', { id: 'asset', tenant_id: 'local', shape: 'file' }],
  [
    'asset_fabric_versions',
    { id: 'asset-1', asset_id: 'asset', media_kind: 'image', integrity_status: 'unverified_legacy' },
  ],
  [
    'asset_fabric_catalog_entries',
    { scope_id: 'home', asset_id: 'asset', pinned_version_id: 'asset-1', title: 'Heron' },
  ],
];

/**
 * Stands both in `messages` and, through `lastMessage`, in the payload of the event `said`, so the
 * two agree.
 */
const answer = { id: 'answer', role: 'assistant', kind: 'message', content: 'Grey and white.' };
const lastMessage = { ...answer, createdAt: noon };

/**
 * The locator comes from the runtime's own function, so it follows the present layout of
 * transcripts. Project and canvas are fixed to `herons` and `studies`; a session of another canvas
 * would get the wrong locator. `boundNodeId` is given only for a session about a node.
 */
function transcriptOf(identity: Pick<SessionStorageIdentity, 'sessionId' | 'scope' | 'boundNodeId'>): Row {
  return {
    session_id: identity.sessionId,
    account_key: localAccountKey,
    format: 'pi-jsonl-v1',
    layout_version: agentDataTranscriptLayoutVersion,
    relative_locator: piSessionTranscriptRelativeLocator({ projectId: 'herons', vevaviId: 'studies', ...identity }),
  };
}

const imageStep = { tool_name: 'image.generate', kind: 'creative', status: 'completed' };
/**
 * The null is given explicitly: the generation is being submitted and its row knows no remote id.
 */
const generation = { session_id: 'talk', run_id: 'run', provider: 'ambrel', external_execution_id: null };
/**
 * Spread before `external_execution_id` in the rows that have a remote id of their own, since the
 * later key wins.
 */
const observation = {
  session_id: 'talk',
  vevavi_id: 'studies',
  run_id: 'run',
  target_node_id: 'heron',
  provider: 'ambrel',
  external_execution_id: 'remote-1',
};
/**
 * Shared by step, resource lease and receipt, so that their tokens match unless a row overrides
 * one. The expiry is the fixed noon, not counted from the clock.
 */
const lease = { lease_token: 'token', lease_owner: 'owner', lease_expires_at_ms: noonMs };

/** What the agent said while it drew was shown during the run, and only kept here. */
const runContext = JSON.stringify({
  messages: [
    {
      role: 'assistant',
      content: [
        { type: 'text', text: 'I draw the heron now.' },
        { type: 'tool-call', toolCallId: 'draw' },
      ],
    },
  ],
});

/** A task that was running when the application ended; the lease on its resource may be that of another worker. */
function durableTask(id: string, resourceLease: { lease_token: string }): [table: string, row: Row][] {
  // The item id is the same in both tasks; they stay apart because the keys of the scheduler
  // tables also hold the run id.
  const item = {
    id: 'item',
    title: id,
    capability: 'image.generate',
    input: {},
    dependsOn: [],
    failurePolicy: 'fail_run',
  };
  const spec = { schema: 'ambrel.workflow-scheduler.v2', summary: id, items: [item] };
  // `id` serves as scheduler run, resource key and tool call at once. `resourceLease` is spread
  // after `lease` and replaces only the token: for `proven` step and resource both hold 'token',
  // for `unproven` the resource holds 'of somebody else'. Columns not named get filler values, so
  // the step is at attempt 1 of 1.
  return [
    ['workflow_scheduler_v2_specs', { run_id: id, spec_json: JSON.stringify(spec) }],
    ['workflow_scheduler_v2_runs', { run_id: id, status: 'running', cancel_requested: 0 }],
    [
      'workflow_scheduler_v2_steps',
      { run_id: id, item_id: 'item', status: 'running', ...lease, resource_keys_json: JSON.stringify([id]) },
    ],
    [
      'workflow_scheduler_v2_resource_leases',
      { resource_key: id, run_id: id, item_id: 'item', ...lease, ...resourceLease },
    ],
    [
      'workflow_scheduler_v2_bindings',
      {
        scheduler_run_id: id,
        item_id: 'item',
        agent_run_id: 'run',
        session_id: 'talk',
        tool_call_id: id,
        capability: 'image.generate',
        step_kind: 'creative',
        projected_step_id: `step-${id}`,
      },
    ],
    [
      'workflow_steps',
      {
        id: `step-${id}`,
        run_id: 'run',
        session_id: 'talk',
        tool_call_id: id,
        execution_owner: 'scheduler_v2',
        scheduler_run_id: id,
        scheduler_item_id: 'item',
        status: 'running',
      },
    ],
  ];
}

export function fillEarlierWorkspace(
  database: SQLiteConnection,
  { projectFolder, schemaVersion }: { projectFolder: string; schemaVersion: number },
): void {
  // Sessions and nodes refer to each other, and so do tool calls and their tasks.
  database.exec('PRAGMA foreign_keys = OFF; BEGIN;');
  for (const [table, row] of rowsOfSchema4(projectFolder)) {
    // Before schema 3 the fixture has neither scheduler nor asset catalog, and nothing may refer to them.
    const refersToLater = row.execution_owner === 'scheduler_v2' || table === 'project_artifact_deliveries';
    // Tables that are missing drop out by themselves, but `workflow_steps` exists in the older
    // schemas too, so `step-proven` and `step-unproven` have to be held back here, while `step`
    // and `step-2` go in. The delivery is held back because it names the version `asset-1` of the
    // asset catalog.
    if (schemaVersion >= 3 || !refersToLater) insertEarlierRow(database, table, row);
  }
  // It rewrites rows that are already inserted, so it has to follow the loop.
  if (schemaVersion === 1) moveToFirstSchema(database);
  // Turning the foreign keys on again does not check the rows that are there, so the grant for a
  // session without a row stays.
  database.exec('COMMIT; PRAGMA foreign_keys = ON;');
}

/** The canvas "Sketches" still belongs to the conversation whose id it took over, and links have one column only. */
function moveToFirstSchema(database: SQLiteConnection): void {
  // SQLite reads the old values of a row before it assigns any, so a column can be copied and
  // cleared in one statement. `sketch` ends with `session_id` 'first-talk' and no canvas. `fork`
  // gets the parent 'talk' from its fork link and `about-heron` gets it from the link to the
  // session it was opened from; the other two sessions get NULL. The second UPDATE has no WHERE,
  // so all sessions name the same file.
  database.exec(`
    UPDATE vevavi_nodes SET session_id = vevavi_id, vevavi_id = NULL WHERE vevavi_id = 'first-talk';
    UPDATE sessions SET parent_session_id = coalesce(forked_from_session_id, opened_from_session_id),
      forked_from_session_id = NULL, opened_from_session_id = NULL, pi_session_file = 'talk.jsonl';
  `);
}
