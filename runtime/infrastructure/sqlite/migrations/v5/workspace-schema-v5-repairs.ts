/*
 * Repairs stored data in three ways: it deletes obsolete sync notes, lifts timeline revisions that
 * lag behind the event outbox, and fails open runs that a newer open run on the same node has
 * overtaken. Each repair selects its rows by a query and then changes them; the first two also
 * verify the result and throw if it is not as expected. The last one needs `operation_runs` and
 * `workflow_steps`, so it has to run while these tables still exist.
 */
import type { SQLiteConnection } from '../../connection.js';
import { storedConversationCopy } from '../../stored-conversation-copy.js';

/** Notes that earlier releases wrote into a conversation whenever they had copied a result into the project's folder. */
export function retireObsoleteProjectSyncMessages(database: SQLiteConnection): { source: number; deleted: number } {
  // Count and delete share one condition, so both speak of the same rows. A user's message that
  // starts with these words stays, as role and kind must match too.
  const isObsolete = "role = 'system' AND kind = 'event' AND content LIKE '已同步到 Project 工作目录：%'";
  const source = database.prepare<[], number>(`SELECT count(*) FROM messages WHERE ${isObsolete}`).pluck().get()!;
  // `changes` leaves out rows removed by triggers or cascades, so it can be compared directly with
  // the count.
  const deleted = database.prepare(`DELETE FROM messages WHERE ${isObsolete}`).run().changes;
  if (deleted !== source) throw new Error('Workspace V5 obsolete Project sync message conservation check failed');
  return { source, deleted };
}

export interface LaggingConversation {
  sessionId: string;
  timelineRevision: number;
  committedRevision: number;
}

/** Conversations that stand behind a message already committed: their next message would take its revision again. */
export function laggingConversations(database: SQLiteConnection): LaggingConversation[] {
  // A conversation without a committed `MessageAppended` event drops out through the join, and one
  // that is level or ahead drops out through the strict `<`.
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

export interface ReconciledTimelines {
  sourceLaggingSessions: number;
  repairedSessions: number;
  totalRevisionAdvance: number;
  maximumRevisionAdvance: number;
  remainingLaggingSessions: number;
}

/** Brings lagging conversations up to their committed messages. */
export function reconcileConversationTimelineRevisions(database: SQLiteConnection): ReconciledTimelines {
  const lagging = laggingConversations(database);
  const advance = database.prepare('UPDATE sessions SET timeline_revision = ? WHERE id = ?');
  for (const { sessionId, timelineRevision, committedRevision } of lagging) {
    // Rejects fractions, text and integers too large to be exact. Conversations earlier in the
    // loop are updated by then, so only a surrounding transaction can take those changes back.
    if (!Number.isSafeInteger(committedRevision) || !Number.isSafeInteger(timelineRevision) || timelineRevision < 0) {
      throw new Error(`Workspace V5 Conversation Timeline revision evidence is invalid: ${sessionId}`);
    }
    advance.run(committedRevision, sessionId);
  }
  // The same query again: each lagging revision should now equal its committed one, which leaves
  // nothing to find.
  const remaining = laggingConversations(database).length;
  if (remaining) throw new Error('Workspace V5 Conversation Timeline revision repair is incomplete');
  // Works on the values read before the update. Revisions 3 and 5 with 7 and 6 committed advance
  // by 4 and 1: total 5, maximum 4. Both are 0 when nothing lagged.
  const advances = lagging.map(({ timelineRevision, committedRevision }) => committedRevision - timelineRevision);
  return {
    sourceLaggingSessions: lagging.length,
    repairedSessions: lagging.length,
    totalRevisionAdvance: advances.reduce((sum, steps) => sum + steps, 0),
    maximumRevisionAdvance: advances.reduce((most, steps) => Math.max(most, steps), 0),
    remainingLaggingSessions: remaining,
  };
}

/**
 * Gives how many runs it has ended. A crash of an earlier release could leave several at work on one card, and from now on
 * there is one at most: the newest goes on.
 */
export function failSupersededNodeRuns(database: SQLiteConnection): number {
  // Has to agree with the statuses in `idx_agent_runs_node_active`, or a second active run could
  // remain and break that index.
  const isOpen = (owner: string) => `${owner}.status IN ('queued', 'running', 'waiting_approval')`;
  // Creation time decides, and the rowid on a tie: of open runs created at 10, 20 and 20, the one
  // at 20 with the higher rowid goes on. A newer run that has ended supersedes nothing, and a run
  // without a node is left alone, since NULL equals nothing in SQL.
  const superseded = database
    .prepare<[], string>(
      `SELECT run.id FROM operation_runs AS run
       WHERE ${isOpen('run')} AND EXISTS (
         SELECT 1 FROM operation_runs AS later
         WHERE later.node_id = run.node_id AND ${isOpen('later')}
           AND (later.created_at, later.rowid) > (run.created_at, run.rowid)
       )`,
    )
    .pluck()
    .all();
  const reason = storedConversationCopy(database, 'approval.interrupted');
  const failRun = database.prepare(
    "UPDATE operation_runs SET status = 'failed', progress = 100, detail = ?, approval_json = NULL WHERE id = ?",
  );
  // Steps that have already ended keep their outcome, and steps with another `execution_owner` are
  // not touched.
  const failSteps = database.prepare(
    `UPDATE workflow_steps SET status = 'failed', progress = 100, detail = @reason, error = @reason
     WHERE run_id = @runId AND execution_owner = 'tool_loop' AND ${isOpen('workflow_steps')}`,
  );
  for (const runId of superseded) {
    failRun.run(reason, runId);
    failSteps.run({ reason, runId });
  }
  return superseded.length;
}
