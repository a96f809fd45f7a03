import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import { mapSessionSummary, type SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import { IncrementalList } from './incremental-list.js';
import type { ConversationSessionProjectionRepository } from './projection-repositories.js';
import { countedNodes } from './sqlite-counted-nodes.js';

export class SQLiteConversationSessionProjectionRepository implements ConversationSessionProjectionRepository {
  readonly #sessions: IncrementalList<SessionSummary>;

  constructor(database: SQLiteConnection) {
    this.#sessions = new IncrementalList(database, (ownerIds) =>
      preparedStatement<[string?], SQLiteRow>(
        database,
        activeSessions(ownerIds && 'AND id IN (SELECT value FROM json_each(?))'),
      )
        .all(...(ownerIds ? [ownerIds] : []))
        .map((row) => {
          const entry = { ...mapSessionSummary(row), ...(row.asks_at_card === 1 && { asksAtCard: true as const }) };
          return { ownerId: entry.vevaviId, rank: entry.updatedAt, last: entry.id, entry };
        }),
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

const asksAtCard = `EXISTS (
  SELECT 1 FROM agent_runs JOIN vevavi_nodes ON vevavi_nodes.id = agent_runs.node_id
  WHERE session_id = sessions.id AND kernel = 'pi' AND agent_runs.status = 'waiting_approval' AND trashed_at IS NULL)`;

/** Cards are counted once for each canvas, however many conversations it has. */
const activeSessions = (ofOwners = '') => `
  WITH vevavi AS MATERIALIZED (
    SELECT id, ${countedNodes} AS node_count FROM canvases WHERE archived_at IS NULL ${ofOwners})
  SELECT sessions.*, ${status} AS status, ${asksAtCard} AS asks_at_card, node_count
  FROM vevavi JOIN sessions ON sessions.vevavi_id = vevavi.id`;
