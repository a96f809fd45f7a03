import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { SQLiteStatements } from '../../infrastructure/sqlite/sqlite-statements.js';
import { withoutPackageNews } from '../../infrastructure/sqlite/without-package-news.js';
import type { ConversationTimelineService } from '../conversation/conversation-timeline-service.js';
import { tellLater } from './tell-later.js';
import type { WorkspaceCatalogRepository } from './workspace-catalog-repository.js';

export interface SeenMemoriesDependencies {
  catalog: Pick<WorkspaceCatalogRepository, 'getMetadata' | 'setMetadata'>;
  timeline: Pick<ConversationTimelineService, 'addSystemEvent'>;
  copy: ConversationCopy;
}

const earlierOnesKey = 'seen_memories';
const keyOf = (words: string) => `seen_memory:${sha256Hex(words)}`;
const seen = 'seen';

/** Nobody reads more at once. The rest follows with the next message. */
const mostShown = 6_000;

/**
 * What agents remember of a project comes with its folder, which anybody may have made. It reaches a prompt once the user
 * has written in a conversation where it stood. What was remembered here is known, also when the folder comes back.
 */
export class SQLiteSeenMemories {
  readonly #database: SQLiteConnection;
  readonly #sql: SQLiteStatements;
  readonly #deps: SeenMemoriesDependencies;

  constructor(database: SQLiteConnection, deps: SeenMemoriesDependencies) {
    this.#database = database;
    this.#sql = new SQLiteStatements(database);
    this.#deps = deps;
    if (deps.catalog.getMetadata(earlierOnesKey) !== undefined) return;
    for (const words of this.#list('true')) this.add(words);
    deps.catalog.setMetadata(earlierOnesKey, seen);
  }

  has(words: string): boolean {
    return this.#deps.catalog.getMetadata(keyOf(words)) === seen;
  }

  add(words: string): void {
    this.#deps.catalog.setMetadata(keyOf(words), seen);
  }

  /** Called when the user writes there: what stood in the conversation until now was seen. */
  acceptShown(sessionId: string): void {
    for (const words of this.#listUnseen(sessionId)) if (this.#isShown(words, sessionId)) this.add(words);
  }

  /** Tells, in the conversation that the user has before them, what others have remembered of its project. */
  showLater(sessionId: string): void {
    tellLater(this.#database, () => this.#show(sessionId, 'notice.broughtMemories', this.#listUnseen(sessionId)));
  }

  /**
   * Gives those of the project's skills, as the agent is told of them, that its user knows, and shows the others. Without a
   * conversation nobody sees them.
   */
  seenSkills(
    skills: readonly string[],
    { areOwn, sessionId }: { areOwn: boolean; sessionId?: string },
  ): ReadonlySet<string> {
    const isKnown = (words: string) =>
      areOwn || this.has(words) || (sessionId !== undefined && this.#isShown(words, sessionId));
    const known = new Set(skills.filter(isKnown));
    for (const words of known) if (!this.has(words)) this.add(words);
    const others = skills.filter((words) => !known.has(words));
    if (sessionId !== undefined) this.#show(sessionId, 'notice.broughtSkills', others);
    return known;
  }

  #show(sessionId: string, key: 'notice.broughtMemories' | 'notice.broughtSkills', unseen: readonly string[]): void {
    const { catalog, timeline, copy } = this.#deps;
    const lines: string[] = [];
    let room = mostShown;
    for (const words of unseen) {
      if (this.#isShown(words, sessionId)) continue;
      const line = `• ${words.replace(/\s+/g, ' ').trim()}`;
      if (lines.length > 0 && line.length > room) break;
      room -= line.length;
      lines.push(line);
      catalog.setMetadata(keyOf(words), `${catalog.getMetadata(keyOf(words)) ?? ''} ${sessionId}`);
    }
    const projectId = this.#sql.value('SELECT project_id FROM sessions WHERE id = ?', sessionId);
    if (lines.length === 0 || projectId === undefined) return;
    // It is meant for the user of this machine, and others may work on the project.
    withoutPackageNews(this.#database, projectId, () =>
      timeline.addSystemEvent(sessionId, copy(key, { list: lines.join('\n') })),
    );
  }

  #isShown(words: string, sessionId: string): boolean {
    return this.#deps.catalog.getMetadata(keyOf(words))?.split(' ').includes(sessionId) === true;
  }

  #listUnseen(sessionId: string): string[] {
    const ofProject = 'project = (SELECT project_id FROM sessions WHERE id = ?)';
    return this.#list(ofProject, sessionId).filter((words) => !this.has(words));
  }

  #list(condition: string, ...values: string[]): string[] {
    return this.#sql
      .rows<{ content: string; reason: string | null }>(
        `SELECT content, failure_reason AS reason FROM memories WHERE ${condition} ORDER BY id DESC`,
        ...values,
      )
      .map(({ content, reason }) => (reason ? `${content}\n${reason}` : content));
  }
}
