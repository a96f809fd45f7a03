import { cutText } from '../../platform/file-names.js';
import type { OpenOrder } from '../../shared/contracts/application.js';
import { list, text } from '../../shared/contracts/value-tests.js';
import { isRecord } from '../../shared/values/is-record.js';
import type { ProviderExecution } from './provider-execution.js';
import type { LeftOrder, ProviderExecutionQueries } from './provider-execution-queries.js';

/** What pages hear of an order that has brought nothing yet. */
export function openOrderOf({ execution, targetNodeId }: LeftOrder): OpenOrder {
  return {
    id: execution.id,
    state: execution.externalExecutionId ? 'fetchable' : 'uncertain',
    stepId: execution.agentToolCallId,
    ...(targetNodeId !== undefined && { targetNodeId }),
  };
}

/** What was paid for and can still be fetched, by canvas, in the words of the orders. */
export function paidResults(executions: Pick<ProviderExecutionQueries, 'listLeftOrders'>): Map<string, string[]> {
  const results = new Map<string, string[]>();
  for (const { vevaviId, execution } of executions.listLeftOrders()) {
    if (execution.externalExecutionId) {
      results.set(vevaviId, [...(results.get(vevaviId) ?? []), wishOf(execution)]);
    }
  }
  return results;
}

/** The beginning of what the user or the agent has written of it. */
export function wishOf({ input, provider }: Pick<ProviderExecution, 'input' | 'provider'>): string {
  const { args, title } = isRecord(input) ? input : {};
  const { prompt } = splitArguments(args);
  return cutText(prompt || (typeof title === 'string' && title) || provider, 60);
}

/** What an order with the same settings has taken last time. */
export function lastPointsOf(
  executions: Pick<ProviderExecutionQueries, 'listDelivered'>,
  args: readonly string[],
): number | undefined {
  const isMaterial = (arg = '') => arg.startsWith('{{asset:');
  const settingsOf = (ordered: unknown) =>
    splitArguments(ordered)
      .settings.filter((arg, index, all) => !isMaterial(arg) && !isMaterial(all[index + 1]))
      .join('\0');
  const settings = settingsOf(args);
  const same = executions.listDelivered().find(({ input }) => isRecord(input) && settingsOf(input.args) === settings);
  const points = isRecord(same?.result) ? same.result.powerPointsConsumption : undefined;
  return typeof points === 'number' ? points : undefined;
}

function splitArguments(args: unknown): { prompt?: string; settings: readonly string[] } {
  if (!isTexts(args)) return { settings: [] };
  const place = args.indexOf('--prompt');
  return place < 0 ? { settings: args } : { prompt: args[place + 1], settings: args.toSpliced(place, 2) };
}

const isTexts = list(text());
