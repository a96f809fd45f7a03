import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { ProviderStatus } from '../../../shared/contracts/application.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { AgentModelCredentials } from '../../gateway/load-credentials.js';
import { thinkingLevelsOf, tovinModelThinkingConfiguration } from '../../gateway/tovin-models.js';

export interface ModelChoice {
  modelId: string;
  /** Nothing for a model that does not think. */
  thinkingLevel?: ThinkingLevel;
}

/** What the gateway offers now; the list is renewed while the process lives. */
export interface ModelOffer {
  credentials: Pick<AgentModelCredentials, 'tovinModel'>;
  providers: ProviderStatus;
}

/** The wished model or the one that takes its place. The stored level holds only for the model that it was chosen for. */
export function chooseModel(
  { credentials, providers }: ModelOffer,
  wish: Partial<ModelChoice>,
  stored: Partial<ModelChoice>,
): ModelChoice {
  const { models = [] } = providers.tovin;
  const modelId = resolveTovinAgentModel(wish.modelId, credentials.tovinModel, models);
  if (!modelId || modelId.length > 200) throw new Error('Selected model is invalid');
  const storedLevel = stored.modelId === modelId ? stored.thinkingLevel : undefined;
  // A level that the catalog has dropped since must not keep the conversation from going on. One that is asked for now
  // is refused.
  const isOffered = storedLevel && thinkingLevelsOf(modelId, models).includes(storedLevel);
  const { level } = tovinModelThinkingConfiguration(
    modelId,
    models,
    wish.thinkingLevel ?? (isOffered ? storedLevel : undefined),
  );
  return { modelId, ...(level && { thinkingLevel: level }) };
}
