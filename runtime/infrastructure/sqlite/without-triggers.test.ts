/*
 * Follows withoutTriggers through success, failure and rollback by looking at which triggers have
 * fired. Both write to notes: note_card, which is switched off, adds the id of the card, and
 * count_card, which stays, adds 'one'.
 */
import { expect, it } from 'vitest';
import { openSQLiteConnection, withImmediateTransaction } from './connection.js';
import { withoutTriggers } from './without-triggers.js';

it('writes without the named triggers, which are back whatever becomes of the writing', () => {
  const database = openSQLiteConnection(':memory:');
  database.exec(`
    CREATE TABLE cards (id TEXT); CREATE TABLE notes (text TEXT);
    CREATE TRIGGER IF NOT EXISTS note_card AFTER INSERT ON cards BEGIN INSERT INTO notes VALUES (NEW.id); END;
    CREATE TRIGGER count_card AFTER INSERT ON cards BEGIN INSERT INTO notes VALUES ('one'); END;`);
  const notes = () => database.prepare('SELECT text FROM notes ORDER BY text').pluck().all();
  const insert = database.prepare('INSERT INTO cards VALUES (?)');
  const insertQuietly = (id: string, andThen = () => {}) =>
    withoutTriggers(database, ['note_card', 'missing'], () => {
      insert.run(id);
      andThen();
    });
  const fail = () => {
    throw new Error('full');
  };
  const rollBackAndFail = () => {
    database.exec('ROLLBACK');
    fail();
  };

  expect(() => insertQuietly('a')).toThrow('Only a transaction');
  withImmediateTransaction(database, () => {
    insertQuietly('b');
    // The error is caught inside the transaction, so c stays inserted and note_card must be back
    // for d. That makes 'one' three times, for b, c and d, but a single id.
    expect(() => insertQuietly('c', fail)).toThrow('full');
    insert.run('d');
  });
  expect(notes()).toEqual(['d', 'one', 'one', 'one']);
  // The second ending has already rolled back when withoutTriggers cleans up, so the rollback
  // alone has restored the trigger.
  for (const ending of [fail, rollBackAndFail]) {
    expect(() => withImmediateTransaction(database, () => insertQuietly('e', ending))).toThrow('full');
  }
  insert.run('f');
  expect(notes()).toEqual(['d', 'f', 'one', 'one', 'one', 'one']);
  database.close();
});
