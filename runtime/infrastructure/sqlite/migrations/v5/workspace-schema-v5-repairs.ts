import type { SQLiteConnection } from '../../connection.js';

export interface LaggingConversation {
  sessionId: string;
  timelineRevision: number;
  committedRevision: number;
}

/** Conversations that stand behind a message already committed: their next message would take its revision again. */
export function laggingConversations(database: SQLiteConnection): LaggingConversation[] {
  return database
    .prepare<[], LaggingConversation>(
      `SELECT session.id AS sessionId, session.timeline_revision AS timelineRevision, committed.committedRevision
       FROM sessions AS session
       JOIN (
         SELECT aggregate_id, max(aggregate_revision) AS committedRevision FROM domain_event_outbox
         WHERE aggregate_type = 'ConversationTimeline' AND event_type = 'MessageAppended'
         GROUP BY aggregate_id
       ) AS committed ON committed.aggregate_id = session.id
       WHERE session.timeline_revision < committed.committedRevision
       ORDER BY session.id`,
    )
    .all();
}
