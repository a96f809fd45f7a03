/*
 * Settles which model and thinking level a conversation runs with, from what is requested, what is
 * stored and what the gateway lists, and hands back the model.
 */
import { resolveTovinAgentModel } from '../../shared/agents/tovin-models.js';
import type { ProviderStatus } from '../../shared/contracts/application.js';
import type { EnsureSessionModel } from '../agent/engine/ensure-session-model.js';
import type { AgentModelCredentials } from '../gateway/load-credentials.js';
import { tovinModelThinkingConfiguration } from '../gateway/tovin-models.js';
import type { Services } from '../store/store-services.js';

export interface EnsureSessionModelDependencies {
  services: Services<'activeSessionQueries' | 'sessionSettings'>;
  credentials: AgentModelCredentials;
  providers: ProviderStatus;
}

/** Brings the model and the thinking level of a conversation in line with what the gateway offers. */
export function createEnsureSessionModel(dependencies: EnsureSessionModelDependencies): EnsureSessionModel {
  const { services, credentials, providers } = dependencies;
  return (sessionId, requestedModelId, requestedThinkingLevel) => {
    const { modelId: storedModelId, thinkingLevel: storedLevel } = services.activeSessionQueries.read(sessionId);
    // Read at each call, so that a list set on the provider status later is taken into account.
    const { models } = providers.tovin;
    const modelId = resolveTovinAgentModel(requestedModelId ?? storedModelId, credentials.tovinModel, models);
    // A stored level belongs to its stored model. If the model changes from A to B and no level is
    // requested, the wanted level is undefined and the configuration of B decides.
    const wantedLevel = requestedThinkingLevel ?? (storedModelId === modelId ? storedLevel : undefined);
    const { level } = tovinModelThinkingConfiguration(modelId, models, wantedLevel);
    if (modelId !== storedModelId || level !== storedLevel) {
      services.sessionSettings.setModel(sessionId, modelId, level);
    }
    // May differ from the requested model, so callers go on with this one.
    return modelId;
  };
}
