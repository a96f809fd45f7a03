/*
 * Builds the services that create, update, cancel, complete and recover agent runs, together with
 * the repositories under them. The repositories come first, all on the database of the context,
 * and are gathered with the shared conversation services in one object, which each service then
 * receives. Services therefore work on the same repository instances and not on copies of their
 * own. Four of those repositories are returned beside the services for other wirings to use.
 * Nothing is kept in the module, so each call gives a separate set.
 */
import { AgentActivityEventService } from '../modules/agent-execution/application/agent-activity-event-service.js';
import { AgentApprovalGates } from '../modules/agent-execution/application/agent-approval-gates.js';
import { AgentApprovalService } from '../modules/agent-execution/application/agent-approval-service.js';
import { AgentInputService } from '../modules/agent-execution/application/agent-input-service.js';
import { AgentRunCancellationService } from '../modules/agent-execution/application/agent-run-cancellation-service.js';
import { AgentRunCleanupFailureService } from '../modules/agent-execution/application/agent-run-cleanup-failure-service.js';
import { AgentRunCompletionService } from '../modules/agent-execution/application/agent-run-completion-service.js';
import { AgentRunCreationService } from '../modules/agent-execution/application/agent-run-creation-service.js';
import { AgentRunReadService } from '../modules/agent-execution/application/agent-run-read-service.js';
import { AgentRunUpdateService } from '../modules/agent-execution/application/agent-run-update-service.js';
import { AgentToolBatchItems } from '../modules/agent-execution/application/agent-tool-batch-items.js';
import { AgentToolBatchService } from '../modules/agent-execution/application/agent-tool-batch-service.js';
import { AgentToolCallLifecycleService } from '../modules/agent-execution/application/agent-tool-call-lifecycle-service.js';
import { DurableTaskProjectionService } from '../modules/agent-execution/application/durable-task-projection-service.js';
import { PiAmbrelExecutionObservationService } from '../modules/agent-execution/application/pi-ambrel-execution-observation-service.js';
import { RuntimeRecoveryService } from '../modules/agent-execution/application/runtime-recovery-service.js';
import { UnprovenTaskQuestions } from '../modules/agent-execution/application/unproven-task-questions.js';
import type { AgentApprovalRepository } from '../modules/agent-execution/ports/agent-approval-repository.js';
import type { AgentRunRepository } from '../modules/agent-execution/ports/agent-run-repository.js';
import type {
  AgentToolCallReadRepository,
  AgentToolCallWriteRepository,
} from '../modules/agent-execution/ports/agent-tool-call-repository.js';
import { SQLiteAgentActivityEventRepository } from '../modules/agent-execution/sqlite/sqlite-agent-activity-event-repository.js';
import { SQLiteAgentApprovalRepository } from '../modules/agent-execution/sqlite/sqlite-agent-approval-repository.js';
import { SQLiteAgentInputRepository } from '../modules/agent-execution/sqlite/sqlite-agent-input-repository.js';
import { SQLiteAgentRunCancellationRepository } from '../modules/agent-execution/sqlite/sqlite-agent-run-cancellation-repository.js';
import { SQLiteAgentRunReadRepository } from '../modules/agent-execution/sqlite/sqlite-agent-run-read-repository.js';
import { SQLiteAgentRunRepository } from '../modules/agent-execution/sqlite/sqlite-agent-run-repository.js';
import { SQLiteAgentToolBatchRepository } from '../modules/agent-execution/sqlite/sqlite-agent-tool-batch-repository.js';
import { SQLiteAgentToolCallReadRepository } from '../modules/agent-execution/sqlite/sqlite-agent-tool-call-read-repository.js';
import { SQLiteAgentToolCallWriteRepository } from '../modules/agent-execution/sqlite/sqlite-agent-tool-call-write-repository.js';
import { SQLiteDurableTaskProjectionRepository } from '../modules/agent-execution/sqlite/sqlite-durable-task-projection-repository.js';
import { SQLitePiAmbrelExecutionObservationRepository } from '../modules/agent-execution/sqlite/sqlite-pi-ambrel-execution-observation-repository.js';
import { SQLiteRuntimeRecoveryRepository } from '../modules/agent-execution/sqlite/sqlite-runtime-recovery-repository.js';
import { SQLiteUnprovenTaskRepository } from '../modules/agent-execution/sqlite/sqlite-unproven-task-repository.js';
import { SQLiteDurableTaskFenceRepository } from '../modules/durable-task/sqlite-durable-task-fence-repository.js';
import type { AssetFoundationServices } from './asset-foundation-wiring.js';
import type { AssetServices } from './asset-wiring.js';
import type { ConversationServices } from './conversation-wiring.js';
import type { StoreContext } from './store-context.js';
import type { StoreFoundation } from './store-services.js';
import type { VevaviDocumentServices } from './vevavi-document-wiring.js';
import type { VevaviFileServices } from './vevavi-file-wiring.js';
import { createVevaviHost } from './vevavi-host.js';
import type { WorkspaceServices } from './workspace-wiring.js';

/**
 * The first group holds the services by their classes. The return type of wireAgentExecution is
 * this interface, so a service added here but not built there fails to compile.
 */
