import type { Statement } from 'better-sqlite3';
import type { SQLiteConnection } from './connection.js';

const statements = new WeakMap<SQLiteConnection, Map<string, Statement>>();

/**
 * Compiles a statement once for its connection. To compile one often takes longer than to run it, and a change of a
 * large canvas runs the same ones thousands of times. Only for texts that stand in the code, with their values bound.
 */
export function preparedStatement<Values extends unknown[] | object = unknown[], Row = unknown>(
  database: SQLiteConnection,
  sql: string,
) {
  const statement = statements.get(database)?.get(sql) ?? keepStatement(database, sql);
  return statement as unknown as ReturnType<typeof database.prepare<Values, Row>>;
}

function keepStatement(database: SQLiteConnection, sql: string): Statement {
  const settled = withSettledPlan(sql);
  const statement = database.prepare(settled);
  let plucked: Statement | undefined;
  // Who wants the first column alone gets a statement of its own: to switch one back and forth takes as long as to run it.
  statement.pluck = () => {
    plucked ??= database.prepare(settled).pluck();
    return plucked;
  };
  const known = statements.get(database) ?? new Map<string, Statement>();
  statements.set(database, known);
  known.set(sql, statement);
  return statement;
}

/**
 * SQLite compiles a statement again once a value has changed that might speak for another plan, which is so for nearly every
 * join; and the driver takes the values back after each run. A plus before the value changes nothing but that.
 */
function withSettledPlan(sql: string): string {
  return sql.replace(quotedOrValue, (found) => (isValue.test(found) ? `+${found}` : found));
}

const quotedOrValue = /'[^']*'|"[^"]*"|--.*|(?<!\w)(?:\?|[@:$][a-z])\w*/gi;
const isValue = /^[?@:$]/;
