import { type SQLiteConnection, withSQLiteTransaction } from '../infrastructure/sqlite/connection.js';
import { preparedStatement } from '../infrastructure/sqlite/prepared-statement.js';

/** Where the database keeps whose account was used last, and whose an order is. */
export const signedInAccountKey = 'signed-in-account';
export const orderAccountKeyPrefix = 'order-account:';

/**
 * Notes whose account is used from now on. The leave to act without a question belongs to the account that has given it, so
 * another one ends it, in all conversations. Tells whether that has happened.
 */
export function noteSignedInAccount(database: SQLiteConnection, accountId: string): boolean {
  const known = preparedStatement<[string], { value: string }>(database, 'SELECT value FROM metadata WHERE key = ?');
  const earlier = known.get(signedInAccountKey)?.value;
  if (earlier === accountId) return false;
  return withSQLiteTransaction(
    database,
    () => {
      preparedStatement(
        database,
        'INSERT INTO metadata (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
      ).run(signedInAccountKey, accountId);
      // The first account that is ever noted has given all the leave that there is.
      if (earlier === undefined) return false;
      preparedStatement(database, 'DELETE FROM agent_approval_session_grants').run();
      preparedStatement(database, "UPDATE sessions SET approval_mode = 'smart' WHERE approval_mode <> 'smart'").run();
      return true;
    },
    { nesting: 'savepoint' },
  );
}
