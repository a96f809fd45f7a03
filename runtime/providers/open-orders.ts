import { cutText } from '../../platform/file-names.js';
import type { AgentRun } from '../../shared/contracts/agent-execution.js';
import type { OpenOrder } from '../../shared/contracts/application.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { ProviderExecution } from './provider-execution.js';
import type { LeftOrder, ProviderExecutionJournal } from './provider-execution-journal.js';

/** What pages hear of an order that has brought nothing yet. */
export function openOrderOf({ execution, targetNodeId }: LeftOrder): OpenOrder {
  return {
    id: execution.id,
    state: execution.externalExecutionId ? 'fetchable' : 'uncertain',
    ...(targetNodeId !== undefined && { targetNodeId }),
  };
}

/** What was paid for and can still be fetched, by canvas, in the words of the orders. */
export function paidResults(executions: Pick<ProviderExecutionJournal, 'listLeftOrders'>): Map<string, string[]> {
  const results = new Map<string, string[]>();
  for (const { vevaviId, execution } of executions.listLeftOrders()) {
    if (execution.externalExecutionId) {
      results.set(vevaviId, [...(results.get(vevaviId) ?? []), wishOf(execution)]);
    }
  }
  return results;
}

function wishOf({ input, provider }: ProviderExecution): string {
  const { args, title } = isRecord(input) ? input : {};
  const words = isTexts(args) ? args : [];
  const prompt = words.includes('--prompt') ? words[words.indexOf('--prompt') + 1] : undefined;
  return cutText(prompt || (typeof title === 'string' && title) || provider, 60);
}

/** Why the orders of a run have failed, in the words of the service. */
export function refusalsOf(
  executions: Pick<ProviderExecutionJournal, 'list'>,
  { status, steps }: Pick<AgentRun, 'status' | 'steps'>,
): string[] {
  const results = status === 'failed' ? steps.flatMap(({ id }) => executions.list(id)) : [];
  const reasons = results.flatMap(({ result }) => (isRecord(result) && isTexts(result.reasons) ? result.reasons : []));
  return [...new Set(reasons)];
}

const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((entry) => typeof entry === 'string');
