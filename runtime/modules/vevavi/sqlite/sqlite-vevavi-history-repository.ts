/*
 * Records what a change does to the node and edge rows of a canvas, and keeps such steps in an
 * undo and a redo stack. Watching a change collects the rows as they were before it, reads the
 * same ids again afterwards and reduces the two to a difference, which is stored as JSON. In the
 * other direction, two states are compared and only the rows that differ are written. Within a
 * stack, entries are ordered by time and then by rowid, so an insert has to keep the times from
 * running backwards. A step that cannot be read is left out of results, and dropped when it is the
 * latest.
 */
import { isRecord } from '../../../../shared/values/is-record.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { readSoundRows } from '../../../infrastructure/sqlite/damaged-values.js';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import { preparedStatement } from '../../../infrastructure/sqlite/prepared-statement.js';
import { mapVevaviEdge, type SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import { isText } from '../../../project-folder/outside-values.js';
import {
  historyDifference,
  isSameElsewhere,
  isSameNode,
  type VevaviHistoryDifference,
  type VevaviHistoryEdge,
  type VevaviHistoryNode,
  type VevaviRows,
} from '../domain/vevavi-history-difference.js';
import type {
  StoredVevaviHistoryEntry,
  VevaviHistoryDirection,
  VevaviHistoryRepository,
} from '../ports/vevavi-history-repository.js';
import { completeOperationData } from './complete-operation-data.js';
import { listed } from './vevavi-file-statements.js';
import { historyNode, nodeColumnNames, nodeColumns } from './vevavi-history-rows.js';
import { watchVevaviRows } from './vevavi-row-watch.js';

/**
 * The rowid is read along because it settles the order of entries with the same time.
 */
const entryColumns = 'rowid, id, direction, reason, snapshot_json, created_at';
/**
 * Brings two placeholders, so parameters have to start with the canvas and the direction, in that
 * order.
 */
const ofStack = 'vevavi_id = ? AND direction = ?';

export class SQLiteVevaviHistoryRepository implements VevaviHistoryRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  watch<T>(vevaviId: string, change: () => T): { result: T; difference: VevaviHistoryDifference } {
    // Their runs and calls let go of them in the trash, so afterwards it is too late to ask.
    const operations = this.#operations(vevaviId);
    const { result, earlier } = watchVevaviRows(this.#database, vevaviId, change);
    // These iterators can be walked just once. readRows spreads each into an array a single time;
    // a second use would find no ids.
    const touched = { nodeIds: earlier.nodes.keys(), edgeIds: earlier.edges.keys() };
    // An id without an earlier row was added by the change. Left out here but read again below, it
    // shows up as new.
    const nodes = [...earlier.nodes.values()].filter((node) => node !== undefined);
    // For active operation cards the data read before the change replaces what the watch saw, so
    // that the step still names their run and call.
    const before = {
      nodes: byId(nodes.map((node) => ({ ...node, dataJson: operations.get(node.id) ?? node.dataJson }))),
      edges: byId([...earlier.edges.values()].filter((edge) => edge !== undefined)),
    };
    // Only touched ids are read again, so the work grows with the change and not with the canvas.
    return { result, difference: historyDifference(before, this.readRows(vevaviId, touched)) };
  }

  /**
   * Without touched ids this reads the whole canvas, trash included. Empty lists are something
   * else: they give no rows.
   */
  readRows(vevaviId: string, touched?: { nodeIds: Iterable<string>; edgeIds: Iterable<string> }): VevaviRows {
    const nodes = this.#readNodes(vevaviId, touched && [...touched.nodeIds]);
    return {
      nodes: byId(completeOperationData(this.#database, vevaviId, nodes)),
      edges: byId(this.#readEdges(vevaviId, touched && [...touched.edgeIds])),
    };
  }

  /** Leaves rows alone that stay as they are: each write marks the project's package as out of date. */
  writeRows(vevaviId: string, present: VevaviRows, next: VevaviRows): void {
    const update = this.#database.prepare(
      `UPDATE vevavi_nodes SET group_id = @group_id, kind = @kind, x = @x, y = @y, width = @width, height = @height,
         file_path = @file_path, current_revision_id = @current_revision_id, trashed_at = @trashed_at,
         trash_path = @trash_path, data_json = @data_json WHERE id = @id`,
    );
    // With only these columns, SQLite need not look after the indexes and relations of the others.
    const move = this.#database.prepare('UPDATE vevavi_nodes SET x = ?, y = ? WHERE id = ?');
    // Nodes that only the present state has are left where they are. The tests go from cheap to
    // dear: an equal node is skipped, one that differs in place alone gets the short update, and
    // the rest are written in full.
    for (const node of next.nodes.values()) {
      const known = present.nodes.get(node.id);
      if (!known) this.#insertNode(vevaviId, node);
      else if (isSameNode(node, known)) continue;
      else if (isSameElsewhere(node, known)) move.run(node.x, node.y, node.id);
      else update.run(nodeColumns(node));
    }
    const remove = this.#database.prepare('DELETE FROM vevavi_edges WHERE id = ?');
    // Deleting comes before inserting. If the same relation stood there under another id, the
    // insert would meet a conflict and quietly do nothing.
    for (const id of present.edges.keys()) if (!next.edges.has(id)) remove.run(id);
    for (const edge of next.edges.values()) if (!present.edges.has(edge.id)) this.#insertEdge(vevaviId, edge);
  }

  clearRedo(vevaviId: string): void {
    this.#database.prepare(`DELETE FROM vevavi_revisions WHERE ${ofStack}`).run(vevaviId, 'redo');
  }

  /**
   * What remains in entry is written as columns under its own names, so a new field there needs a
   * column, or must be taken out here as the first four are.
   */
  insert({ vevaviId, step, createdAt, isEarlier, ...entry }: Parameters<VevaviHistoryRepository['insert']>[0]): void {
    // MAX returns a row even for an empty stack, with null as its time, hence the check for text
    // further down.
    const [newest] = this.#read(
      `SELECT MAX(created_at) AS time FROM vevavi_revisions WHERE ${ofStack}`,
      vevaviId,
      entry.direction,
    );
    // Counts the rows as they are at the moment of inserting, trash included.
    const count = (table: string) =>
      preparedStatement<[string], { count: number }>(
        this.#database,
        `SELECT COUNT(*) AS count FROM ${table} WHERE vevavi_id = ?`,
      ).get(vevaviId)!.count;
    // If the newest entry is from 12:05 and the clock now says 12:03, the new one is stored with
    // 12:05 and rowid decides between them. The times are compared as text, so they must share one
    // format. An entry marked isEarlier keeps its own time.
    insertRow(this.#database, 'vevavi_revisions', {
      ...entry,
      vevavi_id: vevaviId,
      snapshot_json: JSON.stringify(step),
      node_count: count('vevavi_nodes'),
      edge_count: count('vevavi_edges'),
      // The time orders the stack. After the clock was set back, a new entry would otherwise be the oldest.
      created_at: !isEarlier && typeof newest?.time === 'string' && newest.time > createdAt ? newest.time : createdAt,
    });
  }

  /**
   * The stored counts stay as they are, which the list of changes relies on, since it remembers
   * them by entry.
   */
  replaceStep(entryId: string, step: VevaviHistoryDifference): void {
    this.#database
      .prepare('UPDATE vevavi_revisions SET snapshot_json = ? WHERE id = ?')
      .run(JSON.stringify(step), entryId);
  }

  listIds(vevaviId: string, direction: VevaviHistoryDirection): string[] {
    return this.#read(
      `SELECT id FROM vevavi_revisions WHERE ${ofStack} ORDER BY created_at DESC, rowid DESC`,
      vevaviId,
      direction,
    ).map(({ id }) => String(id));
  }

  /**
   * Reading can delete: each round either returns or removes one entry, so the loop ends at the
   * latest with an empty stack. With steps 1, 2 and 3 of which 3 is damaged, 3 is deleted and 2 is
   * returned.
   */
  findLatest(vevaviId: string, direction: VevaviHistoryDirection): StoredVevaviHistoryEntry | undefined {
    for (;;) {
      // Picks the entry by id first, so that a single step is loaded and parsed and not the whole
      // stack.
      const latest = `SELECT rowid, id FROM vevavi_revisions WHERE ${ofStack} ORDER BY created_at DESC, rowid DESC LIMIT 1`;
      const [row] = this.#read(latest, vevaviId, direction);
      if (!row) return undefined;
      const entry = this.findById(vevaviId, direction, String(row.id));
      if (entry) return entry;
      // A damaged step would stand in the way of all earlier ones.
      this.deleteById(String(row.id));
    }
  }

  /**
   * Gives undefined for a damaged entry as well as for a missing one.
   */
  findById(vevaviId: string, direction: VevaviHistoryDirection, entryId: string): StoredVevaviHistoryEntry | undefined {
    return this.#entries(`${ofStack} AND id = ?`, vevaviId, direction, entryId)[0];
  }

  /** The last change undone is the first to redo. */
  listFrom(
    vevaviId: string,
    direction: VevaviHistoryDirection,
    { createdAt, rowNumber = Number.MAX_SAFE_INTEGER }: Parameters<VevaviHistoryRepository['listFrom']>[2] = {
      createdAt: '',
    },
  ): StoredVevaviHistoryEntry[] {
    const order = direction === 'undo' ? 'ASC' : 'DESC';
    // The pair compares by time first and by rowid only when times are equal. From row 5 of a
    // given time, rows 5 and 6 of that time are included and row 4 is not. Without a row number,
    // the default is so high that entries of exactly that time are left out.
    return this.#entries(
      `${ofStack} AND (created_at, rowid) >= (?, ?) ORDER BY created_at ${order}, rowid ${order}`,
      vevaviId,
      direction,
      createdAt,
      rowNumber,
    );
  }

  deleteById(entryId: string): boolean {
    return this.#database.prepare('DELETE FROM vevavi_revisions WHERE id = ?').run(entryId).changes === 1;
  }

  /** The data of active cards of agent work, with what binds them. */
  #operations(vevaviId: string): ReadonlyMap<string, string> {
    const nodes = this.#readNodes(vevaviId, undefined, "AND trashed_at IS NULL AND kind = 'operation'");
    // With no such card on the canvas, the lookup of runs and calls is spared.
    const complete = nodes.length > 0 ? completeOperationData(this.#database, vevaviId, nodes) : [];
    return new Map(complete.map(({ id, dataJson }) => [id, dataJson]));
  }

  /**
   * The condition is appended to the WHERE clause, so it must begin with AND. It applies to the
   * read of a whole canvas, not to one by ids.
   */
  #readNodes(vevaviId: string, nodeIds?: readonly string[], condition = ''): VevaviHistoryNode[] {
    // Since the values come without names, historyNode depends on this order of columns.
    const columns = Object.values(nodeColumnNames).join(', ');
    // The plus keeps SQLite from reading the whole canvas by its index instead of the few nodes by theirs.
    const sql = nodeIds
      ? `SELECT ${columns} FROM vevavi_nodes WHERE +vevavi_id = ? AND id IN ${listed} ORDER BY rowid`
      : `SELECT ${columns} FROM vevavi_nodes WHERE vevavi_id = ? ${condition} ORDER BY rowid`;
    // The values alone: with the names of columns, reading takes twice as long.
    return this.#database
      .prepare<string[], unknown[]>(sql)
      .raw()
      .all(vevaviId, ...(nodeIds ? [JSON.stringify(nodeIds)] : []))
      .map(historyNode);
  }

  /**
   * The rowid is kept as rowNumber so that an edge can later return to its old place.
   */
  #readEdges(vevaviId: string, edgeIds?: readonly string[]): VevaviHistoryEdge[] {
    const columns = 'id, source, target, rowid AS row_number';
    const rows = edgeIds
      ? this.#read(
          `SELECT ${columns} FROM vevavi_edges WHERE +vevavi_id = ? AND id IN ${listed} ORDER BY rowid`,
          vevaviId,
          JSON.stringify(edgeIds),
        )
      : this.#read(`SELECT ${columns} FROM vevavi_edges WHERE vevavi_id = ? ORDER BY rowid`, vevaviId);
    return rows.map((row) => ({ ...mapVevaviEdge(row), rowNumber: Number(row.row_number) }));
  }

  /** Inserts a node in its old place, unless another one has that now. */
  #insertNode(vevaviId: string, node: VevaviHistoryNode): void {
    // A node without a row number asks for null, which equals nothing in SQL, so its place counts
    // as free.
    const isTaken = this.#read('SELECT 1 FROM vevavi_nodes WHERE rowid = ?', node.rowNumber ?? null).length > 0;
    // A null rowid makes SQLite choose a new number. Keeping the taken one would make the insert
    // fail.
    const columns = { ...nodeColumns(node), ...(isTaken && { rowid: null }) };
    insertRow(this.#database, 'vevavi_nodes', { ...columns, vevavi_id: vevaviId });
  }

  /** Inserts an edge in its old place, unless another relation has that now. */
  #insertEdge(vevaviId: string, { id, source, target, rowNumber }: VevaviHistoryEdge): void {
    // The inner SELECT yields no row when the number is taken, which becomes null and thus a new
    // number. A relation that already exists on the canvas is left as it is.
    preparedStatement(
      this.#database,
      `INSERT INTO vevavi_edges (rowid, id, vevavi_id, source, target)
       VALUES ((SELECT @rowNumber WHERE NOT EXISTS (SELECT 1 FROM vevavi_edges WHERE rowid = @rowNumber)),
         @id, @vevaviId, @source, @target)
       ON CONFLICT (vevavi_id, source, target) DO NOTHING`,
    ).run({ id, vevaviId, source, target, rowNumber: rowNumber ?? null });
  }

  /**
   * The condition may also carry the order. Parsing happens inside readSoundRows because readStep
   * throws for a damaged step, and one such row should not spoil the others.
   */
  #entries(condition: string, ...parameters: unknown[]): StoredVevaviHistoryEntry[] {
    return readSoundRows(
      this.#read(`SELECT ${entryColumns} FROM vevavi_revisions WHERE ${condition}`, ...parameters),
      (row) => ({ table: 'vevavi_revisions', column: 'snapshot_json', id: String(row.id) }),
      (row) => ({
        id: String(row.id),
        createdAt: String(row.created_at),
        rowNumber: Number(row.rowid),
        direction: row.direction === 'redo' ? 'redo' : 'undo',
        reason: String(row.reason),
        step: readStep(String(row.snapshot_json)),
      }),
    );
  }

  #read(sql: string, ...parameters: unknown[]): SQLiteRow[] {
    return this.#database.prepare<unknown[], SQLiteRow>(sql).all(...parameters);
  }
}

/**
 * A Map keeps the order of insertion, so rows read by rowid stay in that order when they are
 * compared and written back.
 */
function byId<Row extends { id: string }>(rows: readonly Row[]): Map<string, Row> {
  return new Map(rows.map((row) => [row.id, row]));
}

/** Fails for one that is damaged. */
function readStep(json: string): StoredVevaviHistoryEntry['step'] {
  const step: unknown = JSON.parse(json);
  // Checks what the history needs to find its rows again: both lists must be arrays whose rows
  // carry a text id. The other fields are taken as they were stored.
  const areRows = (rows: unknown) => Array.isArray(rows) && rows.every((row) => isRecord(row) && isText(row.id));
  if (isRecord(step) && areRows(step.nodes) && areRows(step.edges)) {
    return step as unknown as StoredVevaviHistoryEntry['step'];
  }
  throw new Error('It is no step of undo');
}
