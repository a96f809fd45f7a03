/*
 * Adds the optional thinking level to sessions and confirms that the stored values are known ones.
 * Inspection supplies the facts: applying uses them to decide whether the column must be added,
 * then hands over to verification, which inspects again.
 */
import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { tableColumns } from '../migration-engine/table-facts.js';
import { confirmStep } from './step-verification.js';

/**
 * Shared by the column's CHECK and the count of invalid rows, so the two accept the same values.
 */
const thinkingLevels = "'off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'";

/** Null while the user has chosen no level for the conversation. */
export const thinkingLevelColumn = `thinking_level TEXT CHECK (
    thinking_level IS NULL OR thinking_level IN (${thinkingLevels})
  )`;

export function inspectWorkspaceSessionThinkingV10(database: SQLiteConnection): {
  hasThinkingLevel: boolean;
  invalidRows: number;
} {
  // Returns early because the count below would fail on a missing column.
  if (!tableColumns(database, 'sessions').has('thinking_level')) return { hasThinkingLevel: false, invalidRows: 0 };
  const invalidRows = database
    .prepare<[], number>(
      `SELECT count(*) FROM sessions WHERE thinking_level IS NOT NULL AND thinking_level NOT IN (${thinkingLevels})`,
    )
    .pluck()
    .get()!;
  return { hasThinkingLevel: true, invalidRows };
}

export function applyWorkspaceSessionThinkingV10(database: SQLiteConnection): MigrationFindings {
  // SQLite refuses to add a column twice, so this check lets the step be repeated. Existing
  // sessions get null, which the CHECK allows.
  if (!inspectWorkspaceSessionThinkingV10(database).hasThinkingLevel) {
    database.exec(`ALTER TABLE sessions ADD COLUMN ${thinkingLevelColumn};`);
  }
  return verifyWorkspaceSessionThinkingV10(database);
}

export function verifyWorkspaceSessionThinkingV10(database: SQLiteConnection): MigrationFindings {
  const inspection = inspectWorkspaceSessionThinkingV10(database);
  return confirmStep(database, {
    title: 'Workspace Session Thinking V10',
    findings: { schemaVersion: 10, ...inspection },
    inForce: inspection.hasThinkingLevel && inspection.invalidRows === 0,
  });
}
