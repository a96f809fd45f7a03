import type { SQLiteConnection } from '../connection.js';

/**
 * The first releases let a conversation be without a project, or in another than its canvas, and the later ones carried
 * that on. Such a project could neither be opened nor written to its folder. The dropped trigger may object to other
 * links of the conversation; every start installs it again.
 */
export function returnSessionsToProjects(database: SQLiteConnection): void {
  database.exec(`
    DROP TRIGGER IF EXISTS trg_sessions_owner_update;
    UPDATE sessions SET project_id = canvases.project_id FROM canvases
    WHERE canvases.id = sessions.vevavi_id AND sessions.project_id IS NOT canvases.project_id;
  `);
}
