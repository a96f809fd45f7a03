/*
 * Keeps the activity events of runs in SQLite and reads them back. The statements are prepared
 * once, when the repository is built, and the methods only bind values to them. Both ways of
 * reading events share one SELECT and pass their rows through `readEvent`, which parses the stored
 * JSON; they differ in what a broken entry does to the caller.
 */
import type { AgentActivity } from '../../../../shared/contracts/agent-execution.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { AgentActivityEvent, AgentActivityEventRepository } from '../ports/agent-activity-event-repository.js';

type StoredEvent = Omit<AgentActivityEvent, 'activity'> & { activityJson: string };
type RunWithDetail = ReturnType<AgentActivityEventRepository['listRunsWithDetail']>[number];

export class SQLiteAgentActivityEventRepository implements AgentActivityEventRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  /**
   * The INSERT takes its row from `agent_runs`, so a run that is missing or belongs to another
   * session yields nothing to insert, and an event id that exists already is skipped. In both
   * cases `changes` is 0.
   */
  append(event: Parameters<AgentActivityEventRepository['append']>[0]): boolean {
    return this.#statements.append.run(event).changes === 1;
  }

  /**
   * Throws on a broken entry, where `listSession` leaves it out.
   */
  findByEventId(eventId: string): { event: AgentActivityEvent; activityJson: string } | undefined {
    const stored = this.#statements.byEventId.get(eventId);
    return stored && { event: readEvent(stored), activityJson: stored.activityJson };
  }

  listSession(sessionId: string, afterSequence: number): AgentActivityEvent[] {
    return this.#statements.ofSession.all(sessionId, afterSequence).flatMap((stored) => {
      try {
        return [readEvent(stored)];
      } catch {
        // One broken entry must not hide the rest of a conversation.
        return [];
      }
    });
  }

  /**
   * The details travel as one JSON array, so a single prepared statement serves a list of whatever
   * length; an empty list finds no runs.
   */
  listRunsWithDetail(details: readonly string[]): RunWithDetail[] {
    return this.#statements.runsWithDetail.all(JSON.stringify(details));
  }
}

function readEvent({ activityJson, ...event }: StoredEvent): AgentActivityEvent {
  const activity: AgentActivity = JSON.parse(activityJson);
  // Pages know an entry by its id, and cannot show a conversation with one that has none.
  if (typeof activity.id !== 'string') throw new Error(`The activity of event ${event.eventId} has no id`);
  return { ...event, activity };
}

function prepareStatements(database: SQLiteConnection) {
  // `previousSequence` is computed on reading: with events 3 and 7 in one session and 5 in
  // another, 7 gets 3, and 3 gets 0. Entries that `listSession` drops still count here, so the
  // number may name an event that its result lacks.
  const select = <Values extends unknown[]>(selection: string) =>
    database.prepare<Values, StoredEvent>(`
      SELECT sequence,
        (SELECT coalesce(max(earlier.sequence), 0) FROM agent_activity_events earlier
          WHERE earlier.session_id = event.session_id AND earlier.sequence < event.sequence) AS previousSequence,
        run_sequence AS runSequence, event_id AS eventId, session_id AS sessionId, run_id AS runId,
        activity_json AS activityJson, created_at AS createdAt
      FROM agent_activity_events event WHERE ${selection}`);
  // The first event of a run gets 0 + 1 as its `run_sequence`.
  return {
    append: database.prepare(`
      INSERT INTO agent_activity_events (event_id, session_id, run_id, run_sequence, activity_id, activity_json,
        created_at)
      SELECT @eventId, session_id, id,
        (SELECT coalesce(max(run_sequence), 0) + 1 FROM agent_activity_events WHERE run_id = @runId),
        @activityId, @activityJson, @createdAt
      FROM agent_runs WHERE id = @runId AND session_id = @sessionId
      ON CONFLICT (event_id) DO NOTHING`),
    byEventId: select<[string]>('event_id = ?'),
    ofSession: select<[string, number]>('session_id = ? AND sequence > ? ORDER BY sequence'),
    runsWithDetail: database.prepare<[string], RunWithDetail>(`
      SELECT id AS runId, session_id AS sessionId, status, detail, updated_at AS updatedAt
      FROM agent_runs WHERE detail IN (SELECT value FROM json_each(?)) ORDER BY updated_at, id`),
  };
}
