import type { ProviderStatus } from '../../shared/contracts/application.js';
import type { ModelCapabilityRegistry } from '../gateway/model-capabilities.js';
import { tovinModelOptionsWithThinkingFallback } from '../gateway/tovin-models.js';

export interface ModelCatalogPublicationDependencies {
  registry: Pick<ModelCapabilityRegistry, 'modelOptions' | 'snapshot'>;
  providers: ProviderStatus;
  notifyProviderSnapshot(): void;
}

/** Until the user has signed in there is no catalog, and nothing is wrong. The host asks for it after the sign-in. */
const missingSignIn =
  /Ambrel 登录已失效|请先登录 Ambrel|Ambrel (?:sign-in|authentication) (?:is required|has expired)|Ambrel authorization service has not started/;

const maxFailureLength = 300;

/** What pages and the log hear of each refresh of the model catalog: only what is new. */
export function createModelCatalogPublication({
  registry,
  providers,
  notifyProviderSnapshot,
}: ModelCatalogPublicationDependencies): {
  onSuccess(): void;
  onFailure(error: unknown, retryDelayMs: number): void;
} {
  let published = '';
  let loggedFailure = '';
  return {
    onSuccess() {
      const models = tovinModelOptionsWithThinkingFallback(registry.modelOptions());
      providers.tovin.models = models;
      const catalog = JSON.stringify({ models, capabilities: registry.snapshot() });
      if (catalog !== published) {
        published = catalog;
        notifyProviderSnapshot();
      }
      if (loggedFailure) console.log('[Model catalog] refresh recovered');
      loggedFailure = '';
    },
    onFailure(error, retryDelayMs) {
      const failure = failureText(error);
      if (missingSignIn.test(failure)) {
        loggedFailure = '';
      } else if (failure !== loggedFailure) {
        loggedFailure = failure;
        console.warn(`[Model catalog] ${failure}; retrying in ${retryDelayMs}ms`);
      }
    },
  };
}

const failureText = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error))
    .replace(/bearer\s+\S+/gi, 'Bearer [REDACTED]')
    .slice(0, maxFailureLength);
