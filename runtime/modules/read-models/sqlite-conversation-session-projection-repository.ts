import type { SessionSummary } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { mapSessionSummary, type SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import type { ConversationSessionProjectionRepository } from './projection-repositories.js';
import { countedNodes } from './sqlite-counted-nodes.js';

export class SQLiteConversationSessionProjectionRepository implements ConversationSessionProjectionRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  listActive(): SessionSummary[] {
    // Cards are counted once for each canvas, however many conversations it has.
    return this.#database
      .prepare<[], SQLiteRow>(`
        WITH vevavi AS MATERIALIZED (SELECT id, ${countedNodes} AS node_count FROM canvases WHERE archived_at IS NULL)
        SELECT sessions.*, node_count FROM vevavi JOIN sessions ON sessions.vevavi_id = vevavi.id
        ORDER BY sessions.updated_at DESC, sessions.id`)
      .all()
      .map(mapSessionSummary);
  }
}
