/*
 * Gives conversations a revision column and checks both its definition and its values. Installing
 * is separate from verifying: an existing column is left alone whatever its form, and the
 * verification then decides whether it will do.
 */
import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { tableColumns, tableExists } from '../migration-engine/table-facts.js';
import { confirmStep } from './step-verification.js';

/** The revision head of a conversation: writers compare and set it, and its events carry the same number. */
export const timelineRevisionColumn = `timeline_revision INTEGER NOT NULL DEFAULT 0 CHECK (
    typeof(timeline_revision) = 'integer' AND timeline_revision BETWEEN 0 AND ${Number.MAX_SAFE_INTEGER}
  )`;

export function installWorkspaceConversationTimelineV4Schema(database: SQLiteConnection): void {
  if (!tableExists(database, 'sessions')) throw new Error('Workspace V4 is missing the sessions table');
  // Makes a second run harmless, since SQLite would reject a duplicate column.
  if (tableColumns(database, 'sessions').has('timeline_revision')) return;
  // SQLite adds a NOT NULL column only with a default other than NULL. Existing conversations
  // thereby start at 0.
  database.exec(`ALTER TABLE sessions ADD COLUMN ${timelineRevisionColumn};`);
}

export function migrateWorkspaceConversationTimelineV4(database: SQLiteConnection): MigrationFindings {
  installWorkspaceConversationTimelineV4Schema(database);
  return verifyWorkspaceConversationTimelineV4(database);
}

export function verifyWorkspaceConversationTimelineV4(database: SQLiteConnection): MigrationFindings {
  // Yields undefined when the column is missing. The name notnull is quoted because it is also an
  // SQL operator, and dflt_value holds the default as text, hence the comparison with '0' below.
  const column = database
    .prepare<[], { type: string; notnull: number; dflt_value: string | null }>(
      "SELECT type, \"notnull\", dflt_value FROM pragma_table_info('sessions') WHERE name = 'timeline_revision'",
    )
    .get();
  // Without the column the query could not be prepared. The 0 used instead lets nothing pass,
  // because isAsDeclared is then false.
  const invalidRows = column ? countInvalidRevisions(database) : 0;
  // An earlier build may have added the column with another definition. Nothing repairs that, so it must not pass.
  const isAsDeclared = column?.type.toUpperCase() === 'INTEGER' && column.notnull === 1 && column.dflt_value === '0';
  return confirmStep(database, {
    title: 'Workspace Conversation Timeline V4',
    findings: { schemaVersion: 4, timelineRevisionColumn: isAsDeclared, invalidRows },
    inForce: isAsDeclared && invalidRows === 0,
  });
}

/**
 * The table information does not tell whether the CHECK is there, so the values are tested
 * themselves. The type matters because an INTEGER column can still hold text that is no number,
 * and the upper bound is the largest integer up to which JavaScript numbers stay exact.
 */
function countInvalidRevisions(database: SQLiteConnection): number {
  return database
    .prepare<[], number>(
      `SELECT count(*) FROM sessions
       WHERE typeof(timeline_revision) <> 'integer'
         OR timeline_revision NOT BETWEEN 0 AND ${Number.MAX_SAFE_INTEGER}`,
    )
    .pluck()
    .get()!;
}
