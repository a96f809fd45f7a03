/*
 * Keeps a record of each rename of a canvas folder, so that one cut short can be found and taken
 * up again. An operation is inserted as 'planned', becomes 'moved' and ends as 'completed' or
 * 'failed'; the first two phases count as recoverable. `applyRename` carries the new title and
 * directory into the canvas and the stored paths, but does not change the phase. The order of
 * these calls and any transaction around them are left to the caller.
 */
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { insertRow } from '../../infrastructure/sqlite/insert-row.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { vevaviHasActiveTask } from './sqlite-conditions.js';
import { rewriteStoredVevaviPaths } from './sqlite-stored-vevavi-paths.js';
import type {
  WorkspaceVevaviPathOperation,
  WorkspaceVevaviPathOperationRepository,
  WorkspaceVevaviPathRecord,
} from './workspace-vevavi-path-operations.js';

/**
 * Counted in UTF-16 units, as `slice` does; the rest of a longer error text is dropped.
 */
const maximumErrorLength = 2_000;

export class SQLiteWorkspaceVevaviPathOperationRepository implements WorkspaceVevaviPathOperationRepository {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;

  constructor(database: SQLiteConnection) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
  }

  getVevavi(vevaviId: string, askingRunId?: string): WorkspaceVevaviPathRecord | undefined {
    // The placeholder for the run stands in the select list, before the one for the canvas, so the
    // run id has to be bound first. Null leaves out no run.
    const sql = `${selectRecords('?')} AND canvases.id = ?`;
    return this.#sql.rows<StoredRecord>(sql, askingRunId ?? null, vevaviId).map(toRecord)[0];
  }

  /**
   * `selectRecords` is called without a placeholder here, so the project id is the only value to
   * bind.
   */
  listVevavies(projectId?: string): WorkspaceVevaviPathRecord[] {
    const condition = projectId === undefined ? '' : 'AND canvases.project_id = ?';
    const sql = `${selectRecords()} ${condition} ORDER BY canvases.created_at, canvases.id`;
    return this.#sql.rows<StoredRecord>(sql, ...(projectId === undefined ? [] : [projectId])).map(toRecord);
  }

  /**
   * Gives the oldest operations first, with the id settling ties. SQLite returns null for a
   * missing staging directory, which becomes undefined to fit the type.
   */
  listRecoverableOperations(): WorkspaceVevaviPathOperation[] {
    return this.#sql
      .rows<WorkspaceVevaviPathOperation & { stagingDirectory: string | null }>(
        `SELECT id, vevavi_id AS vevaviId, project_id AS projectId, source_title AS sourceTitle,
           target_title AS targetTitle, source_directory AS sourceDirectory, target_directory AS targetDirectory,
           staging_directory AS stagingDirectory, phase
         FROM workspace_path_operations WHERE phase IN ('planned', 'moved') ORDER BY created_at, id`,
      )
      .map((row) => ({ ...row, stagingDirectory: row.stagingDirectory ?? undefined }));
  }

  /**
   * Starts as 'planned' whatever phase the passed operation carries.
   */
  insertOperation(operation: WorkspaceVevaviPathOperation, timestamp: string): void {
    insertRow(this.#database, 'workspace_path_operations', {
      id: operation.id,
      vevavi_id: operation.vevaviId,
      project_id: operation.projectId,
      source_title: operation.sourceTitle,
      target_title: operation.targetTitle,
      source_directory: operation.sourceDirectory,
      target_directory: operation.targetDirectory,
      staging_directory: operation.stagingDirectory ?? null,
      phase: 'planned',
      created_at: timestamp,
      updated_at: timestamp,
    });
  }

  /**
   * The condition on the phase keeps a completed or failed operation from being reopened.
   * Repeating the call on a moved one only renews its time.
   */
  markMoved(operationId: string, timestamp: string): void {
    this.#sql.change(
      `UPDATE workspace_path_operations SET phase = 'moved', error = NULL, updated_at = ?
       WHERE id = ? AND phase IN ('planned', 'moved')`,
      timestamp,
      operationId,
    );
  }

  applyRename(operation: WorkspaceVevaviPathOperation, timestamp: string): void {
    // Read before the first update, so both checks below throw while nothing has been written. The
    // record is also missing when the project has lost its folder binding.
    const vevavi = this.getVevavi(operation.vevaviId);
    if (!vevavi) throw new Error('Vevavi does not exist or has no workspace directory');
    if (vevavi.projectId !== operation.projectId) throw new Error('Vevavi Project identity changed');
    this.#sql.change(
      'UPDATE canvases SET title = ?, directory_path = ?, updated_at = ? WHERE id = ?',
      operation.targetTitle,
      operation.targetDirectory,
      timestamp,
      operation.vevaviId,
    );
    this.#sql.change('UPDATE projects SET updated_at = ? WHERE id = ?', timestamp, operation.projectId);
    // The root comes from the present binding, whereas the source and target directories come from
    // the operation.
    rewriteStoredVevaviPaths(this.#sql, { ...operation, projectRoot: vevavi.projectRoot, timestamp });
  }

  complete(operationId: string, timestamp: string): void {
    this.#sql.change(
      "UPDATE workspace_path_operations SET phase = 'completed', error = NULL, updated_at = ? WHERE id = ?",
      timestamp,
      operationId,
    );
  }

  /**
   * Takes the operation out of `listRecoverableOperations`, so a later recovery does not try it
   * again.
   */
  fail(operationId: string, error: string, timestamp: string): void {
    this.#sql.change(
      "UPDATE workspace_path_operations SET phase = 'failed', error = ?, updated_at = ? WHERE id = ?",
      error.slice(0, maximumErrorLength),
      timestamp,
      operationId,
    );
  }
}

/**
 * SQLite has no boolean type: the two conditions arrive as 0 or 1 and are converted by `toRecord`.
 */
type StoredRecord = Omit<WorkspaceVevaviPathRecord, 'archived' | 'hasActiveTask'> & {
  archived: number;
  hasActiveTask: number;
};

/**
 * Ends inside its WHERE clause, so callers add conditions with AND. The inner join and the last
 * condition restrict it to canvases that have a directory and whose project has a folder.
 */
const selectRecords = (exceptRunId?: '?'): string => `
  SELECT canvases.id AS vevaviId, canvases.project_id AS projectId, canonical_path AS projectRoot, title,
    directory_path AS directory, archived_at IS NOT NULL AS archived, ${vevaviHasActiveTask(exceptRunId)} AS hasActiveTask
  FROM canvases JOIN project_folder_bindings ON project_folder_bindings.project_id = canvases.project_id
  WHERE directory_path IS NOT NULL`;

function toRecord({ archived, hasActiveTask, ...record }: StoredRecord): WorkspaceVevaviPathRecord {
  return { ...record, archived: archived === 1, hasActiveTask: hasActiveTask === 1 };
}
