import { existsSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { projectPackageVersion } from '../../shared/compatibility/data-format-versions.js';
import type { SessionScope } from '../../shared/contracts/workspace.js';
import {
  openSQLiteConnection,
  type SQLiteConnection,
  withImmediateTransaction,
} from '../infrastructure/sqlite/connection.js';
import { removeTemporaryFiles, replaceFile } from './atomic-files.js';
import { createPortableJson } from './portable-json.js';
import { findUnexpectedProjectCheckpointForeignKeyViolation } from './project-checkpoint-integrity.js';
import { checkpointTables } from './project-checkpoint-tables.js';
import {
  projectSessionTranscriptRelativeLocator,
  projectStateDatabaseRelativePath,
  projectStateSchemas,
} from './project-package.js';
import { canonicalProjectRoot, resolveProjectPath } from './project-paths.js';

type Row = Record<string, unknown>;
type RowChange = (row: Row) => Row;

/**
 * Copies what the project owns into a database of its own, which travels with the project folder. Made anew each time, so
 * that it never holds what was deleted.
 */
export function writeProjectCheckpoint(input: {
  source: SQLiteConnection;
  projectId: string;
  projectRoot: string;
  revision: number;
  updatedAt: string;
}): { targetPath: string; counts: Record<string, number> } {
  const targetPath = resolveProjectPath(canonicalProjectRoot(input.projectRoot), projectStateDatabaseRelativePath);
  let counts: Record<string, number> = {};
  // After a crash, one as large as the whole history of the project would stay and travel with it.
  removeTemporaryFiles(dirname(targetPath));
  replaceFile(targetPath, (temporaryPath) => {
    // Made here, because SQLite would say only that it cannot open the file, and not why.
    writeFileSync(temporaryPath, '', { flag: 'wx' });
    const target = openSQLiteConnection(temporaryPath, { journalMode: 'DELETE', foreignKeys: false });
    try {
      counts = withImmediateTransaction(target, () => {
        writeStamp(target, input);
        return copyTables(target, input);
      });
      assertSound(target);
    } finally {
      target.close();
    }
  });
  return { targetPath, counts };
}

function writeStamp(
  target: SQLiteConnection,
  { projectId, revision, updatedAt }: { projectId: string; revision: number; updatedAt: string },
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

interface ProjectSource {
  source: SQLiteConnection;
  projectId: string;
  projectRoot: string;
}

function copyTables(target: SQLiteConnection, project: ProjectSource): Record<string, number> {
  const { source, projectId } = project;
  const changes: Readonly<Record<string, RowChange>> = {
    session_transcripts: storeTranscriptsInPackage(project),
    agent_runs: forgetPassingNodes(project),
  };
  const portableJson = createPortableJson();
  const makePortable = (value: unknown, column: string) =>
    typeof value === 'string' && column.endsWith('_json') ? portableJson(value) : value;

  const copyTable = (table: string, condition: string): number => {
    const definition = source.prepare(`SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ?`).pluck();
    const createTable = definition.get(table);
    if (typeof createTable !== 'string') return 0;
    target.exec(createTable);
    const rows = source.prepare<[string], Row>(`SELECT * FROM ${table} WHERE ${condition}`).safeIntegers();
    const columns = rows.columns().map(({ name }) => name);
    const insert = target.prepare(`INSERT INTO ${table} VALUES (${columns.map(() => '?').join(', ')})`);
    const change = changes[table] ?? ((row) => row);
    let count = 0;
    for (const stored of rows.iterate(projectId)) {
      const row = change(stored);
      insert.run(columns.map((column) => makePortable(row[column], column)));
      count += 1;
    }
    return count;
  };
  return Object.fromEntries(
    Object.entries(checkpointTables).map(([table, condition]) => [table, copyTable(table, condition)]),
  );
}

interface SessionRow {
  sessionId: string;
  vevaviId: string;
  scope: SessionScope;
  boundNodeId: string | null;
}

/** Wherever a transcript is kept here, the package has it in its own folder. */
function storeTranscriptsInPackage({ source, projectId, projectRoot }: ProjectSource): RowChange {
  const sessions = source
    .prepare<[string], SessionRow>(
      'SELECT id AS sessionId, vevavi_id AS vevaviId, scope, bound_node_id AS boundNodeId FROM sessions WHERE project_id = ?',
    )
    .all(projectId);
  const locators = new Map<unknown, string>(
    sessions.map(({ boundNodeId, ...session }) => [
      session.sessionId,
      projectSessionTranscriptRelativeLocator({ ...session, boundNodeId: boundNodeId ?? undefined }),
    ]),
  );
  return (row) => {
    const locator = locators.get(row.session_id)!;
    // A project that got its folder late may have transcripts elsewhere. Readers refuse a recorded file that is missing.
    const file = existsSync(join(projectRoot, locator)) ? {} : { content_hash: null, byte_size: null };
    return {
      ...row,
      ...file,
      account_key: 'project_package',
      storage_scope: 'project',
      layout_version: projectPackageVersion,
      relative_locator: locator,
      source_relative_locator: null,
    };
  };
}

/** A run may hang on the card that shows it at work. Such cards are in no manifest, and a reader would miss them. */
function forgetPassingNodes({ source, projectId }: ProjectSource): RowChange {
  const contentNodes = source
    .prepare(
      `SELECT id FROM vevavi_nodes WHERE ${checkpointTables.vevavi_nodes} AND kind NOT IN ('group', 'operation')`,
    )
    .pluck()
    .all(projectId);
  const kept = new Set(contentNodes);
  return (row) => ({ ...row, node_id: kept.has(row.node_id) ? row.node_id : null });
}

function assertSound(target: SQLiteConnection): void {
  if (target.pragma('integrity_check', { simple: true }) !== 'ok') {
    throw new Error('Project checkpoint SQLite integrity check failed');
  }
  if (findUnexpectedProjectCheckpointForeignKeyViolation(target)) {
    throw new Error('Project checkpoint SQLite foreign-key check failed');
  }
}
