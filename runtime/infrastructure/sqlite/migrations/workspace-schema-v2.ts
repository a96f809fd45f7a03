import type { SQLiteConnection } from '../connection.js';
import { type ColumnValues, rebuildTables } from '../migration-engine/rebuild-tables.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { tableColumns } from '../migration-engine/table-facts.js';
import { dropProjectPackageTriggers } from './v5/workspace-schema-v5.js';
import { installWorkspaceIdentityConstraints } from './workspace-identity-constraints.js';
import { installWorkspaceSchema } from './workspace-schema.js';

const canvasTables = ['vevavi_views', 'vevavi_nodes', 'vevavi_edges', 'vevavi_revisions', 'vevavi_fragments'];

const triggersOfSessions = [
  'trg_sessions_owner_insert',
  'trg_sessions_owner_update',
  'trg_sessions_scope_insert',
  'trg_sessions_scope_update',
  'trg_vevavi_delete_legacy_sessions',
];

/**
 * Upgrades schema 1, where the content of a canvas could belong to the conversation that had first shown it, and a
 * conversation had one parent for two meanings. Foreign keys must be off.
 */
export function migrateWorkspaceSchemaV2(database: SQLiteConnection): MigrationFindings {
  dropProjectPackageTriggers(database);
  for (const trigger of triggersOfSessions) database.exec(`DROP TRIGGER IF EXISTS ${trigger};`);
  const ofConversations = canvasTables.filter((table) => tableColumns(database, table).has('session_id'));
  const owner = 'coalesce(vevavi_id, session_id)';
  const tables = Object.fromEntries(ofConversations.map((table) => [table, { vevavi_id: owner }]));
  if (ofConversations.includes('vevavi_views')) {
    // Each conversation could have its own look at a canvas; the last one stays.
    database.exec(
      `DELETE FROM vevavi_views WHERE rowid NOT IN (SELECT max(rowid) FROM vevavi_views GROUP BY ${owner});`,
    );
  }
  rebuildTables(database, { ...tables, ...outdatedSessions(database) }, () =>
    installWorkspaceSchema(database, { foundationVersion: 2 }),
  );
  // Nothing has kept anybody from drawing the same line twice before.
  database.exec(`
    DELETE FROM vevavi_edges
    WHERE rowid NOT IN (SELECT min(rowid) FROM vevavi_edges GROUP BY vevavi_id, source, target);
  `);
  installWorkspaceIdentityConstraints(database);
  return { schemaVersion: 2, retiredCompatibilityColumns: canvasTables.length + 2 };
}

function outdatedSessions(database: SQLiteConnection): Record<string, ColumnValues> {
  const columns = tableColumns(database, 'sessions');
  const parentOf = (link: string, scope: string) =>
    `coalesce(${link}, CASE scope WHEN '${scope}' THEN parent_session_id END)`;
  if (columns.has('parent_session_id')) {
    return {
      sessions: {
        forked_from_session_id: parentOf('forked_from_session_id', 'vevavi'),
        opened_from_session_id: parentOf('opened_from_session_id', 'node'),
      },
    };
  }
  return columns.has('pi_session_file') ? { sessions: {} } : {};
}

/** The tables themselves change again in later steps. */
export function verifyWorkspaceSchemaV2(database: SQLiteConnection): MigrationFindings {
  if ((database.pragma('foreign_key_check') as unknown[]).length > 0) {
    throw new Error('Workspace Schema V2 migration foreign-key validation failed');
  }
  return { foreignKeyViolations: 0 };
}
