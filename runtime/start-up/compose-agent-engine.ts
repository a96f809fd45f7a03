import { resolveTovinAgentModel } from '../../shared/agents/tovin-models.js';
import type { ProviderStatus } from '../../shared/contracts/application.js';
import type { PiApprovalService } from '../agent/approvals/pi-approval-service.js';
import type { EnsureSessionModel } from '../agent/engine/ensure-session-model.js';
import type { ExecutePiRun } from '../agent/engine/execute-pi-run.js';
import type { InstalledSkills } from '../commands/installed-skills.js';
import type { HandleCommand } from '../commands/runtime-command-dispatch.js';
import type { RuntimeComponentUpdates } from '../components/runtime-component-updates.js';
import type { SessionMusicPackage } from '../components/session-music-package.js';
import type { AgentModelCredentials } from '../gateway/load-credentials.js';
import type { ModelCapabilityRegistry } from '../gateway/model-capabilities.js';
import type { RuntimeAuthTokenClient } from '../host-link/runtime-auth-token-client.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { TaskScope } from '../kernel/task-scope.js';
import { AgentRunCoordinator } from '../modules/agent-execution/application/agent-run-coordinator.js';
import type { ProjectShellService } from '../project-tools/project-shell.js';
import type { RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import { notBuiltYet, standIn } from '../store/store-context.js';
import type { RuntimeToolComposition } from '../tool-tasks/runtime-tool-composition.js';
import { createEnsureSessionModel } from './ensure-session-model.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';
import type { WorkspaceRuntime } from './workspace-runtime.js';

/** What the entry has built before: the one argument of every composition function. */
export interface RuntimeParts {
  launch: RuntimeLaunchArguments;
  credentials: AgentModelCredentials;
  providers: ProviderStatus;
  database: SQLiteConnection;
  workspace: WorkspaceRuntime;
  publisher: RuntimeStatePublisher;
  taskScope: TaskScope;
  authTokenClient: RuntimeAuthTokenClient;
  models: ModelCapabilityRegistry;
  projectShell: ProjectShellService;
  tools: RuntimeToolComposition;
  skills: InstalledSkills;
  componentUpdates: RuntimeComponentUpdates;
  musicPackageForSession(sessionId: string): SessionMusicPackage;
}

export interface AgentEngine {
  approvals: PiApprovalService;
  runs: AgentRunCoordinator;
  executePiRun: ExecutePiRun;
  ensureSessionModel: EnsureSessionModel;
  resolveModel(requestedModelId?: string): string;
}

/** The commands of the agent resume runs through `handleCommand`, which may be bound later. */
export function composeAgentEngine(parts: RuntimeParts, _handleCommand: HandleCommand): AgentEngine {
  const { credentials, providers, taskScope, workspace } = parts;
  const { services } = workspace.store;
  return {
    approvals: standIn<PiApprovalService>('PiApprovalService', { cancelRun: () => {}, close: () => {} }),
    runs: new AgentRunCoordinator({
      scope: taskScope,
      // No session of the engine can be open yet.
      abort: () => false,
      options: { cancellationReason: services.conversationCopy('durable.agentStopped') },
    }),
    executePiRun: async () => notBuiltYet('Running the agent'),
    ensureSessionModel: createEnsureSessionModel({ services, credentials, providers }),
    resolveModel: (requestedModelId) =>
      resolveTovinAgentModel(requestedModelId, credentials.tovinModel, providers.tovin.models),
  };
}
