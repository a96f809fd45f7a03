import { sha256Hex } from '../../../../platform/sha256-hex.js';
import {
  workspaceMinimumReaderVersionMetadataKey,
  workspaceSchemaVersionMetadataKey,
} from '../../../../shared/compatibility/workspace-schema-version.js';
import { listsByKey } from '../../../../shared/values/lists-by-key.js';
import type { SQLiteConnection } from '../connection.js';

export type WorkspaceSchemaObjectType = 'table' | 'virtual' | 'shadow' | 'view' | 'index' | 'trigger';

/** The members stand in the order in which they are hashed; so do those of the foreign key. */
export interface WorkspaceSchemaColumn {
  cid: number;
  name: string;
  type: string;
  notNull: boolean;
  defaultValue: string | null;
  /** 0 outside the primary key, else the position in it, from 1. */
  primaryKeyOrdinal: number;
  /** 1: hidden column of a virtual table, 2 and 3: generated. */
  hidden: number;
}

export interface WorkspaceSchemaForeignKey {
  id: number;
  sequence: number;
  table: string;
  from: string;
  to: string;
  onUpdate: string;
  onDelete: string;
  match: string;
}

export interface WorkspaceSchemaObject {
  type: WorkspaceSchemaObjectType;
  name: string;
  tableName: string;
  sql: string;
  sqlDigest: string;
  columns: readonly WorkspaceSchemaColumn[];
  foreignKeys: readonly WorkspaceSchemaForeignKey[];
}

export interface WorkspaceSchemaInventory {
  schemaVersion?: number;
  minimumReaderVersion?: number;
  objects: readonly WorkspaceSchemaObject[];
  counts: Record<WorkspaceSchemaObjectType, number>;
  schemaDigest: string;
}

/**
 * What the database file really holds, not what the code would create. Shadow tables of full-text indexes are listed
 * too: SQLite removes them along with their index, and an upgrade must not overlook that.
 */
export function readWorkspaceSchemaInventory(database: SQLiteConnection): WorkspaceSchemaInventory {
  const objects = readObjects(database);
  const counts = { table: 0, virtual: 0, shadow: 0, view: 0, index: 0, trigger: 0 };
  for (const { type } of objects) counts[type] += 1;
  const hashedTexts = objects.map(({ type, name, tableName, sql, columns, foreignKeys }) =>
    JSON.stringify({ type, name, tableName, sql, columns, foreignKeys }),
  );
  const hasMetadata = objects.some(({ type, name }) => type === 'table' && name === 'metadata');
  const recorded = (key: string) => (hasMetadata ? metadataInteger(database, key) : undefined);
  return {
    schemaVersion: recorded(workspaceSchemaVersionMetadataKey),
    minimumReaderVersion: recorded(workspaceMinimumReaderVersionMetadataKey),
    objects,
    counts,
    schemaDigest: sha256Hex(hashedTexts.join('\n')),
  };
}

/** A fixed order for every machine, since the schema digest is taken in it. */
const compareNames = new Intl.Collator('en').compare;

function readObjects(database: SQLiteConnection): WorkspaceSchemaObject[] {
  const kinds = new Map(
    database
      .prepare<[], [string, WorkspaceSchemaObjectType]>(
        "SELECT name, type FROM pragma_table_list WHERE schema = 'main'",
      )
      .raw()
      .all(),
  );
  const columns = readColumns(database);
  const foreignKeys = readForeignKeys(database);
  return database
    .prepare<[], { type: WorkspaceSchemaObjectType; name: string; tableName: string | null; sql: string | null }>(
      "SELECT type, name, tbl_name AS tableName, sql FROM main.sqlite_schema WHERE name NOT LIKE 'sqlite_%'",
    )
    .all()
    .map((row) => {
      const sql = normalizedSql(row.sql);
      return {
        type: row.type === 'table' ? (kinds.get(row.name) ?? 'table') : row.type,
        name: row.name,
        tableName: row.tableName ?? row.name,
        sql,
        sqlDigest: sha256Hex(sql),
        columns: columns.get(row.name) ?? [],
        foreignKeys: foreignKeys.get(row.name) ?? [],
      };
    })
    .sort((left, right) => compareNames(left.type, right.type) || compareNames(left.name, right.name));
}

/** The columns of every table in one query: a pragma for each would take most of the time of a new database. */
function readColumns(database: SQLiteConnection): Map<string, WorkspaceSchemaColumn[]> {
  const rows = database
    .prepare<[], Omit<WorkspaceSchemaColumn, 'notNull'> & { owner: string; notNull: number }>(
      `SELECT owner.name AS owner, info.cid, info.name, info.type, info."notnull" AS "notNull",
              info.dflt_value AS defaultValue, info.pk AS primaryKeyOrdinal, info.hidden
       FROM main.sqlite_schema AS owner, pragma_table_xinfo(owner.name, 'main') AS info
       WHERE owner.type = 'table' ORDER BY owner.name, info.cid`,
    )
    .all();
  return groupByOwner(rows, ({ cid, name, type, notNull, defaultValue, primaryKeyOrdinal, hidden }) => ({
    cid,
    name,
    type,
    notNull: notNull === 1,
    defaultValue,
    primaryKeyOrdinal,
    hidden,
  }));
}

function readForeignKeys(database: SQLiteConnection): Map<string, WorkspaceSchemaForeignKey[]> {
  const rows = database
    .prepare<[], Omit<WorkspaceSchemaForeignKey, 'to'> & { owner: string; to: string | null }>(
      `SELECT owner.name AS owner, key.id, key.seq AS sequence, key."table", key."from", key."to",
              key.on_update AS onUpdate, key.on_delete AS onDelete, key."match"
       FROM main.sqlite_schema AS owner, pragma_foreign_key_list(owner.name, 'main') AS key
       WHERE owner.type = 'table' ORDER BY owner.name, key.id, key.seq`,
    )
    .all();
  return groupByOwner(rows, ({ id, sequence, table, from, to, onUpdate, onDelete, match }) => ({
    id,
    sequence,
    table,
    from,
    // The word "null" stands for the parent's primary key; the digest has always had it so.
    to: String(to),
    onUpdate,
    onDelete,
    match,
  }));
}

function groupByOwner<Row extends { owner: string }, Item>(rows: Row[], map: (row: Row) => Item): Map<string, Item[]> {
  return listsByKey(rows.map((row) => [row.owner, map(row)]));
}

/** SQLite quotes the name of a renamed table; without the quotes, an upgraded table reads like a new one. */
function normalizedSql(sql: string | null): string {
  return (sql ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^(CREATE (?:VIRTUAL )?TABLE (?:IF NOT EXISTS )?)"([A-Za-z_][A-Za-z0-9_]*)"/i, '$1$2');
}

function metadataInteger(database: SQLiteConnection, key: string): number | undefined {
  const value = database.prepare<[string], string>('SELECT value FROM metadata WHERE key = ?').pluck().get(key);
  const version = Number(value);
  return Number.isSafeInteger(version) && version >= 0 ? version : undefined;
}
