import type { SQLiteConnection } from '../connection.js';
import type { MigrationFindings } from '../migration-engine/step-types.js';

/**
 * The findings of a step that is in force, or an error. The foreign keys of the whole database count, so that the step
 * which finds damage stops the upgrade, whoever did it.
 */
export function confirmStep(
  database: SQLiteConnection,
  step: { title: string; findings: Record<string, unknown>; inForce: boolean },
): MigrationFindings {
  const foreignKeyViolations = (database.pragma('foreign_key_check') as unknown[]).length;
  if (!step.inForce || foreignKeyViolations > 0) throw new Error(`${step.title} verification failed`);
  return Object.freeze({ ...step.findings, foreignKeyViolations });
}
