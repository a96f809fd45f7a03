import type { AmbrelCliService } from '../../ambrel-cli/ambrel-cli-service.js';
import type { Services } from '../../store/store-services.js';
import type { AmbrelCliExecuteInput } from '../../tool-adapters/ambrel-cli-execute-contract.js';

export interface OrderPreparation {
  sessionId: string;
  ambrelCli: Pick<AmbrelCliService, 'prepare'>;
  services: Services<'materialLibrary'>;
}

/** While the user reads the question, all is made ready that costs nothing. Gives what ends that again. */
export const prepareOrder = (
  { sessionId, ambrelCli, services }: OrderPreparation,
  { args, cwdId, timeoutMs, assetVersionIds }: AmbrelCliExecuteInput,
): (() => void) =>
  ambrelCli.prepare({ sessionId, mode: 'execute', args, cwdId, timeoutMs }, () =>
    assetVersionIds.map((id) => services.materialLibrary.resolveAccess(sessionId, id)),
  );
