/*
 * Issues the SQL that ties nodes to their files and moves them into and out of the trash. Reads go
 * through `get` and `all`, and their rows are mapped to plain objects. Writes to a single node go
 * through `updateNode` where a missing node is an error, and through `run` where it is passed
 * over. Trashing and restoring work through a list, one update per node, and throw at the first
 * that does not fit; they open no transaction, so undoing the earlier updates is up to the caller.
 */
import type { VevaviNodeData, VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../../infrastructure/sqlite/optional-text.js';
import { preparedStatement } from '../../../infrastructure/sqlite/prepared-statement.js';
import { nodeDataJson } from '../../../infrastructure/sqlite/read-node-values.js';
import type { SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import type { VevaviDocumentRepository, VevaviTrashRestoreNode } from '../ports/vevavi-document-repository.js';
import { documentNodeColumns, mapDocumentNode, nodeData } from './vevavi-node-rows.js';

/** Members of the list given as JSON: the statement stays the same whatever the number of ids. */
export const listed = '(SELECT value FROM json_each(?))';

/** The half of the document repository that keeps nodes in step with their files and with the trash. */
export class VevaviFileStatements {
  protected readonly database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.database = database;
  }

  /**
   * Finds active nodes with a file only; a trashed node or one without a file gives undefined,
   * like an unknown id.
   */
  findCurrentRevisionNode(vevaviId: string, nodeId: string) {
    // The id is selected although it is not returned, because `nodeData` passes it on to the
    // reader of the data.
    const row = this.get(
      `SELECT id, file_path, current_revision_id, data_json FROM vevavi_nodes
       WHERE vevavi_id = ? AND id = ? AND trashed_at IS NULL AND file_path IS NOT NULL`,
      vevaviId,
      nodeId,
    );
    return (
      row && {
        filePath: String(row.file_path),
        ...optionalText('currentRevisionId', row.current_revision_id),
        data: nodeData(row),
      }
    );
  }

  /**
   * Unlike `findCurrentRevisionNode`, this also finds trashed nodes and nodes without a file, so
   * `filePath` may be missing from the result.
   */
  findNodeFileState(vevaviId: string, nodeId: string) {
    const row = this.get(
      'SELECT id, file_path, data_json FROM vevavi_nodes WHERE vevavi_id = ? AND id = ?',
      vevaviId,
      nodeId,
    );
    return row && { ...optionalText('filePath', row.file_path), data: nodeData(row) };
  }

  listCardFileNames(vevaviId: string): { id: string; filePath: string }[] {
    // The NOT NULL condition matters to the mapping: `String(null)` would yield the file name
    // 'null'.
    return this.all(
      'SELECT id, file_path FROM vevavi_nodes WHERE vevavi_id = ? AND trashed_at IS NULL AND file_path IS NOT NULL',
      vevaviId,
    ).map((row) => ({ id: String(row.id), filePath: String(row.file_path) }));
  }

  /**
   * The names in `binding` are the names of the SQL parameters, so renaming a member means
   * renaming it in the statement too. Trashed nodes are updated as well.
   */
  updateNodeFileBinding(binding: { vevaviId: string; nodeId: string; filePath: string; fileMtimeMs: number }): void {
    this.updateNode(
      `UPDATE vevavi_nodes SET file_path = @filePath, file_mtime_ms = @fileMtimeMs
       WHERE vevavi_id = @vevaviId AND id = @nodeId`,
      binding,
    );
  }

  updateNodeFileBindingAndData({
    vevaviId,
    nodeId,
    filePath,
    fileMtimeMs,
    data,
  }: Parameters<VevaviDocumentRepository['updateNodeFileBindingAndData']>[0]): void {
    // The values are bound by position and must stay in the order of the placeholders.
    this.updateNode(
      'UPDATE vevavi_nodes SET file_path = ?, file_mtime_ms = ?, data_json = ? WHERE vevavi_id = ? AND id = ?',
      filePath,
      fileMtimeMs,
      nodeDataJson(data),
      vevaviId,
      nodeId,
    );
  }

  /**
   * A node that is gone is no error here: the statement then changes nothing. Null clears the
   * stored time.
   */
  updateNodeFileMtime(vevaviId: string, nodeId: string, fileMtimeMs: number | null): void {
    this.run('UPDATE vevavi_nodes SET file_mtime_ms = ? WHERE vevavi_id = ? AND id = ?', fileMtimeMs, vevaviId, nodeId);
  }

  /**
   * Replaces kind, data and file time together and leaves the path and the current revision as
   * they are. An unknown node is passed over silently.
   */
  updateNodeFromExternalFile(
    vevaviId: string,
    nodeId: string,
    { kind, data, fileMtimeMs }: { kind: VevaviNodeKind; data: VevaviNodeData; fileMtimeMs: number },
  ): void {
    this.run(
      'UPDATE vevavi_nodes SET kind = ?, data_json = ?, file_mtime_ms = ? WHERE vevavi_id = ? AND id = ?',
      kind,
      nodeDataJson(data),
      fileMtimeMs,
      vevaviId,
      nodeId,
    );
  }

  /**
   * Kind, revision, data and file change in one statement, so a node never has the revision of one
   * and the file of another. A trashed node is refused with the same error as a missing one.
   */
  switchCurrentRevision(
    vevaviId: string,
    nodeId: string,
    { data, ...change }: Parameters<VevaviDocumentRepository['switchCurrentRevision']>[2],
  ): void {
    // `data` was taken out of `change` because an object cannot be bound; it goes in as JSON text
    // under `dataJson`.
    this.updateNode(
      `UPDATE vevavi_nodes SET kind = @kind, current_revision_id = @revisionId, data_json = @dataJson,
         file_path = @filePath, file_mtime_ms = @fileMtimeMs
       WHERE vevavi_id = @vevaviId AND id = @nodeId AND trashed_at IS NULL`,
      { vevaviId, nodeId, ...change, dataJson: nodeDataJson(data) },
    );
  }

  /**
   * Nodes that are not in the trash are returned too, without `trashedAt`. Unknown ids are missing
   * from the result, an id given twice appears once, and the order is not that of `nodeIds`.
   */
  listTrashNodes(vevaviId: string, nodeIds: readonly string[]) {
    if (nodeIds.length === 0) return [];
    return this.all(
      `SELECT id, file_path, trashed_at, trash_path FROM vevavi_nodes WHERE vevavi_id = ? AND id IN ${listed}`,
      vevaviId,
      JSON.stringify(nodeIds),
    ).map((row) => ({
      id: String(row.id),
      ...optionalText('filePath', row.file_path),
      ...optionalText('trashedAt', row.trashed_at),
      ...optionalText('trashPath', row.trash_path),
    }));
  }

  /**
   * Returns trashed nodes only, in the order of their rows and not of `nodeIds`. Ids that are
   * unknown or active are left out, so the result can be shorter than the list.
   */
  listTrashRestoreNodes(vevaviId: string, nodeIds: readonly string[]): VevaviTrashRestoreNode[] {
    if (nodeIds.length === 0) return [];
    return this.all(
      `SELECT ${documentNodeColumns}, file_path, trashed_at, trash_path FROM vevavi_nodes
       WHERE vevavi_id = ? AND id IN ${listed} AND trashed_at IS NOT NULL ORDER BY rowid`,
      vevaviId,
      JSON.stringify(nodeIds),
    ).map((row) => ({
      ...mapDocumentNode(row),
      trashedAt: String(row.trashed_at),
      ...optionalText('trashPath', row.trash_path),
    }));
  }

  markNodesTrashed(vevaviId: string, nodes: readonly { id: string; trashPath?: string }[], timestamp: string): void {
    const update = this.database.prepare(
      `UPDATE vevavi_nodes SET trashed_at = ?, trash_path = ?
       WHERE vevavi_id = ? AND id = ? AND trashed_at IS NULL`,
    );
    for (const { id, trashPath } of nodes) {
      // An empty path is stored as NULL, like one that was not given.
      const { changes } = update.run(timestamp, trashPath || null, vevaviId, id);
      // The condition on `trashed_at` makes a repeated id fail: the first pass changes 1 row, the
      // second 0. It also keeps the time and path of a node trashed earlier from being
      // overwritten.
      if (changes !== 1) throw new Error(`Node ${id} is no longer on the active Vevavi`);
    }
  }

  /**
   * Position and data are written in the same update that clears both trash columns, so a node
   * does not reappear at its old place first. An id that is active, unknown or listed twice
   * throws.
   */
  restoreNodes(vevaviId: string, nodes: readonly { id: string; x: number; y: number; data: VevaviNodeData }[]): void {
    const update = this.database.prepare(
      `UPDATE vevavi_nodes SET x = ?, y = ?, data_json = ?, trashed_at = NULL, trash_path = NULL
       WHERE vevavi_id = ? AND id = ? AND trashed_at IS NOT NULL`,
    );
    for (const { id, x, y, data } of nodes) {
      const { changes } = update.run(x, y, nodeDataJson(data), vevaviId, id);
      if (changes !== 1) throw new Error(`Node ${id} is no longer in Trash`);
    }
  }

  protected get(sql: string, ...parameters: unknown[]): SQLiteRow | undefined {
    return preparedStatement<unknown[], SQLiteRow>(this.database, sql).get(...parameters);
  }

  protected all(sql: string, ...parameters: unknown[]): SQLiteRow[] {
    return preparedStatement<unknown[], SQLiteRow>(this.database, sql).all(...parameters);
  }

  /** How many rows it changed. */
  protected run(sql: string, ...parameters: unknown[]): number {
    return preparedStatement<unknown[]>(this.database, sql).run(...parameters).changes;
  }

  /** Runs a statement on one node, which must be there. */
  protected updateNode(sql: string, ...parameters: unknown[]): void {
    // SQLite counts a matched row even if its values stay equal, so 0 means that no row met the
    // condition, not that nothing was new.
    if (this.run(sql, ...parameters) !== 1) throw new Error('Node does not exist');
  }
}
