/*
 * Turns a row of the order table into the record that the queries hand out. Each row passes
 * through the mapper, which has the three JSON columns parsed one by one and then drops whatever
 * is null. A damaged text becomes null as well, so it ends up as a missing field and the order is
 * still listed. A set that lives as long as the process keeps the same damage from being logged
 * again.
 */
import type { ProviderExecution, ProviderExecutionPhase } from './provider-execution.js';

/** A row of `provider_executions`. */
export interface ProviderExecutionRow {
  id: string;
  session_id: string;
  run_id: string;
  agent_tool_call_id: string;
  attempt: number;
  provider: string;
  capability: string;
  input_json: string;
  input_hash: string;
  idempotency_key: string;
  phase: ProviderExecutionPhase;
  external_execution_id: string | null;
  remote_status: string | null;
  result_json: string | null;
  error_code: string | null;
  error_message: string | null;
  lease_owner: string | null;
  lease_expires_at: string | null;
  submit_started_at: string | null;
  submitted_at: string | null;
  last_polled_at: string | null;
  target_node_id: string | null;
  fallback_json: string | null;
  error_fingerprint: string | null;
  created_at: string;
  updated_at: string;
  /**
   * No column of the table: the query looks it up in `metadata` by the order's id, and it is null
   * when no account was noted.
   */
  account_id: string | null;
}

export function readProviderExecution(row: ProviderExecutionRow): ProviderExecution {
  const execution = {
    id: row.id,
    sessionId: row.session_id,
    runId: row.run_id,
    agentToolCallId: row.agent_tool_call_id,
    attempt: row.attempt,
    provider: row.provider,
    capability: row.capability,
    input: parsed(row, 'input_json'),
    inputHash: row.input_hash,
    idempotencyKey: row.idempotency_key,
    accountId: row.account_id,
    phase: row.phase,
    externalExecutionId: row.external_execution_id,
    remoteStatus: row.remote_status,
    result: parsed(row, 'result_json'),
    errorCode: row.error_code,
    errorMessage: row.error_message,
    leaseOwner: row.lease_owner,
    leaseExpiresAt: row.lease_expires_at,
    submitStartedAt: row.submit_started_at,
    submittedAt: row.submitted_at,
    lastPolledAt: row.last_polled_at,
    targetNodeId: row.target_node_id,
    fallback: parsed(row, 'fallback_json'),
    errorFingerprint: row.error_fingerprint,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
  // Only null goes, so 0 and an empty text stay. An `error_code` of null leaves no `errorCode` key
  // at all, as the optional fields of the type promise.
  return Object.fromEntries(
    Object.entries(execution).filter(([, value]) => value !== null),
  ) as unknown as ProviderExecution;
}

/** What stands in the log already: the orders that are open are read every few seconds. */
const reported = new Set<string>();

/** Nothing when the text is damaged: one unreadable order must not keep the others from anybody. */
function parsed(row: ProviderExecutionRow, column: 'input_json' | 'result_json' | 'fallback_json'): unknown {
  try {
    // A null column is read as the text 'null', which parses to null without a warning.
    return JSON.parse(row[column] ?? 'null');
  } catch (error) {
    const subject = `${column} of the paid order ${row.id}`;
    // Told once for each column of an order, so an order with two damaged columns is reported
    // twice.
    if (!reported.has(subject)) console.warn(`[Agent Runtime] ${subject} is damaged`, error);
    reported.add(subject);
    return null;
  }
}
