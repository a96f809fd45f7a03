import { defineRuntimeModuleManifest, type RuntimeModuleManifest } from './module-manifest.js';

export interface RuntimeModuleContract {
  readonly id: string;
  readonly name: string;
  readonly kind: 'kernel' | 'core-domain' | 'supporting-domain' | 'generic-domain' | 'projection';
  readonly maturity: 'active' | 'transitional' | 'planned';
  readonly targetDirectory: string;
  /** A folder name kept for compatibility; new modules never get one. */
  readonly currentDirectory?: string;
  /** The concepts that this module alone decides about. */
  readonly owns: readonly string[];
  /** What other modules may call; everything else in the module is private. */
  readonly publicContracts: readonly string[];
  readonly synchronousDependencies: readonly string[];
  readonly integrationEvents: readonly string[];
  readonly subscribedIntegrationEvents?: readonly string[];
}

/** Raised with every change of the table. */
export const runtimeModuleContractVersion = 80;

/**
 * A plan of the domain, for tools that draw or compare it: which module decides about what, and which others it may ask. Most
 * names in it are those of concepts, not of types. The folders that there are, and which may import which, stand in
 * `tools/room-rules.mjs`, which every check compares with the code.
 */
export const runtimeModuleContracts: readonly RuntimeModuleContract[] = [
  {
    id: 'kernel',
    name: 'Runtime Kernel',
    kind: 'kernel',
    maturity: 'active',
    targetDirectory: 'kernel',
    owns: [
      'typed identity',
      'clock',
      'result and domain error',
      'unit of work',
      'task scope',
      'domain event envelope',
      'transactional outbox contract',
    ],
    publicContracts: [
      'TypedId',
      'Clock',
      'DomainError',
      'Result',
      'AggregateRevision',
      'UnitOfWork',
      'FilesystemCheckpoint',
      'TaskScope',
      'RuntimeModuleManifest',
      'DomainEvent',
      'DomainEventOutbox',
      'TransactionalDomainEventService',
    ],
    synchronousDependencies: [],
    integrationEvents: [],
  },
  {
    id: 'workspace',
    name: 'Workspace',
    kind: 'core-domain',
    maturity: 'active',
    targetDirectory: 'workspace',
    currentDirectory: 'workspace',
    owns: ['project', 'project folder binding', 'vevavi catalog', 'project package projection', 'path operation'],
    publicContracts: [
      'WorkspaceUseCases',
      'WorkspaceProjectUseCases',
      'WorkspaceVevaviCatalogUseCases',
      'WorkspaceMaintenanceUseCases',
      'ProjectWorkspaceQueryContract',
      'WorkspaceProjectDeletionInspection',
      'WorkspaceSessionRetentionParticipant',
      'WorkspaceSessionRetentionPort',
      'WorkspaceSessionCreationPort',
      'WorkspaceSessionActivationPort',
      'WorkspaceVevaviRuntimePort',
      'ProjectPackageProjectionContract',
    ],
    synchronousDependencies: ['kernel'],
    integrationEvents: ['ProjectCreated', 'ProjectDeleted', 'ProjectFolderBindingChanged'],
  },
  {
    id: 'vevavi',
    name: 'Vevavi',
    kind: 'core-domain',
    maturity: 'active',
    targetDirectory: 'vevavi',
    currentDirectory: 'vevavi',
    owns: ['vevavi document', 'node', 'node revision', 'edge', 'group', 'vevavi revision', 'fragment'],
    publicContracts: ['VevaviUseCases', 'VevaviQueryContract', 'VevaviDocumentDelta'],
    synchronousDependencies: ['kernel', 'workspace', 'artifact'],
    integrationEvents: ['VevaviDocumentChanged', 'VevaviNodeRevisionSelected', 'VevaviProjectionRequested'],
  },
  {
    id: 'conversation',
    name: 'Conversation',
    kind: 'core-domain',
    maturity: 'active',
    targetDirectory: 'conversation',
    currentDirectory: 'conversation',
    owns: ['session', 'message', 'session transcript'],
    publicContracts: [
      'ConversationUseCases',
      'ConversationSessionUseCases',
      'ConversationSessionSettingsUseCases',
      'ConversationTimelineUseCases',
      'ConversationSessionContract',
      'ConversationTimelineContract',
      'TranscriptContract',
      'SessionTranscriptUseCases',
    ],
    synchronousDependencies: ['kernel', 'workspace', 'vevavi'],
    integrationEvents: ['SessionCreated', 'MessageAppended', 'SessionTranscriptChanged'],
  },
  {
    id: 'agent-execution',
    name: 'Agent Execution',
    kind: 'core-domain',
    maturity: 'active',
    targetDirectory: 'agent-execution',
    currentDirectory: 'agent-execution',
    owns: [
      'agent run',
      'agent turn',
      'agent tool call',
      'agent user interaction',
      'run steering input',
      'agent activity',
      'attention item',
    ],
    publicContracts: [
      'AgentRunContract',
      'AgentKernelPort',
      'AgentInputUseCases',
      'AgentExecutionUseCases',
      'AgentActivityContract',
      'AgentActivityRuntimeEvent',
    ],
    synchronousDependencies: ['kernel', 'conversation', 'vevavi', 'artifact', 'durable-task', 'capability-security'],
    integrationEvents: ['AgentRunStarted', 'AgentRunCompleted', 'AgentRunFailed', 'AgentAttentionRequired'],
  },
  {
    id: 'artifact',
    name: 'Artifact and Material Library',
    kind: 'core-domain',
    maturity: 'transitional',
    targetDirectory: 'artifact',
    currentDirectory: 'assets',
    owns: ['artifact family', 'artifact version', 'asset', 'asset version', 'lineage', 'verification', 'delivery'],
    publicContracts: [
      'AssetFabricGateway',
      'AssetFabricProjectDeletionPlan',
      'ArtifactUseCases',
      'ArtifactQueryUseCases',
      'MaterialLibraryUseCases',
      'ArtifactVersionUseCases',
      'ArtifactCatalogReadUseCases',
      'RuntimeAssetAccessUseCases',
      'ArtifactDeliveryReplayQuery',
      'ArtifactMutationEffectUseCases',
      'ArtifactManifestUseCases',
      'ArtifactDeliveryUseCases',
      'ProjectFileDeliveryUseCases',
      'ArtifactPublicationUseCases',
      'ArtifactVerificationUseCases',
      'ArtifactVerificationFactory',
      'ArtifactVerificationGate',
    ],
    synchronousDependencies: ['kernel', 'workspace'],
    integrationEvents: ['ArtifactPublished', 'ArtifactVerified', 'ArtifactDeliveryChanged'],
  },
  {
    id: 'durable-task',
    name: 'Durable Task Runtime',
    kind: 'supporting-domain',
    maturity: 'active',
    targetDirectory: 'durable-task',
    owns: ['task definition', 'durable task', 'task item', 'task attempt', 'resource lease'],
    publicContracts: ['DurableTaskScheduler', 'DurableTaskSchedulerPort', 'DurableTaskSpecV1'],
    synchronousDependencies: ['kernel', 'capability-security'],
    integrationEvents: ['DurableTaskStateChanged', 'TaskAttemptFinished'],
  },
  {
    id: 'capability-security',
    name: 'Capability and Security',
    kind: 'supporting-domain',
    maturity: 'transitional',
    targetDirectory: 'capability-security',
    currentDirectory: 'capability-runtime',
    owns: ['capability definition', 'tool receipt', 'effect', 'approval', 'grant', 'sandbox policy'],
    publicContracts: ['CapabilityPackageContract', 'CapabilityGateway', 'PolicyDecisionContract'],
    synchronousDependencies: ['kernel', 'identity-entitlement'],
    integrationEvents: ['CapabilityInvocationCommitted', 'ApprovalRequested', 'ToolReceiptChanged'],
  },
  {
    id: 'skill-runtime',
    name: 'Skill Runtime',
    kind: 'supporting-domain',
    maturity: 'active',
    targetDirectory: 'skill-runtime',
    currentDirectory: 'skill-runtime',
    owns: [
      'bundled Node and Python runtimes',
      'structured Skill script execution',
      'per-Skill dependency environment convention',
    ],
    publicContracts: ['StructuredSkillScriptContract'],
    synchronousDependencies: ['kernel'],
    integrationEvents: [],
  },
  {
    id: 'identity-entitlement',
    name: 'Identity and Entitlement',
    kind: 'generic-domain',
    maturity: 'planned',
    targetDirectory: 'identity-entitlement',
    owns: ['account principal snapshot', 'credential slot', 'entitlement snapshot', 'distribution identity'],
    publicContracts: ['PrincipalContract', 'CredentialBrokerPort', 'EntitlementContract'],
    synchronousDependencies: ['kernel'],
    integrationEvents: ['PrincipalChanged', 'EntitlementChanged'],
  },
  {
    id: 'app-migration',
    name: 'App Lifecycle and Migration',
    kind: 'generic-domain',
    maturity: 'active',
    targetDirectory: 'app-migration',
    currentDirectory: 'app-migration',
    owns: ['compatibility manifest', 'migration descriptor', 'upgrade plan', 'upgrade run', 'backup set'],
    publicContracts: ['CompatibilityManifestContract', 'MigrationRegistryContract', 'UpgradeCoordinatorContract'],
    synchronousDependencies: ['kernel'],
    integrationEvents: ['UpgradeStarted', 'UpgradeStepCompleted', 'UpgradeFailed', 'UpgradeCompleted'],
  },
  {
    id: 'read-models',
    name: 'Read Models',
    kind: 'projection',
    maturity: 'transitional',
    targetDirectory: 'read-models',
    owns: ['workspace projection', 'vevavi projection', 'session projection', 'run projection', 'library projection'],
    publicContracts: [
      'RevisionedDeltaContract',
      'ProjectionCheckpointContract',
      'CommittedEventProjection',
      'ActiveSessionQueryContract',
      'ActiveWorkspaceQueryContract',
      'ActiveWorkspaceDeltaContract',
      'ApplicationSnapshotQueryContract',
      'WorkspaceCatalogQueryContract',
      'WorkspaceCatalogProjection',
      'WorkspaceCatalogDeltaContract',
      'ConversationSessionQueryContract',
      'ConversationSessionDeltaContract',
      'AgentRunDeltaContract',
      'MaterialLibraryQueryContract',
    ],
    synchronousDependencies: ['kernel'],
    integrationEvents: [],
    subscribedIntegrationEvents: ['MessageAppended'],
  },
];

export const runtimeModuleManifests: readonly RuntimeModuleManifest[] = Object.freeze(
  runtimeModuleContracts.map(({ id, synchronousDependencies }) =>
    defineRuntimeModuleManifest({ id, version: runtimeModuleContractVersion, dependencies: synchronousDependencies }),
  ),
);
