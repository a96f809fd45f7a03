/*
 * Turns reads and writes of a canvas document into SQL on the canvas, node, edge, view and
 * revision rows. Nodes leave here in two forms: a narrow document node for planning changes, and a
 * full record whose file also carries its listed revisions. Lists of ids go into a statement as
 * one JSON parameter, so its text stays the same for any number of them, and an empty list returns
 * before SQL is run. Lists of nodes and edges that have an order follow rowid, which is also what
 * undo puts back. The batch updates open no transaction themselves, so a caller that needs them
 * whole must provide one.
 */
import type { Size } from '../../../../shared/contracts/foundation.js';
import type {
  NodeRevision,
  VevaviEdge,
  VevaviHistory,
  VevaviNode,
  VevaviNodeData,
  VevaviNodeKind,
  VevaviNodeMove,
  VevaviRelation,
  VevaviView,
} from '../../../../shared/contracts/vevavi.js';
import { findVevaviViewport } from '../../../../shared/vevavi/vevavi-viewport.js';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import { mapNodeRevision } from '../../../infrastructure/sqlite/map-node-revision.js';
import { nodeDataJson } from '../../../infrastructure/sqlite/read-node-values.js';
import { mapVevaviEdge, mapVevaviNode } from '../../../infrastructure/sqlite/record-mappers.js';
import { withoutPackageNews } from '../../../infrastructure/sqlite/without-package-news.js';
import { type AggregateRevision, aggregateRevision } from '../../../kernel/aggregate-revision.js';
import { listedRevisions } from '../domain/told-revisions.js';
import type { VevaviDocumentNode, VevaviNodeContentChange } from '../domain/vevavi-document.js';
import { vevaviHistory } from '../domain/vevavi-history.js';
import type { VevaviDocumentRepository } from '../ports/vevavi-document-repository.js';
import { SQLiteVevaviHistoryReadRepository } from './sqlite-vevavi-history-read-repository.js';
import { listed, VevaviFileStatements } from './vevavi-file-statements.js';
import { DocumentNodeList, documentNodeColumns, mapDocumentNode, nodeKind } from './vevavi-node-rows.js';

/** The rows of the canvas tables. It checks no rule of the canvas: the document has planned what is written here. */
export class SQLiteVevaviDocumentRepository extends VevaviFileStatements implements VevaviDocumentRepository {
  /**
   * Kept for the life of the repository, so the same list maps the active nodes of whichever
   * canvas is read.
   */
  readonly #activeNodes = new DocumentNodeList();
  /**
   * One reader is kept because it remembers the counts of the entries it has listed; a new one per
   * call would read them from the rows again. Field initialisers run after the base constructor,
   * which is why the connection can be used here.
   */
  readonly #history = new SQLiteVevaviHistoryReadRepository(this.database);

  /**
   * A missing canvas is an error here, while the title below is just undefined in that case.
   */
  getDocumentRevision(vevaviId: string): AggregateRevision {
    const row = this.get('SELECT document_revision FROM canvases WHERE id = ?', vevaviId);
    if (!row) throw new Error('Vevavi does not exist');
    return aggregateRevision(Number(row.document_revision));
  }

  /**
   * Comparing and writing happen in one statement, so no other write can slip in between. With 7
   * stored, a caller that expects 7 and brings 8 changes one row and gets true; a second caller
   * that still expects 7 changes none and gets false. A missing canvas gives false as well.
   */
  compareAndSetDocumentRevision(vevaviId: string, expected: AggregateRevision, next: AggregateRevision): boolean {
    return (
      this.run(
        'UPDATE canvases SET document_revision = ? WHERE id = ? AND document_revision = ?',
        next,
        vevaviId,
        expected,
      ) === 1
    );
  }

  vevaviExists(vevaviId: string): boolean {
    return this.get('SELECT 1 FROM canvases WHERE id = ?', vevaviId) !== undefined;
  }

