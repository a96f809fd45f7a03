import { parse } from 'node:path';
import type { SQLiteConnection } from '../../connection.js';
import { quotedName, tableColumns, tableExists } from '../../migration-engine/table-facts.js';
import { canonicalRow } from '../../migration-engine/workspace-table-digest.js';
import type { SQLiteRow } from '../../record-mappers.js';
import { quarantineRows } from './workspace-migration-quarantine-v5.js';

/** One that the step cannot take as it is. */
export interface DamagedRow {
  table: string;
  /** What is wrong: the name of the column, or `reference`. */
  damage: string;
  /** The row as it was, as canonical text. */
  row: string;
}

/**
 * One damaged row must not keep everything else closed. What is wrong with a row is replaced by what its readers take for
 * nothing, or the row goes; the answer has each as it was. Foreign keys must be off.
 */
export function setDamagedRowsAside(database: SQLiteConnection): DamagedRow[] {
  const damaged: DamagedRow[] = [];
  const setAside: SetAside = (table, damage, condition, change) => {
    const selected = database
      .prepare<[], SQLiteRow & { damaged_rowid: bigint }>(
        `SELECT rowid AS damaged_rowid, * FROM ${quotedName(table)} AS damaged WHERE ${condition}`,
      )
      .safeIntegers()
      .all();
    for (const { damaged_rowid: rowId, ...row } of selected) {
      damaged.push({ table, damage, row: canonicalRow(row) });
      const changes = typeof change === 'function' ? change(row) : change;
      if (changes) {
        const columns = Object.keys(changes);
        database
          .prepare(
            `UPDATE ${quotedName(table)} SET ${columns.map((name) => `${quotedName(name)} = ?`)} WHERE rowid = ?`,
          )
          .run(...Object.values(changes), rowId);
      } else database.prepare(`DELETE FROM ${quotedName(table)} WHERE rowid = ?`).run(rowId);
    }
  };
  replaceInvalidJson(database, setAside);
  replaceUnknownValues(database, setAside);
  releaseUnboundToolCalls(database, setAside);
  separateFolders(setAside);
  removeBrokenReferences(database, setAside);
  return damaged;
}

/** How many rows the step will set aside, as far as that is known before. */
export function countDamagedRows(database: SQLiteConnection): number {
  let count = 0;
  const add: SetAside = (table, _damage, condition) => {
    const rows = `SELECT count(*) FROM ${quotedName(table)} AS damaged WHERE ${condition}`;
    count += database.prepare<[], number>(rows).pluck().get()!;
  };
  replaceInvalidJson(database, add);
  replaceUnknownValues(database, add);
  releaseUnboundToolCalls(database, add);
  separateFolders(add);
  return count + (database.pragma('foreign_key_check') as unknown[]).length;
}

/** The name of this step, another than that of the rows of which the step itself gives account. */
export const damagedRowsMigrationId = 'damaged.agent-and-task-schema-v5';

export function quarantineDamagedRows(
  database: SQLiteConnection,
  damaged: readonly DamagedRow[],
  timestamp: string,
): void {
  for (const { table, damage, row } of damaged) {
    const entry = { migrationId: damagedRowsMigrationId, sourceTable: table, reason: `damaged_${damage}`, timestamp };
    quarantineRows(database, entry, [row]);
  }
}

type Changes = Record<string, string | null>;
type SetAside = (
  table: string,
  damage: string,
  condition: string,
  /** None: the row goes. */
  change: Changes | undefined | ((row: SQLiteRow) => Changes | undefined),
) => void;

/** Tables whose rows are of no use to anybody without what they hold. */
const nothingButJson: ReadonlySet<string> = new Set(['vevavi_revisions', 'vevavi_fragments', 'agent_activity_events']);

function replaceInvalidJson(database: SQLiteConnection, setAside: SetAside): void {
  const columns = database
    .prepare<[], { table: string; column: string; isRequired: number; otherwise: string | null }>(
      `SELECT owner.name AS "table", info.name AS "column", info."notnull" AS isRequired, info.dflt_value AS otherwise
       FROM sqlite_schema AS owner, pragma_table_xinfo(owner.name) AS info
       WHERE owner.type = 'table' AND owner.name NOT LIKE 'sqlite_%' AND info.name LIKE '%\\_json' ESCAPE '\\'
       ORDER BY owner.name, info.cid`,
    )
    .all();
  for (const { table, column, isRequired, otherwise } of columns) {
    const name = quotedName(column);
    setAside(table, column, `${name} IS NOT NULL AND NOT json_valid(${name})`, (row) => {
      // The next scan of its folder gives the card back what its file holds.
      if (table === 'vevavi_nodes') return { [column]: JSON.stringify({ title: titleOf(row) }), file_mtime_ms: null };
      if (!isRequired) return { [column]: null };
      return nothingButJson.has(table) ? undefined : { [column]: otherwise?.replaceAll("'", '') ?? '{}' };
    });
  }
}

const titleOf = ({ file_path: filePath }: SQLiteRow) => (typeof filePath === 'string' ? parse(filePath).name : '');

