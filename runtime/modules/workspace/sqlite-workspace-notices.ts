import { sha256Hex } from '../../../platform/sha256-hex.js';
import type {
  ConversationCopy,
  PersistedConversationCopyKey,
} from '../../../shared/copy/persisted-conversation-copy.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import type { DamagedValue } from '../../infrastructure/sqlite/damaged-values.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { withoutPackageNews } from '../../infrastructure/sqlite/without-package-news.js';
import type { ConversationTimelineService } from '../conversation/conversation-timeline-service.js';
import { isPlainSession } from './sqlite-conditions.js';
import { tellLater } from './tell-later.js';

export interface WorkspaceNoticesDependencies {
  timeline: Pick<ConversationTimelineService, 'appendKnownMessage'>;
  copy: ConversationCopy;
  now: () => string;
}

/** The title of a card; where its data are damaged, the name of the file says as much. */
const titleOfCard = "iif(json_valid(data_json), data_json ->> '$.title', file_path)";

/** How a damaged value of each table is called, and the canvas beside which its user hears of it. */
const damagedThings: Readonly<Record<string, { name: PersistedConversationCopyKey; vevavi: string; title?: string }>> =
  {
    vevavi_nodes: {
      name: 'notice.card',
      vevavi: 'SELECT vevavi_id FROM vevavi_nodes WHERE id = ?',
      title: `SELECT ${titleOfCard} FROM vevavi_nodes WHERE id = ?`,
    },
    node_revisions: {
      name: 'notice.version',
      vevavi: 'SELECT vevavi_id FROM vevavi_nodes WHERE id = (SELECT node_id FROM node_revisions WHERE id = ?)',
      title: `SELECT ${titleOfCard} FROM vevavi_nodes WHERE id = (SELECT node_id FROM node_revisions WHERE id = ?)`,
    },
    artifact_versions: {
      name: 'notice.version',
      vevavi: 'SELECT vevavi_id FROM sessions WHERE id = (SELECT session_id FROM artifact_versions WHERE item_id = ?)',
      title: `SELECT ${titleOfCard} FROM vevavi_nodes
      WHERE id = (SELECT vevavi_node_id FROM artifact_versions WHERE item_id = ?)`,
    },
    asset_fabric_versions: {
      name: 'notice.material',
      // It stands in the library, and there is a canvas only where a card shows it.
      vevavi: 'SELECT vevavi_id FROM vevavi_nodes WHERE instr(data_json, ?) > 0 ORDER BY rowid LIMIT 1',
      title: 'SELECT name FROM asset_fabric_versions WHERE id = ?',
    },
    messages: {
      name: 'notice.message',
      vevavi: 'SELECT vevavi_id FROM sessions WHERE id = (SELECT session_id FROM messages WHERE id = ?)',
    },
    agent_runs: {
      name: 'notice.task',
      vevavi: 'SELECT vevavi_id FROM sessions WHERE id = (SELECT session_id FROM agent_runs WHERE id = ?)',
      title: 'SELECT title FROM agent_runs WHERE id = ?',
    },
    vevavi_revisions: {
      name: 'notice.undoStep',
      vevavi: 'SELECT vevavi_id FROM vevavi_revisions WHERE id = ?',
      title: 'SELECT reason FROM vevavi_revisions WHERE id = ?',
    },
  };

/** Limits a notice: a folder from elsewhere may have any number of files that cannot be read. */
const mostFilesNamed = 20;

/** Tells users what was left out or set aside: in a conversation beside it, and once. */
export class SQLiteWorkspaceNotices {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;
  readonly #deps: WorkspaceNoticesDependencies;

  constructor(database: SQLiteConnection, deps: WorkspaceNoticesDependencies) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
    this.#deps = deps;
  }

  /** Tells the same text again when its cause is another one. */
  tellOfProject(
    projectId: string,
    key: PersistedConversationCopyKey,
    values: Record<string, string>,
    cause?: string,
  ): void {
    tellLater(this.#database, () => this.#tell('project_id', projectId, this.#deps.copy(key, values), cause));
  }

  tellOfFiles(
    projectId: string,
    key: 'notice.closedFiles' | 'notice.noFiles' | 'notice.keptFiles' | 'notice.damagedVevavies' | 'notice.leftOut',
    paths: readonly string[],
    values: Record<string, string> = {},
  ): void {
    const more = paths.length > mostFilesNamed ? ' …' : '';
    this.tellOfProject(projectId, key, { ...values, files: paths.slice(0, mostFilesNamed).join(', ') + more });
  }

  tellOfDamage({ table, column, id }: DamagedValue): void {
    const thing = damagedThings[table];
    if (!thing) return;
    tellLater(this.#database, () => {
      const vevaviId = this.#sql.value(thing.vevavi, id);
      if (vevaviId === undefined) return;
      const { copy } = this.#deps;
      const title = (thing.title && this.#sql.value(thing.title, id)) || copy('notice.untitled');
      const place = this.#sql.row<{ vevavi: string; project: string }>(
        `SELECT canvases.title AS vevavi, projects.name AS project
         FROM canvases JOIN projects ON projects.id = project_id WHERE canvases.id = ?`,
        vevaviId,
      )!;
      const content = copy('notice.damaged', { what: copy(thing.name, { title }), ...place });
      this.#tell('vevavi_id', vevaviId, content, [table, column, id].join());
    });
  }

  /** An upgrade has set rows aside, and nobody comes upon them any more. */
  tellOfUpgrade(): void {
    const damaged = this.#database
      .prepare<[], DamagedValue>(
        `SELECT source_table AS "table", reason AS "column", payload_json ->> '$.id' AS id
         FROM workspace_migration_quarantine WHERE reason LIKE 'damaged\\_%' ESCAPE '\\' AND id IS NOT NULL`,
      )
      .all();
    for (const value of damaged) this.tellOfDamage(value);
  }

  #tell(owner: 'project_id' | 'vevavi_id', ownerId: string, content: string, cause = content): void {
    const session = this.#sql.row<{ id: string; projectId: string }>(
      `SELECT id, project_id AS projectId FROM sessions WHERE ${owner} = ? ORDER BY ${isPlainSession} DESC, updated_at DESC LIMIT 1`,
      ownerId,
    );
    if (!session) return;
    // The id follows from the cause, so that a later start does not say it again.
    const id = `notice.${sha256Hex(`${ownerId}\0${cause}`)}`;
    const createdAt = this.#deps.now();
    const notice = { id, role: 'system', kind: 'event', content, createdAt } as const;
    // It is meant for the user of this machine.
    withoutPackageNews(this.#database, session.projectId, () =>
      this.#deps.timeline.appendKnownMessage(session.id, notice),
    );
  }
}
