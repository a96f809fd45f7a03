import type { SQLiteConnection } from '../connection.js';
import { SQLiteMigrationRunner } from '../migration-engine/migration-runner.js';
import { baselineAgentTables } from './baseline-agent-tables.js';
import { baselineArtifactTables } from './baseline-artifact-tables.js';
import { baselineWorkspaceTables } from './baseline-workspace-tables.js';
import { installWorkspaceFoundationV3Schema } from './workspace-foundation-v3.js';

/**
 * The schema of version 4, from which step 5 makes the present one. A new database takes the same way as an upgraded
 * one, so that the two cannot differ.
 */
export function installWorkspaceSchema(
  database: SQLiteConnection,
  { foundationVersion = 3 }: { foundationVersion?: number } = {},
): void {
  new SQLiteMigrationRunner(database).ensureJournalSchema();
  database.exec(baselineWorkspaceTables);
  database.exec(baselineAgentTables);
  database.exec(baselineArtifactTables);
  if (foundationVersion >= 3) installWorkspaceFoundationV3Schema(database);
}
