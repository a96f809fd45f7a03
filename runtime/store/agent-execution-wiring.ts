import { AgentActivityEventService } from '../modules/agent-execution/application/agent-activity-event-service.js';
import type { AgentApprovalGates } from '../modules/agent-execution/application/agent-approval-gates.js';
import type { AgentApprovalService } from '../modules/agent-execution/application/agent-approval-service.js';
import { AgentInputService } from '../modules/agent-execution/application/agent-input-service.js';
import type { AgentRunCancellationService } from '../modules/agent-execution/application/agent-run-cancellation-service.js';
import type { AgentRunCleanupFailureService } from '../modules/agent-execution/application/agent-run-cleanup-failure-service.js';
import type { AgentRunCompletionService } from '../modules/agent-execution/application/agent-run-completion-service.js';
import { AgentRunCreationService } from '../modules/agent-execution/application/agent-run-creation-service.js';
import { AgentRunReadService } from '../modules/agent-execution/application/agent-run-read-service.js';
import { AgentRunUpdateService } from '../modules/agent-execution/application/agent-run-update-service.js';
import { AgentToolBatchService } from '../modules/agent-execution/application/agent-tool-batch-service.js';
import { AgentToolCallLifecycleService } from '../modules/agent-execution/application/agent-tool-call-lifecycle-service.js';
import type { DurableTaskProjectionService } from '../modules/agent-execution/application/durable-task-projection-service.js';
import type { PiAmbrelExecutionObservationService } from '../modules/agent-execution/application/pi-ambrel-execution-observation-service.js';
import type { RuntimeRecoveryService } from '../modules/agent-execution/application/runtime-recovery-service.js';
import type { AgentApprovalRepository } from '../modules/agent-execution/ports/agent-approval-repository.js';
import type { AgentRunRepository } from '../modules/agent-execution/ports/agent-run-repository.js';
import type {
  AgentToolCallReadRepository,
  AgentToolCallWriteRepository,
} from '../modules/agent-execution/ports/agent-tool-call-repository.js';
import { SQLiteAgentActivityEventRepository } from '../modules/agent-execution/sqlite/sqlite-agent-activity-event-repository.js';
import { SQLiteAgentInputRepository } from '../modules/agent-execution/sqlite/sqlite-agent-input-repository.js';
import { SQLiteAgentRunReadRepository } from '../modules/agent-execution/sqlite/sqlite-agent-run-read-repository.js';
import { SQLiteAgentRunRepository } from '../modules/agent-execution/sqlite/sqlite-agent-run-repository.js';
import { SQLiteAgentToolCallReadRepository } from '../modules/agent-execution/sqlite/sqlite-agent-tool-call-read-repository.js';
import { SQLiteAgentToolCallWriteRepository } from '../modules/agent-execution/sqlite/sqlite-agent-tool-call-write-repository.js';
import { type StoreContext, standIn } from './store-context.js';
import { createVevaviHost } from './vevavi-host.js';

export interface AgentExecutionServices {
  agentRunCreation: AgentRunCreationService;
  agentRunReads: AgentRunReadService;
  agentRunUpdates: AgentRunUpdateService;
  agentRunCancellationService: AgentRunCancellationService;
  agentRunCompletionService: AgentRunCompletionService;
  agentRunCleanupFailures: AgentRunCleanupFailureService;
  agentToolCallLifecycle: AgentToolCallLifecycleService;
  agentToolBatchService: AgentToolBatchService;
  agentInputs: AgentInputService;
  agentActivityEvents: AgentActivityEventService;
  agentApprovalService: AgentApprovalService;
  agentApprovalGates: AgentApprovalGates;
  durableTaskProjections: DurableTaskProjectionService;
  runtimeRecovery: RuntimeRecoveryService;
  piAmbrelExecutionObservations: PiAmbrelExecutionObservationService;

  agentRuns: AgentRunRepository;
  agentToolCallReads: AgentToolCallReadRepository;
  agentToolCallWrites: AgentToolCallWriteRepository;
  agentApprovals: AgentApprovalRepository;
}

export function wireAgentExecution(context: StoreContext): AgentExecutionServices {
  const { database, now, createId, services } = context;
  const { unitOfWork, conversationCopy: copy, conversationTimeline, sessionSettings } = services;
  // Every service takes from it what it names.
  const deps = {
    ...{ unitOfWork, copy, conversationTimeline, sessionSettings, now, createId },
    identity: services.vevaviDocumentIdentity,
    operationNodes: createVevaviHost(context),
    runs: new SQLiteAgentRunRepository(database),
    runReads: new SQLiteAgentRunReadRepository(database),
    toolCallReads: new SQLiteAgentToolCallReadRepository(database),
    toolCallWrites: new SQLiteAgentToolCallWriteRepository(database, copy),
    inputs: new SQLiteAgentInputRepository(database),
    events: new SQLiteAgentActivityEventRepository(database),
  };
  return {
    agentRunCreation: new AgentRunCreationService(deps),
    agentRunReads: new AgentRunReadService(deps),
    agentRunUpdates: new AgentRunUpdateService(deps),
    agentRunCancellationService: standIn('AgentRunCancellationService'),
    agentRunCompletionService: standIn('AgentRunCompletionService'),
    agentRunCleanupFailures: standIn('AgentRunCleanupFailureService'),
    agentToolCallLifecycle: new AgentToolCallLifecycleService(deps),
    agentToolBatchService: new AgentToolBatchService(deps),
    agentInputs: new AgentInputService(deps),
    agentActivityEvents: new AgentActivityEventService(deps),
    agentApprovalService: standIn('AgentApprovalService'),
    agentApprovalGates: standIn('AgentApprovalGates'),
    durableTaskProjections: standIn('DurableTaskProjectionService'),
    runtimeRecovery: standIn('RuntimeRecoveryService'),
    piAmbrelExecutionObservations: standIn('PiAmbrelExecutionObservationService'),

    agentRuns: deps.runs,
    agentToolCallReads: deps.toolCallReads,
    agentToolCallWrites: deps.toolCallWrites,
    agentApprovals: standIn('AgentApprovalRepository'),
  };
}
