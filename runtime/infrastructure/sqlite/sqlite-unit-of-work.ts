import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import {
  runSynchronously,
  type SQLiteConnection,
  watchOpenSavepoints,
  withImmediateTransaction,
} from './connection.js';

interface Effect {
  run(): void;
  onError(error: unknown): void;
}

interface QueuedEffect extends Effect {
  end: 'commit' | 'rollback';
  /** Whether the change that it belongs to was undone alone, inside the transaction. */
  isUndone(): boolean;
}

export class SQLiteUnitOfWork implements UnitOfWork {
  readonly #database: SQLiteConnection;
  readonly #beforeCommit: () => void;
  /** How many `run` calls are in progress inside each other. */
  #depth = 0;
  /** False while the outermost call works in a transaction that somebody else began. */
  #ownsRootTransaction = false;
  #effects: QueuedEffect[] = [];

  /** `beforeCommit` sees to what the rows rely on outside the database. When it fails, so does the change. */
  constructor(database: SQLiteConnection, beforeCommit = () => {}) {
    this.#database = database;
    this.#beforeCommit = beforeCommit;
  }

  run<T>(operation: () => T): T {
    return this.#depth === 0 ? this.#runOutermost(operation) : this.#runNested(operation);
  }

  afterCommit(effect: () => void, onError: (error: unknown) => void): void {
    this.#refuseForeignTransaction('afterCommit');
    if (this.#depth === 0) runEffect({ run: effect, onError });
    else this.#queue('commit', { run: effect, onError });
  }

  afterRollback(effect: () => void, onError: (error: unknown) => void): void {
    this.#refuseForeignTransaction('afterRollback');
    if (this.#depth > 0) this.#queue('rollback', { run: effect, onError });
  }

  #refuseForeignTransaction(kind: string): void {
    const joinsForeignTransaction = this.#depth === 0 ? this.#database.inTransaction : !this.#ownsRootTransaction;
    if (joinsForeignTransaction) {
      throw new Error(`SQLite UnitOfWork cannot register an ${kind} effect for an external transaction`);
    }
  }

  #queue(end: QueuedEffect['end'], effect: Effect): void {
    this.#effects.push({ ...effect, end, isUndone: watchOpenSavepoints(this.#database) });
  }

  #runOutermost<T>(operation: () => T): T {
    this.#ownsRootTransaction = !this.#database.inTransaction;
    this.#effects = [];
    let isCommitted = false;
    this.#depth = 1;
    try {
      const result = withImmediateTransaction(this.#database, () => {
        const done = runSynchronously(operation);
        this.#beforeCommit();
        return done;
      });
      isCommitted = true;
      return result;
    } finally {
      const effects = this.#effects;
      // Idle again before the effects run, because an effect may begin a unit of work of its own.
      this.#depth = 0;
      this.#ownsRootTransaction = false;
      this.#effects = [];
      runEffects(effects, isCommitted);
    }
  }

  #runNested<T>(operation: () => T): T {
    // After a full disk SQLite rolls everything back by itself. An outer operation that caught the failure must not go
    // on in a new transaction, which would commit the second half of the change alone.
    if (!this.#database.inTransaction) {
      throw new Error('The SQLite transaction of this unit of work has ended; none of its changes were kept');
    }
    this.#depth += 1;
    try {
      return withImmediateTransaction(this.#database, operation);
    } finally {
      this.#depth -= 1;
    }
  }
}

function runEffects(effects: readonly QueuedEffect[], isCommitted: boolean): void {
  const isKept = (effect: QueuedEffect) => isCommitted && !effect.isUndone();
  for (const effect of effects.toReversed()) if (effect.end === 'rollback' && !isKept(effect)) runEffect(effect);
  for (const effect of effects) if (effect.end === 'commit' && isKept(effect)) runEffect(effect);
}

/** The transaction has ended, one way or the other, so a failing effect never reaches the caller of `run`. */
function runEffect(effect: Effect): void {
  try {
    effect.run();
  } catch (error) {
    try {
      effect.onError(error);
    } catch {
      // The handler was the place for reporting; there is no other.
    }
  }
}
