import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { preparedStatement } from '../infrastructure/sqlite/prepared-statement.js';
import {
  allowedTransitions,
  type ProviderExecution,
  type ProviderExecutionPhase,
  requireText,
  terminalPhases,
} from './provider-execution.js';
import { type ProviderExecutionRow, readProviderExecution } from './provider-execution-row.js';
import { orderAccountKeyPrefix, signedInAccountKey } from './signed-in-account.js';

/** An order that has brought nothing yet, and that nobody works on any more. */
export interface LeftOrder {
  execution: ProviderExecution;
  vevaviId: string;
  /** The card that it is for, as long as it is on the canvas. Otherwise the result becomes a card of its own. */
  targetNodeId?: string;
}

/** Codes after which the result may still be there, and asking for it costs nothing. */
export const explicitlyRecoverableAttentionCodes: ReadonlySet<string | undefined> = new Set([
  'artifact_delivery_failed',
  'artifact_staging_failed',
  'damaged_record',
  'execution_identity_mismatch',
  'execution_not_found',
  'missing_media',
  'polling_incomplete',
  'provider_query_failed',
]);
/** The code of an order of which the provider has said that it never came. */
export const neverArrived = 'submission_not_received';
/** Stands for the provider's own word while it cannot be asked. */
export const outOfReach = 'out_of_reach';
/** Stands in the key of an order whose own key another one has taken. */
export const passedOn = '.';
/** The open phases by name, so that the index finds the few that are open among thousands that are settled. */
export const openPhases = Object.keys(allowedTransitions)
  .filter((phase) => !terminalPhases.has(phase as ProviderExecutionPhase))
  .map((phase) => `'${phase}'`)
  .join(', ');

/** Whether nobody has ordered the same again, which takes the key along. */
const hasItsKey = `instr(idempotency_key, '${passedOn}') = 0`;
/** An order of which the provider has said that it never came, and that may still come. */
export const isMissed = `phase = 'failed' AND error_code = '${neverArrived}' AND ${hasItsKey}`;
/** How long an order can be on its way, or a provider think about it, when nobody waits for the answer any more. */
const longestWaySeconds = 10 * 60;

const itsCanvas = '(SELECT vevavi_id FROM sessions WHERE id = @sessionId)';
/**
 * Every conversation of the canvas to which this one belongs, and the one itself. A project that was opened again may have
 * others, but the cards are the same.
 */
const ofItsCanvas = `(session_id = @sessionId OR session_id IN (SELECT id FROM sessions WHERE vevavi_id = ${itsCanvas})
  OR (SELECT vevavi_id FROM vevavi_nodes WHERE id = target_node_id) = ${itsCanvas})`;
const accountOfOrder = `(SELECT value FROM metadata WHERE key = '${orderAccountKeyPrefix}' || provider_executions.id)`;
/** What another account has paid for is not to be had now. */
const ofAccount = `coalesce(${accountOfOrder} = (SELECT value FROM metadata WHERE key = '${signedInAccountKey}'), TRUE)`;
/** Ordered at a card, whose id says enough, or on the canvas. */
const ofCardAndAccount = `target_node_id IS @targetNodeId AND (@targetNodeId IS NOT NULL OR ${ofItsCanvas})
  AND ${ofAccount}`;

/** What the journal of paid orders tells. */
export class ProviderExecutionQueries {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  get(id: string): ProviderExecution | undefined {
    return this.#read('id = @id', { id })[0];
  }

  requireRecord(id: string): ProviderExecution {
    const record = this.get(id);
    if (!record) throw new Error('Provider execution does not exist');
    return record;
  }

  getByStepAttempt(agentToolCallId: string, attempt: number): ProviderExecution | undefined {
    return this.#read('agent_tool_call_id = @agentToolCallId AND attempt = @attempt', { agentToolCallId, attempt })[0];
  }

  /** Lists the executions of a tool call by attempt, or all of them, the oldest first. */
  list(agentToolCallId?: string): ProviderExecution[] {
    if (agentToolCallId) {
      return this.#read('agent_tool_call_id = @agentToolCallId ORDER BY attempt', { agentToolCallId });
    }
    return this.#read('1 ORDER BY created_at, rowid');
  }

