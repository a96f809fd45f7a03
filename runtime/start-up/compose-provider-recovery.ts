/*
 * Brings paid work that an earlier process left open to an end, in two stages. The reconciliation
 * settles what the journal and the store can tell. If there is a CLI, a search in the background
 * then asks the service by key about orders whose fate is uncertain. What is found is published to
 * the active session.
 */
import type { AmbrelCliService } from '../ambrel-cli/ambrel-cli-service.js';
import type { AgentModelCredentials } from '../gateway/load-credentials.js';
import type { ModelCapabilityRegistry } from '../gateway/model-capabilities.js';
import { CredentialError } from '../host-link/credential-error.js';
import { activeSessionKey } from '../modules/conversation/session-selection.js';
import { createUncertainOrderSearch, type OrderByKey } from '../modules/provider-recovery/find-uncertain-orders.js';
import {
  createProviderReconciliation,
  type ProviderReconciliation,
} from '../modules/provider-recovery/provider-execution-reconciliation.js';
import type { ProviderExecution } from '../providers/provider-execution.js';
import type { RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import type { StoreServices } from '../store/store-services.js';
import { orderOfKey } from '../tool-adapters/ambrel-cli-execute-result.js';

/** Looks after pictures that were paid for before the last process ended. */
export function composeProviderRecovery(
  services: StoreServices,
  {
    credentials,
    models,
    publisher,
    ambrelCli,
  }: {
    credentials: Pick<AgentModelCredentials, 'tovinVerifierModel'>;
    models: Pick<ModelCapabilityRegistry, 'modelOptions'>;
    publisher: Pick<RuntimeStatePublisher, 'publishAgentState' | 'notifyWorkspaceSnapshot'>;
    ambrelCli?: Pick<AmbrelCliService, 'run'>;
  },
): ProviderReconciliation {
  const reconciliation = createProviderReconciliation({
    journal: services.providerExecutions,
    toolCalls: services.agentToolCallLifecycle,
    toolCallReads: services.agentToolCallReads,
    runUpdates: services.agentRunUpdates,
    approvals: services.agentApprovalGates,
    verification: services.artifactVerification,
    verifications: services.artifactVerifications,
    artifactManifests: services.artifactObjectManifestService,
    versions: services.artifactVersionReads,
    deliveries: services.piArtifactCollectionDelivery,
    timeline: services.conversationTimeline,
    conversationCopy: services.conversationCopy,
    workspaceCopy: services.workspaceCopy,
    // Read at each use through a function, as is the state of the catalog, which may still be
    // empty when this is composed.
    verifierModel: () => credentials.tovinVerifierModel,
    hasModelCatalog: () => models.modelOptions().length > 0,
    publishRuns: publisher.publishAgentState,
    publishCatalog: publisher.notifyWorkspaceSnapshot,
  });
  // Without a CLI nobody can be asked, so the plain reconciliation is returned and uncertain
  // orders stay as they are.
  if (!ambrelCli) return reconciliation;
  const findUncertainOrders = createUncertainOrderSearch({
    journal: services.providerExecutions,
    toolCallReads: services.agentToolCallReads,
    askByKey: (order) => askByKey(ambrelCli, order),
    // Publishes the session that is active when the order is found, which need not be the one that
    // placed it. With no active session nothing is published.
    onFound() {
      const sessionId = services.workspaceCatalog.getMetadata(activeSessionKey);
      if (sessionId) publisher.publishAgentState(sessionId);
    },
  });
  // Shared by all calls of the returned method, so that two searches never ask about the same
  // orders at once.
  let isSearching = false;
  return {
    ...reconciliation,
    // The search begins only after the reconciliation has succeeded. Callers wait for the first
    // stage alone, and a call during a running search does just that stage.
    async reconcileProviderExecutions() {
      await reconciliation.reconcileProviderExecutions();
      // Nobody waits for it, least of all the end of the runtime: each question takes as long as the service does.
      if (isSearching) return;
      isSearching = true;
      void findUncertainOrders()
        .catch((error) => console.warn('[Agent Runtime] Uncertain orders are asked for again later', error))
        .finally(() => {
          // Cleared after success and failure alike, or one failed search would keep all later
          // ones from starting.
          isSearching = false;
        });
    },
  };
}

/**
 * Gives one of three answers: an `executionId` if the order exists, `never placed` if the service
 * says so, and `undefined` if it remains open.
 */
async function askByKey(
  ambrelCli: Pick<AmbrelCliService, 'run'>,
  { sessionId, idempotencyKey, accountId }: ProviderExecution,
): Promise<OrderByKey> {
  // Asks with the key and the account of the original order, since another account may be signed
  // in by now.
  const args = ['status', '--key', idempotencyKey];
  try {
    const result = await ambrelCli.run({ sessionId, mode: 'inspect', args, accountId });
    const { executionId } = result;
    if (executionId) return { executionId };
    return orderOfKey(result) === 'never placed' ? 'never placed' : undefined;
  } catch (error) {
    // Until somebody signs in, nobody can be asked, which is no trouble.
    if (error instanceof CredentialError && error.awaitsSignIn) return undefined;
    // Other failures reach the `catch` of the search, which logs them and leaves the question for
    // a later round.
    throw error;
  }
}
