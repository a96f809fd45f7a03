import { randomUUID } from 'node:crypto';
import type { NodeRevision } from '../../../../shared/contracts/vevavi.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../../infrastructure/sqlite/insert-row.js';
import { mapNodeRevision } from '../../../infrastructure/sqlite/map-node-revision.js';
import { optionalText } from '../../../infrastructure/sqlite/optional-text.js';
import { preparedStatement } from '../../../infrastructure/sqlite/prepared-statement.js';
import type { SQLiteRow } from '../../../infrastructure/sqlite/record-mappers.js';
import type {
  CurrentWorkspaceRevisionState,
  NodeRevisionRecordInput,
  NodeRevisionRepository,
} from '../ports/node-revision-repository.js';
import { listed } from './vevavi-file-statements.js';

export class SQLiteNodeRevisionRepository implements NodeRevisionRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  record(vevaviId: string, nodeId: string, input: NodeRevisionRecordInput): NodeRevision {
    const node = this.#get(
      'SELECT current_revision_id FROM vevavi_nodes WHERE vevavi_id = ? AND id = ?',
      vevaviId,
      nodeId,
    );
    if (!node) throw new Error('Node does not exist');
    // The node's file shows the new content from now on, so the old one can no longer be found there.
    if (typeof node.current_revision_id === 'string') this.markWorkspaceRevisionMetadataOnly(node.current_revision_id);
    const id = input.id || randomUUID();
    insertRow(this.#database, 'node_revisions', {
      id,
      node_id: nodeId,
      revision_number: this.#nextNumber(nodeId),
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
    });
    this.#run('UPDATE vevavi_nodes SET current_revision_id = ? WHERE id = ?', id, nodeId);
    return this.find(nodeId, id)!;
  }

  find(nodeId: string, revisionId: string): NodeRevision | undefined {
    const row = this.#get('SELECT * FROM node_revisions WHERE id = ? AND node_id = ?', revisionId, nodeId);
    return row && mapNodeRevision(row);
  }

  findCurrentWorkspaceState(vevaviId: string, nodeId: string): CurrentWorkspaceRevisionState | undefined {
    const row = this.#get(
      `SELECT current_revision_id, file_path, availability, content_hash
       FROM vevavi_nodes node LEFT JOIN node_revisions revision ON revision.id = node.current_revision_id
       WHERE node.vevavi_id = ? AND node.id = ? AND current_revision_id IS NOT NULL`,
      vevaviId,
      nodeId,
    );
    return (
      row && {
        revisionId: String(row.current_revision_id),
        ...optionalText('filePath', row.file_path),
        ...(typeof row.availability === 'string' && {
          availability: row.availability as NodeRevision['availability'],
        }),
        ...optionalText('contentHash', row.content_hash),
      }
    );
  }

  markWorkspaceRevisionMetadataOnly(revisionId: string): void {
    this.#run(
      `UPDATE node_revisions SET availability = 'metadata_only', locator = NULL
       WHERE id = ? AND availability = 'workspace'`,
      revisionId,
    );
  }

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
    this.#run(
      `UPDATE node_revisions SET availability = 'managed', locator = ?, content_hash = ?, byte_size = ?
       WHERE id = ? AND availability = 'workspace'`,
      locator,
      contentHash,
      byteSize,
      revisionId,
    );
  }

  attachArtifactItem(revisionId: string, artifactItemId: string): void {
    this.#run('UPDATE node_revisions SET artifact_item_id = ? WHERE id = ?', artifactItemId, revisionId);
  }

  restoreWorkspaceLocator(revisionId: string, locator: string): void {
    this.#run("UPDATE node_revisions SET locator = ? WHERE id = ? AND availability = 'workspace'", locator, revisionId);
  }

  #nextNumber(nodeId: string): number {
    const row = this.#get('SELECT MAX(revision_number) AS number FROM node_revisions WHERE node_id = ?', nodeId);
    return Number(row?.number ?? 0) + 1;
  }

  /** Leaves out nodes of other canvases and those without a revision. */
  #currentRevisions(vevaviId: string, nodeIds: readonly string[] = []): string[] {
    if (nodeIds.length === 0) return [];
    return this.#database
      .prepare<[string, string], string>(
        `SELECT current_revision_id FROM vevavi_nodes
         WHERE vevavi_id = ? AND id IN ${listed} AND current_revision_id IS NOT NULL`,
      )
      .pluck()
      .all(vevaviId, JSON.stringify(nodeIds));
  }

  #get(sql: string, ...parameters: string[]): SQLiteRow | undefined {
    return preparedStatement<string[], SQLiteRow>(this.#database, sql).get(...parameters);
  }

  #run(sql: string, ...parameters: (string | number)[]): void {
    preparedStatement<unknown[]>(this.#database, sql).run(...parameters);
  }
}
