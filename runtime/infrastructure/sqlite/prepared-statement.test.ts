/*
 * Runs SQL through the statement cache on an in-memory database, to show that the plus put before
 * values alters no result.
 */
import { expect, test } from 'vitest';
import { openSQLiteConnection } from './connection.js';
import { preparedStatement } from './prepared-statement.js';

test('a statement takes its values wherever they stand, and leaves its texts as they are', () => {
  const database = openSQLiteConnection(':memory:');
  const select = (sql: string, ...values: unknown[]) =>
    preparedStatement(database, sql)
      .pluck()
      .get(...values);
  expect(select(`SELECT ? || ' why? @me it''s ?' -- or :that?`, 'So')).toBe(`So why? @me it's ?`);
  expect(select(`SELECT @a - @b ->> '$.c'`, { a: 5, b: '{"c": 3}' })).toBe(2);
  expect(select(`SELECT count(*) FROM json_each(?) WHERE value IN (?, ?) LIMIT ?`, '[1, 2, 3]', 1, 3, 1)).toBe(2);
  database.close();
});