  /** Lists executions with something left to do, or whose tool call has not heard of the end yet. */
  listUnsettled(): ProviderExecution[] {
    return this.#read(
      // Found by the few open calls (hence the plus): there may be thousands of settled executions.
      `phase IN (${openPhases}) OR +phase = 'committed' AND agent_tool_call_id IN (
         SELECT id FROM agent_tool_calls WHERE status IN ('queued', 'running', 'waiting_approval')
       ) ORDER BY created_at, rowid`,
    );
  }

  /** Lists executions, also those that another conversation of the same canvas has ordered. */
  listByExternalExecution(sessionId: string, capability: string, externalExecutionId: string): ProviderExecution[] {
    requireText(sessionId, 'sessionId');
    requireText(capability, 'capability');
    requireText(externalExecutionId, 'external executionId');
    return this.#read(
      `${ofItsCanvas} AND capability = @capability AND external_execution_id = @externalExecutionId
       ORDER BY created_at, rowid`,
      { sessionId, capability, externalExecutionId },
    );
  }

  /**
   * Orders for this card, or for none on this canvas, that were paid for and whose results can still be had, the newest
   * first. Only the provider can end that, with an answer about the order itself; nobody else's silence or refusal does.
   */
  listUndelivered(sessionId: string, targetNodeId?: string): ProviderExecution[] {
    return this.#read(
      `phase IN (${openPhases}) AND ${ofCardAndAccount} AND external_execution_id IS NOT NULL ORDER BY rowid DESC`,
      { sessionId, targetNodeId: targetNodeId ?? null },
    ).filter(canBeHad);
  }

  /**
   * Orders for this canvas, or for all of them, whose calls have ended without a result, the newest first: what was paid
   * for and can still be had, and what nobody knows the fate of, until something else is ordered in its place.
   */
  listLeftOrders(vevaviId?: string): LeftOrder[] {
    return preparedStatement<object, { id: string; vevaviId: string; targetNodeId: string | null }>(
      this.#database,
      `SELECT provider_executions.id, coalesce(card.vevavi_id, sessions.vevavi_id) AS vevaviId,
         iif(card.trashed_at IS NULL, card.id, NULL) AS targetNodeId
       FROM provider_executions
       LEFT JOIN vevavi_nodes AS card ON card.id = target_node_id
       LEFT JOIN sessions ON sessions.id = session_id
       WHERE phase IN (${openPhases}) AND capability <> 'image.generate' AND lease_owner IS NULL
         AND coalesce(card.vevavi_id, sessions.vevavi_id) = coalesce(@vevaviId, card.vevavi_id, sessions.vevavi_id)
         AND ${ofAccount}
         AND NOT EXISTS (
           SELECT 1 FROM agent_tool_calls
           WHERE id = agent_tool_call_id AND status IN ('queued', 'running', 'waiting_approval')
         )
         AND (external_execution_id IS NOT NULL OR phase = 'submission_unknown' AND NOT EXISTS (
           SELECT 1 FROM provider_executions AS later
           WHERE later.rowid > provider_executions.rowid AND later.target_node_id IS provider_executions.target_node_id
             AND (later.target_node_id IS NOT NULL OR later.session_id = provider_executions.session_id)
         ))
       ORDER BY provider_executions.rowid DESC`,
    )
      .all({ vevaviId: vevaviId ?? null })
      .map(({ id, targetNodeId, ...place }) => ({
        execution: this.requireRecord(id),
        ...place,
        ...(targetNodeId !== null && { targetNodeId }),
      }))
      .filter(({ execution }) => canBeHad(execution));
  }

  /** Orders for this card, or for none on this canvas, that may still arrive at the provider, the newest first. */
  listUnanswered(sessionId: string, targetNodeId?: string): ProviderExecution[] {
    return this.#read(
      `(phase = 'submission_unknown' AND ${hasItsKey} OR ${isMissed}) AND lease_owner IS NULL AND ${ofCardAndAccount}
       ORDER BY rowid DESC`,
      { sessionId, targetNodeId: targetNodeId ?? null },
    );
  }

  /** Orders of which the provider has said that they never came, but so soon that they may have come since. */
  listMissedTooSoon(): ProviderExecution[] {
    return this.#read(
      `${isMissed} AND unixepoch(updated_at) - unixepoch(submit_started_at) < ${longestWaySeconds} ORDER BY rowid`,
    );
  }

  signedInAccountId(): string | undefined {
    return preparedStatement<[], { value: string }>(
      this.#database,
      `SELECT value FROM metadata WHERE key = '${signedInAccountKey}'`,
    ).get()?.value;
  }

  /** The latest orders that were delivered, the newest first. */
  listDelivered(): ProviderExecution[] {
    // The index on the phase would bring all of them, to be sorted here (hence the plus).
    return this.#read("+phase = 'committed' ORDER BY rowid DESC LIMIT 50");
  }

  #read(condition: string, values: object = {}): ProviderExecution[] {
    const sql = `SELECT *, ${accountOfOrder} AS account_id FROM provider_executions WHERE ${condition}`;
    return preparedStatement<object, ProviderExecutionRow>(this.#database, sql).all(values).map(readProviderExecution);
  }
}

/** Nobody works on the others any more, as after too many interruptions: their card would be taken. */
const canBeHad = ({ phase, errorCode }: ProviderExecution): boolean =>
  phase !== 'needs_attention' || explicitlyRecoverableAttentionCodes.has(errorCode);
