/*
 * Scans the stored contexts of runs for assistant messages that hold both text and a call to one
 * of the visible tools, and inserts that text into the run's session as an 'event' message. The
 * steps in workflow_steps decide which calls count and lend the message its time. Each id is
 * derived from the run and its calls, so a repeated pass finds its own rows and adds nothing.
 * Inserts are counted by session, and only afterwards is each timeline_revision moved on by that
 * count. No transaction is opened here, so what was written before an error stays unless the
 * caller rolls it back.
 */
import { sha256Hex } from '../../../../../platform/sha256-hex.js';
import { isRecord } from '../../../../../shared/values/is-record.js';
import type { SQLiteConnection } from '../../connection.js';
import { tableRowCount } from '../../migration-engine/table-facts.js';

/** Tools during whose work earlier releases showed the agent's words without writing them into the conversation. */
const visibleTools = ['ambrel.cli.execute', 'image.generate'];

/**
 * On return, discovered equals inserted plus alreadyPersisted, and targetMessages equals
 * sourceMessages plus inserted. With 10 messages before, 5 updates found and 2 of them there
 * already, the result has 3 inserted and 13 target messages.
 */
export interface MaterializedRunUpdates {
  runsScanned: number;
  sourceMessages: number;
  targetMessages: number;
  discovered: number;
  inserted: number;
  alreadyPersisted: number;
}

/** Writes into the conversations what users had only seen while a run went on. */
export function materializeLegacyVisibleRunUpdates(database: SQLiteConnection): MaterializedRunUpdates {
  const statements = prepareStatements(database);
  const sourceMessages = tableRowCount(database, 'messages');
  const runIds = statements.runIds.all();
  // Several runs can share a session, so the count is gathered by session and the revision moves
  // once for all of them.
  const insertedBySession = new Map<string, number>();
  let discovered = 0;
  for (const runId of runIds) {
    const { sessionId, contextJson } = statements.run.get(runId)!;
    // The raw rows are pairs of call id and time, which Map takes as they are. A run without such
    // calls gives an empty map, and its context is then not even parsed.
    const timeOfCall = new Map(statements.visibleCalls.all(runId, JSON.stringify(visibleTools)));
    for (const { text, callIds } of timeOfCall.size ? visibleUpdates(contextJson, timeOfCall) : []) {
      discovered += 1;
      // The call ids come sorted, so calls 'b' and 'a' hash as 'a:b' in whatever order the message
      // held them. The time is that of the first id in this order, which need not be the earliest.
      const update = {
        id: sha256Hex(['ambrel.agent-visible-update.v1', runId, callIds.join(':')].join('\0')),
        sessionId,
        text,
        createdAt: timeOfCall.get(callIds[0]!),
      };
      // No change means that a row stood in the way. It counts as already persisted only if id,
      // session, role, kind and text all agree; the time is not compared.
      if (statements.insert.run(update).changes) {
        insertedBySession.set(sessionId, (insertedBySession.get(sessionId) ?? 0) + 1);
      } else if (!statements.find.get(update)) {
        throw new Error(`Workspace V5 legacy Agent progress identity conflicts: ${update.id}`);
      }
    }
  }
  for (const [sessionId, count] of insertedBySession) {
    // Nothing changes if the session is missing or the sum would pass the largest safe integer.
    // With a count of 3, the highest revision accepted is that limit less 3.
    if (statements.advance.run({ sessionId, count }).changes !== 1) {
      throw new Error(`Workspace V5 legacy Agent progress revision cannot advance: ${sessionId}`);
    }
  }

  const inserted = [...insertedBySession.values()].reduce((sum, count) => sum + count, 0);
  const targetMessages = tableRowCount(database, 'messages');
  if (targetMessages !== sourceMessages + inserted) {
    throw new Error('Workspace V5 legacy Agent progress message conservation check failed');
  }
  const alreadyPersisted = discovered - inserted;
  return { runsScanned: runIds.length, sourceMessages, targetMessages, discovered, inserted, alreadyPersisted };
}

/** What the agent said in the same breath in which it called one of the tools. */
function visibleUpdates(
  contextJson: string,
  timeOfCall: ReadonlyMap<string, string>,
): { text: string; callIds: string[] }[] {
  // A message gives one update at most, however many calls it holds, and the order of the messages
  // is kept.
  return contextMessages(contextJson).flatMap((message) => {
    if (!isRecord(message) || message.role !== 'assistant' || !Array.isArray(message.content)) return [];
    const parts = message.content.filter(isRecord);
    const text = parts
      .flatMap((part) => (part.type === 'text' && typeof part.text === 'string' ? [part.text] : []))
      .join('\n')
      .trim();
    // Calls to other tools are not in the map and drop out here. Sorting keeps the derived id
    // stable.
    const callIds = parts
      .flatMap((part) => (part.type === 'tool-call' && typeof part.toolCallId === 'string' ? [part.toolCallId] : []))
      .filter((id) => timeOfCall.has(id))
      .sort();
    // Text of blanks alone is empty after the trim. Since callIds is never empty here, the caller
    // may read its first element.
    return text && callIds.length ? [{ text, callIds }] : [];
  });
}

function contextMessages(contextJson: string): unknown[] {
  // The source was found to hold JSON only, but a run's context may be of any shape.
  const context: unknown = JSON.parse(contextJson);
  // A context of another shape yields no messages, while text that is not JSON throws and ends the
  // whole step.
  return isRecord(context) && Array.isArray(context.messages) ? context.messages : [];
}

function prepareStatements(database: SQLiteConnection) {
  return {
    // Contexts are read one after the other, since each holds a whole conversation.
    runIds: database
      .prepare<[], string>('SELECT id FROM operation_runs WHERE context_json IS NOT NULL ORDER BY rowid')
      .pluck(),
    run: database.prepare<[string], { sessionId: string; contextJson: string }>(
      'SELECT session_id AS sessionId, context_json AS contextJson FROM operation_runs WHERE id = ?',
    ),
    visibleCalls: database
      .prepare<[string, string], [string, string]>(
        `SELECT tool_call_id, created_at FROM workflow_steps
         WHERE run_id = ? AND tool_name IN (SELECT value FROM json_each(?))`,
      )
      .raw(),
    insert: database.prepare(`
      INSERT INTO messages (id, session_id, role, kind, content, created_at)
      VALUES (@id, @sessionId, 'assistant', 'event', @text, @createdAt) ON CONFLICT DO NOTHING`),
    find: database.prepare(`
      SELECT 1 FROM messages
      WHERE id = @id AND session_id = @sessionId AND role = 'assistant' AND kind = 'event' AND content = @text`),
    advance: database.prepare(`
      UPDATE sessions SET timeline_revision = timeline_revision + @count
      WHERE id = @sessionId AND timeline_revision <= ${Number.MAX_SAFE_INTEGER} - @count`),
  };
}
