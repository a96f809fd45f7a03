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
  const known = findSameWish(input, undelivered);
  if (!known?.externalExecutionId) return undefined;
  return normalizeAmbrelCliExecuteInput({
    ...input,
    args: ['status', known.externalExecutionId],
    assetVersionIds: [],
  });
}

/** The first order for the same thing. Titles and the like do not change what is made. */
export function findSameWish<Order extends Pick<ProviderExecution, 'input'>>(
  input: AmbrelCliExecuteInput,
  orders: readonly Order[],
): Order | undefined {
  const wishOf = ({ args, assetVersionIds }: Partial<AmbrelCliExecuteInput> = {}) =>
    JSON.stringify([args, assetVersionIds]);
  const wish = wishOf(input);
  return orders.find((order) => wishOf(order.input as AmbrelCliExecuteInput | undefined) === wish);
}
