/*
 * Reads canvases, their nodes and their edges from SQLite, and turns the rows into the shapes that
 * the folder code works with. It writes only the directory of a canvas. The reads go through one
 * private helper, except the file scan, whose SQL aliases already give the finished shape. It
 * keeps no state besides the connection, so each call asks the database anew.
 */
import { isContentNode } from '../../../shared/contracts/is-content-node.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import { preparedStatement } from '../../infrastructure/sqlite/prepared-statement.js';
import { mapVevaviEdge, mapVevaviNode, type SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import type {
  StoredVevaviFolder,
  VevaviCardFile,
  VevaviFolderSnapshot,
  VevaviWorkspacePersistenceRepository,
} from './vevavi-file-hosts.js';

export class SQLiteVevaviWorkspacePersistenceRepository implements VevaviWorkspacePersistenceRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /**
   * The inner joins leave out a canvas whose project has no folder binding, so undefined can also
   * mean that, and not just an unknown id.
   */
  getWorkspace(vevaviId: string): StoredVevaviFolder | undefined {
    const [row] = this.#read(
      `SELECT canvases.id, project_id, name, canonical_path, title, directory_path, canvases.updated_at
       FROM canvases JOIN projects ON projects.id = project_id JOIN project_folder_bindings USING (project_id)
       WHERE canvases.id = ?`,
      vevaviId,
    );
    return (
      row && {
        vevaviId: String(row.id),
        projectId: String(row.project_id),
        projectName: String(row.name),
        projectRoot: String(row.canonical_path),
        vevaviTitle: String(row.title),
        updatedAt: String(row.updated_at),
        ...optionalText('directory', row.directory_path),
      }
    );
  }

  /**
   * Canvases without a directory are left out in the SQL, since String would turn their NULL into
   * the text "null".
   */
  listDirectories(projectId: string): string[] {
    return this.#read(
      'SELECT directory_path FROM canvases WHERE project_id = ? AND directory_path IS NOT NULL',
      projectId,
    ).map((row) => String(row.directory_path));
  }

  /**
   * An unknown id matches no row and passes without an error.
   */
  setDirectory(vevaviId: string, directory: string): void {
    this.#database.prepare('UPDATE canvases SET directory_path = ? WHERE id = ?').run(directory, vevaviId);
  }

  /**
   * Rows with revisions 3 and 7 for canvases a and b become { a: 3, b: 7 }; a project without
   * canvases gives an empty record.
   */
  listDocumentRevisions(projectId: string): Record<string, number> {
    const canvases = this.#read('SELECT id, document_revision FROM canvases WHERE project_id = ?', projectId);
    return Object.fromEntries(canvases.map(({ id, document_revision }) => [String(id), Number(document_revision)]));
  }

  /**
   * Trashed nodes are included, unlike in the file scan. The order by rowid keeps the lists in a
   * steady order for the manifest built from them.
   */
  getSnapshot(vevaviId: string): VevaviFolderSnapshot {
    const [vevavi] = this.#read('SELECT updated_at FROM canvases WHERE id = ?', vevaviId);
    if (!vevavi) throw new Error('Vevavi does not exist');
    const rows = this.#read('SELECT * FROM vevavi_nodes WHERE vevavi_id = ? ORDER BY rowid', vevaviId);
    const nodes = rows.map((row) => ({ ...mapVevaviNode(row), ...optionalText('trashPath', row.trash_path) }));
    return {
      updatedAt: String(vevavi.updated_at),
      contentNodes: nodes.filter(isContentNode),
      nodes: nodes.map(({ id, kind }) => ({ id, kind })),
      edges: this.#read('SELECT * FROM vevavi_edges WHERE vevavi_id = ? ORDER BY rowid', vevaviId).map(mapVevaviEdge),
    };
  }

  /**
   * The left join keeps cards without a current revision: their revisionId and contentHash are
   * null. The aliases must match the fields of VevaviCardFile, because nothing maps or checks
   * these rows.
   */
  listFileScanNodes(vevaviId: string): VevaviCardFile[] {
    return this.#database
      .prepare<[string], VevaviCardFile>(
        `SELECT node.id AS nodeId, file_path AS filePath, file_mtime_ms AS fileMtimeMs, revision.id AS revisionId,
           availability, content_hash AS contentHash, byte_size AS byteSize
         FROM vevavi_nodes node LEFT JOIN node_revisions revision ON revision.id = current_revision_id
         WHERE vevavi_id = ? AND trashed_at IS NULL AND file_path IS NOT NULL`,
      )
      .all(vevaviId);
  }

  #read(sql: string, ...parameters: string[]): SQLiteRow[] {
    return preparedStatement<string[], SQLiteRow>(this.#database, sql).all(...parameters);
  }
}
