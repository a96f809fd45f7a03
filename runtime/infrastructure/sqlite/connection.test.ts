/*
 * Runs the connection helpers against database files on disk: which settings a connection gets,
 * when a file shrinks, how damage shows, and what transactions keep or undo. Nearly all tests take
 * a database of their own from `temporaryDatabase`, so none depends on another's rows. The
 * transaction tests then read back with `words` what has survived, since a thrown error alone does
 * not prove a rollback.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import {
  openSQLiteConnection,
  type SQLiteOpenOptions,
  verifySQLiteDatabaseFile,
  withImmediateTransaction,
  withSQLiteTransaction,
} from './connection.js';
import { giveBackSpace } from './give-back-space.js';
import { RuntimeSQLiteDatabase } from './runtime-sqlite-database.js';
import { addWord, temporaryDatabase, words } from './word-database-fixture.js';

describe('opening a database', () => {
  it('keeps every commit through a power cut and holds foreign keys', () => {
    const database = temporaryDatabase().open();
    const settings = ['journal_mode', 'synchronous', 'foreign_keys', 'busy_timeout'].map((name) =>
      database.pragma(name, { simple: true }),
    );
    // The values follow the order of the names above. A `synchronous` of 2 is FULL, which syncs
    // the log at every commit; in WAL mode a lower value could lose the last commits in a power
    // cut.
    expect(settings).toEqual(['wal', 2, 1, 5000]);
  });

  it('takes other settings', () => {
    // 60,000 is the highest time-out that is accepted; the table below refuses 60,001.
    const database = temporaryDatabase().open({ journalMode: 'DELETE', foreignKeys: false, busyTimeoutMs: 60_000 });
    const settings = ['journal_mode', 'foreign_keys', 'busy_timeout'].map((name) =>
      database.pragma(name, { simple: true }),
    );
    expect(settings).toEqual(['delete', 0, 60_000]);
  });

  // The cast in the last row gets the text past the compiler, so that the check at run time has to
  // refuse it.
  it.each<[string, SQLiteOpenOptions, string]>([
    [
      'a time-out above a minute',
      { busyTimeoutMs: 60_001 },
      'SQLite busyTimeoutMs must be a safe integer from 0 to 60000',
    ],
    ['a negative time-out', { busyTimeoutMs: -1 }, 'SQLite busyTimeoutMs must be a safe integer from 0 to 60000'],
    ['half a millisecond', { busyTimeoutMs: 2.5 }, 'SQLite busyTimeoutMs must be a safe integer from 0 to 60000'],
    [
      'SQL in place of a journal mode',
      { journalMode: 'WAL; DROP TABLE words' as 'WAL' },
      'SQLite journalMode must be one',
    ],
  ])('refuses %s before it creates the file', (_case, options, message) => {
    // Nothing has opened this path yet. If the options were checked only after opening, SQLite
    // would have left a file here.
    const path = `${temporaryDatabase().path}.new`;
    expect(() => openSQLiteConnection(path, options)).toThrow(message);
    expect(existsSync(path)).toBe(false);
  });

  it('refuses a blank path, which SQLite would take for a passing database', () => {
    expect(() => openSQLiteConnection('  ')).toThrow('SQLite databasePath cannot be empty');
  });

  it('lets its owner close it twice', () => {
    const database = new RuntimeSQLiteDatabase(temporaryDatabase().path);
    database.close();
    database.close();
    expect(database.connection.open).toBe(false);
  });

  it('leaves a file alone that is no database', () => {
    const { path } = temporaryDatabase();
    // These 2,400 bytes exceed the 100 of a SQLite header. An empty file would not do, because
    // SQLite takes that for a new database.
    const notes = 'These are my own notes. '.repeat(100);
    writeFileSync(`${path}.txt`, notes);
    expect(() => openSQLiteConnection(`${path}.txt`)).toThrow('file is not a database');
    expect(readFileSync(`${path}.txt`, 'utf8')).toBe(notes);
  });
});

it('gives back the space of a database that has lost most of its content', () => {
  const database = temporaryDatabase().open();
  const pages = () => database.pragma('page_count', { simple: true }) as number;
  // With pages of 4,096 bytes, each row of 4,000 fills about one page, so `count` is roughly the
  // number of pages. Dropping the table leaves them free inside the file, and only `giveBackSpace`
  // can make it shorter.
  const fill = (count: number) => {
    database.exec(`CREATE TABLE filling AS WITH RECURSIVE row (id) AS (
      SELECT 1 UNION ALL SELECT id + 1 FROM row WHERE id < ${count}) SELECT zeroblob(4000) FROM row`);
    database.exec('DROP TABLE filling');
    giveBackSpace(database);
  };
  // The two sizes lie on either side of the point where shrinking begins. After 4,000 rows the
  // file keeps its free pages; the second call uses them again, grows to about 6,000 and then
  // drops below 100.
  fill(4_000);
  expect(pages()).toBeGreaterThan(4_000);
  fill(6_000);
  expect(pages()).toBeLessThan(100);
});

describe('checking a database file', () => {
  it('accepts a sound one and finds damage', () => {
    const { path, open } = temporaryDatabase();
    // Without a write-ahead log the rows are in the main file itself, so the bytes overwritten
    // below are those that the check reads.
    const database = open({ journalMode: 'DELETE' });
    withImmediateTransaction(database, () => {
      for (let number = 0; number < 2_000; number += 1) addWord(database, `word ${number}`);
    });
    expect(() => verifySQLiteDatabaseFile(path)).not.toThrow();

    const bytes = readFileSync(path);
    // Overwrites the last two pages of 4,096 bytes. The 2,000 words make the file long enough that
    // its header stays intact and it still opens as a database.
    bytes.fill(0x5a, bytes.length - 8_192);
    writeFileSync(path, bytes);
    // Damage can come back as findings of the integrity check or as an error that SQLite raises
    // while reading, so either message will do.
    expect(() => verifySQLiteDatabaseFile(path)).toThrow(/integrity_check failed|malformed/);
  });

  it('raises for a missing file and does not create it', () => {
    const path = `${temporaryDatabase().path}.missing`;
    expect(() => verifySQLiteDatabaseFile(path)).toThrow('unable to open database file');
    expect(existsSync(path)).toBe(false);
  });
});

describe('a transaction', () => {
  it('commits what its operation did, or nothing of it', () => {
    const database = temporaryDatabase().open();
    const addAndCount = () => {
      addWord(database, 'kept');
      return words(database).length;
    };
    // The count is taken before the commit and handed through as the result of the transaction.
    expect(withSQLiteTransaction(database, addAndCount)).toBe(1);
    expect(() =>
      withSQLiteTransaction(database, () => {
        addWord(database, 'lost');
        throw new Error('the operation failed');
      }),
    ).toThrow('the operation failed');
    expect(words(database)).toEqual(['kept']);
    expect(database.inTransaction).toBe(false);
  });

  it.each(['join', 'savepoint'] as const)('nested with %s never ends the outer one', (nesting) => {
    const database = temporaryDatabase().open();
    withSQLiteTransaction(database, () => {
      addWord(database, 'outer');
      // `expect` catches the error inside the outer operation, so the outer transaction sees no
      // failure and goes on to commit.
      const failing = () =>
        withSQLiteTransaction(
          database,
          () => {
            addWord(database, 'inner');
            throw new Error('the inner operation failed');
          },
          { nesting },
        );
      expect(failing).toThrow('the inner operation failed');
      expect(database.inTransaction).toBe(true);
      // A second nested call shows that the failed one has left the connection fit for further
      // work.
      withSQLiteTransaction(database, () => addWord(database, 'second'), { nesting });
    });
    // Only a savepoint undoes its own writes.
    expect(words(database)).toEqual(nesting === 'join' ? ['outer', 'inner', 'second'] : ['outer', 'second']);
  });

  it('undoes an inner savepoint alone', () => {
    const database = temporaryDatabase().open();
    const inSavepoint = (operation: () => void) => withSQLiteTransaction(database, operation, { nesting: 'savepoint' });
    withImmediateTransaction(database, () =>
      inSavepoint(() => {
        addWord(database, 'outer savepoint');
        // The error is caught within the outer savepoint. The rollback therefore has to reach back
        // to the inner savepoint only, and the outer word is committed.
        expect(() =>
          inSavepoint(() => {
            addWord(database, 'inner savepoint');
            throw new Error('undo me');
          }),
        ).toThrow('undo me');
      }),
    );
    expect(words(database)).toEqual(['outer savepoint']);
  });

  it('refuses asynchronous work and keeps nothing of it', () => {
    const database = temporaryDatabase().open();
    // An async function runs at once up to its first `await`, so the word is already written when
    // the Promise comes back. The empty table at the end thus proves a rollback, not that nothing
    // ran.
    const operation = async () => addWord(database, 'early');
    const message = 'A synchronous SQLite transaction cannot return a Promise';
    expect(() => withSQLiteTransaction(database, operation)).toThrow(message);
    // Here the outer transaction commits, because the error is caught inside it. The savepoint
    // alone has to remove the word.
    withSQLiteTransaction(database, () => {
      expect(() => withSQLiteTransaction(database, operation, { nesting: 'savepoint' })).toThrow(message);
    });
    expect(words(database)).toEqual([]);
  });

  it('rolls back when the commit itself fails', () => {
    const database = temporaryDatabase().open();
    // No row holds `huge`. The test relies on a reference that is checked at the commit; if the
    // insert itself failed, this would only repeat the case of a failing operation.
    const withDanglingReference = () =>
      database.prepare('INSERT INTO words (word, synonym) VALUES (?, ?)').run('big', 'huge');
    expect(() => withSQLiteTransaction(database, withDanglingReference)).toThrow('FOREIGN KEY constraint failed');
    expect(database.inTransaction).toBe(false);
    expect(words(database)).toEqual([]);
  });

  it('may be ended by its own operation', () => {
    const database = temporaryDatabase().open();
    expect(() =>
      withSQLiteTransaction(database, () => {
        // Afterwards there is no transaction left to roll back. A second `ROLLBACK` would raise an
        // error of its own and hide the one thrown here.
        database.exec('ROLLBACK');
        throw new Error('I ended it');
      }),
    ).toThrow('I ended it');
  });

  it('does not begin while another connection writes, so nothing is half done', () => {
    const { open } = temporaryDatabase();
    const first = open();
    // With no time-out the second connection fails at once. Waiting would be useless, since the
    // first one cannot commit before this synchronous callback returns.
    const second = open({ busyTimeoutMs: 0 });
    let hasRun = false;
    withImmediateTransaction(first, () => {
      addWord(first, 'first');
      expect(() =>
        withImmediateTransaction(second, () => {
          hasRun = true;
        }),
      ).toThrow('database is locked');
      // Readers go on and see the last commit.
      expect(withSQLiteTransaction(second, () => words(second), { mode: 'deferred' })).toEqual([]);
    });
    // An immediate transaction takes the write lock as it begins, so the refusal comes before the
    // operation has run at all.
    expect(hasRun).toBe(false);
    withImmediateTransaction(second, () => addWord(second, 'second'));
    expect(words(first)).toEqual(['first', 'second']);
  });

  it('gives the cause when the disk is full and keeps earlier commits', () => {
    const database = temporaryDatabase().open();
    addWord(database, 'earlier');
    // Caps the file at its present size. A short word may still fit into a page that exists, but a
    // million characters need more than 200 new ones.
    database.pragma(`max_page_count = ${database.pragma('page_count', { simple: true })}`);
    // When the disk is full, SQLite may roll back the whole transaction by itself, savepoints
    // included. Undoing it again must not replace the message that names the cause, whichever way
    // the inner call is nested.
    for (const nesting of ['join', 'savepoint'] as const) {
      expect(() =>
        withSQLiteTransaction(database, () => {
          addWord(database, 'small');
          withSQLiteTransaction(database, () => addWord(database, 'x'.repeat(1_000_000)), { nesting });
        }),
      ).toThrow('database or disk is full');
    }
    expect(database.inTransaction).toBe(false);
    // The word `small` is gone in both rounds, although its own insert came before the one that
    // failed.
    expect(words(database)).toEqual(['earlier']);
  });
});
