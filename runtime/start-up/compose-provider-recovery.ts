import type { AgentModelCredentials } from '../gateway/load-credentials.js';
import type { ModelCapabilityRegistry } from '../gateway/model-capabilities.js';
import {
  createProviderReconciliation,
  type ProviderReconciliation,
} from '../modules/provider-recovery/provider-execution-reconciliation.js';
import type { RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import type { StoreServices } from '../store/store-services.js';

/** Looks after pictures that were paid for before the last process ended. */
export function composeProviderRecovery(
  services: StoreServices,
  {
    credentials,
    models,
    publisher,
  }: {
    credentials: Pick<AgentModelCredentials, 'tovinVerifierModel'>;
    models: Pick<ModelCapabilityRegistry, 'modelOptions'>;
    publisher: Pick<RuntimeStatePublisher, 'publishAgentState' | 'notifyWorkspaceSnapshot'>;
  },
): ProviderReconciliation {
  return createProviderReconciliation({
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
    verifierModel: () => credentials.tovinVerifierModel,
    hasModelCatalog: () => models.modelOptions().length > 0,
    publishRuns: publisher.publishAgentState,
    publishCatalog: publisher.notifyWorkspaceSnapshot,
  });
}
