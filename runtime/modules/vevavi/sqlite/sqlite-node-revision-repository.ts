/*
 * Keeps the contents that a card has had as numbered rows, one of which the card names as its
 * current one. Recording retires the old current row if its content lay in the workspace, inserts
 * the new row and then repoints the card. A row leaves `workspace` either for `managed`, with the
 * locator of a copy, or for `metadata_only`, with none, and no method here leads back. No method
 * begins a transaction, so a caller that needs several writes to hold together must bring one.
 */
import { randomUUID } from 'node:crypto';
import type { NodeRevision } from '../../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import { mapNodeRevision } from '../../../infrastructure/sqlite/map-node-revision.js';
import type { SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import { SQLiteStatements } from '../../../infrastructure/sqlite/sqlite-statements.js';
import type { NodeRevisionRecordInput, NodeRevisionRepository } from '../ports/node-revision-repository.js';
import { listed } from './vevavi-file-statements.js';

export class SQLiteNodeRevisionRepository implements NodeRevisionRepository {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
  }

  /**
   * The sources are read before the card is repointed: a card among its own sources contributes
   * the revision it had until now. A card in the trash is accepted too.
   */
  record(vevaviId: string, nodeId: string, input: NodeRevisionRecordInput): NodeRevision {
    // Numbers run per card: without revisions `coalesce` turns the null maximum into 0, so the
    // first gets 1, and after 3 comes 4. A missing card gives no row, whereas one without a
    // revision gives a row whose `currentId` is null.
    const node = this.#sql.row<{ currentId: string | null; nextNumber: number }>(
      `SELECT current_revision_id AS currentId,
         (SELECT coalesce(max(revision_number), 0) + 1 FROM node_revisions WHERE node_id = node.id) AS nextNumber
       FROM vevavi_nodes AS node WHERE vevavi_id = ? AND id = ?`,
      vevaviId,
      nodeId,
    );
    if (!node) throw new Error('Node does not exist');
    const { currentId, nextNumber } = node;
    const id = input.id || randomUUID();
    // True for a new node that was inserted together with its file.
    const isCurrent = currentId === id;
    // The node's file shows the new content from now on, so the old one can no longer be found there.
    if (currentId !== null && !isCurrent) this.markWorkspaceRevisionMetadataOnly(currentId);
    // Empty strings are stored as null. `byteSize` goes through `??` instead, so that the 0 of an
    // empty file is kept.
    const row = {
      id,
      node_id: nodeId,
      revision_number: nextNumber,
      origin: input.origin,
      availability: input.availability,
      content_kind: input.contentKind || null,
      content_hash: input.contentHash || null,
      byte_size: input.byteSize ?? null,
      locator: input.locator || null,
      artifact_item_id: input.artifactItemId || null,
      recipe_json: input.recipe ? JSON.stringify(input.recipe) : null,
      source_revision_ids_json: JSON.stringify(this.#currentRevisions(vevaviId, input.sourceNodeIds)),
      agent_run_id: input.agentRunId || null,
      created_at: new Date().toISOString(),
    };
    insertRow(this.#database, 'node_revisions', row);
    if (!isCurrent) this.#sql.change('UPDATE vevavi_nodes SET current_revision_id = ? WHERE id = ?', id, nodeId);
    return mapNodeRevision(row);
  }

  /**
   * Both ids must match, so a revision cannot be read through another card.
   */
  find(nodeId: string, revisionId: string): NodeRevision | undefined {
    const row = this.#sql.row<SQLiteRow>(
      'SELECT * FROM node_revisions WHERE id = ? AND node_id = ?',
      revisionId,
      nodeId,
    );
    return row && mapNodeRevision(row);
  }

  /** Whether any card can go back to this content. */
  holdsContent(contentHash: string): boolean {
    // Not limited to one canvas, and content in the workspace counts as well as managed copies.
    return this.#sql.exists(
      "SELECT 1 FROM node_revisions WHERE content_hash = ? AND availability <> 'metadata_only'",
      contentHash,
    );
  }

  /**
   * The condition on `workspace` lets `record` pass any former revision: a managed one keeps its
   * locator, and repeating the call changes nothing.
   */
  markWorkspaceRevisionMetadataOnly(revisionId: string): void {
    this.#sql.change(
      `UPDATE node_revisions SET availability = 'metadata_only', locator = NULL
       WHERE id = ? AND availability = 'workspace'`,
      revisionId,
    );
  }

  /**
   * Has to come before the revision is marked `metadata_only`, since it too finds only rows in the
   * workspace. One statement sets place, hash and size, so they cannot disagree halfway.
   */
  preserveWorkspaceRevisionAsManaged({
    revisionId,
    locator,
    contentHash,
    byteSize,
  }: {
    revisionId: string;
    locator: string;
    contentHash: string;
    byteSize: number;
  }): void {
    this.#sql.change(
      `UPDATE node_revisions SET availability = 'managed', locator = ?, content_hash = ?, byte_size = ?
       WHERE id = ? AND availability = 'workspace'`,
      locator,
      contentHash,
      byteSize,
      revisionId,
    );
  }

  attachArtifactItem(revisionId: string, artifactItemId: string): void {
    this.#sql.change('UPDATE node_revisions SET artifact_item_id = ? WHERE id = ?', artifactItemId, revisionId);
  }

  restoreWorkspaceLocator(revisionId: string, locator: string): void {
    this.#sql.change(
      "UPDATE node_revisions SET locator = ? WHERE id = ? AND availability = 'workspace'",
      locator,
      revisionId,
    );
  }

  /** Leaves out nodes of other canvases and those without a revision. */
  #currentRevisions(vevaviId: string, nodeIds: readonly string[] = []): string[] {
    if (nodeIds.length === 0) return [];
    // The ids are bound as one JSON text. Without an ORDER BY the result need not follow
    // `nodeIds`, and a repeated id yields its revision once.
    return this.#sql.values(
      `SELECT current_revision_id FROM vevavi_nodes
       WHERE vevavi_id = ? AND id IN ${listed} AND current_revision_id IS NOT NULL`,
      vevaviId,
      JSON.stringify(nodeIds),
    );
  }
}
