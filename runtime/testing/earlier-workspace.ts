import { mkdirSync } from 'node:fs';
import { openSQLiteConnection, type SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { SQLiteMigrationRunner } from '../infrastructure/sqlite/migration-engine/migration-runner.js';
import { createWorkspaceMigrationRegistry } from '../infrastructure/sqlite/migrations/workspace-migration-registry.js';
import { installWorkspaceSchema } from '../infrastructure/sqlite/migrations/workspace-schema.js';
import { fillEarlierWorkspace } from './earlier-workspace-rows.js';
import { installLegacyTables } from './legacy-workspace-tables.js';

export interface EarlierWorkspaceOptions {
  /** Any but the present one. */
  schemaVersion: number;
  /** The folder of its one project, which is made. Without it there is none on the disk. */
  projectFolder?: string;
}

/**
 * A workspace as an earlier release left it, with a row or more in each of its tables: the project "Herons" with two
 * canvases, undo steps, conversations, runs, permissions and paid generations.
 */
export function writeEarlierWorkspace(databasePath: string, options: EarlierWorkspaceOptions): void {
  const { schemaVersion, projectFolder } = options;
  if (projectFolder) mkdirSync(projectFolder, { recursive: true });
  const database = openSQLiteConnection(databasePath);
  try {
    const lastByHand = Math.min(schemaVersion, 4);
    installEarlierSchema(database, lastByHand);
    fillEarlierWorkspace(database, {
      projectFolder: projectFolder ?? '/projects/Herons',
      schemaVersion: lastByHand,
    });
    upgrade(database, schemaVersion);
    // The first schema kept no record of its version.
    if (schemaVersion > 1) {
      database
        .prepare("INSERT INTO metadata VALUES ('workspace_schema_version', ?), ('workspace_minimum_reader_version', ?)")
        .run(String(schemaVersion), String(Math.min(schemaVersion, 6)));
    }
  } finally {
    database.close();
  }
}

/** What later releases have added is taken out again. */
function installEarlierSchema(database: SQLiteConnection, version: number): void {
  installWorkspaceSchema(database, { foundationVersion: version });
  database.exec(`
    ALTER TABLE sessions DROP COLUMN thinking_level;
    ALTER TABLE messages DROP COLUMN references_json;
  `);
  if (version < 4) database.exec('ALTER TABLE sessions DROP COLUMN timeline_revision;');
  if (version >= 3) installLegacyTables(database);
  if (version === 1) installFirstSchema(database);
}

/** Canvases could belong to conversations, and these to one another in one way only. */
function installFirstSchema(database: SQLiteConnection): void {
  const tables = database
    .prepare<[], { name: string; sql: string }>(
      `SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND name IN
         ('vevavi_views', 'vevavi_nodes', 'vevavi_edges', 'vevavi_revisions', 'vevavi_fragments')`,
    )
    .all();
  for (const { name, sql } of tables) {
    database.exec(
      `DROP TABLE ${name}; ${sql.replace(/vevavi_id TEXT( NOT NULL)?/, 'session_id TEXT, vevavi_id TEXT')};`,
    );
  }
  database.exec(`
    ALTER TABLE sessions ADD COLUMN parent_session_id TEXT;
    ALTER TABLE sessions ADD COLUMN pi_session_file TEXT;
  `);
}

/** Upgrades as the releases did: from schema 5 on they have left what their steps left. */
function upgrade(database: SQLiteConnection, version: number): void {
  if (version <= 4) return;
  const runner = new SQLiteMigrationRunner(database);
  for (const { descriptor } of createWorkspaceMigrationRegistry().plan('workspace-db', 4, version).steps) {
    descriptor.execute({ database, runner, planHash: '' });
  }
}
