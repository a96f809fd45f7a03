/*
 * Turns the outcome of each catalog refresh into as few messages as possible. A success puts the
 * models into the shared provider record and notifies pages if the serialized catalog differs from
 * the last one published. A failure is logged unless it repeats the last one logged, and the next
 * success reports the recovery. Both callbacks share the two remembered strings, so they belong to
 * one refresh loop.
 */
import type { ProviderStatus } from '../../shared/contracts/application.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { ModelCapabilityRegistry } from '../gateway/model-capabilities.js';
import { tovinModelOptionsWithThinkingFallback } from '../gateway/tovin-models.js';
import { CredentialError } from '../host-link/credential-error.js';

export interface ModelCatalogPublicationDependencies {
  registry: Pick<ModelCapabilityRegistry, 'modelOptions' | 'snapshot'>;
  providers: ProviderStatus;
  notifyProviderSnapshot(): void;
}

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
      // Set before the notification, so that whoever reads the record in response finds the new
      // models.
      providers.tovin.models = models;
      // Capabilities count too: a change in them alone notifies pages.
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
      // Until the user has signed in there is no catalog. The host asks for it then.
      if (error instanceof CredentialError && error.awaitsSignIn) {
        // Forgetting the earlier failure means that a later success reports no recovery.
        loggedFailure = '';
      } else if (failure !== loggedFailure) {
        loggedFailure = failure;
        console.warn(`[Model catalog] ${failure}; retrying in ${retryDelayMs}ms`);
      }
    },
  };
}

/**
 * Cuts after redacting, because the replacement can be longer than the credential and push the
 * text past the limit.
 */
const failureText = (error: unknown): string =>
  messageOf(error)
    .replace(/bearer\s+\S+/gi, 'Bearer [REDACTED]')
    .slice(0, maxFailureLength);
