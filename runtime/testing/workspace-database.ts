import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSQLiteConnection, type SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { WorkspaceMigrationService } from '../infrastructure/sqlite/migrations/workspace-migration-service.js';

export interface TestWorkspaceDatabase {
  /** Opened as the runtime opens it. */
  connection: SQLiteConnection;
  path: string;
  /** Holds the database; tests may put their own files beside it. */
  folder: string;
  /** Closes the connection and removes the folder. */
  dispose(): void;
}

/** The migrated file, made once: copying it is much faster than running the schema for every test. */
let template: Buffer | undefined;

/** An empty workspace at the present schema. */
export function createWorkspaceDatabase(): TestWorkspaceDatabase {
  template ??= makeTemplate();
  return createDatabase(template);
}

function makeTemplate(): Buffer {
  const { connection, path, dispose } = createDatabase();
  try {
    new WorkspaceMigrationService({ database: connection }).migrate();
    connection.close(); // Brings the write-ahead log into the file.
    return readFileSync(path);
  } finally {
    dispose();
  }
}

/** A database with this content, or an empty one on which no migration has run. */
export function createDatabase(content: Buffer = Buffer.alloc(0)): TestWorkspaceDatabase {
  // Its real path, because services compare paths and the temporary folder is a link on macOS.
  const folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-workspace-'));
  const path = join(folder, 'workspace.sqlite');
  writeFileSync(path, content);
  const connection = openSQLiteConnection(path);
  return {
    connection,
    path,
    folder,
    dispose: () => {
      connection.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
