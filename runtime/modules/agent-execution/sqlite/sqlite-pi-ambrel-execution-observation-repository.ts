/*
 * Gives two views of provider_executions, joined to the agent runs they belong to. listRecent
 * shows what has happened in a session since its latest run or input, and translates stored phases
 * into the smaller set that observers know. listPendingProviderExecutions shows the executions on
 * given nodes that have not ended, with their phases as stored. Both come newest first, up to a
 * limit, and drop null columns before the rows leave.
 */
import { isRecord } from '../../../../shared/values/is-record.js';
import type { SQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import type { ToolJsonObject } from '../../../kernel/tool-json.js';
import type {
  AmbrelExecutionObservation,
  PiAmbrelExecutionObservationRepository,
} from '../ports/pi-ambrel-execution-observation-repository.js';
import { withoutNulls } from './without-nulls.js';

/**
 * A row before translation: the phase is still plain text, the fallback is still JSON, and the
 * command is absent because it is derived from the provider.
 */
type StoredObservation = Omit<AmbrelExecutionObservation, 'phase' | 'command' | 'fallback'> & {
  phase: string;
  fallbackJson?: string;
};
type PendingExecution = ReturnType<PiAmbrelExecutionObservationRepository['listPendingProviderExecutions']>[number];

/** Reads the journal of paid executions as the agent needs it. */
export class SQLitePiAmbrelExecutionObservationRepository implements PiAmbrelExecutionObservationRepository {
  readonly #statements: ReturnType<typeof prepareStatements>;

  constructor(database: SQLiteConnection) {
    this.#statements = prepareStatements(database);
  }

  /**
   * A missing targetNodeId does not mean "whatever node": it is bound as null and compared with
   * IS, so it finds the executions that have no target. Older turns are cut off by time. If the
   * session's last run began at 10:00 and its last input came at 10:05, executions created before
   * 10:05 are left out.
   */
  listRecent(sessionId: string, targetNodeId: string | undefined, limit: number): AmbrelExecutionObservation[] {
    // Nulls have to go first, since readObservation tests the fallback against undefined and would
    // otherwise try to parse a null.
    return this.#statements.recent
      .all({ sessionId, targetNodeId: targetNodeId ?? null, limit })
      .map(withoutNulls)
      .map(readObservation);
  }

  /**
   * An execution without a target counts for the node of its run. No external id is required here,
   * so executions that have not yet been submitted are included.
   */
  listPendingProviderExecutions(vevaviId: string, nodeIds: readonly string[], limit: number): PendingExecution[] {
    if (nodeIds.length === 0) return [];
    return this.#statements.pending.all(vevaviId, JSON.stringify(nodeIds), limit).map(withoutNulls);
  }
}

const providerPrefix = 'ambrel.cli.';

/**
 * The provider 'ambrel.cli.draw' gives the command 'draw'; one without the prefix gets no command.
 * A phase that the table lacks, such as 'prepared', is shown as 'submitted'. A bad fallback throws
 * and so fails the whole list.
 */
function readObservation({ phase, fallbackJson, ...stored }: StoredObservation): AmbrelExecutionObservation {
  return {
    ...stored,
    phase: observedPhases.get(phase) ?? 'submitted',
    ...(stored.provider.startsWith(providerPrefix) && { command: stored.provider.slice(providerPrefix.length) }),
    ...(fallbackJson !== undefined && { fallback: readFallback(fallbackJson) }),
  };
}

/** What each phase of the journal means to an observer. */
const observedPhases = new Map<string, AmbrelExecutionObservation['phase']>([
  ['submitted', 'submitted'],
  ['polling', 'polling'],
  ['remote_succeeded', 'remote_succeeded'],
  ['staging', 'staging'],
  ['staged', 'staging'],
  ['finalizing', 'staging'],
  ['committed', 'delivered'],
  ['failed', 'terminal_failed'],
  ['cancelled', 'terminal_failed'],
  ['submission_unknown', 'needs_attention'],
  ['needs_attention', 'needs_attention'],
]);

function readFallback(json: string): ToolJsonObject {
  let fallback: unknown;
  try {
    fallback = JSON.parse(json);
  } catch {
    throw new Error('Ambrel fallback JSON is corrupted');
  }
  // Text can be valid JSON and still not fit: a bare 5 parses but is refused here.
  if (!isRecord(fallback)) throw new Error('Ambrel fallback must be a JSON object');
  return fallback as ToolJsonObject;
}

/**
 * recent binds its values by name, but pending binds by position, so its caller must pass the
 * owner, the node ids as JSON and the limit in that order. The id settles the order of equal
 * update times, so the limit cuts at the same place each time.
 */
function prepareStatements(database: SQLiteConnection) {
  return {
    // CROSS JOIN keeps this order: from the runs of the conversation, not through the whole journal.
    recent: database.prepare<[object], StoredObservation>(`
      SELECT execution.id, execution.session_id AS sessionId, run.owner_vevavi_id AS vevaviId, run.id AS runId,
        step.tool_call_id AS toolCallId, execution.target_node_id AS targetNodeId, execution.provider,
        execution.external_execution_id AS externalExecutionId, execution.phase,
        execution.remote_status AS remoteStatus, execution.error_fingerprint AS errorFingerprint,
        execution.error_message AS terminalError, execution.fallback_json AS fallbackJson,
        execution.created_at AS createdAt, execution.updated_at AS updatedAt
      FROM agent_runs run
      CROSS JOIN agent_tool_calls step ON step.run_id = run.id
      CROSS JOIN provider_executions execution ON execution.agent_tool_call_id = step.id
      WHERE run.session_id = @sessionId AND execution.target_node_id IS @targetNodeId AND execution.external_execution_id IS NOT NULL
        AND execution.created_at >= (
          SELECT max(created_at) FROM (
            SELECT created_at FROM agent_runs WHERE session_id = @sessionId
            UNION ALL SELECT created_at FROM agent_inputs WHERE session_id = @sessionId))
      ORDER BY execution.updated_at DESC, execution.id DESC LIMIT @limit`),
    // The open phases by name, so that the index finds them among all that have ended.
    pending: database.prepare<[string, string, number], PendingExecution>(`
      SELECT execution.id AS executionId, coalesce(execution.target_node_id, run.node_id) AS targetNodeId,
        execution.provider, execution.capability, execution.phase,
        execution.external_execution_id AS externalExecutionId, execution.remote_status AS remoteStatus,
        execution.updated_at AS updatedAt
      FROM provider_executions execution JOIN agent_runs run ON run.id = execution.run_id
      WHERE execution.phase IN ('prepared', 'submitting', 'submission_unknown', 'submitted', 'polling',
          'remote_succeeded', 'staging', 'staged', 'finalizing', 'needs_attention')
        AND run.owner_vevavi_id = ?
        AND coalesce(execution.target_node_id, run.node_id) IN (SELECT value FROM json_each(?))
      ORDER BY execution.updated_at DESC, execution.id LIMIT ?`),
  };
}
