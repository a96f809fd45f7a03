/*
 * Builds the part of the runtime that runs the agent and hands it back with the command handlers
 * that drive it. The approval service and the run coordinator come first, because the run engine,
 * the handlers and the path that stops work all share these two instances. One engine object then
 * serves new runs and queued ones that resume. Control comes back in through callbacks: those of
 * the approval handler execute an allowed tool, checkpoint its result and send `agent.resume`
 * through `handleCommand`.
 */
import { resolveTovinAgentModel } from '../../shared/agents/tovin-models.js';
import type { ProviderStatus } from '../../shared/contracts/application.js';
import { PiApprovalService } from '../agent/approvals/pi-approval-service.js';
import { abortPiAgent } from '../agent/engine/abort-pi-agent.js';
import { createEnsureSessionModel, type EnsureSessionModel } from '../agent/engine/ensure-session-model.js';
import { createExecutePiRun, type ExecutePiRun } from '../agent/engine/execute-pi-run.js';
import { createHandlePiSessionCommand } from '../agent/engine/handle-pi-session-command.js';
import { noteHeardTexts } from '../agent/engine/note-heard-texts.js';
import type { PiRunEngine } from '../agent/engine/pi-run-engine.js';
import { createResumePiRun } from '../agent/engine/resume-pi-run.js';
import { steerPiAgent } from '../agent/engine/steer-pi-agent.js';
import { takeUnheardTexts } from '../agent/engine/take-unheard-texts.js';
import { executeApprovedRuntimeTool } from '../agent/tools/execute-approved-runtime-tool.js';
import { checkpointInterruptedPiToolResult } from '../agent/transcripts/checkpoint-interrupted-pi-tool-result.js';
import { reconcileInterruptedApprovedPiToolCalls } from '../agent/transcripts/reconcile-interrupted-approved-pi-tool-calls.js';
import type { AmbrelCliService } from '../ambrel-cli/ambrel-cli-service.js';
import { createAgentCommandHandler } from '../commands/agent-command-handler.js';
import { createAgentLifecycleCommandHandler } from '../commands/agent-lifecycle-command-handler.js';
import { createApprovalCommandHandler } from '../commands/approval-command-handler.js';
import type { InstalledSkills } from '../commands/installed-skills.js';
import type { HandleCommand } from '../commands/runtime-command-dispatch.js';
import { stopWorkForLostCards } from '../commands/stop-work-for-lost-cards.js';
import type { RuntimeComponentUpdates } from '../components/runtime-component-updates.js';
import type { SessionMusicPackage } from '../components/session-music-package.js';
import type { AgentModelCredentials } from '../gateway/load-credentials.js';
import type { ModelCapabilityRegistry } from '../gateway/model-capabilities.js';
import type { RuntimeAuthTokenClient } from '../host-link/runtime-auth-token-client.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import type { TaskScope } from '../kernel/task-scope.js';
import { AgentRunCoordinator } from '../modules/agent-execution/application/agent-run-coordinator.js';
import type { ProviderReconciliation } from '../modules/provider-recovery/provider-execution-reconciliation.js';
import type { StructuredSkillScriptService } from '../modules/skill-runtime/structured-skill-script-service.js';
import type { RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import type { RuntimeToolComposition } from '../tool-tasks/runtime-tool-composition.js';
import type { CommandParts } from './compose-project-shell.js';
import type { RuntimeLaunchArguments } from './runtime-launch-arguments.js';
import type { WorkspaceRuntime } from './workspace-runtime.js';

/** What the entry has built before: the one argument of every composition function. */
export interface RuntimeParts extends CommandParts {
  launch: RuntimeLaunchArguments;
  credentials: AgentModelCredentials;
  providers: ProviderStatus;
  database: SQLiteConnection;
  workspace: WorkspaceRuntime;
  publisher: RuntimeStatePublisher;
  taskScope: TaskScope;
  /**
   * Approvals learn the account through it, and so does the catalog refresh after a sign-in.
   */
  authTokenClient: RuntimeAuthTokenClient;
  models: ModelCapabilityRegistry;
  /**
   * Its `durableTaskCoordinator` must be the one instance that runs, approved tools and card
   * commands use, or stopping would miss tasks that another one had started.
   */
  tools: RuntimeToolComposition;
  providerRecovery: ProviderReconciliation;
  /**
   * Absent where the application brings no runtimes for scripts, since `composeSkillScripts` then
   * gives `undefined`. The engine leaves the key out as well.
   */
  structuredSkillScripts?: StructuredSkillScriptService;
  ambrelCli: Pick<AmbrelCliService, 'run' | 'prepare'>;
  skills: InstalledSkills;
  componentUpdates: RuntimeComponentUpdates;
  musicPackageForSession(sessionId: string): SessionMusicPackage;
}

/**
 * Besides the handlers it exposes `runs` and `approvals`, because the card commands composed later
 * have to work with the same instances as the agent.
 */
export interface AgentEngine {
  approvals: PiApprovalService;
  runs: AgentRunCoordinator;
  executePiRun: ExecutePiRun;
  ensureSessionModel: EnsureSessionModel;
  /**
   * Without an argument the choice falls to `resolveTovinAgentModel`, which also gets the
   * configured model and the models on offer.
   */
  resolveModel(requestedModelId?: string): string;
  handlers: {
    agent: ReturnType<typeof createAgentCommandHandler>;
    approval: ReturnType<typeof createApprovalCommandHandler>;
    lifecycle: ReturnType<typeof createAgentLifecycleCommandHandler>;
  };
}

/** The user's answer to a question of before a restart lets the run go on through `handleCommand`, which may be bound later. */
export function composeAgentEngine(parts: RuntimeParts, handleCommand: HandleCommand): AgentEngine {
  const { credentials, providers, hostRuntimes, taskScope, workspace, publisher, authTokenClient, projectShell } =
    parts;
  const { repoRoot, artifactRoot, agentDataRoot, membershipPageUrl } = parts.launch;
  const { services } = workspace.store;
  // Taken off the publisher and called without it, so this method must not rely on `this`.
  const publishState = publisher.publishAgentState;
  const { durableTaskCoordinator: tasks } = parts.tools;
  // The same pair goes to the engine, to the check of a session's model and to session commands,
  // so that they judge a model by the same credentials and providers.
  const offer = { credentials, providers };
  const approvals = new PiApprovalService({
    services,
    publishState,
    onPhase: publisher.publishApprovalPhase,
    learnAccount: () => authTokenClient.learnAccount(),
  });
  // Runs live in `taskScope`, and the coordinator reaches the agent itself through `abort`. The
  // reason for a cancellation is read from the store's copy here, once.
  const runs = new AgentRunCoordinator({
    scope: taskScope,
    abort: (runId) => abortPiAgent(runId),
    options: { cancellationReason: services.conversationCopy('durable.agentStopped') },
  });
  const { cancelProviderRecovery } = parts.providerRecovery;
  // Both the loss of a card and the lifecycle commands stop work with this bundle, so a part added
  // for one of them reaches the other.
  const stopping = { services, runs, approvals, tasks, cancelProviderRecovery, publishState };
  // The stop is started but not awaited. By the time `reconsider` runs, only what
  // `stopWorkForLostCards` does before its first wait has happened, so it has to read the open
  // questions in that stretch.
  workspace.hearCanvasChanges(() => {
    // First, because only the open question says for which card a run was about to work.
    stopWorkForLostCards(stopping).catch((error) => {
      // Nobody awaits the promise, so its failure has to end here. Otherwise it would be an
      // unhandled rejection, which by default ends a Node.js process.
      console.error('[Agent Runtime] What was made for a deleted card is not stopped', error);
    });
    // Runs even if the stop fails later, since that failure arrives in the `catch` above and not
    // here.
    approvals.reconsider();
  });
  // Optional parts are spread in only when they exist, so a missing one leaves no key at all
  // instead of a key with `undefined`.
  const engine: PiRunEngine = {
    run: {
      services,
      credentials,
      hostRuntimes,
      ...(parts.nodeComponents && { nodeComponents: parts.nodeComponents }),
      ...(parts.structuredSkillScripts && { structuredSkillScripts: parts.structuredSkillScripts }),
      authTokenClient,
      projectShell,
      repoRoot,
      artifactRoot,
      agentDataRoot,
      ...(membershipPageUrl && { membershipPage: membershipPageUrl }),
      approvalRuntime: approvals,
      capabilityRuntime: tasks,
      ambrelCli: parts.ambrelCli,
      browserInteractions: parts.tools.browserInteractions,
      memoryDatabase: parts.database,
      notify: publisher.notify,
      publishLifecycleActivity: publisher.publishDurableAgentActivity,
    },
    // Runs go through the coordinator that `stopping` holds too. One started around it would be
    // unknown to the commands that stop runs.
    withRunController: (...run) => runs.run(...run),
    offer,
    publishState,
    musicPackageForSession: parts.musicPackageForSession,
  };
  // Whatever reads or writes transcripts below gets this one object, so checkpoints, repairs and
  // unheard texts concern the same data folder.
  const transcripts = { services, agentDataRoot };
  const ensureSessionModel = createEnsureSessionModel({ ...offer, services });
  const executePiRun = createExecutePiRun(engine);
  return {
    approvals,
    runs,
    executePiRun,
    ensureSessionModel,
    // The configured model and the list of models are read at each call, so a list replaced on
    // `providers` counts from the next call on.
    resolveModel: (requestedModelId) =>
      resolveTovinAgentModel(requestedModelId, credentials.tovinModel, providers.tovin.models),
    handlers: {
      agent: createAgentCommandHandler({
        services,
        executePiRun,
        publishState,
        defaultModelId: credentials.tovinModel,
        handleSessionCommand: createHandlePiSessionCommand({ services, offer, transcripts, executePiRun }),
        steerInput: steerPiAgent,
      }),
      approval: createApprovalCommandHandler({
        services,
        approvals,
        publisher,
        // Uses the same `tasks` as the engine, so an approved call lands where the calls of a run
        // do.
        executeApprovedTool: (call) => executeApprovedRuntimeTool({ capabilityRuntime: tasks, services }, call),
        checkpoint: (result) => checkpointInterruptedPiToolResult(result, transcripts),
        // The handlers cannot be called directly here: `composeCommandHandlers` needs the finished
        // engine before it can build the list. The way back therefore leads through
        // `handleCommand`, which must be bound by the time a user answers.
        resumeAgent: (sessionId, runId) => handleCommand({ type: 'agent.resume', sessionId, runId }),
      }),
      lifecycle: createAgentLifecycleCommandHandler({
        ...stopping,
        // The order counts: the transcript is repaired first, then the heard texts are noted from
        // it, and pages are told last so that they fetch the state after both. If one of the first
        // two throws, no snapshot goes out.
        reconcileInterrupted(sessionId, runId) {
          reconcileInterruptedApprovedPiToolCalls({ sessionId, runId }, transcripts);
          noteHeardTexts({ sessionId, runId }, transcripts);
          // Pages still show the tools at work that the stop has cut off, or that the user has only now allowed.
          publisher.notifySnapshot();
        },
        takeUnheardTexts: (sessionId, runId) => takeUnheardTexts({ sessionId, runId }, transcripts),
        resumeQueued: createResumePiRun(engine, ensureSessionModel),
      }),
    },
  };
}
