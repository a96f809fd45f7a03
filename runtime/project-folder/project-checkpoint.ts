import { writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { projectPackageVersion } from '../../shared/compatibility/data-format-versions.js';
import {
  openSQLiteConnection,
  type SQLiteConnection,
  withImmediateTransaction,
} from '../infrastructure/sqlite/connection.js';
import { reportDamagedValue } from '../infrastructure/sqlite/damaged-values.js';
import { removeTemporaryFiles, replaceFile } from './atomic-files.js';
import { createPortableRows, type ProjectSource, type Row } from './portable-rows.js';
import { portableSelections } from './portable-selections.js';
import { findUnexpectedProjectCheckpointForeignKeyViolation } from './project-checkpoint-integrity.js';
import { closePackageToOthers } from './project-folders.js';
import { projectStateDatabaseRelativePath, projectStateSchemas } from './project-package.js';
import { canonicalProjectRoot, resolveProjectPath } from './project-paths.js';

export interface ProjectCheckpointInput extends ProjectSource {
  revision: number;
  updatedAt: string;
}

export interface ProjectCheckpoint {
  targetPath: string;
  /** The rows of each table. */
  counts: Record<string, number>;
}

/** Copies what the project owns into a database of its own, which travels with the project folder. */
export function writeProjectCheckpoint(input: ProjectCheckpointInput): ProjectCheckpoint {
  return replaceProjectCheckpoint(input.projectRoot, (temporaryPath) => {
    // Made here, because SQLite would say only that it cannot open the file, and not why.
    writeFileSync(temporaryPath, '', { flag: 'wx' });
    return changeCheckpoint(temporaryPath, (target) => {
      const counts = withImmediateTransaction(target, () => {
        writeStamp(target, input);
        return copyTables(target, input);
      });
      if (target.pragma('integrity_check', { simple: true }) !== 'ok') {
        throw new Error('Project checkpoint SQLite integrity check failed');
      }
      removeOrphans(target);
      return counts;
    });
  });
}

/** Lets `write` make the next one under another name, as of the spare file; it gives the numbers of rows. */
export function replaceProjectCheckpoint(
  projectRoot: string,
  write: (temporaryPath: string) => Record<string, number>,
  sparePath?: string,
): ProjectCheckpoint {
  const targetPath = resolveProjectPath(canonicalProjectRoot(projectRoot), projectStateDatabaseRelativePath);
  let counts: Record<string, number> = {};
  closePackageToOthers(projectRoot);
  // After a crash, one as large as the whole history of the project would stay and travel with it.
  removeTemporaryFiles(dirname(targetPath), sparePath);
  replaceFile(targetPath, (temporaryPath) => {
    counts = write(temporaryPath);
  });
  return { targetPath, counts };
}

export function changeCheckpoint<T>(path: string, change: (target: SQLiteConnection) => T): T {
  // Nobody uses the file unless all succeeds, so there is nothing that a journal on the drive could save.
  const target = openSQLiteConnection(path, { journalMode: 'MEMORY', foreignKeys: false });
  try {
    // What is deleted must not travel in the gaps that it leaves. SQLite makes some while it moves rows, too.
    target.pragma('secure_delete = ON');
    // A damaged value travels as it is. Whoever reads the checkpoint leaves it out.
    target.pragma('ignore_check_constraints = ON');
    return change(target);
  } finally {
    target.close();
  }
}

export function assertNoOrphans(target: SQLiteConnection): void {
  if (findUnexpectedProjectCheckpointForeignKeyViolation(target)) {
    throw new Error('Project checkpoint SQLite foreign-key check failed');
  }
}

/** Leaves out rows whose owner is gone. They may own others in turn. */
function removeOrphans(target: SQLiteConnection): void {
  const find = () => findUnexpectedProjectCheckpointForeignKeyViolation(target);
  for (let orphan = find(); orphan; orphan = find()) {
    const { table, rowid } = orphan;
    const row = target.prepare<[number | null], Row>(`DELETE FROM ${table} WHERE rowid = ? RETURNING *`).get(rowid);
    if (!row) throw new Error(`Project checkpoint has a row of ${table} without its owner`);
    reportDamagedValue({ table, column: 'owner', id: String(row.id ?? row.item_id ?? rowid) });
  }
}

function writeStamp(
  target: SQLiteConnection,
  { projectId, revision, updatedAt }: Omit<ProjectCheckpointInput, keyof ProjectSource> & { projectId: string },
): void {
  target.exec(`
    CREATE TABLE project_package_metadata (
      schema TEXT PRIMARY KEY,
      package_version INTEGER NOT NULL,
      project_id TEXT NOT NULL,
      checkpoint_revision INTEGER NOT NULL,
      updated_at TEXT NOT NULL,
      excluded_private_domains_json TEXT NOT NULL
    )`);
  const excludedDomains = ['credentials', 'account', 'approval_grants', 'project_folder_binding', 'shell_runs'];
  target
    .prepare('INSERT INTO project_package_metadata VALUES (?, ?, ?, ?, ?, ?)')
    .run(
      projectStateSchemas[projectPackageVersion],
      projectPackageVersion,
      projectId,
      revision,
      updatedAt,
      JSON.stringify(excludedDomains),
    );
}

function copyTables(target: SQLiteConnection, project: ProjectSource): Record<string, number> {
  const copyRows = createRowCopier(target, project);
  const definition = project.source
    .prepare<[string], string>(`SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ?`)
    .pluck();
  const copyTable = (table: string): number => {
    const createTable = definition.get(table);
    if (createTable === undefined) return 0;
    target.exec(createTable);
    return copyRows(table);
  };
  return Object.fromEntries(Object.keys(portableSelections).map((table) => [table, copyTable(table)]));
}

/**
 * Gives the function that copies the project's rows of a table, or those of them whose numbers the JSON lists, and tells how
 * many there were. They keep their numbers, and with them their order.
 */
export function createRowCopier(
  target: SQLiteConnection,
  project: ProjectSource,
): (table: string, rowNumbers?: string) => number {
  const { source, projectId } = project;
  const portableRow = createPortableRows(project);

  return (table, rowNumbers) => {
    const amongThem = rowNumbers ? 'AND rowid IN (SELECT value FROM json_each(?))' : '';
    const rows = source
      .prepare<string[], Row>(
        `SELECT rowid AS row_number, * FROM ${table} WHERE ${portableSelections[table]} ${amongThem}`,
      )
      .safeIntegers();
    const columns = rows.columns().map(({ name }) => name);
    const names = ['rowid', ...columns.slice(1)].join(', ');
    const insert = target.prepare(`INSERT INTO ${table} (${names}) VALUES (${columns.map(() => '?').join(', ')})`);
    let count = 0;
    for (const stored of rows.iterate(projectId, ...(rowNumbers ? [rowNumbers] : []))) {
      const row = portableRow(table, stored);
      insert.run(columns.map((column) => row[column]));
      count += 1;
    }
    return count;
  };
}
