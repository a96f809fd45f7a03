import { isSha256 } from '../../../../shared/values/is-sha256.js';
import { messageOf } from '../../../../shared/values/message-of.js';
import { type SQLiteConnection, withImmediateTransaction } from '../connection.js';
import { type MigrationEvidence, MigrationJournal, type MigrationJournalDescriptor } from './migration-journal.js';
import { withoutForeignKeys } from './without-foreign-keys.js';

export type { MigrationEvidence, MigrationJournalDescriptor } from './migration-journal.js';

export interface JournalledMigration {
  id: string;
  /** Changes the data and returns what proves the change; all of it becomes one transaction with its journal row. */
  migrate: () => unknown;
  descriptor: MigrationJournalDescriptor;
  evidence?: MigrationEvidence;
}

/** Runs a step at most once for each database. Which steps run, and in which order, is decided by its callers. */
export class SQLiteMigrationRunner {
  readonly #database: SQLiteConnection;
  readonly #journal: MigrationJournal;
  readonly #now: () => string;
  readonly #maximumErrorLength: number;

  constructor(database: SQLiteConnection, options: { now?: () => string; maximumErrorLength?: number } = {}) {
    this.#database = database;
    this.#journal = new MigrationJournal(database);
    this.#now = options.now ?? (() => new Date().toISOString());
    this.#maximumErrorLength = options.maximumErrorLength ?? 2000;
  }

  ensureJournalSchema(): void {
    this.#journal.install();
  }

  /** True: the step ran now. False: the journal shows it completed. */
  run(migration: JournalledMigration): boolean {
    assertValid(migration);
    this.#journal.install();
    if (this.#isCompleted(migration)) return false;

    const { id, descriptor, evidence } = migration;
    const { checksum, introducedIn, kind } = descriptor;
    const attempt = {
      id,
      startedAt: this.#now(),
      checksum,
      introducedIn,
      kind,
      runId: evidence?.runId ?? null,
      planHash: evidence?.planHash ?? null,
    };
    try {
      withImmediateTransaction(this.#database, () => {
        this.#journal.start(attempt);
        // Joins; it refuses a step that returns a promise and would go on after the commit.
        const verification = withImmediateTransaction(this.#database, migration.migrate);
        this.#journal.complete(id, this.#now(), verification);
      });
      return true;
    } catch (error) {
      const message = messageOf(error);
      this.#journal.fail(attempt, this.#now(), message.slice(0, this.#maximumErrorLength));
      throw error;
    }
  }

  /**
   * Runs steps that rebuild tables to which others refer. Not inside a transaction: SQLite ignores the switch there.
   */
  runWithForeignKeysDisabled(migration: JournalledMigration): boolean {
    const { id, migrate } = migration;
    if (this.#database.inTransaction) {
      throw new Error(`SQLite migration ${id} cannot rebuild foreign-key tables inside an outer transaction`);
    }
    return withoutForeignKeys(this.#database, () =>
      this.run({
        ...migration,
        migrate: () => {
          const verification = migrate();
          if ((this.#database.pragma('foreign_key_check') as unknown[]).length > 0) {
            throw new Error(`SQLite migration ${id} violated a foreign-key constraint`);
          }
          return verification;
        },
      }),
    );
  }

  #isCompleted({ id, descriptor }: JournalledMigration): boolean {
    const checksum = this.#journal.completedChecksum(id);
    if (checksum === undefined) return false;
    if (checksum === null) this.#journal.adoptChecksum(id, descriptor);
    else if (checksum !== '' && checksum !== descriptor.checksum) {
      throw new Error(`SQLite migration ${id} checksum does not match the executed version`);
    }
    return true;
  }
}

function assertValid({ id, descriptor, evidence }: JournalledMigration): void {
  if (!id.trim()) throw new Error('SQLite migration ID must not be empty');
  if (!isSha256(descriptor.checksum)) throw new Error(`SQLite migration ${id} checksum is invalid`);
  if (!descriptor.introducedIn.trim()) throw new Error(`SQLite migration ${id} introducedIn must not be empty`);
  if (!evidence) return;
  if (!evidence.runId.trim() || evidence.runId.length > 128) throw new Error('SQLite migration runId is invalid');
  if (!isSha256(evidence.planHash)) throw new Error('SQLite migration planHash is invalid');
}
