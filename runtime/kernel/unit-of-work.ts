/**
 * One database transaction around all writes of a change. Everything in it is synchronous, so that no other work of the
 * process can run in between.
 */
export interface UnitOfWork {
  /**
   * A nested call joins and has no savepoint: when the outer operation catches its failure, what it wrote until then is
   * committed with the rest.
   */
  run<T>(operation: () => T): T;
  /**
   * Runs the effect once the outermost call has committed, never after a rollback, be it only to a savepoint. Refused
   * in a transaction that this unit of work did not begin, because nobody would tell it of the commit.
   */
  afterCommit(effect: () => void, onError: (error: unknown) => void): void;
  /**
   * Runs the effect once what has been written here is undone, the latest one first: a rollback does not take back what a
   * change did outside the database, such as moving files. Refused like `afterCommit`; with nothing open, it never runs.
   */
  afterRollback(effect: () => void, onError: (error: unknown) => void): void;
}
