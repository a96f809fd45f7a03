import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { optionalText } from '../../infrastructure/sqlite/optional-text.js';
import type { FileIdentityCache } from '../../project-folder/file-identity-cache.js';
import { writeProjectAssetManifest } from '../../project-folder/project-assets.js';
import { ProjectCheckpointWriter } from '../../project-folder/project-checkpoint-writer.js';
import type {
  ProjectPackageProjectionRepository,
  ProjectPackageReconciliationCandidate,
  ProjectPackageSource,
} from './project-package-projection.js';

export class SQLiteProjectPackageProjectionRepository implements ProjectPackageProjectionRepository {
  readonly #database: SQLiteConnection;
  readonly #identities: FileIdentityCache;
  readonly #checkpoints: ProjectCheckpointWriter;

  /** The cache spares reading every delivered file again for each package. */
  constructor(database: SQLiteConnection, identities: FileIdentityCache) {
    this.#database = database;
    this.#identities = identities;
    this.#checkpoints = new ProjectCheckpointWriter(database);
  }

  getSource(projectId: string): ProjectPackageSource | undefined {
    const project = this.#database
      .prepare<[string], Omit<ProjectPackageSource, 'canvases'>>(
        `SELECT projects.id, name, canonical_path AS projectRoot
         FROM projects JOIN project_folder_bindings ON project_id = projects.id WHERE projects.id = ?`,
      )
      .get(projectId);
    return project && { ...project, canvases: this.#canvases(projectId) };
  }

  prepare(projectId: string): void {
    void this.#checkpoints.prepare(projectId);
  }

  begin(projectId: string, timestamp: string): number {
    this.#database
      .prepare(
        `INSERT INTO project_package_outbox (project_id, pending_revision, status, updated_at)
         VALUES (?, 1, 'pending', ?) ON CONFLICT (project_id) DO NOTHING`,
      )
      .run(projectId, timestamp);
    return this.#database
      .prepare<[string, string], number>(
        `UPDATE project_package_outbox
         SET status = 'projecting', attempts = attempts + 1, error = NULL, updated_at = ?
         WHERE project_id = ? RETURNING pending_revision`,
      )
      .pluck()
      .get(timestamp, projectId)!;
  }

  writeStateArtifacts(input: { projectId: string; projectRoot: string; revision: number; updatedAt: string }): void {
    this.#checkpoints.write(input);
    writeProjectAssetManifest({
      source: this.#database,
      ...input,
      identity: (filePath) => this.#identities.identity(filePath),
    });
    this.#identities.save();
  }

  complete(projectId: string, revision: number, timestamp: string): void {
    this.#database
      .prepare(
        `UPDATE project_package_outbox
         SET projected_revision = ?, status = 'completed', error = NULL, updated_at = ? WHERE project_id = ?`,
      )
      .run(revision, timestamp, projectId);
  }

  fail(projectId: string, error: string, timestamp: string): void {
    this.#database
      .prepare(`UPDATE project_package_outbox SET status = 'failed', error = ?, updated_at = ? WHERE project_id = ?`)
      .run(error, timestamp, projectId);
  }

  listReconciliationCandidates(projectId?: string): ProjectPackageReconciliationCandidate[] {
    return this.#database
      .prepare<[string | null], Omit<ProjectPackageReconciliationCandidate, 'projectionPending'> & { pending: number }>(
        `SELECT projects.id AS projectId, canonical_path AS projectRoot, coalesce(status <> 'completed', 0) AS pending,
           coalesce(projected_revision, 0) AS projectedRevision, package.updated_at AS attemptedAt
         FROM projects JOIN project_folder_bindings AS folder ON folder.project_id = projects.id
         LEFT JOIN project_package_outbox AS package ON package.project_id = projects.id
         WHERE projects.id = coalesce(?, projects.id)
         ORDER BY coalesce(package.updated_at, projects.updated_at), projects.rowid`,
      )
      .all(projectId ?? null)
      .map(({ pending, ...project }) => ({ ...project, projectionPending: pending === 1 }));
  }

  #canvases(projectId: string): ProjectPackageSource['canvases'] {
    return this.#database
      .prepare<[string], Record<'id' | 'title' | 'directory' | 'archivedAt' | 'updatedAt', string>>(
        `SELECT id, title, directory_path AS directory, archived_at AS archivedAt, updated_at AS updatedAt
         FROM canvases WHERE project_id = ? ORDER BY created_at, rowid`,
      )
      .all(projectId)
      .map(({ id, title, directory, archivedAt, updatedAt }) => ({
        id,
        title,
        ...optionalText('directory', directory),
        ...optionalText('archivedAt', archivedAt),
        updatedAt,
      }));
  }
}
