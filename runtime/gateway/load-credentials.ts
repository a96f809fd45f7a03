import { TOVIN_AGENT_DEFAULT_MODEL_ID } from '../../shared/agents/tovin-models.js';
import type { ProviderStatus } from '../../shared/contracts/application.js';

/** The models that are asked. No secrets: access tokens come from the host whenever one is needed. */
export interface AgentModelCredentials {
  readonly tovinModel: string;
  /** The catalog replaces it with the model that it names for pictures. */
  tovinVerifierModel: string;
}

export const loadCredentials = (env: NodeJS.ProcessEnv): AgentModelCredentials => ({
  tovinModel: env.TOVIN_AI_MODEL || TOVIN_AGENT_DEFAULT_MODEL_ID,
  tovinVerifierModel: env.TOVIN_AI_VERIFIER_MODEL || 'deepseek-v4-flash-vision-exp',
});

/** What pages know of the models before the first catalog. The process keeps this one record and renews its list. */
export function toProviderStatus({ tovinModel }: AgentModelCredentials): ProviderStatus {
  const label = 'Available after sign-in';
  return {
    tovin: { configured: true, model: tovinModel, models: [{ id: tovinModel, label: tovinModel }], label },
    ambrel: { configured: true, label },
  };
}
