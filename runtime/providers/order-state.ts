import type { AgentToolCall, OrderState } from '../../shared/contracts/agent-execution.js';
import { list, text } from '../../shared/contracts/value-tests.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { ProviderExecution, ProviderExecutionPhase } from './provider-execution.js';
import {
  explicitlyRecoverableAttentionCodes,
  neverArrived,
  outOfReach,
  type ProviderExecutionQueries,
} from './provider-execution-queries.js';

/** Codes of orders whose results the provider no longer has. Such a code becomes final when it is heard twice. */
export const lossCodes: ReadonlySet<string | undefined> = new Set([
  'artifact_staging_failed',
  'execution_not_found',
  'missing_media',
]);

/** Codes of orders that were never taken. */
const unsentCodes: ReadonlySet<string | undefined> = new Set([neverArrived, 'provider_process_start_failed']);

type JournalEntry = Pick<
  ProviderExecution,
  'phase' | 'errorCode' | 'externalExecutionId' | 'remoteStatus' | 'result' | 'accountId'
>;

/** What has become of an order, for whoever is signed in now. */
export function orderStateOf(order: JournalEntry, signedInAccountId: string | undefined): OrderState {
  const { phase, accountId, externalExecutionId, remoteStatus } = order;
  if (phase === 'failed') return stateOfFailure(order);
  if (accountId && signedInAccountId && accountId !== signedInAccountId && externalExecutionId) {
    return { is: 'ofOtherAccount' };
  }
  if (remoteStatus === outOfReach && phasesUnderWay.has(phase)) return { is: 'outOfReach' };
  const is = states[phase](order);
  const { answer } = isRecord(order.result) ? order.result : {};
  return is === 'fetchable' && typeof answer === 'string' ? { is, answer } : { is };
}

/** The state of what a tool call has ordered, or would have fetched; nothing before it has ordered. */
export function orderStateOfCall(
  executions: Pick<ProviderExecutionQueries, 'list' | 'listByExternalExecution' | 'signedInAccountId'>,
  step: Pick<AgentToolCall, 'id' | 'sessionId' | 'toolName' | 'input' | 'status'>,
): OrderState | undefined {
  if (step.toolName !== 'ambrel.cli.execute') return undefined;
  const { args } = isRecord(step.input) ? step.input : {};
  const [command, fetchedId] = isTexts(args) ? args : [];
  const orders = executions.list(step.id);
  // Fetching orders nothing, so that the journal has no entry of its own for it.
  if (orders.length === 0 && command === 'status' && fetchedId) {
    orders.push(...executions.listByExternalExecution(step.sessionId, step.toolName, fetchedId));
  }
  const order = orders.at(-1);
  if (order) return orderStateOf(order, executions.signedInAccountId());
  return step.status === 'failed' || step.status === 'cancelled' ? { is: 'unsent' } : undefined;
}

const phasesUnderWay: ReadonlySet<ProviderExecutionPhase> = new Set(['submitting', 'submitted', 'polling']);

const states: Readonly<Record<Exclude<ProviderExecutionPhase, 'failed'>, (order: JournalEntry) => PlainState>> = {
  prepared: () => 'unsent',
  submitting: () => 'ordered',
  submission_unknown: () => 'uncertain',
  submitted: () => 'ordered',
  polling: () => 'atWork',
  remote_succeeded: () => 'atWork',
  staging: () => 'atWork',
  staged: () => 'atWork',
  finalizing: () => 'atWork',
  committed: () => 'arrived',
  cancelled: () => 'givenUp',
  needs_attention: ({ errorCode, externalExecutionId }) =>
    externalExecutionId && explicitlyRecoverableAttentionCodes.has(errorCode) ? 'fetchable' : 'uncertain',
};

type PlainState = Exclude<OrderState['is'], 'refused'>;

function stateOfFailure({ errorCode, result }: JournalEntry): OrderState {
  if (unsentCodes.has(errorCode)) return { is: 'unsent' };
  if (lossCodes.has(errorCode)) return { is: 'expired' };
  const reasons = isRecord(result) && isTexts(result.reasons) ? result.reasons : [];
  return { is: 'refused', reasons: [...new Set(reasons)] };
}

const isTexts = list(text());
