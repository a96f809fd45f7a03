/*
 * Checks, on a real database file, when SQLiteUnitOfWork runs the effects registered with it and
 * where SQLiteFilesystemCheckpoint commits or rolls back. Every test gets a fresh database from
 * setUp; effects append texts to its log, and the expectations compare that log with the rows that
 * remain. The two classes share one writing connection, so the last tests can also show how they
 * combine: a unit of work joins the transaction of a checkpoint, while a checkpoint refuses to
 * start inside a unit of work.
 */
import { describe, expect, it } from 'vitest';
import { withSQLiteTransaction } from './connection.js';
import { SQLiteFilesystemCheckpoint } from './sqlite-filesystem-checkpoint.js';
import { SQLiteUnitOfWork } from './sqlite-unit-of-work.js';
import { addWord, temporaryDatabase, words } from './word-database-fixture.js';

const externalTransaction = 'SQLite UnitOfWork cannot register an afterCommit effect for an external transaction';

/**
 * The reader is a second connection to the same file, so it sees a row after the commit and not
 * before, whereas the writing connection also sees its own open changes.
 */
function setUp() {
  const { open } = temporaryDatabase();
  const database = open();
  const log: string[] = [];
  return {
    database,
    reader: open(),
    unitOfWork: new SQLiteUnitOfWork(database),
    checkpoint: new SQLiteFilesystemCheckpoint(database),
    log,
    // Calling note logs nothing yet; it gives the effect to register. noteError is itself the
    // handler.
    note: (text: string) => () => void log.push(text),
    noteError: (error: unknown) => void log.push(`handled: ${(error as Error).message}`),
  };
}

describe('a unit of work', () => {
  it('runs effects in order, once others can see the change and before it returns', () => {
    const { database, reader, unitOfWork, log, note, noteError } = setUp();
    const result = unitOfWork.run(() => {
      addWord(database, 'outer');
      unitOfWork.afterCommit(() => {
        log.push(`sees ${words(reader).join(' and ')}`);
        throw new Error('first effect');
      }, noteError);
      unitOfWork.run(() => {
        addWord(database, 'inner');
        unitOfWork.afterCommit(note('second effect'), noteError);
      });
      expect(log).toEqual([]);
      return 'result';
    });
    expect(result).toBe('result');
    expect(log).toEqual(['sees outer and inner', 'handled: first effect', 'second effect']);
  });

  it('drops the effects with the change when it fails', () => {
    const { database, unitOfWork, log, note, noteError } = setUp();
    expect(() =>
      unitOfWork.run(() => {
        addWord(database, 'lost');
        unitOfWork.afterCommit(note('never'), noteError);
        throw new Error('failed');
      }),
    ).toThrow('failed');
    // An async operation is refused because it returns a Promise. Its body has already run by
    // then, so the effect was queued and has to be dropped with the rollback.
    expect(() => unitOfWork.run(async () => unitOfWork.afterCommit(note('never'), noteError))).toThrow('Promise');
    // An effect left in the queue by the two failures would run with this commit and show up in
    // the log.
    unitOfWork.run(() => addWord(database, 'next'));
    expect(words(database)).toEqual(['next']);
    expect(log).toEqual([]);
  });

  // A nested run has no savepoint of its own, so an error caught between the two runs undoes
  // nothing. Undoing a part takes an explicit savepoint, as in the next test.
  it('commits what a caught nested failure has written, and runs its effects', () => {
    const { database, unitOfWork, log, note, noteError } = setUp();
    unitOfWork.run(() => {
      expect(() =>
        unitOfWork.run(() => {
          addWord(database, 'nested');
          unitOfWork.afterCommit(note('nested effect'), noteError);
          throw new Error('caught');
        }),
      ).toThrow('caught');
    });
    expect(words(database)).toEqual(['nested']);
    expect(log).toEqual(['nested effect']);
  });

  it('drops the effects of what a savepoint has undone, and of nothing else', () => {
    const { database, unitOfWork, log, note, noteError } = setUp();
    const inSavepoint = (operation: () => void) => withSQLiteTransaction(database, operation, { nesting: 'savepoint' });
    const write = (word: string) =>
      unitOfWork.run(() => {
        addWord(database, word);
        unitOfWork.afterCommit(note(word), noteError);
      });
    unitOfWork.run(() => {
      write('before');
      expect(() =>
        inSavepoint(() => {
          // The inner savepoint ends well, yet its row goes when the outer one rolls back. The
          // effect must follow the row, so the success of the nearest savepoint is not enough to
          // keep it.
          inSavepoint(() => write('undone with the outer savepoint'));
          write('undone');
          throw new Error('caught');
        }),
      ).toThrow('caught');
      inSavepoint(() => write('kept'));
      write('after');
    });
    expect(words(database)).toEqual(['before', 'kept', 'after']);
    expect(log).toEqual(['before', 'kept', 'after']);
  });

  it('takes back what a change did elsewhere, the latest first, when the change is undone', () => {
    const { database, unitOfWork, log, note, noteError } = setUp();
    const write = (word: string) =>
      unitOfWork.run(() => {
        addWord(database, word);
        unitOfWork.afterRollback(note(`without ${word}`), noteError);
      });
    const fail = (): never => {
      throw new Error('failed');
    };
    // This is an outermost run that commits, so its rollback effect is discarded and must not
    // appear in the logs below.
    write('kept');
    unitOfWork.run(() => {
      write('kept too');
      const undone = () => {
        write('undone');
        fail();
      };
      expect(() => withSQLiteTransaction(database, undone, { nesting: 'savepoint' })).toThrow('failed');
    });
    // The transaction as a whole has committed, but the part undone by the savepoint still gets
    // its effect. The splice also empties the log for the second half.
    expect(log.splice(0)).toEqual(['without undone']);
    const both = () => {
      write('first');
      write('second');
      // Registered last, so it runs first; its failure must not keep the other two from running.
      unitOfWork.afterRollback(fail, noteError);
      fail();
    };
    expect(() => unitOfWork.run(both)).toThrow('failed');
    expect(log).toEqual(['handled: failed', 'without second', 'without first']);
    expect(words(database)).toEqual(['kept', 'kept too']);
  });

  it('keeps nothing when what the rows rely on is not ready', () => {
    const { database, note, noteError, log } = setUp();
    // This callback runs after the operation but still inside the transaction, so its failure
    // takes the inserted word with it.
    const unitOfWork = new SQLiteUnitOfWork(database, () => {
      throw new Error('The disk is gone');
    });
    const change = () =>
      unitOfWork.run(() => {
        addWord(database, 'lost');
        unitOfWork.afterRollback(note('put back'), noteError);
      });
    expect(change).toThrow('The disk is gone');
    expect(words(database)).toEqual([]);
    expect(log).toEqual(['put back']);
  });

  it('lets an effect begin a unit of work of its own, and keeps quiet when its handler fails too', () => {
    const { database, unitOfWork, log, note, noteError } = setUp();
    unitOfWork.run(() => {
      const fail = () => {
        throw new Error('not for the caller');
      };
      // The function is both effect and handler. Its second error is swallowed, and the next
      // effect still gets its turn.
      unitOfWork.afterCommit(fail, fail);
      unitOfWork.afterCommit(
        () =>
          unitOfWork.run(() => {
            addWord(database, 'from the effect');
            unitOfWork.afterCommit(note('its own effect'), noteError);
          }),
        noteError,
      );
    });
    expect(words(database)).toEqual(['from the effect']);
    expect(log).toEqual(['its own effect']);
  });

  it('runs an effect at once when nothing is open', () => {
    const { unitOfWork, log, note, noteError } = setUp();
    unitOfWork.afterCommit(note('now'), noteError);
    expect(log).toEqual(['now']);
  });

  it('does not go on alone after SQLite has rolled everything back', () => {
    const { database, unitOfWork } = setUp();
    // Keeps the file from growing. The short word fits into the pages that exist; a million
    // characters need more, so SQLite reports a full database and rolls back by itself.
    database.pragma(`max_page_count = ${database.pragma('page_count', { simple: true })}`);
    expect(() =>
      unitOfWork.run(() => {
        addWord(database, 'first half');
        expect(() => addWord(database, 'x'.repeat(1_000_000))).toThrow('full');
        expect(database.inTransaction).toBe(false);
        unitOfWork.run(() => addWord(database, 'second half'));
      }),
    ).toThrow('has ended');
    expect(words(database)).toEqual([]);
  });
});

