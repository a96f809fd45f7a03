import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';

/** One for each connection, because the triggers belong to that. */
const known = new WeakMap<SQLiteConnection, WrittenOwners>();

/** The canvases and projects of which the lists may have to say something new. */
export function writtenOwners(database: SQLiteConnection): WrittenOwners {
  const owners = known.get(database) ?? new WrittenOwners(database);
  known.set(database, owners);
  return owners;
}

/**
 * Which canvases and projects were written to, whoever did it: triggers of the connection tell of each row. What a rollback
 * has taken back is named, too, and is merely read once more.
 */
class WrittenOwners {
  readonly #database: SQLiteConnection;
  readonly #writes = new Map<string, number>();
  /** How many writes there were. */
  #count = 0;

  constructor(database: SQLiteConnection) {
    if (database.inTransaction) throw new Error('Triggers would be lost with the transaction that they are made in');
    this.#database = database;
    database.function('note_written_owner', { varargs: true }, (...ids) => {
      for (const id of ids) if (typeof id === 'string') this.#writes.set(id, ++this.#count);
      return null;
    });
    database.exec(sources.map(triggers).join('\n'));
  }

  /** Nothing in a transaction, because what is read there may be taken back. */
  get position(): number | undefined {
    return this.#database.inTransaction ? undefined : this.#count;
  }

  since(position: number): string[] {
    return [...this.#writes].flatMap(([id, write]) => (write > position ? [id] : []));
  }
}

interface Source {
  table: string;
  /** Only a change of these counts. */
  columns?: string;
  /** The canvas and the project of a row. */
  owners: readonly string[];
}

/** All that the lists are read from. */
const sources: readonly Source[] = [
  { table: 'projects', owners: ['$.id'] },
  { table: 'project_folder_bindings', owners: ['$.project_id'] },
  { table: 'canvases', owners: ['$.id', '$.project_id'] },
  { table: 'sessions', owners: ['$.vevavi_id', '$.project_id'] },
  { table: 'vevavi_nodes', columns: 'vevavi_id, kind, trashed_at', owners: ['$.vevavi_id'] },
  { table: 'agent_runs', columns: 'status', owners: ['(SELECT vevavi_id FROM sessions WHERE id = $.session_id)'] },
  // Which canvas or conversation was open last stands under a key that ends with the id of its owner.
  { table: 'metadata', owners: [`substr($.key, instr($.key, ':') + 1)`] },
];

function triggers({ table, columns, owners }: Source): string {
  const of = (row: string) => owners.map((owner) => owner.replaceAll('$', row));
  const events = [
    ['INSERT', of('NEW')],
    [columns ? `UPDATE OF ${columns}` : 'UPDATE', [...of('OLD'), ...of('NEW')]],
    ['DELETE', of('OLD')],
  ] as const;
  return events
    .map(
      ([event, ids]) => `CREATE TEMP TRIGGER list_${event.slice(0, 6)}_${table} AFTER ${event} ON main.${table}
        BEGIN SELECT note_written_owner(${ids.join()}); END;`,
    )
    .join('\n');
}
