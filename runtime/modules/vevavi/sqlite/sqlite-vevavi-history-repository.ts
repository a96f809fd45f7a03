import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { preparedStatement } from '../../../infrastructure/sqlite/prepared-statement.js';
import { mapVevaviEdge, type SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import { insertRow } from '../../asset-fabric/insert-row.js';
import type {
  StoredVevaviHistoryEntry,
  VevaviHistoryDirection,
  VevaviHistoryNode,
  VevaviHistoryRepository,
  VevaviHistorySnapshot,
} from '../ports/vevavi-history-repository.js';
import { completeOperationData } from './complete-operation-data.js';

const entryColumns = 'rowid, id, direction, reason, snapshot_json';
const ofStack = 'vevavi_id = ? AND direction = ?';

/** The members of a node, in the order in which snapshots have them, and their columns. */
const nodeColumnNames = {
  id: 'id',
  kind: 'kind',
  groupId: 'group_id',
  x: 'x',
  y: 'y',
  width: 'width',
  height: 'height',
  filePath: 'file_path',
  currentRevisionId: 'current_revision_id',
  trashedAt: 'trashed_at',
  trashPath: 'trash_path',
  dataJson: 'data_json',
} as const satisfies Record<keyof VevaviHistoryNode, string>;
const nodeMembers = Object.keys(nodeColumnNames) as (keyof VevaviHistoryNode)[];

export class SQLiteVevaviHistoryRepository implements VevaviHistoryRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  captureSnapshot(vevaviId: string): Omit<VevaviHistorySnapshot, 'view'> {
    return {
      nodes: completeOperationData(this.#database, vevaviId, this.listRestoreNodeStates(vevaviId)),
      edges: this.#edges(vevaviId),
    };
  }

  listRestoreNodeStates(vevaviId: string): VevaviHistoryNode[] {
    // The values alone: with the names of columns, reading takes twice as long, and every change reads the whole canvas.
    return preparedStatement<[string], unknown[]>(
      this.#database,
      `SELECT ${Object.values(nodeColumnNames).join(', ')} FROM vevavi_nodes WHERE vevavi_id = ? ORDER BY rowid`,
    )
      .raw()
      .all(vevaviId)
      .map(historyNode);
  }

  restoreDocument(vevaviId: string, { nodes, edges }: Pick<VevaviHistorySnapshot, 'nodes' | 'edges'>): void {
    this.#writeNodes(vevaviId, this.listRestoreNodeStates(vevaviId), nodes);
    this.#writeEdges(vevaviId, edges);
  }

  clearRedo(vevaviId: string): void {
    this.#database.prepare(`DELETE FROM vevavi_revisions WHERE ${ofStack}`).run(vevaviId, 'redo');
  }

  insert({
    id,
    vevaviId,
    direction,
    reason,
    snapshotJson,
    nodeCount,
    edgeCount,
    createdAt,
  }: Parameters<VevaviHistoryRepository['insert']>[0]): void {
    const [newest] = this.#read(
      `SELECT MAX(created_at) AS time FROM vevavi_revisions WHERE ${ofStack}`,
      vevaviId,
      direction,
    );
    insertRow(this.#database, 'vevavi_revisions', {
      id,
      vevavi_id: vevaviId,
      direction,
      reason,
      snapshot_json: snapshotJson,
      node_count: nodeCount,
      edge_count: edgeCount,
      // The time orders the stack. After the clock was set back, a new entry would otherwise be the oldest.
      created_at: typeof newest?.time === 'string' && newest.time > createdAt ? newest.time : createdAt,
    });
  }

  prune(vevaviId: string, direction: VevaviHistoryDirection, retain: number): number {
    return this.#database
      .prepare(
        `DELETE FROM vevavi_revisions WHERE rowid IN (
           SELECT rowid FROM vevavi_revisions WHERE ${ofStack}
           ORDER BY created_at DESC, rowid DESC LIMIT -1 OFFSET ?)`,
      )
      .run(vevaviId, direction, Math.min(Math.max(Math.floor(retain), 1), 1_000)).changes;
  }

  findLatest(vevaviId: string, direction: VevaviHistoryDirection): StoredVevaviHistoryEntry | undefined {
    return this.#entries(`${ofStack} ORDER BY created_at DESC, rowid DESC LIMIT 1`, vevaviId, direction)[0];
  }

  findById(vevaviId: string, direction: VevaviHistoryDirection, entryId: string): StoredVevaviHistoryEntry | undefined {
    return this.#entries(`${ofStack} AND id = ?`, vevaviId, direction, entryId)[0];
  }

  /** In the order in which the changes were made: the last one undone is the first to redo. */
  listFromRow(vevaviId: string, direction: VevaviHistoryDirection, lowestRow: number): StoredVevaviHistoryEntry[] {
    const order = direction === 'undo' ? 'ASC' : 'DESC';
    return this.#entries(`${ofStack} AND rowid >= ? ORDER BY rowid ${order}`, vevaviId, direction, lowestRow);
  }

  deleteById(entryId: string): boolean {
    return this.#database.prepare('DELETE FROM vevavi_revisions WHERE id = ?').run(entryId).changes === 1;
  }

  deleteFromRow(vevaviId: string, direction: VevaviHistoryDirection, lowestRow: number): number {
    return this.#database
      .prepare(`DELETE FROM vevavi_revisions WHERE ${ofStack} AND rowid >= ?`)
      .run(vevaviId, direction, lowestRow).changes;
  }

  /** Leaves rows alone that stay as they are: most do, and each write marks the project's package as out of date. */
  #writeNodes(vevaviId: string, current: readonly VevaviHistoryNode[], restored: readonly VevaviHistoryNode[]): void {
    const stored = new Map(current.map((node) => [node.id, node]));
    const update = this.#database.prepare(
      `UPDATE vevavi_nodes SET group_id = @group_id, kind = @kind, x = @x, y = @y, width = @width, height = @height,
         file_path = @file_path, current_revision_id = @current_revision_id, trashed_at = @trashed_at,
         trash_path = @trash_path, data_json = @data_json WHERE id = @id`,
    );
    for (const node of restored) {
      const present = stored.get(node.id);
      if (!present) insertRow(this.#database, 'vevavi_nodes', { ...nodeColumns(node), vevavi_id: vevaviId });
      else if (nodeMembers.some((member) => node[member] !== present[member])) update.run(nodeColumns(node));
    }
  }

  #writeEdges(vevaviId: string, edges: VevaviHistorySnapshot['edges']): void {
    if (JSON.stringify(edges) === JSON.stringify(this.#edges(vevaviId))) return;
    this.#database.prepare('DELETE FROM vevavi_edges WHERE vevavi_id = ?').run(vevaviId);
    const insert = this.#database.prepare(
      'INSERT INTO vevavi_edges (id, vevavi_id, source, target) VALUES (?, ?, ?, ?)',
    );
    for (const { id, source, target } of edges) insert.run(id, vevaviId, source, target);
  }

  #edges(vevaviId: string): VevaviHistorySnapshot['edges'] {
    return this.#read('SELECT * FROM vevavi_edges WHERE vevavi_id = ? ORDER BY rowid', vevaviId).map(mapVevaviEdge);
  }

  #entries(condition: string, ...parameters: unknown[]): StoredVevaviHistoryEntry[] {
    return this.#read(`SELECT ${entryColumns} FROM vevavi_revisions WHERE ${condition}`, ...parameters).map((row) => ({
      rowNumber: Number(row.rowid),
      id: String(row.id),
      direction: row.direction === 'redo' ? 'redo' : 'undo',
      reason: String(row.reason),
      snapshotJson: String(row.snapshot_json),
    }));
  }

  #read(sql: string, ...parameters: unknown[]): SQLiteRow[] {
    return this.#database.prepare<unknown[], SQLiteRow>(sql).all(...parameters);
  }
}

/** From the values of its row. A member without a value is left out. */
function historyNode(values: readonly unknown[]): VevaviHistoryNode {
  const node: Record<string, unknown> = {};
  for (const [index, member] of nodeMembers.entries()) if (values[index] !== null) node[member] = values[index];
  return node as unknown as VevaviHistoryNode;
}

function nodeColumns(node: VevaviHistoryNode): Record<string, string | number | null> {
  return Object.fromEntries(nodeMembers.map((member) => [nodeColumnNames[member], node[member] ?? null]));
}
