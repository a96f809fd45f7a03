import type { SQLiteConnection } from '../connection.js';
import type { MigrationEvidence, SQLiteMigrationRunner } from './migration-runner.js';

/** What a step reports about itself; it ends up as JSON in the journal and in the host's upgrade record. */
export type MigrationFindings = Readonly<Record<string, unknown>>;

/** Runs a step through the journal. True: it ran now; false: it had been completed before. */
export type MigrateStep = (
  database: SQLiteConnection,
  runner: SQLiteMigrationRunner,
  evidence?: MigrationEvidence,
) => boolean;