describe('a filesystem checkpoint', () => {
  it('commits where its operation says, once; a later failure undoes nothing', () => {
    const { database, reader, checkpoint } = setUp();
    expect(() =>
      checkpoint.run((transaction) => {
        addWord(database, 'committed');
        transaction.commit();
        transaction.commit();
        expect(words(reader)).toEqual(['committed']);
        throw new Error('while tidying up');
      }),
    ).toThrow('while tidying up');
    // Never calls commit, so the checkpoint commits when the operation returns, and passes on its
    // result: 2, because the word from before the failure has stayed.
    const addAndCount = () => {
      addWord(database, 'at the end');
      return words(database).length;
    };
    expect(checkpoint.run(addAndCount)).toBe(2);
    expect(words(database)).toEqual(['committed', 'at the end']);
  });

  it('rolls back a failure before the commit and a commit that fails', () => {
    const { database, checkpoint } = setUp();
    // The foreign key is deferred: inserting a synonym that does not exist succeeds, and the error
    // comes from the commit.
    const insert = database.prepare('INSERT INTO words (word, synonym) VALUES (?, ?)');
    const failures: [() => void, string][] = [
      [
        () => {
          addWord(database, 'lost');
          throw new Error('failed');
        },
        'failed',
      ],
      [() => insert.run('big', 'huge'), 'FOREIGN KEY constraint failed'],
    ];
    for (const [operation, message] of failures) {
      expect(() => checkpoint.run(operation)).toThrow(message);
      expect(database.inTransaction).toBe(false);
    }
    expect(words(database)).toEqual([]);
  });

  it('carries units of work, but none of their effects', () => {
    const { database, unitOfWork, checkpoint, log, note, noteError } = setUp();
    checkpoint.run(() => {
      unitOfWork.run(() => {
        addWord(database, 'joined');
        expect(() => unitOfWork.afterCommit(note('never'), noteError)).toThrow(externalTransaction);
      });
      expect(database.inTransaction).toBe(true);
      // No run is in progress now, so the open transaction alone is the reason. Running the effect
      // at once would be too early, as the checkpoint has not committed yet.
      expect(() => unitOfWork.afterCommit(note('never'), noteError)).toThrow(externalTransaction);
    });
    expect(words(database)).toEqual(['joined']);
    expect(log).toEqual([]);
  });

  it('is refused inside a transaction', () => {
    const { unitOfWork, checkpoint } = setUp();
    // A checkpoint may commit in the middle of its operation, which would end the transaction of
    // the unit of work around it.
    expect(() => unitOfWork.run(() => checkpoint.run(() => {}))).toThrow(
      'Filesystem checkpoint cannot join an existing SQLite transaction',
    );
  });
});
