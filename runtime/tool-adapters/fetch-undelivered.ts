import type { ProviderExecution } from '../providers/provider-execution.js';
import { type AmbrelCliExecuteInput, normalizeAmbrelCliExecuteInput } from './ambrel-cli-execute-contract.js';

/**
 * Who asks for the same again gets what an earlier order has made and could not deliver, which costs nothing. `undefined`
 * when there is none, so that this is a new order.
 */
export function fetchUndelivered(
  input: AmbrelCliExecuteInput,
  undelivered: readonly Pick<ProviderExecution, 'externalExecutionId' | 'input'>[],
): AmbrelCliExecuteInput | undefined {
  const wishOf = ({ args, assetVersionIds }: AmbrelCliExecuteInput) => JSON.stringify([args, assetVersionIds]);
  const wish = wishOf(input);
  const known = undelivered.find((order) => wishOf(order.input as AmbrelCliExecuteInput) === wish);
  if (!known?.externalExecutionId) return undefined;
  return normalizeAmbrelCliExecuteInput({
    ...input,
    args: ['status', known.externalExecutionId],
    assetVersionIds: [],
  });
}
