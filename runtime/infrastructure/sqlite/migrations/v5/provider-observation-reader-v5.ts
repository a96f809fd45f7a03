/*
 * Pairs each stored observation with the journal record, tool call and canvas it refers to, and
 * yields them with the decision that settleObservation makes of them. Nothing is written here; the
 * consumer acts on each result before it asks for the next, and the next lookup sees what was
 * written. The journal's column name is looked up once, at the start, so the table must not be
 * rebuilt during the iteration.
 */
import type { SQLiteConnection } from '../../connection.js';
import { tableColumns, tableExists } from '../../migration-engine/table-facts.js';
import {
  type JournalledExecution,
  type ObservationOutcome,
  type ObservedToolCall,
  type ProviderObservation,
  settleObservation,
} from './provider-observation-rules-v5.js';

export interface SettledObservation {
  observation: ProviderObservation;
  outcome: ObservationOutcome;
  /**
   * Set whenever a record was found, even if the outcome is quarantine.
   */
  executionId: string | undefined;
  /**
   * Present for every 'create' outcome, because that decision requires the call's session to equal
   * the observed one.
   */
  toolCall: (ObservedToolCall & { id: string; attempt: number }) | undefined;
}

/** SQLite itself takes blanks alone for white space. */
export const trimmed = (column: string) => `trim(${column}, char(9, 10, 11, 12, 13, 32))`;

/** Oldest first. The journal is read anew for each, because an earlier one may have got its record there meanwhile. */
export function* settledObservations(database: SQLiteConnection): Generator<SettledObservation> {
  if (!tableExists(database, 'pi_ambrel_execution_observations')) return;
  // The id settles ties in time, so the order is fixed. All rows are loaded at once, which leaves
  // no open cursor while the consumer writes between two results.
  const observations = database
    .prepare<[], ProviderObservation>(
      `SELECT id, session_id AS sessionId, vevavi_id AS vevaviId, run_id AS runId, tool_call_id AS toolCallId,
              target_node_id AS targetNodeId, command, ${trimmed('provider')} AS provider,
              ${trimmed('external_execution_id')} AS externalExecutionId, phase, fallback_json AS fallbackJson
       FROM pi_ambrel_execution_observations ORDER BY created_at, id`,
    )
    .all();
  const findExecution = executionFinder(database);
  // The session comes from the step but the canvas from the session of its run. A step without a
  // run or session yields nothing, and the observation then counts as unresolved unless the
  // journal has a record.
  const toolCalls = database.prepare<[string, string], ObservedToolCall & { id: string; attempt: number }>(
    `SELECT step.id, step.attempt, step.session_id AS sessionId, sessions.vevavi_id AS vevaviId
     FROM workflow_steps AS step
     JOIN operation_runs AS run ON run.id = step.run_id
     JOIN sessions ON sessions.id = run.session_id
     WHERE step.run_id = ? AND step.tool_call_id = ?`,
  );
  // A null id matches no row, so an observation without a target gets undefined here.
  const canvases = database.prepare<[string | null], string>('SELECT vevavi_id FROM vevavi_nodes WHERE id = ?').pluck();
  for (const observation of observations) {
    const execution = findExecution(observation);
    const toolCall = toolCalls.get(observation.runId, observation.toolCallId);
    const targetVevaviId = canvases.get(observation.targetNodeId);
    yield {
      observation,
      outcome: settleObservation(observation, { execution, toolCall, targetVevaviId }),
      executionId: execution?.id,
      toolCall,
    };
  }
}

type FoundExecution = JournalledExecution & { id: string };

/** First by the tool call, then by the number that the provider gave. */
function executionFinder(database: SQLiteConnection): (observation: ProviderObservation) => FoundExecution | undefined {
  const columns = tableColumns(database, 'provider_executions');
  // Without columns there is no journal to query, and preparing the statements below would fail.
  if (!columns.size) return () => undefined;
  // The upgrade has renamed this column when it comes here; the estimate meets the earlier name.
  const toolCallId = columns.has('agent_tool_call_id') ? 'agent_tool_call_id' : 'workflow_step_id';
  // The left joins keep a record whose step is gone. Its call and canvas are then null, which can
  // never equal the observed ones, so it ends as an identity conflict and is not overlooked.
  const select = `
    SELECT execution.id, execution.provider, execution.external_execution_id AS externalExecutionId, execution.phase,
           execution.session_id AS sessionId, execution.run_id AS runId, step.tool_call_id AS toolCallId,
           sessions.vevavi_id AS vevaviId
    FROM provider_executions AS execution
    LEFT JOIN workflow_steps AS step ON step.id = execution.${toolCallId}
    LEFT JOIN operation_runs AS run ON run.id = step.run_id
    LEFT JOIN sessions ON sessions.id = run.session_id`;
  // Of attempts 1 and 2 of the same call, the record of attempt 2 is taken.
  const byToolCall = database.prepare<[string, string], FoundExecution>(
    `${select} WHERE step.run_id = ? AND step.tool_call_id = ? ORDER BY execution.attempt DESC LIMIT 1`,
  );
  const byExternalId = database.prepare<[string, string], FoundExecution>(
    `${select} WHERE execution.provider = ? AND execution.external_execution_id = ? LIMIT 1`,
  );
  // The number may lead to a record of another call. It is returned all the same, so that
  // settleObservation sees the conflict and no second record is made for that number.
  return ({ runId, toolCallId: observedToolCallId, provider, externalExecutionId }) =>
    byToolCall.get(runId, observedToolCallId) ?? byExternalId.get(provider, externalExecutionId);
}
