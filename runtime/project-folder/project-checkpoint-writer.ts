import { statSync } from 'node:fs';
import { type SQLiteConnection, withImmediateTransaction } from '../infrastructure/sqlite/connection.js';
import { RowChangeLog, type RowChangePosition } from '../infrastructure/sqlite/row-change-log.js';
import { dependentTables } from './portable-rows.js';
import { portableSelections } from './portable-selections.js';
import {
  assertNoOrphans,
  changeCheckpoint,
  createRowCopier,
  type ProjectCheckpoint,
  type ProjectCheckpointInput,
  replaceProjectCheckpoint,
  writeProjectCheckpoint,
} from './project-checkpoint.js';
import { SpareCopy } from './spare-copy.js';

/** A checkpoint that this process has written. */
interface KnownCheckpoint {
  path: string;
  /** What changes when anybody writes to the file. */
  stamp: string;
  position: RowChangePosition;
  spare: SpareCopy;
}

/** The numbers of the rows by table, each list as JSON. */
type ChangedRows = ReadonlyMap<string, string>;

/**
 * Writes the checkpoints of projects again and again. Most of one is the history, of which little changes: so each begins as
 * a copy of the last, wherever it is sure what has changed since, and gets the changed rows alone.
 */
export class ProjectCheckpointWriter {
  readonly #source: SQLiteConnection;
  readonly #known = new Map<string, KnownCheckpoint>();
  #log: RowChangeLog | undefined;

  constructor(source: SQLiteConnection) {
    this.#source = source;
  }

  /** Says that the checkpoint of the project will be written soon, so that a large one is copied meanwhile. */
  async prepare(projectId: string): Promise<void> {
    await this.#known.get(projectId)?.spare.prepare();
  }

  write(request: Omit<ProjectCheckpointInput, 'source'>): ProjectCheckpoint {
    const input = { ...request, source: this.#source };
    const { projectId } = input;
    const known = this.#known.get(projectId);
    const changedRows = known && this.#changedRowsSince(known);
    this.#known.delete(projectId);
    // Begins before the rows are read. In a transaction it would end with it.
    if (!this.#source.inTransaction) this.#log ??= new RowChangeLog(this.#source, Object.keys(portableSelections));
    const position = this.#log?.position();
    try {
      const checkpoint = (changedRows && tryToUpdate(known.spare, input, changedRows)) ?? writeProjectCheckpoint(input);
      const path = checkpoint.targetPath;
      if (position) this.#known.set(projectId, { path, stamp: stampOf(path), position, spare: new SpareCopy(path) });
      return checkpoint;
    } finally {
      known?.spare.discard();
    }
  }

  /** Nothing when the checkpoint is no base for the next. */
  #changedRowsSince({ path, stamp, position }: KnownCheckpoint): ChangedRows | undefined {
    return stampOf(path) === stamp ? this.#log?.listSince(position) : undefined;
  }
}

/**
 * A stamp of the file, without the time of the last change to its names, which are changed to keep the file while the
 * next is written.
 */
function stampOf(path: string): string {
  const status = statSync(path, { bigint: true, throwIfNoEntry: false });
  return status ? [status.dev, status.ino, status.size, status.mtimeNs].join(':') : '';
}

/**
 * Nothing when that fails, for whatever reason: the one that is then written from the start shows whether it lies in
 * the data.
 */
function tryToUpdate(
  previous: SpareCopy,
  input: ProjectCheckpointInput,
  changedRows: ChangedRows,
): ProjectCheckpoint | undefined {
  try {
    const write = (temporaryPath: string) => {
      previous.moveTo(temporaryPath);
      return changeCheckpoint(temporaryPath, (target) => updateCheckpoint(target, input, changedRows));
    };
    return replaceProjectCheckpoint(input.projectRoot, write, previous.path);
  } catch {
    return undefined;
  }
}

/** Leaves out the check of the whole file: it is as it was after the last one, but for what SQLite does here. */
function updateCheckpoint(
  target: SQLiteConnection,
  input: ProjectCheckpointInput,
  changedRows: ChangedRows,
): Record<string, number> {
  const counts = withImmediateTransaction(target, () => {
    target
      .prepare('UPDATE project_package_metadata SET checkpoint_revision = ?, updated_at = ?')
      .run(input.revision, input.updatedAt);
    const copyRows = createRowCopier(target, input);
    const replaceRows = (table: string): number => {
      const rowNumbers = changedRows.get(table);
      // All of them are removed first: a row may have taken over from another what must be unique.
      if (dependentTables.has(table)) {
        target.exec(`DELETE FROM ${table}`);
        copyRows(table);
      } else if (rowNumbers) {
        target.prepare(`DELETE FROM ${table} WHERE rowid IN (SELECT value FROM json_each(?))`).run(rowNumbers);
        copyRows(table, rowNumbers);
      }
      return countRows(target, input, table);
    };
    const hasTable = target.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`);
    return Object.fromEntries(
      Object.keys(portableSelections).map((table) => [table, hasTable.get(table) ? replaceRows(table) : 0]),
    );
  });
  assertNoOrphans(target);
  assertCompact(target);
  return counts;
}

/** Rows can come to another project with the one that they belong to, and so without a change of their own. */
function countRows(target: SQLiteConnection, { source, projectId }: ProjectCheckpointInput, table: string): number {
  const copied = target.prepare<[], number>(`SELECT count(*) FROM ${table}`).pluck().get()!;
  const owned = source
    .prepare<[string], number>(`SELECT count(*) FROM ${table} WHERE ${portableSelections[table]}`)
    .pluck()
    .get(projectId);
  if (copied !== owned) throw new Error(`Project checkpoint has ${copied} instead of ${owned} rows of ${table}`);
  return copied;
}

/** Fails when the file still has the room of the history that was cut. */
function assertCompact(target: SQLiteConnection): void {
  const [gaps, pages] = ['freelist_count', 'page_count'].map((name) => Number(target.pragma(name, { simple: true })));
  if (gaps! > pages! / 4) throw new Error('Project checkpoint is full of gaps');
}
