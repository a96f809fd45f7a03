/*
 * Stores the messages of a conversation in SQLite and keeps their times from running backwards
 * within a session. Every insert first passes through `#afterOthers`, which may shift the time,
 * and then through `#insert`. The idempotent inserts also read the row back and compare it, so a
 * repeated message yields the stored one and a different message under the same id is an error.
 * The timeline revision lives on the session row and is not advanced by the inserts here; that is
 * a separate call.
 */
import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import type { SQLiteConnection } from '../../infrastructure/sqlite/connection.js';
import { mapTimelineMessage, type SQLiteRow } from '../../infrastructure/sqlite/record-mappers.js';
import { type AggregateRevision, aggregateRevision } from '../../kernel/aggregate-revision.js';
import type { ConversationMessageRepository, TimelineInsert } from './conversation-message-repository.js';
import type { StoredTimelineMessage } from './session-records.js';

export class SQLiteConversationMessageRepository implements ConversationMessageRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  insert(sessionId: string, message: TimelineMessage): TimelineMessage {
    // The time may have been moved, so the caller must go on with the returned message and not
    // with its own.
    const latest = this.#afterOthers(sessionId, message);
    // No conflict clause is given, so an id that is already stored makes the statement throw.
    this.#insert('', sessionId, latest);
    return latest;
  }

  insertIdempotent(sessionId: string, message: TimelineMessage): TimelineInsert {
    return this.#insertOnce(sessionId, message, 'Message identity is already bound to different content');
  }

  /**
   * The session comes from the run's own row, so a caller cannot file progress under another
   * conversation.
   */
  insertAgentRunUpdate({ runId, message }: { runId: string; message: TimelineMessage }): TimelineInsert {
    const sessionId = this.#database
      .prepare<[string], string>('SELECT session_id FROM agent_runs WHERE id = ?')
      .pluck()
      .get(runId);
    if (sessionId === undefined) throw new Error('Agent Run does not exist');
    return this.#insertOnce(sessionId, message, 'Agent progress identity is already bound to different content');
  }

  find(messageId: string): StoredTimelineMessage | undefined {
    const row = this.#database.prepare<[string], SQLiteRow>('SELECT * FROM messages WHERE id = ?').get(messageId);
    return row && { sessionId: String(row.session_id), message: mapTimelineMessage(row) };
  }

  getTimelineRevision(sessionId: string): AggregateRevision {
    const revision = this.#database
      .prepare<[string], number>('SELECT timeline_revision FROM sessions WHERE id = ?')
      .pluck()
      .get(sessionId);
    if (revision === undefined) throw new Error('Session does not exist');
    return aggregateRevision(revision);
  }

  compareAndSetTimelineRevision(sessionId: string, expected: AggregateRevision, next: AggregateRevision): boolean {
    if (next !== expected + 1) throw new Error('Timeline revision must advance by exactly one');
    const update = this.#database.prepare(
      'UPDATE sessions SET timeline_revision = ? WHERE id = ? AND timeline_revision = ?',
    );
    // No row changes when the session is missing or its revision is no longer `expected`. Both
    // give false, and the caller has to read the revision again to tell them apart.
    return update.run(next, sessionId, expected).changes === 1;
  }

  /**
   * Sorted by rowid, the order of insertion, and limited to plain messages of the user and the
   * assistant.
   */
  listTextConversation(sessionId: string): { role: 'user' | 'assistant'; content: string }[] {
    return this.#database
      .prepare<[string], { role: 'user' | 'assistant'; content: string }>(
        `SELECT role, content FROM messages
         WHERE session_id = ? AND kind = 'message' AND role IN ('user', 'assistant') ORDER BY rowid`,
      )
      .all(sessionId);
  }

  #insertOnce(sessionId: string, message: TimelineMessage, conflict: string): TimelineInsert {
    const inserted = this.#insert('ON CONFLICT (id) DO NOTHING', sessionId, this.#afterOthers(sessionId, message));
    // Read back even after a conflict, because the result must carry the stored time and not that
    // of the repeated message.
    const stored = this.find(message.id);
    if (!stored) throw new Error('Message write failed');
    if (stored.sessionId !== sessionId || contentOf(stored.message) !== contentOf(message)) throw new Error(conflict);
    return { ...stored, inserted };
  }

  #afterOthers(sessionId: string, message: TimelineMessage): TimelineMessage {
    const newest = this.#database
      .prepare<[string], string | null>('SELECT MAX(created_at) FROM messages WHERE session_id = ?')
      .pluck()
      .get(sessionId);
    // An empty session gives null and leaves the time as it is. The comparison is one of text,
    // which follows time as long as both are ISO strings in UTC of the same form; equal times are
    // allowed.
    if (!newest || newest <= message.createdAt) return message;
    // One millisecond after the newest: with 10:00:00.500 stored, a message of 10:00:00.200
    // becomes 10:00:00.501.
    return { ...message, createdAt: new Date(Date.parse(newest) + 1).toISOString() };
  }

  #insert(onConflict: string, sessionId: string, message: TimelineMessage): boolean {
    // Only these three fields are stored, the same ones that `contentOf` compares. An absent list
    // and an empty one both become NULL.
    const references = message.references?.map(({ nodeId, marker, title }) => ({ nodeId, marker, title })) ?? [];
    const insert = this.#database.prepare(`
      INSERT INTO messages (id, session_id, role, kind, content, references_json, created_at)
      VALUES (@id, @sessionId, @role, @kind, @content, @references, @createdAt) ${onConflict}`);
    const { changes } = insert.run({
      ...message,
      sessionId,
      references: references.length > 0 ? JSON.stringify(references) : null,
    });
    return changes === 1;
  }
}

/** All but the id and the time: when the message comes again, the first time stands. */
function contentOf({ role, kind, content, references = [] }: TimelineMessage): string {
  // Arrays fix the order of the fields, so the text does not depend on how an object was built.
  // Absent references count as an empty list, since both are stored alike.
  return JSON.stringify([role, kind, content, references.map(({ nodeId, marker, title }) => [nodeId, marker, title])]);
}
