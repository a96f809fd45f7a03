import { type Dirent, lstatSync } from 'node:fs';
import { readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { safePathComponent } from '../../../platform/file-names.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { managedRevisionsFolder } from '../../project-folder/node-file-places.js';
import { projectSessionsDirectory } from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import { storageIdentitySegment } from '../../project-folder/storage-identities.js';

interface OtherCopy {
  own: string;
  versionId: string;
  other: string | null;
  byteSize: number;
}

/**
 * What the hidden folder of a project keeps of cards: their earlier versions, the files of those in the trash, and what was
 * said to the agent on their canvas.
 */
export class SQLiteCardCopies {
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#sql = new SQLiteStatements(database);
  }

  /**
   * Gives the function that deletes the copies of a canvas once the canvas is deleted, and its files with it. One that
   * is the last of a picture in the project stays: the library still lists that, and other cards may show it.
   */
  ofVevavi(vevaviId: string, projectRoot: string): () => Promise<void> {
    const projectId = this.#sql.value('SELECT project_id FROM canvases WHERE id = ?', vevaviId) ?? null;
    const nodeIds = this.#sql.values('SELECT id FROM vevavi_nodes WHERE vevavi_id = ?', vevaviId);
    const ofCards = nodeIds.flatMap((id) =>
      [managedRevisionsFolder, '.ambrel/trash'].map((kept) => `${kept}/${safePathComponent(id, 'node')}`),
    );
    const ofConversations = `${projectSessionsDirectory}/canvases/${storageIdentitySegment(vevaviId)}`;
    const folders = [...ofCards, ofConversations].map((path) => resolveProjectPath(projectRoot, path));
    return async () => {
      const found = await Promise.all(folders.map(list));
      const files = found.flat().flatMap((entry) => (entry.isDirectory() ? [] : pathOf(entry)));
      const others = this.#listOtherCopies(files);
      const delivered = new Set(this.#listDelivered(projectId).map((path) => resolveProjectPath(projectRoot, path)));
      for (const file of files) {
        if (!delivered.has(file) && !isLastCopy(others.get(file))) await rm(file, { force: true });
      }
      // The innermost first. Those that still hold something stay.
      const inner = found.flat().flatMap((entry) => (entry.isDirectory() ? pathOf(entry) : []));
      for (const folder of [...inner.reverse(), ...folders]) await rmdir(folder).catch(() => {});
    };
  }

  /** The copies that the package of the project names. */
  #listDelivered(projectId: string | null): string[] {
    return this.#sql.values(
      `SELECT relative_path FROM project_artifact_deliveries
       WHERE project_id = ? AND status = 'completed' AND relative_path LIKE '.ambrel/%'`,
      projectId,
    );
  }

  #listOtherCopies(files: readonly string[]): Map<string, OtherCopy[]> {
    const copies = this.#sql.rows<OtherCopy>(
      `SELECT own.runtime_locator AS own, own.version_id AS versionId, other.runtime_locator AS other,
              total_bytes AS byteSize
       FROM asset_fabric_replicas AS own
       JOIN asset_fabric_versions AS version ON version.id = own.version_id
       LEFT JOIN asset_fabric_replicas AS other
         ON other.version_id = own.version_id AND other.state = 'available' AND other.runtime_locator <> own.runtime_locator
       WHERE own.runtime_locator IN (SELECT value FROM json_each(?))`,
      JSON.stringify(files),
    );
    const byFile = new Map<string, OtherCopy[]>();
    for (const copy of copies) byFile.set(copy.own, [...(byFile.get(copy.own) ?? []), copy]);
    return byFile;
  }
}

const list = (folder: string) => readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);

const pathOf = ({ parentPath, name }: Dirent) => join(parentPath, name);

function isLastCopy(others: readonly OtherCopy[] = []): boolean {
  const safe = new Set(others.filter(isInPlace).map(({ versionId }) => versionId));
  return others.some(({ versionId }) => !safe.has(versionId));
}

function isInPlace({ other, byteSize }: OtherCopy): boolean {
  const status = other === null ? undefined : lstatSync(other, { throwIfNoEntry: false });
  return status?.isFile() === true && status.size === byteSize;
}
