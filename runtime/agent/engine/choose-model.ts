import { resolveTovinAgentModel } from '../../../shared/agents/tovin-models.js';
import type { ProviderStatus } from '../../../shared/contracts/application.js';
import type { ThinkingLevel } from '../../../shared/contracts/foundation.js';
import type { AgentModelCredentials } from '../../gateway/load-credentials.js';
import { tovinModelThinkingConfiguration } from '../../gateway/tovin-models.js';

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
  const wishedLevel = wish.thinkingLevel ?? (stored.modelId === modelId ? stored.thinkingLevel : undefined);
  const { level } = tovinModelThinkingConfiguration(modelId, models, wishedLevel);
  return { modelId, ...(level && { thinkingLevel: level }) };
}
