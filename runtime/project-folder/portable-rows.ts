import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { projectPackageVersion } from '../../shared/compatibility/data-format-versions.js';
import type { SessionScope } from '../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { reportDamagedValue } from '../infrastructure/sqlite/damaged-values.js';
import { hideTokens } from '../kernel/hide-tokens.js';
import { sanitizePersistedText } from '../kernel/redact-persisted-text.js';
import { createPortableJson } from './portable-json.js';
import { portableSelections } from './portable-selections.js';
import { projectSessionTranscriptRelativeLocator } from './project-package.js';

export type Row = Record<string, unknown>;
type RowChange = (row: Row) => Row;

export interface ProjectSource {
  source: SQLiteConnection;
  projectId: string;
  projectRoot: string;
}

/** Tables whose rows say something of other rows and files, too, and so may change while they are left alone. */
export const dependentTables: ReadonlySet<string> = new Set(['session_transcripts', 'agent_runs']);

/** Gives the function that makes of a stored row the one that other machines get. */
export function createPortableRows(project: ProjectSource): (table: string, row: Row) => Row {
  const changes: Readonly<Record<string, RowChange>> = {
    session_transcripts: storeTranscriptsInPackage(project),
    agent_runs: forgetPassingNodes(project),
  };
  const portableJson = createPortableJson();
  return (table, stored) => {
    const row = changes[table]?.(stored) ?? { ...stored };
    for (const [column, value] of Object.entries(row)) {
      if (typeof value !== 'string' || !column.endsWith('_json')) continue;
      const json = portableJson(value);
      if (json === undefined) reportDamagedValue({ table, column, id: String(row.id ?? row.item_id) });
      row[column] = json ?? '{}';
    }
    return tablesOfTools.has(table) ? withoutPrintedSecrets(row) : row;
  };
}

/** What tools were told and have answered. Nobody takes these rows over who opens the project. */
const tablesOfTools: ReadonlySet<string> = new Set(['agent_tool_calls', 'agent_activity_events']);

/** Commands print where files lie on this machine, and what stands in them, which may be a token. */
function withoutPrintedSecrets(row: Row): Row {
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => {
      const isPrinted = column.endsWith('_json') || column === 'detail' || column === 'error';
      if (typeof value !== 'string' || !isPrinted) return [column, value];
      const hidden = hideTokens(value);
      return [column, column.endsWith('_json') ? withoutPaths(hidden) : sanitizePersistedText(hidden)];
    }),
  );
}

/** Within JSON a path could take the end of its text along. */
const withoutPaths = (json: string): string =>
  sanitizePersistedText(json) === json
    ? json
    : JSON.stringify(JSON.parse(json), (_, value: unknown) =>
        typeof value === 'string' ? sanitizePersistedText(value) : value,
      );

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
      `SELECT id FROM vevavi_nodes WHERE ${portableSelections.vevavi_nodes} AND kind NOT IN ('group', 'operation')`,
    )
    .pluck()
    .all(projectId);
  const kept = new Set(contentNodes);
  return (row) => ({ ...row, node_id: kept.has(row.node_id) ? row.node_id : null });
}
