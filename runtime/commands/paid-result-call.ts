import { directVideoModels } from '../../shared/generation/direct-video-models.js';
import { generationModel } from '../../shared/generation/generation-interaction-fields.js';
import { DomainError } from '../kernel/domain-error.js';
import type { LeftOrder } from '../providers/provider-execution-queries.js';
import {
  type AmbrelCliExecuteInput,
  normalizeAmbrelCliExecuteInput,
} from '../tool-adapters/ambrel-cli-execute-contract.js';
import type { DirectGenerationCall } from './direct-generation-call.js';

const toolKinds: Readonly<Record<string, DirectGenerationCall['kind']>> = {
  removebg: 'directRemoveBackground',
  expandimage: 'directExpandImage',
};

/** Fetches what was paid for and did not arrive, whatever the user would order now. */
export function paidResultCall(order: LeftOrder | undefined): DirectGenerationCall {
  const { externalExecutionId, input } = order?.execution ?? {};
  if (!externalExecutionId) throw new DomainError('ambrel_resource_not_found', 'This result is no longer to be had');
  // A damaged order says only under which id the result can be had. What its cards have become since does not matter.
  const { targetNodeId: _card, basis: _cards, ...ordered } = (input ?? {}) as Partial<AmbrelCliExecuteInput>;
  const targetNodeId = order?.targetNodeId;
  const [command = ''] = ordered.args ?? [];
  const isVideo = directVideoModels.some((model) => model.command === command);
  const modelLabel = generationModel(command)?.label ?? command;
  return {
    kind: toolKinds[command] ?? (isVideo ? 'directGenerateVideo' : 'directGenerateImage'),
    targetNodeId,
    input: normalizeAmbrelCliExecuteInput({
      ...ordered,
      mode: 'execute',
      args: ['status', externalExecutionId],
      assetVersionIds: [],
      ...(targetNodeId !== undefined && { targetNodeId }),
    }),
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