const runStatuses = ['queued', 'running', 'waiting_approval', 'completed', 'failed', 'cancelled'];

/** `otherwise` takes the place of an unknown value: nobody goes on with work of which nobody knows how far it was. */
const knownValues: readonly { table: string; column: string; values: readonly string[]; otherwise: string }[] = [
  { table: 'operation_runs', column: 'runtime_kind', values: ['workflow', 'pi'], otherwise: 'workflow' },
  { table: 'operation_runs', column: 'status', values: runStatuses, otherwise: 'failed' },
  { table: 'workflow_steps', column: 'status', values: runStatuses, otherwise: 'failed' },
  {
    table: 'workflow_scheduler_v2_runs',
    column: 'status',
    values: ['queued', 'running', 'completed', 'failed', 'cancelled'],
    otherwise: 'failed',
  },
  {
    table: 'workflow_scheduler_v2_steps',
    column: 'status',
    values: ['pending', 'running', 'retry_wait', 'completed', 'failed', 'skipped', 'cancelled'],
    otherwise: 'failed',
  },
  {
    table: 'pi_ambrel_execution_observations',
    column: 'phase',
    values: [
      'submitted',
      'polling',
      'remote_succeeded',
      'staging',
      'delivery_failed',
      'delivered',
      'terminal_failed',
      'needs_attention',
    ],
    otherwise: 'needs_attention',
  },
];

function replaceUnknownValues(database: SQLiteConnection, setAside: SetAside): void {
  for (const { table, column, values, otherwise } of knownValues) {
    if (!tableColumns(database, table).has(column)) continue;
    const known = values.map((value) => `'${value}'`).join();
    setAside(table, column, `${column} IS NOT NULL AND ${column} NOT IN (${known})`, { [column]: otherwise });
  }
}

/** A tool call that a task should do must be the one that the task knows. Otherwise nobody will do it. */
function releaseUnboundToolCalls(database: SQLiteConnection, setAside: SetAside): void {
  const bindings = 'workflow_scheduler_v2_bindings';
  const hasTasks = tableExists(database, bindings);
  if (hasTasks) {
    const isTaken = `SELECT 1 FROM ${bindings} AS other
      WHERE other.projected_step_id = damaged.projected_step_id AND other.rowid < damaged.rowid`;
    setAside(bindings, 'projected_step_id', `EXISTS (${isTaken})`, { projected_step_id: null });
  }
  if (!tableColumns(database, 'workflow_steps').has('execution_owner')) return;
  const isBound = hasTasks
    ? `EXISTS (
        SELECT 1 FROM ${bindings} AS binding
        WHERE binding.scheduler_run_id = damaged.scheduler_run_id AND binding.item_id = damaged.scheduler_item_id
          AND (binding.projected_step_id IS NULL OR binding.projected_step_id = damaged.id)
      )`
    : 'FALSE';
  setAside(
    'workflow_steps',
    'execution_owner',
    `execution_owner <> 'tool_loop' AND NOT (execution_owner = 'scheduler_v2' AND ${isBound})`,
    ({ status }) => ({
      execution_owner: 'tool_loop',
      scheduler_run_id: null,
      scheduler_item_id: null,
      status: ['completed', 'cancelled'].includes(String(status)) ? String(status) : 'failed',
    }),
  );
}

/** A project has one folder, and a folder one project: the one that was worked in last. */
function separateFolders(setAside: SetAside): void {
  const lastUse = (folder: string) => `coalesce((SELECT updated_at FROM projects WHERE id = ${folder}.project_id), '')`;
  const isLater = `(${lastUse('other')}, other.rowid) > (${lastUse('damaged')}, damaged.rowid)`;
  for (const column of ['path', 'project_id']) {
    const sameOther = `SELECT 1 FROM project_folders AS other WHERE other.${column} = damaged.${column}`;
    setAside('project_folders', column, `EXISTS (${sameOther} AND ${isLater})`, undefined);
  }
}

interface BrokenReference {
  table: string;
  rowid: number | null;
  fkid: number;
}

/** Removes rows that refer to nothing until there are none: other rows may refer to one that goes. */
function removeBrokenReferences(database: SQLiteConnection, setAside: SetAside): void {
  for (;;) {
    const broken = (database.pragma('foreign_key_check') as BrokenReference[]).filter(({ rowid }) => rowid !== null);
    if (broken.length === 0) return;
    for (const { table, rowid, fkid } of broken) {
      const columns = database
        .prepare<[string, string, number], { column: string; onDelete: string; isRequired: number }>(
          `SELECT "from" AS column, on_delete AS onDelete, "notnull" AS isRequired
           FROM pragma_foreign_key_list(?) JOIN pragma_table_info(?) ON name = "from" WHERE id = ?`,
        )
        .all(table, table, fkid);
      const canBeEmpty = columns.every(({ onDelete, isRequired }) => onDelete === 'SET NULL' && !isRequired);
      const emptied = Object.fromEntries(columns.map(({ column }) => [column, null]));
      setAside(table, 'reference', `damaged.rowid = ${rowid}`, canBeEmpty ? emptied : undefined);
    }
  }
}
