/** The schema version that this build writes, and the highest that it reads. */
export const currentWorkspaceSchemaVersion = 11;
/** The schema version of the oldest build that can still read what this one writes. */
export const minimumWorkspaceReaderVersion = 6;

export const workspaceSchemaVersionMetadataKey = 'workspace_schema_version';
export const workspaceMinimumReaderVersionMetadataKey = 'workspace_minimum_reader_version';

/** The part of a SQLite connection that the record needs; host and runtime each bring their own. */
export interface SchemaVersionDatabase {
  prepare(sql: string): {
    get(...values: unknown[]): unknown;
    all(...values: unknown[]): unknown[];
    run(...values: unknown[]): unknown;
  };
}

/** 0 means that nothing is recorded. */
export interface WorkspaceSchemaCompatibility {
  schemaVersion: number;
  minimumReaderVersion: number;
}

/** The data belong to a newer build. The host tells the user to update instead of reporting damaged data. */
export class WorkspaceSchemaTooNewError extends Error {
  override readonly name = 'WorkspaceSchemaTooNewError';
  readonly schemaVersion: number;
  readonly minimumReaderVersion: number;

  constructor(schemaVersion: number, minimumReaderVersion: number) {
    super(`Workspace data version is too new: schema=${schemaVersion}, reader=${minimumReaderVersion}`);
    this.schemaVersion = schemaVersion;
    this.minimumReaderVersion = minimumReaderVersion;
  }
}

export function readWorkspaceSchemaCompatibility(database: SchemaVersionDatabase): WorkspaceSchemaCompatibility {
  const hasMetadata = database
    .prepare("SELECT 1 AS present FROM sqlite_schema WHERE type = 'table' AND name = 'metadata'")
    .get();
  if (!hasMetadata) return { schemaVersion: 0, minimumReaderVersion: 0 };

  const rows = database
    .prepare('SELECT key, value FROM metadata WHERE key IN (?, ?)')
    .all(workspaceSchemaVersionMetadataKey, workspaceMinimumReaderVersionMetadataKey) as {
    key: string;
    value: unknown;
  }[];
  const recorded = new Map(rows.map(({ key, value }) => [key, value]));
  return {
    schemaVersion: versionNumber(recorded.get(workspaceSchemaVersionMetadataKey), 'Workspace schema version'),
    minimumReaderVersion: versionNumber(
      recorded.get(workspaceMinimumReaderVersionMetadataKey),
      'Workspace minimum reader version',
    ),
  };
}

/** The first schema kept no record of its version, so that its tables must speak for it. 0 when there is no workspace. */
export function observeWorkspaceSchema(database: SchemaVersionDatabase): number {
  const { schemaVersion } = assertWorkspaceSchemaReadable(database);
  return schemaVersion || (hasExistingWorkspaceSchema(database) ? 1 : 0);
}

export function hasExistingWorkspaceSchema(database: SchemaVersionDatabase): boolean {
  const tables = database.prepare(
    "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name IN ('projects', 'canvases', 'sessions', 'vevavi_nodes')",
  );
  return tables.get() !== undefined;
}

/** Call it before the first write. Old data pass: bringing them forward is what migration plans are for. */
export function assertWorkspaceSchemaReadable(database: SchemaVersionDatabase): WorkspaceSchemaCompatibility {
  const recorded = readWorkspaceSchemaCompatibility(database);
  const { schemaVersion, minimumReaderVersion } = recorded;
  if (Math.max(schemaVersion, minimumReaderVersion) > currentWorkspaceSchemaVersion) {
    throw new WorkspaceSchemaTooNewError(schemaVersion, minimumReaderVersion);
  }
  return recorded;
}

/** Call it last, after every upgrade step: an interrupted upgrade must find the old record. */
export function recordCurrentWorkspaceSchema(database: SchemaVersionDatabase): void {
  const upsert = database.prepare(
    'INSERT INTO metadata (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value',
  );
  // As texts: the driver binds numbers as floating point, and the text column would then read "11.0".
  upsert.run(workspaceSchemaVersionMetadataKey, String(currentWorkspaceSchemaVersion));
  upsert.run(workspaceMinimumReaderVersionMetadataKey, String(minimumWorkspaceReaderVersion));
}

function versionNumber(stored: unknown, label: string): number {
  if (stored === undefined) return 0;
  const version = Number(stored);
  if (!Number.isSafeInteger(version) || version < 0) throw new Error(`${label} is invalid: ${stored}`);
  return version;
}
