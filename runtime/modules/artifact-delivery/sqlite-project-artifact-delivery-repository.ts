import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type {
  DeliveredProjectFile,
  ProjectArtifactDeliveryRepository,
} from './project-artifact-delivery-repository.js';

export class SQLiteProjectArtifactDeliveryRepository implements ProjectArtifactDeliveryRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  listCompletedProjectFiles(sessionId: string, versionIds: readonly string[]): DeliveredProjectFile[] {
    if (versionIds.length === 0) return [];
    return this.#database
      .prepare<[string, string], DeliveredProjectFile>(
        `SELECT version_id AS versionId, folder_id AS folderId, relative_path AS relativePath,
                total_bytes AS totalBytes, canonical_path AS projectRoot
         FROM sessions
         JOIN project_folder_bindings AS folder ON folder.project_id = sessions.project_id
         JOIN project_artifact_deliveries AS delivery
           ON delivery.project_id = folder.project_id AND delivery.folder_id = folder.id
         WHERE sessions.id = ? AND delivery.status = 'completed'
           AND delivery.version_id IN (SELECT value FROM json_each(?))`,
      )
      .all(sessionId, JSON.stringify(versionIds));
  }
}