export interface AgentExecutionServices {
  agentRunCreation: AgentRunCreationService;
  agentRunReads: AgentRunReadService;
  agentRunUpdates: AgentRunUpdateService;
  agentRunCancellationService: AgentRunCancellationService;
  agentRunCompletionService: AgentRunCompletionService;
  agentRunCleanupFailures: AgentRunCleanupFailureService;
  agentToolCallLifecycle: AgentToolCallLifecycleService;
  agentToolBatchService: AgentToolBatchService;
  agentToolBatchItems: AgentToolBatchItems;
  agentInputs: AgentInputService;
  agentActivityEvents: AgentActivityEventService;
  agentApprovalService: AgentApprovalService;
  agentApprovalGates: AgentApprovalGates;
  durableTaskProjections: DurableTaskProjectionService;
  runtimeRecovery: RuntimeRecoveryService;
  unprovenTaskQuestions: UnprovenTaskQuestions;
  piAmbrelExecutionObservations: PiAmbrelExecutionObservationService;

  /**
   * These four are typed by their ports and not by the SQLite classes, so users depend on the
   * contract alone. They are the very instances the services above work with. The asset
   * foundations look up tool calls through agentToolCallReads by this name, at the time of a call,
   * because this wiring runs after theirs.
   */
  agentRuns: AgentRunRepository;
  agentToolCallReads: AgentToolCallReadRepository;
  agentToolCallWrites: AgentToolCallWriteRepository;
  agentApprovals: AgentApprovalRepository;
}

/**
 * The type of built names seven groups, which fixes the order of the wiring: each of them has to
 * exist before this is called. The body itself reads six members of it: unitOfWork,
 * conversationCopy, conversationTimeline, sessionSettings, sessions and vevaviDocumentIdentity.
 * The test of this wiring leans on that and supplies little more, so reading a further member here
 * means adding it there too.
 */
export function wireAgentExecution(
  context: StoreContext,
  built: StoreFoundation &
    AssetFoundationServices &
    ConversationServices &
    WorkspaceServices &
    VevaviDocumentServices &
    VevaviFileServices &
    AssetServices,
): AgentExecutionServices {
  // One connection serves every repository below. A repository on a connection of its own would
  // stand outside a transaction that is open on this one, and would not see its uncommitted
  // writes.
  const { database, now, createId } = context;
  // The names on the left of deps are a contract: a service picks its dependencies by them, so
  // renaming one here means renaming it in each service that asks for it. Passing the whole object
  // compiles although a service names fewer members, because TypeScript refuses surplus properties
  // on fresh literals and not on a variable. The repository for tool call writes also takes copy,
  // as a function and not as finished text, so that wording can be chosen when a row is written.
  const { unitOfWork, conversationCopy: copy, conversationTimeline, sessionSettings, sessions } = built;
  // Every service takes from it what it names.
  const deps = {
    unitOfWork,
    copy,
    conversationTimeline,
    sessionSettings,
    sessions,
    now,
    createId,
    identity: built.vevaviDocumentIdentity,
    operationNodes: createVevaviHost(context),
    runs: new SQLiteAgentRunRepository(database),
    runReads: new SQLiteAgentRunReadRepository(database),
    toolCallReads: new SQLiteAgentToolCallReadRepository(database),
    toolCallWrites: new SQLiteAgentToolCallWriteRepository(database, copy),
    inputs: new SQLiteAgentInputRepository(database),
    events: new SQLiteAgentActivityEventRepository(database),
    toolBatches: new SQLiteAgentToolBatchRepository(database),
    approvals: new SQLiteAgentApprovalRepository(database),
    cancellations: new SQLiteAgentRunCancellationRepository(database),
    recovery: new SQLiteRuntimeRecoveryRepository(database),
    projections: new SQLiteDurableTaskProjectionRepository(database),
    bindings: new SQLiteDurableTaskFenceRepository(database),
    observations: new SQLitePiAmbrelExecutionObservationRepository(database),
    unprovenTasks: new SQLiteUnprovenTaskRepository(database),
  };
  // Built ahead of the others because it is used twice: it is returned under its own name and
  // serves as the checkpoints of the unproven task questions. Both have to be the same instance,
  // or the questions would work with a batch service that no one else holds.
  const agentToolBatchService = new AgentToolBatchService(deps);
  // Apart from those checkpoints, no service here is handed another one, so the entries can change
  // places freely. What they share is what deps holds: creation and cancellation, for example,
  // both receive the same runs repository and the same unitOfWork.
  return {
    agentRunCreation: new AgentRunCreationService(deps),
    agentRunReads: new AgentRunReadService(deps),
    agentRunUpdates: new AgentRunUpdateService(deps),
    agentRunCancellationService: new AgentRunCancellationService(deps),
    agentRunCompletionService: new AgentRunCompletionService(deps),
    agentRunCleanupFailures: new AgentRunCleanupFailureService(deps),
    agentToolCallLifecycle: new AgentToolCallLifecycleService(deps),
    agentToolBatchService,
    agentToolBatchItems: new AgentToolBatchItems(deps),
    agentInputs: new AgentInputService(deps),
    agentActivityEvents: new AgentActivityEventService(deps),
    agentApprovalService: new AgentApprovalService(deps),
    agentApprovalGates: new AgentApprovalGates(deps),
    durableTaskProjections: new DurableTaskProjectionService(deps),
    runtimeRecovery: new RuntimeRecoveryService(deps),
    unprovenTaskQuestions: new UnprovenTaskQuestions({ ...deps, checkpoints: agentToolBatchService }),
    piAmbrelExecutionObservations: new PiAmbrelExecutionObservationService(deps),

    agentRuns: deps.runs,
    agentToolCallReads: deps.toolCallReads,
    agentToolCallWrites: deps.toolCallWrites,
    agentApprovals: deps.approvals,
  };
}
