/*
 * Gives messages an optional JSON array of references and checks the stored values. One inspection
 * serves both sides: applying uses it to see whether the column is still to be added, and
 * verification uses it to decide whether the step is in force. Applying the step again therefore
 * only verifies.
 */
import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { tableColumns } from '../migration-engine/table-facts.js';
import { confirmStep } from './step-verification.js';

/** The cards and runs that a message refers to. */
export const messageReferencesColumn = `references_json TEXT CHECK (
    references_json IS NULL OR (json_valid(references_json) AND json_type(references_json) = 'array')
  )`;

export function inspectWorkspaceMessageReferencesV11(database: SQLiteConnection): {
  hasReferences: boolean;
  invalidRows: number;
} {
  // Without the column the count below could not be prepared. Where it exists, null and [] are
  // valid, while {} and text that does not parse are counted as invalid.
  if (!tableColumns(database, 'messages').has('references_json')) return { hasReferences: false, invalidRows: 0 };
  // CASE looks at the type only of valid JSON; anything else would end the query with an error.
  const invalidRows = database
    .prepare<[], number>(
      `SELECT count(*) FROM messages WHERE references_json IS NOT NULL
         AND CASE WHEN json_valid(references_json) THEN json_type(references_json) <> 'array' ELSE TRUE END`,
    )
    .pluck()
    .get()!;
  return { hasReferences: true, invalidRows };
}

export function applyWorkspaceMessageReferencesV11(database: SQLiteConnection): MigrationFindings {
  if (!inspectWorkspaceMessageReferencesV11(database).hasReferences) {
    // Existing messages get null here, which the column's CHECK admits.
    database.exec(`ALTER TABLE messages ADD COLUMN ${messageReferencesColumn};`);
  }
  return verifyWorkspaceMessageReferencesV11(database);
}

export function verifyWorkspaceMessageReferencesV11(database: SQLiteConnection): MigrationFindings {
  const inspection = inspectWorkspaceMessageReferencesV11(database);
  return confirmStep(database, {
    title: 'Workspace Message References V11',
    findings: { schemaVersion: 11, ...inspection },
    inForce: inspection.hasReferences && inspection.invalidRows === 0,
  });
}
