import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { LatestReading } from '../../infrastructure/sqlite/latest-reading.js';
import { mapSessionSummary, type SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import type { ConversationSessionProjectionRepository } from './projection-repositories.js';
import { countedNodes } from './sqlite-counted-nodes.js';

export class SQLiteConversationSessionProjectionRepository implements ConversationSessionProjectionRepository {
  readonly #sessions: LatestReading<SessionSummary[]>;

  constructor(database: SQLiteConnection) {
    this.#sessions = new LatestReading(database, () =>
      database.prepare<[], SQLiteRow>(activeSessions).all().map(mapSessionSummary),
    );
  }

  listActive(): SessionSummary[] {
    return this.#sessions.get();
  }
}

/** A restart leaves the run of a conversation queued, and the conversation itself as if nothing were open. */
const status = `CASE WHEN sessions.status <> 'waiting_approval' AND EXISTS (
  SELECT 1 FROM agent_runs WHERE session_id = sessions.id AND kernel = 'pi' AND status = 'queued' AND node_id IS NULL)
  THEN 'paused' ELSE sessions.status END`;

/** Cards are counted once for each canvas, however many conversations it has. */
const activeSessions = `
  WITH vevavi AS MATERIALIZED (SELECT id, ${countedNodes} AS node_count FROM canvases WHERE archived_at IS NULL)
  SELECT sessions.*, ${status} AS status, node_count FROM vevavi JOIN sessions ON sessions.vevavi_id = vevavi.id
  ORDER BY sessions.updated_at DESC, sessions.id`;
