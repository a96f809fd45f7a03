import { directVideoModels } from '../../shared/generation/direct-video-models.js';
import { generationModel } from '../../shared/generation/generation-interaction-fields.js';
import { DomainError } from '../kernel/domain-error.js';
import type { ProviderExecution } from '../providers/provider-execution.js';
import type { AmbrelCliExecuteInput } from '../tool-adapters/ambrel-cli-execute-contract.js';
import { fetchUndelivered } from '../tool-adapters/fetch-undelivered.js';
import type { DirectGenerationCall } from './direct-generation-call.js';

const toolKinds: Readonly<Record<string, DirectGenerationCall['kind']>> = {
  removebg: 'directRemoveBackground',
  expandimage: 'directExpandImage',
};

/** Fetches the newest order for a card that was paid for and did not arrive, whatever its user would order now. */
export function paidResultCall(
  targetNodeId: string,
  undelivered: readonly Pick<ProviderExecution, 'externalExecutionId' | 'input'>[],
): DirectGenerationCall {
  const ordered = undelivered[0]?.input as AmbrelCliExecuteInput | undefined;
  const input = ordered && fetchUndelivered(ordered, undelivered);
  if (!input) throw new DomainError('ambrel_resource_not_found', 'Nothing that was paid for is left to be fetched');
  const [command = ''] = ordered.args;
  const isVideo = directVideoModels.some((model) => model.command === command);
  const modelLabel = generationModel(command)?.label ?? command;
  return {
    kind: toolKinds[command] ?? (isVideo ? 'directGenerateVideo' : 'directGenerateImage'),
    targetNodeId,
    input,
    question: {
      title: `Fetch what ${modelLabel} has made?`,
      summary: 'It was paid for when it was ordered.',
      modelLabel,
      batch: 1,
      isPaid: true,
      isAgreed: true,
    },
  };
}
