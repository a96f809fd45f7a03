import type { AgentRun, CardOrder } from '../../shared/contracts/agent-execution.js';
import type { OpenOrder } from '../../shared/contracts/application.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { LeftOrder, ProviderExecutionJournal } from './provider-execution-journal.js';

/** What pages hear of an order that has brought nothing yet. */
export function openOrderOf({ execution, targetNodeId }: LeftOrder): OpenOrder {
  return {
    state: execution.externalExecutionId ? 'fetchable' : 'uncertain',
    ...(targetNodeId !== undefined && { targetNodeId }),
  };
}

/** Why the orders of a run have failed, in the words of the service; nothing when it has not said so. */
export function describeCardOrder(
  executions: Pick<ProviderExecutionJournal, 'list'>,
  { status, steps }: Pick<AgentRun, 'status' | 'steps'>,
): CardOrder | undefined {
  const results = status === 'failed' ? steps.flatMap(({ id }) => executions.list(id)) : [];
  const reasons = results.flatMap(({ result }) => (isRecord(result) && isTexts(result.reasons) ? result.reasons : []));
  return reasons.length > 0 ? { reasons: [...new Set(reasons)] } : undefined;
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((entry) => typeof entry === 'string');
