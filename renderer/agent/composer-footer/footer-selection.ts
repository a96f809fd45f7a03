/*
 * Works out which model and thinking level to show for a conversation, given what the provider
 * offers now. The model is settled first, because the level is checked against that model's own
 * list.
 */
import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { ModelOption, ProviderStatus } from '../../../shared/contracts/application.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { SessionSummary } from '../../../shared/contracts/workspace.js';

export interface FooterSelection {
  model: string;
  /** A model that does not think has none. */
  thinkingLevel?: ThinkingLevel;
}

export function modelOptions({ tovin }: ProviderStatus): ModelOption[] {
  // With an empty list the provider's current model becomes the single entry, labelled by its id
  // and without thinking levels.
  return tovin.models.length ? tovin.models : [{ id: tovin.model, label: tovin.model }];
}

/** What the conversation is set to, as far as it can still be had. */
export function footerSelection(
  { modelId, thinkingLevel }: Pick<SessionSummary, 'modelId' | 'thinkingLevel'>,
  providers: ProviderStatus,
): FooterSelection {
  const options = modelOptions(providers);
  const model = resolveTovinAgentModel(modelId, providers.tovin.model, options);
  const thinking = options.find(({ id }) => id === model)?.thinking;
  if (!thinking) return { model };
  // A missing level, or one that this model does not list, gives way to the model's default.
  const isSupported = thinkingLevel && thinking.supportedLevels.includes(thinkingLevel);
  return { model, thinkingLevel: isSupported ? thinkingLevel : thinking.defaultLevel };
}
