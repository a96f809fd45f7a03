/*
 * Builds the conversation services on real SQLite repositories over one connection, after filling
 * in a few projects, canvases and a card. The services share one clock, one unit of work and one
 * outbox, so a change made through one of them is visible to the others and to the helpers
 * returned beside them. The catalog is replaced by a small set of queries on the same database.
 */
import { onTestFinished } from 'vitest';
import { persistedWorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { SQLiteDomainEventOutboxRepository } from '../../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteUnitOfWork } from '../../infrastructure/sqlite/sqlite-unit-of-work.js';
import { TransactionalDomainEventService } from '../../kernel/transactional-domain-event-service.js';
import { steppingClock } from '../asset-fabric/asset-fabric-fixture.js';
import { AssetFabricSQLite } from '../asset-fabric/asset-fabric-sqlite.js';
import { ConversationTimelineService } from './conversation-timeline-service.js';
import { SessionActivationService } from './session-activation-service.js';
import { SessionCreationService } from './session-creation-service.js';
import { SessionNavigationService } from './session-navigation-service.js';
import type { SessionSelection } from './session-selection.js';
import { SessionSettingsService } from './session-settings-service.js';
import { SessionTranscriptService } from './session-transcript-service.js';
import { SQLiteConversationMessageRepository } from './sqlite-conversation-message-repository.js';
import { SQLiteSessionRepository } from './sqlite-session-repository.js';
import { SQLiteSessionTranscriptRepository } from './sqlite-session-transcript-repository.js';

/**
 * For tests: the services of conversations in a new workspace, which goes with the test. It has the canvases "canvas" and
 * "second" in the active project "project", and "foreign" in the project "other".
 */
export function conversationsIn(workspace: { connection: SQLiteConnection; folder: string; dispose(): void }) {
  const { connection: database, folder, dispose } = workspace;
  // Registered before anything is written, so the workspace also goes when a later step of the
  // setup throws. Vitest accepts this call only while a test is running, so the fixture cannot be
  // built at the top of a file.
  onTestFinished(dispose);
  const now = steppingClock();
  const insert = (table: string, row: Record<string, string | number | null>) => insertRow(database, table, row);
  // Read once and used for all rows seeded here and by the helpers below. Projects and canvases
  // therefore have equal times, and a test that depends on their order has to set its own.
  const times = { created_at: now(), updated_at: now() };
  // Projects come before the canvases that name them, and the canvases before the card, so that
  // each reference finds its row.
  for (const id of ['project', 'other']) insert('projects', { id, name: id, ...times });
  for (const [id, projectId] of Object.entries({ canvas: 'project', second: 'project', foreign: 'other' })) {
    insert('canvases', { id, project_id: projectId, title: id, ...times });
  }
  // The empty object means that the card holds no items.
  insert('vevavi_nodes', { id: 'card', vevavi_id: 'canvas', kind: 'artifact', x: 0, y: 0, data_json: '{}' });

  const unitOfWork = new SQLiteUnitOfWork(database);
  const outbox = new SQLiteDomainEventOutboxRepository(database);
  const domainEvents = new TransactionalDomainEventService({ unitOfWork, outbox });
  const selection = selectionIn(database);
  // Written straight into the metadata, without going through a service, so no session is created
  // or activated by it.
  selection.setMetadata('active_project_id', 'project');

  const sessions = new SQLiteSessionRepository(database);
  const messages = new SQLiteConversationMessageRepository(database);
  const activation = new SessionActivationService(selection);
  const settings = new SessionSettingsService({ repository: sessions, now });
  const timeline = new ConversationTimelineService({ messages, sessionSettings: settings, domainEvents, now });
  const transcripts = new SessionTranscriptService({
    repository: new SQLiteSessionTranscriptRepository(database),
    now,
  });
  // Creation takes most of the services above and navigation takes creation, which fixes the order
  // in which they are built.
  const creation = new SessionCreationService({
    repository: sessions,
    unitOfWork,
    assetFabric: new AssetFabricSQLite({ database, now }),
    selection,
    activation,
    transcripts,
    timeline,
    // The language is fixed, so that expected texts do not depend on the machine.
    copy: (key) => persistedWorkspaceCopy('en-US', key),
    now,
  });
  const navigation = new SessionNavigationService({ sessions, selection, creation, activation });

  return {
    database,
    folder,
    unitOfWork,
    selection,
    insert,
    sessions,
    messages,
    activation,
    settings,
    timeline,
    transcripts,
    creation,
    navigation,
    // Reads the outbox that the domain events are written to, so a test sees the events that were
    // really stored.
    events: () => outbox.listAfter(0, 1000),
    /** The stored columns of a session. */
    session: (id: string) =>
      database.prepare<[string], Record<string, unknown>>('SELECT * FROM sessions WHERE id = ?').get(id),
    // A table name cannot be a bound parameter and becomes part of the SQL, so pass only literal
    // names.
    count: (table: string) => database.prepare<[], number>(`SELECT count(*) FROM ${table}`).pluck().get(),
    // The owner is "project" with "canvas" whatever session is given, so a session on another
    // canvas gets a run whose owner differs from its own.
    addRun: (id: string, sessionId: string, status: string) =>
      insert('agent_runs', {
        id,
        session_id: sessionId,
        owner_project_id: 'project',
        owner_vevavi_id: 'canvas',
        kernel: 'pi',
        title: id,
        status,
        progress: 8,
        ...times,
      }),
    // Each call uses the same id and the same project, whatever the path.
    bindFolder: (path: string) =>
      insert('project_folder_bindings', {
        id: 'folder',
        project_id: 'project',
        canonical_path: path,
        display_name: 'folder',
        created_at: times.created_at,
        verified_at: times.created_at,
      }),
  };
}

/** What the catalog of the workspace answers; its room stands on this one. */
function selectionIn(database: SQLiteConnection): SessionSelection {
  const metadata = database.prepare<[string], string>('SELECT value FROM metadata WHERE key = ?').pluck();
  // Both tables have an id and a project_id, so these need a table name. The archived_at is that
  // of the canvas: a session on an archived canvas counts as not found.
  const session = database.prepare<[string], { projectId: string; vevaviId: string; scope: string; agent: string }>(`
    SELECT sessions.project_id AS projectId, vevavi_id AS vevaviId, scope, agent_definition_id AS agent
    FROM sessions JOIN canvases ON canvases.id = vevavi_id WHERE sessions.id = ? AND archived_at IS NULL`);
  const vevavi = database
    .prepare<[string], string>('SELECT project_id FROM canvases WHERE id = ? AND archived_at IS NULL')
    .pluck();
  // "id IS ?" is 1 for the preferred session and 0 for the others, so that one comes first, then
  // the latest. The preference only orders: a session of another canvas or of the library agent is
  // filtered out before. Without a preference the parameter is NULL, which equals no id, and the
  // latest session wins.
  const suitable = database
    .prepare<[string, string | undefined], string>(`
      SELECT id FROM sessions
      WHERE vevavi_id = ? AND scope = 'vevavi' AND agent_definition_id <> 'material-library-agent'
      ORDER BY id IS ? DESC, updated_at DESC, rowid DESC`)
    .pluck();
  return {
    getMetadata: (key) => metadata.get(key),
    setMetadata: (key, value) => {
      database.prepare('INSERT OR REPLACE INTO metadata (key, value) VALUES (?, ?)').run(key, value);
    },
    getSessionActivation: (sessionId) => {
      const found = session.get(sessionId);
      if (!found) return undefined;
      // What remains in owner is projectId and vevaviId, which pass through under their own names.
      const { scope, agent, ...owner } = found;
      return { sessionId, ...owner, isVevaviSession: scope === 'vevavi', agentDefinitionId: agent };
    },
    // There are two ways to find nothing: undefined for a canvas that is missing or archived, and
    // an object with an undefined sessionId for a canvas that has no suitable session yet.
    getVevaviActivation: (vevaviId, preferredSessionId) => {
      const projectId = vevavi.get(vevaviId);
      return projectId === undefined ? undefined : { projectId, sessionId: suitable.get(vevaviId, preferredSessionId) };
    },
  };
}