  getVevaviTitle(vevaviId: string): string | undefined {
    const title = this.get('SELECT title FROM canvases WHERE id = ?', vevaviId)?.title;
    return typeof title === 'string' ? title : undefined;
  }

  /**
   * Nodes in the trash count too, as nothing filters on trashed_at.
   */
  countNodes(vevaviId: string): number {
    return Number(this.get('SELECT count(*) AS count FROM vevavi_nodes WHERE vevavi_id = ?', vevaviId)?.count);
  }

  readHistory(vevaviId: string): VevaviHistory {
    return vevaviHistory(this.#history.list(vevaviId));
  }

  /**
   * A canvas without a view row reads as an empty one: its background becomes dots and the
   * viewport is looked up from three undefined values.
   */
  readView(vevaviId: string): VevaviView {
    const row = this.get('SELECT * FROM vevavi_views WHERE vevavi_id = ?', vevaviId) ?? {};
    // A stored value other than the two named ones also ends as dots, so the result fits the type
    // whatever the row holds.
    const background = row.background === 'lines' || row.background === 'plain' ? row.background : 'dots';
    const viewport = findVevaviViewport({ x: row.viewport_x, y: row.viewport_y, zoom: row.viewport_zoom });
    // Without a usable viewport the key is left out entirely instead of being present as
    // undefined.
    return { background, ...(viewport && { viewport }) };
  }

  /**
   * The helper works by project, so the canvas is first traced to the project that owns it.
   */
  withoutNews<T>(vevaviId: string, write: () => T): T {
    const projectId = this.get('SELECT project_id FROM canvases WHERE id = ?', vevaviId)?.project_id;
    return withoutPackageNews(this.database, String(projectId), write);
  }

  /**
   * Each canvas has one view row, which the upsert replaces in full. A view without a viewport
   * therefore writes three nulls and clears the stored position instead of keeping it.
   */
  writeView(vevaviId: string, { background, viewport }: VevaviView): void {
    this.run(
      `INSERT INTO vevavi_views (vevavi_id, background, viewport_x, viewport_y, viewport_zoom) VALUES (?, ?, ?, ?, ?)
       ON CONFLICT (vevavi_id) DO UPDATE SET background = excluded.background, viewport_x = excluded.viewport_x,
         viewport_y = excluded.viewport_y, viewport_zoom = excluded.viewport_zoom`,
      vevaviId,
      background,
      viewport?.x ?? null,
      viewport?.y ?? null,
      viewport?.zoom ?? null,
    );
  }

  // The plus keeps SQLite from reading the whole canvas by its index instead of the few nodes by theirs.
  findNodes(vevaviId: string, nodeIds: readonly string[]): { id: string; kind: VevaviNodeKind }[] {
    // Nodes in the trash are found as well, ids that this canvas lacks are simply absent, and no
    // order is set, so match the result by id and not by position.
    if (nodeIds.length === 0) return [];
    return this.all(
      `SELECT id, kind FROM vevavi_nodes WHERE +vevavi_id = ? AND id IN ${listed}`,
      vevaviId,
      JSON.stringify(nodeIds),
    ).map((row) => ({ id: String(row.id), kind: nodeKind(row) }));
  }

  /**
   * The rows come as bare arrays, so their values are told apart by position alone: the order of
   * documentNodeColumns and what DocumentNodeList reads must change together.
   */
  listActiveDocumentNodes(vevaviId: string): VevaviDocumentNode[] {
    const rows = this.database
      .prepare<[string], unknown[]>(
        `SELECT ${documentNodeColumns} FROM vevavi_nodes WHERE vevavi_id = ? AND trashed_at IS NULL ORDER BY rowid`,
      )
      .raw()
      .all(vevaviId);
    return this.#activeNodes.map(rows);
  }

  /**
   * A node in the trash gives undefined, just like one that does not exist.
   */
  findActiveDocumentNode(vevaviId: string, nodeId: string): VevaviDocumentNode | undefined {
    const row = this.get(
      `SELECT ${documentNodeColumns} FROM vevavi_nodes WHERE vevavi_id = ? AND id = ? AND trashed_at IS NULL`,
      vevaviId,
      nodeId,
    );
    return row && mapDocumentNode(row);
  }

  /**
   * Takes in nodes in the trash, and selects trashed_at and file_path in addition so that the
   * caller can tell. The result follows rowid and not the order of nodeIds, and an id given twice
   * yields one node.
   */
  findDocumentNodes(vevaviId: string, nodeIds: readonly string[]): VevaviDocumentNode[] {
    if (nodeIds.length === 0) return [];
    return this.all(
      `SELECT ${documentNodeColumns}, file_path, trashed_at FROM vevavi_nodes
       WHERE +vevavi_id = ? AND id IN ${listed} ORDER BY rowid`,
      vevaviId,
      JSON.stringify(nodeIds),
    ).map(mapDocumentNode);
  }

  /**
   * Unlike findActiveDocumentNode, this also finds a node in the trash.
   */
  findDocumentNode(vevaviId: string, nodeId: string): VevaviDocumentNode | undefined {
    return this.findDocumentNodes(vevaviId, [nodeId])[0];
  }

  listActiveNodeKinds(vevaviId: string): { id: string; kind: VevaviNodeKind }[] {
    return this.all(
      'SELECT id, kind FROM vevavi_nodes WHERE vevavi_id = ? AND trashed_at IS NULL ORDER BY rowid',
      vevaviId,
    ).map((row) => ({ id: String(row.id), kind: nodeKind(row) }));
  }

  /**
   * Works in two steps: the node rows first, then one query for the revisions of all nodes that
   * have a file. That avoids a query per node.
   */
  findNodeRecords(vevaviId: string, nodeIds: readonly string[]): VevaviNode[] {
    if (nodeIds.length === 0) return [];
    const nodes = this.all(
      `SELECT * FROM vevavi_nodes WHERE +vevavi_id = ? AND id IN ${listed} ORDER BY rowid`,
      vevaviId,
      JSON.stringify(nodeIds),
    ).map(mapVevaviNode);
    const revisions = this.listNodeRevisions(nodes.filter(({ file }) => file).map(({ id }) => id));
    for (const { id, file } of nodes) {
      // The map has an entry for each id asked for, even without revisions, so the lookup cannot
      // miss here.
      if (file) file.revisions = listedRevisions(revisions.get(id)!, file.currentRevisionId);
    }
    return nodes;
  }

  findNodeRecord(vevaviId: string, nodeId: string): VevaviNode | undefined {
    return this.findNodeRecords(vevaviId, [nodeId])[0];
  }

  /**
   * Each id starts with an empty array, so a node without revisions gives an empty list and not
   * undefined. Within a node the highest revision number comes first.
   */
  listNodeRevisions(nodeIds: readonly string[]): Map<string, NodeRevision[]> {
    const revisions = new Map<string, NodeRevision[]>(nodeIds.map((nodeId) => [nodeId, []]));
    if (revisions.size === 0) return revisions;
    const rows = this.all(
      `SELECT * FROM node_revisions WHERE node_id IN ${listed} ORDER BY node_id, revision_number DESC`,
      JSON.stringify(nodeIds),
    );
    for (const row of rows) revisions.get(String(row.node_id))!.push(mapNodeRevision(row));
    return revisions;
  }

  /**
   * Size and group are not written here; updateNodeSize and setNodeGroup set them later. For a
   * node without a file, all three file columns become null together.
   */
  insertNode({ id, vevaviId, kind, x, y, data, file }: Parameters<VevaviDocumentRepository['insertNode']>[0]): void {
    insertRow(this.database, 'vevavi_nodes', {
      id,
      vevavi_id: vevaviId,
      kind,
      x,
      y,
      file_path: file?.filePath ?? null,
      file_mtime_ms: file?.fileMtimeMs ?? null,
      current_revision_id: file?.currentRevisionId ?? null,
      data_json: nodeDataJson(data),
    });
  }

  /**
   * Replaces kind, place and data in one go, and leaves size, group and file columns as they are.
   */
  updateNodeDocument(vevaviId: string, nodeId: string, change: Omit<VevaviNodeContentChange, 'nodeId'>): void {
    const { kind, x, y, data } = change;
    this.updateNode(
      `UPDATE vevavi_nodes SET kind = @kind, x = @x, y = @y, data_json = @dataJson
       WHERE vevavi_id = @vevaviId AND id = @nodeId`,
      { vevaviId, nodeId, kind, x, y, dataJson: nodeDataJson(data) },
    );
  }

  /**
   * One prepared statement serves all moves. The first unknown node throws, and the moves before
   * it have already run by then, so undoing them is up to the caller's transaction.
   */
  updateNodePositions(vevaviId: string, moves: readonly VevaviNodeMove[]): void {
    const update = this.database.prepare('UPDATE vevavi_nodes SET x = ?, y = ? WHERE vevavi_id = ? AND id = ?');
    for (const { nodeId, x, y } of moves) requireChange(nodeId, update.run(x, y, vevaviId, nodeId));
  }

  /**
   * Data and size share a statement, so a reader cannot see the new size with the old data.
   */
  updateNodeSize({
    vevaviId,
    nodeId,
    data,
    width,
    height,
  }: { vevaviId: string; nodeId: string; data: VevaviNodeData } & Size): void {
    this.updateNode(
      `UPDATE vevavi_nodes SET data_json = @dataJson, width = @width, height = @height
       WHERE vevavi_id = @vevaviId AND id = @nodeId`,
      { vevaviId, nodeId, dataJson: nodeDataJson(data), width, height },
    );
  }

  /**
   * Leaves data_json alone and, unlike updateNodeSize, does not look at the number of changed
   * rows: a node that is gone by now is passed over silently.
   */
  updateStoredNodeGeometry({ vevaviId, nodeId, width, height }: { vevaviId: string; nodeId: string } & Size): void {
    this.run(
      'UPDATE vevavi_nodes SET width = ?, height = ? WHERE vevavi_id = ? AND id = ?',
      width,
      height,
      vevaviId,
      nodeId,
    );
  }

  updateNodeData(vevaviId: string, nodeId: string, data: VevaviNodeData): void {
    this.updateNode('UPDATE vevavi_nodes SET data_json = @dataJson WHERE vevavi_id = @vevaviId AND id = @nodeId', {
      vevaviId,
      nodeId,
      dataJson: nodeDataJson(data),
    });
  }

  /**
   * Stops with an error at the first unknown node, as updateNodePositions does.
   */
  updateNodeDataBatch(vevaviId: string, changes: readonly { nodeId: string; data: VevaviNodeData }[]): void {
    const update = this.database.prepare('UPDATE vevavi_nodes SET data_json = ? WHERE vevavi_id = ? AND id = ?');
    for (const { nodeId, data } of changes) requireChange(nodeId, update.run(nodeDataJson(data), vevaviId, nodeId));
  }

  /**
   * Returns how many rows went, which is fewer than the ids given when some were not there.
   */
  deleteNodes(vevaviId: string, nodeIds: readonly string[]): number {
    if (nodeIds.length === 0) return 0;
    return this.run(
      `DELETE FROM vevavi_nodes WHERE vevavi_id = ? AND id IN ${listed}`,
      vevaviId,
      JSON.stringify(nodeIds),
    );
  }

  setNodeGroup(vevaviId: string, nodeId: string, groupId: string | null): void {
    this.updateNode('UPDATE vevavi_nodes SET group_id = @groupId WHERE vevavi_id = @vevaviId AND id = @nodeId', {
      vevaviId,
      nodeId,
      groupId,
    });
  }

  /**
   * A missing node is skipped here, while the other batch updates throw for one.
   */
  updateNodeGroups(vevaviId: string, changes: readonly { nodeId: string; groupId: string | null }[]): void {
    const update = this.database.prepare('UPDATE vevavi_nodes SET group_id = ? WHERE vevavi_id = ? AND id = ?');
    for (const { nodeId, groupId } of changes) update.run(groupId, vevaviId, nodeId);
  }

  listGroupMembers(vevaviId: string, groupIds: readonly string[]): { id: string; groupId: string }[] {
    return this.#groupMembers(vevaviId, groupIds);
  }

  listActiveGroupMembers(vevaviId: string, groupIds: readonly string[]): { id: string; groupId: string }[] {
    return this.#groupMembers(vevaviId, groupIds, 'AND trashed_at IS NULL');
  }

  listEdges(vevaviId: string): VevaviRelation[] {
    return this.listDocumentEdges(vevaviId).map(toRelation);
  }

  /**
   * In the order of rowid, with ids; listEdges gives the same relations without them.
   */
  listDocumentEdges(vevaviId: string): VevaviEdge[] {
    return this.all('SELECT id, source, target FROM vevavi_edges WHERE vevavi_id = ? ORDER BY rowid', vevaviId).map(
      mapVevaviEdge,
    );
  }

  /**
   * Finds relations at either end of the node. One that leads from the node to itself is listed
   * once.
   */
  listNodeRelations(vevaviId: string, nodeId: string): VevaviRelation[] {
    return this.all(
      'SELECT id, source, target FROM vevavi_edges WHERE vevavi_id = ? AND ? IN (source, target) ORDER BY rowid',
      vevaviId,
      nodeId,
    ).map((row) => toRelation(mapVevaviEdge(row)));
  }

  /**
   * What counts as the same is the canvas with source and target, not the id. If a to b exists
   * under another id, that row stays as it is and the result is false; b to a is a different
   * relation and is inserted.
   */
  insertEdgeIfMissing({ id, vevaviId, source, target }: VevaviEdge & { vevaviId: string }): boolean {
    return (
      this.run(
        `INSERT INTO vevavi_edges (id, vevavi_id, source, target) VALUES (?, ?, ?, ?)
         ON CONFLICT (vevavi_id, source, target) DO NOTHING`,
        id,
        vevaviId,
        source,
        target,
      ) === 1
    );
  }

  /**
   * Matches source and target as a pair and in their direction: given a to b, it deletes that one
   * and leaves b to a. The result counts the deleted rows.
   */
  deleteEdges(vevaviId: string, relations: readonly VevaviRelation[]): number {
    if (relations.length === 0) return 0;
    return this.run(
      `DELETE FROM vevavi_edges WHERE vevavi_id = ? AND (source, target) IN
         (SELECT value ->> 'source', value ->> 'target' FROM json_each(?))`,
      vevaviId,
      JSON.stringify(relations),
    );
  }

  deleteNodeRelations(vevaviId: string, nodeId: string): number {
    return this.run('DELETE FROM vevavi_edges WHERE vevavi_id = ? AND ? IN (source, target)', vevaviId, nodeId);
  }

  /**
   * The filter becomes part of the SQL text, so it must be a fixed fragment from this class;
   * values belong in the parameters. Nodes without a group cannot match, since null is not in any
   * list.
   */
  #groupMembers(vevaviId: string, groupIds: readonly string[], filter = ''): { id: string; groupId: string }[] {
    if (groupIds.length === 0) return [];
    return this.all(
      `SELECT id, group_id FROM vevavi_nodes WHERE vevavi_id = ? AND group_id IN ${listed} ${filter} ORDER BY rowid`,
      vevaviId,
      JSON.stringify(groupIds),
    ).map((row) => ({ id: String(row.id), groupId: String(row.group_id) }));
  }
}

/**
 * SQLite counts a matched row as changed even when its values stay the same, so moving a node to
 * where it already is passes, and zero means that no such node is on this canvas.
 */
function requireChange(nodeId: string, { changes }: { changes: number }): void {
  if (changes !== 1) throw new Error(`Node ${nodeId} does not exist`);
}

function toRelation({ source, target }: VevaviEdge): VevaviRelation {
  return { source, target };
}
