import { readWorkspaceDatabase } from '../../platform/workspace-database.js';
import { type SQLiteConnection, withSQLiteTransaction } from '../infrastructure/sqlite/connection.js';
import { openPhases } from './provider-execution-queries.js';
import { orderAccountKeyPrefix } from './signed-in-account.js';

type OrderRow = Record<string, unknown> & { id: string; account_id: string | null };

/**
 * Takes over the open orders of a damaged database that was replaced, so that nobody pays for them again. One that the present
 * database has too is as the damaged one tells, unless its result can be fetched already.
 */
export function recoverOrders(database: SQLiteConnection, damagedDatabase: string): void {
  const known = database.prepare<[], string>("SELECT name FROM pragma_table_info('provider_executions')").pluck().all();
  const noteAccount = database.prepare('INSERT OR IGNORE INTO metadata (key, value) VALUES (?, ?)');
  const forgetUnanswered = database.prepare(
    'DELETE FROM provider_executions WHERE id = ? AND external_execution_id IS NULL',
  );
  for (const { account_id: accountId, ...order } of readOpenOrders(damagedDatabase)) {
    // The database may be of another version, too.
    const columns = known.filter((column) => column in order);
    const values = columns.map((column) => `@${column}`);
    withSQLiteTransaction(database, () => {
      forgetUnanswered.run(order.id);
      database
        .prepare(`INSERT OR IGNORE INTO provider_executions (${columns.join(', ')}) VALUES (${values.join(', ')})`)
        .run({ ...order, lease_owner: null, lease_expires_at: null });
      if (accountId !== null) noteAccount.run(orderAccountKeyPrefix + order.id, accountId);
    });
  }
}

function readOpenOrders(path: string): OrderRow[] {
  const orders: OrderRow[] = [];
  try {
    readWorkspaceDatabase(path, (database) => {
      const open = database.prepare<[], OrderRow>(
        `SELECT *, (SELECT value FROM metadata WHERE key = '${orderAccountKeyPrefix}' || provider_executions.id) AS account_id
         FROM provider_executions NOT INDEXED WHERE phase IN (${openPhases}) AND phase <> 'prepared'`,
      );
      // One by one, so that those before the damage are there.
      for (const order of open.iterate()) orders.push(order);
    });
  } catch (error) {
    console.warn('The damaged database does not tell of all orders any more', error);
  }
  return orders;
}
