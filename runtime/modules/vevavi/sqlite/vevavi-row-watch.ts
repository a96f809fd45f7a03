import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { VevaviHistoryEdge, VevaviHistoryNode } from '../domain/vevavi-history-difference.js';
import { historyNode, nodeColumnNames } from './vevavi-history-rows.js';

/** Rows of a canvas as they were before somebody wrote to them; nothing for those that were not there. */
export interface EarlierRows {
  nodes: Map<string, VevaviHistoryNode | undefined>;
  edges: Map<string, VevaviHistoryEdge | undefined>;
}

interface Watch extends EarlierRows {
  vevaviId: string;
}

/** The watch of each connection, because its triggers and functions belong to that. */
const watches = new WeakMap<SQLiteConnection, { current: Watch | undefined }>();

/**
 * Carries out a change and notes what it writes to, whoever does that: triggers of this connection tell of each row before
 * its first change. So undo keeps what a change has touched, and nobody has to read the rest of a large canvas.
 */
export function watchVevaviRows<T>(
  database: SQLiteConnection,
  vevaviId: string,
  change: () => T,
): { result: T; earlier: EarlierRows } {
  const slot = watches.get(database) ?? install(database);
  if (slot.current) throw new Error('A change of a Vevavi cannot contain another one');
  const watch: Watch = { vevaviId, nodes: new Map(), edges: new Map() };
  slot.current = watch;
  try {
    return { result: change(), earlier: watch };
  } finally {
    slot.current = undefined;
  }
}

function install(database: SQLiteConnection) {
  const slot: { current: Watch | undefined } = { current: undefined };
  /** Only the first time, since that is how the row was before. Without values it was not there. */
  const note = <Row>(rowsOf: (watch: Watch) => Map<string, Row | undefined>, read: (values: unknown[]) => Row) =>
    function noteRow(vevaviId: unknown, id: unknown, ...values: unknown[]) {
      const watch = slot.current;
      if (!watch || watch.vevaviId !== vevaviId) return null;
      const rows = rowsOf(watch);
      if (!rows.has(String(id))) rows.set(String(id), values.length > 0 ? read([id, ...values]) : undefined);
      return null;
    };
  const noteNode = note(({ nodes }) => nodes, historyNode);
  const noteEdge = note(({ edges }) => edges, historyEdge);
  database.function('note_vevavi_node', { varargs: true }, noteNode);
  database.function('note_vevavi_edge', { varargs: true }, noteEdge);
  const node = Object.values(nodeColumnNames)
    .map((column) => `OLD.${column}`)
    .join(', ');
  const edge = 'OLD.id, OLD.source, OLD.target, OLD.rowid';
  const events = [
    ['vevavi_node', 'INSERT', 'NEW.id'],
    ['vevavi_node', 'UPDATE', node],
    ['vevavi_node', 'DELETE', node],
    ['vevavi_edge', 'INSERT', 'NEW.id'],
    ['vevavi_edge', 'UPDATE', edge],
    ['vevavi_edge', 'DELETE', edge],
  ] as const;
  for (const [table, event, values] of events) {
    const row = event === 'INSERT' ? 'NEW' : 'OLD';
    database.exec(`CREATE TEMP TRIGGER note_${table}_${event} AFTER ${event} ON main.${table}s
      BEGIN SELECT note_${table}(${row}.vevavi_id, ${values}); END;`);
  }
  watches.set(database, slot);
  return slot;
}

function historyEdge([id, source, target, rowNumber]: readonly unknown[]): VevaviHistoryEdge {
  return { id: String(id), source: String(source), target: String(target), rowNumber: Number(rowNumber) };
}
