/*
 * Creates the objects for memory search and checks that they are there. Applying the step runs the
 * shared SQL and ends in the same verification that can later be called alone. Both rest on one
 * inspection, which only reads and compares names.
 */
import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';
import { tableColumns } from '../migration-engine/table-facts.js';
import { memorySearchObjects } from './memory-search-objects.js';
import { confirmStep } from './step-verification.js';

/**
 * Looked up by name alone, whatever the type of the object.
 */
const requiredObjects = ['memories', 'memory_fts', 'memories_ai', 'memories_ad', 'memories_au'];
/**
 * Just the names are compared, so a column of another type or an additional column does not fail
 * the check.
 */
const requiredColumns = [
  'id',
  'project',
  'target',
  'category',
  'content',
  'failure_reason',
  'tool_state',
  'corrected_to',
  'created',
  'last_referenced',
];

export function inspectWorkspaceHermesMemorySearchV9(database: SQLiteConnection): {
  presentObjects: string[];
  missingObjects: string[];
  missingColumns: string[];
} {
  const find = database.prepare('SELECT 1 FROM sqlite_schema WHERE name = ?');
  const isPresent = (name: string) => Boolean(find.get(name));
  const columns = tableColumns(database, 'memories');
  return {
    presentObjects: requiredObjects.filter(isPresent),
    missingObjects: requiredObjects.filter((name) => !isPresent(name)),
    missingColumns: requiredColumns.filter((name) => !columns.has(name)),
  };
}

/** Step 5 has taken the earlier memories into quarantine, so these tables start empty. */
export function applyWorkspaceHermesMemorySearchV9(database: SQLiteConnection): MigrationFindings {
  database.exec(memorySearchObjects);
  return verifyWorkspaceHermesMemorySearchV9(database);
}

export function verifyWorkspaceHermesMemorySearchV9(database: SQLiteConnection): MigrationFindings {
  const inspection = inspectWorkspaceHermesMemorySearchV9(database);
  // The number of memories plays no part: the step is in force with empty or filled tables, as
  // long as both missing lists are empty.
  return confirmStep(database, {
    title: 'Workspace Hermes Memory Search V9',
    findings: { schemaVersion: 9, ...inspection },
    inForce: inspection.missingObjects.length === 0 && inspection.missingColumns.length === 0,
  });
}
