import type { SQLiteConnection } from '../connection.js';

const projectOfSession = (row: string) => `(SELECT project_id FROM sessions WHERE id = ${row}.session_id)`;
const projectOfCanvas = (row: string) => `(SELECT project_id FROM canvases WHERE id = ${row}.vevavi_id)`;
const projectOfRun = (row: string) => `(SELECT owner_project_id FROM agent_runs WHERE id = ${row}.run_id)`;
/** The name of a project's library ends with the id of the project. */
const projectOfLibrary = (scopeId: string) =>
  `(SELECT substr(name, length('Project ') + 1) FROM asset_fabric_scopes WHERE id = ${scopeId} AND kind = 'project')`;

/** The tables whose changes outdate the portable package of a project, and how a row of each leads to the project. */
const ownedTables: Readonly<Record<string, (row: string) => string>> = {
  projects: (row) => `${row}.id`,
  canvases: (row) => `${row}.project_id`,
  sessions: (row) => `${row}.project_id`,
  project_artifact_deliveries: (row) => `${row}.project_id`,
  memories: (row) => `${row}.project`,

  messages: projectOfSession,
  session_transcripts: projectOfSession,
  agent_runs: projectOfSession,
  agent_inputs: projectOfSession,
  agent_tool_calls: projectOfSession,
  tool_vevavi_effects: projectOfSession,
  tool_asset_effects: projectOfSession,
  artifact_versions: projectOfSession,
  artifact_object_manifests: projectOfSession,

  vevavi_views: projectOfCanvas,
  vevavi_nodes: projectOfCanvas,
  vevavi_edges: projectOfCanvas,
  vevavi_revisions: projectOfCanvas,
  vevavi_fragments: projectOfCanvas,

  node_revisions: (row) => `(
    SELECT canvases.project_id FROM vevavi_nodes JOIN canvases ON canvases.id = vevavi_nodes.vevavi_id
    WHERE vevavi_nodes.id = ${row}.node_id
  )`,
  agent_tool_batches: projectOfRun,
  agent_tool_batch_items: projectOfRun,
  artifact_lineage: (row) => `(
    SELECT sessions.project_id FROM artifact_versions JOIN sessions ON sessions.id = artifact_versions.session_id
    WHERE artifact_versions.item_id = ${row}.child_item_id
  )`,

  asset_fabric_catalog_entries: (row) => projectOfLibrary(`${row}.scope_id`),
  asset_fabric_folders: (row) => projectOfLibrary(`${row}.scope_id`),
  asset_fabric_folder_members: (row) =>
    projectOfLibrary(`(SELECT scope_id FROM asset_fabric_folders WHERE id = ${row}.folder_id)`),
};

/** Where only some columns are in the package: it says nothing of when a material was last used. */
const packagedColumns: Readonly<Record<string, string>> = {
  asset_fabric_catalog_entries: 'pinned_version_id, title, description, favorite, removed_at',
};

/**
 * Marks the package of a project as outdated whenever one of its rows changes, in the transaction of the change. Steps
 * that rebuild tables drop these triggers, so every start installs them again.
 */
export function installProjectPackageOutboxTriggers(database: SQLiteConnection, timestamp: string): void {
  for (const [table, projectOf] of Object.entries(ownedTables)) {
    const trigger = `CREATE TRIGGER IF NOT EXISTS trg_project_package_v1_${table}`;
    database.exec(`
      ${trigger}_insert AFTER INSERT ON ${table} ${markOutdated(projectOf('NEW'))}
      ${trigger}_update AFTER UPDATE ${packagedColumns[table] ? `OF ${packagedColumns[table]}` : ''} ON ${table} ${markOutdated(projectOf('NEW'))}
      -- Before, while the rows that lead to the project still exist.
      ${trigger}_delete BEFORE DELETE ON ${table} ${markOutdated(projectOf('OLD'))}
    `);
  }
  database
    .prepare(
      `INSERT OR IGNORE INTO project_package_outbox (project_id, pending_revision, status, updated_at)
       SELECT projects.id, 1, 'pending', ?
       FROM projects JOIN project_folder_bindings ON project_folder_bindings.project_id = projects.id`,
    )
    .run(timestamp);
}

const now = "strftime('%Y-%m-%dT%H:%M:%fZ', 'now')";

/**
 * Many changes before the next writing of the package make one new revision, not one each. Of thousands of rows that are
 * written in the same moment, one is enough.
 */
function markOutdated(project: string): string {
  return `
    WHEN NOT EXISTS (
      SELECT 1 FROM project_package_outbox WHERE project_id = ${project} AND status = 'pending' AND updated_at = ${now}
    )
    BEGIN
      INSERT INTO project_package_outbox (project_id, pending_revision, status, updated_at)
      SELECT id, 1, 'pending', ${now} FROM projects WHERE id = ${project}
      ON CONFLICT (project_id) DO UPDATE SET
        pending_revision = CASE status WHEN 'completed' THEN projected_revision + 1 ELSE pending_revision END,
        status = 'pending',
        error = NULL,
        updated_at = excluded.updated_at;
    END;
  `;
}
