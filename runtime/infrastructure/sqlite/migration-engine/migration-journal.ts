import type { SQLiteConnection } from '../connection.js';
import { tableExists } from './table-facts.js';

/** What a step is known by in the journal. */
export interface MigrationJournalDescriptor {
  /** SHA-256 of the step's version tag: a step that changed after it ran somewhere is found out by it. */
  checksum: string;
  introducedIn: string;
  kind: string;
}

/** Ties a journal row to the upgrade that the desktop host keeps a record of. */
export interface MigrationEvidence {
  runId: string;
  planHash: string;
}

/** Journals of early versions end at `error`. */
const laterColumns = ['checksum', 'introduced_in', 'kind', 'run_id', 'plan_hash'];

/**
 * The table `migration_journal`: one row for each step that was ever tried. Its rows stay "running" only for moves of
 * files, which are resumed from `cursor_json`; a step of the schema commits together with its row.
 */
export class MigrationJournal {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  install(): void {
    this.#database.exec(`
      CREATE TABLE IF NOT EXISTS migration_journal (
        id TEXT NOT NULL PRIMARY KEY,
        status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'failed')),
        started_at TEXT NOT NULL,
        completed_at TEXT,
        cursor_json TEXT,
        verification_json TEXT,
        error TEXT,
        checksum TEXT,
        introduced_in TEXT,
        kind TEXT,
        run_id TEXT,
        plan_hash TEXT
      );
    `);
    const present = this.#database.prepare("SELECT name FROM pragma_table_info('migration_journal')").pluck().all();
    for (const column of laterColumns) {
      if (!present.includes(column)) this.#database.exec(`ALTER TABLE migration_journal ADD COLUMN ${column} TEXT;`);
    }
  }

  /** Whatever became of the step; `undefined` when it was never tried, or before there is a journal. */
  find(id: string): MigrationJournalEntry | undefined {
    if (!tableExists(this.#database, 'migration_journal')) return undefined;
    return this.#database
      .prepare<[string], MigrationJournalEntry>(
        `SELECT status, checksum, verification_json AS verificationJson, run_id AS runId, plan_hash AS planHash
         FROM migration_journal WHERE id = ?`,
      )
      .get(id);
  }

  /** The checksum under which the step was completed, `null` from before there were checksums, or `undefined`. */
  completedChecksum(id: string): string | null | undefined {
    return this.#database
      .prepare<[string], string | null>("SELECT checksum FROM migration_journal WHERE id = ? AND status = 'completed'")
      .pluck()
      .get(id);
  }

  adoptChecksum(id: string, descriptor: MigrationJournalDescriptor): void {
    this.#database
      .prepare(
        `UPDATE migration_journal
         SET checksum = @checksum,
             introduced_in = coalesce(introduced_in, @introducedIn),
             kind = coalesce(kind, @kind)
         WHERE id = @id AND status = 'completed' AND checksum IS NULL`,
      )
      .run({ ...descriptor, id });
  }

  start(attempt: MigrationAttempt): void {
    this.#database
      .prepare(
        `INSERT INTO migration_journal (id, status, started_at, checksum, introduced_in, kind, run_id, plan_hash)
         VALUES (@id, 'running', @startedAt, @checksum, @introducedIn, @kind, @runId, @planHash)
         ON CONFLICT (id) DO UPDATE SET
           status = excluded.status, started_at = excluded.started_at,
           completed_at = NULL, cursor_json = NULL, verification_json = NULL, error = NULL,
           checksum = excluded.checksum, introduced_in = excluded.introduced_in, kind = excluded.kind,
           run_id = excluded.run_id, plan_hash = excluded.plan_hash`,
      )
      .run(attempt);
  }

  complete(id: string, completedAt: string, verification: unknown): void {
    this.#database
      .prepare(
        `UPDATE migration_journal
         SET status = 'completed', completed_at = ?, verification_json = ?, error = NULL
         WHERE id = ?`,
      )
      .run(completedAt, JSON.stringify(verification ?? {}), id);
  }

  /** A row of an earlier attempt keeps the time of its start and its cursor. */
  fail(attempt: MigrationAttempt, completedAt: string, error: string): void {
    this.#database
      .prepare(
        `INSERT INTO migration_journal
           (id, status, started_at, completed_at, error, checksum, introduced_in, kind, run_id, plan_hash)
         VALUES (@id, 'failed', @startedAt, @completedAt, @error, @checksum, @introducedIn, @kind, @runId, @planHash)
         ON CONFLICT (id) DO UPDATE SET
           status = excluded.status, completed_at = excluded.completed_at, error = excluded.error,
           checksum = excluded.checksum, introduced_in = excluded.introduced_in, kind = excluded.kind,
           run_id = excluded.run_id, plan_hash = excluded.plan_hash`,
      )
      .run({ ...attempt, completedAt, error });
  }
}

export interface MigrationJournalEntry {
  status: 'running' | 'completed' | 'failed';
  checksum: string | null;
  verificationJson: string | null;
  runId: string | null;
  planHash: string | null;
}

export interface MigrationAttempt extends MigrationJournalDescriptor {
  id: string;
  startedAt: string;
  runId: string | null;
  planHash: string | null;
}
