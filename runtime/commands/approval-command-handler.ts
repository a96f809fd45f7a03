import type { ApprovalRequest, InteractionResponse } from '../../shared/contracts/agent-execution.js';
import type { RuntimeCommandOf } from '../../shared/contracts/runtime-commands.js';
import type { PersistedConversationCopyKey } from '../../shared/copy/persisted-conversation-copy.js';
import { messageOf } from '../../shared/values/message-of.js';
import type { ApprovalOutcome, PiApprovalService } from '../agent/approvals/pi-approval-service.js';
import type { ApprovedToolCall } from '../agent/tools/execute-approved-runtime-tool.js';
import { takeBackRefused } from '../agent/tools/take-back-refused.js';
import type { InterruptedToolResult } from '../agent/transcripts/checkpoint-interrupted-pi-tool-result.js';
import { normalizeAgentToolBatchError } from '../kernel/normalize-agent-tool-batch-error.js';
import { isActiveAgentStatus } from '../modules/agent-execution/domain/agent-run.js';
import { isRuntimeStopped } from '../modules/durable-task/runtime-stopped.js';
import type { RuntimeStatePublisher } from '../publication/runtime-state-publisher.js';
import type { Services } from '../store/store-services.js';
import { createCommandHandler } from './command-handler.js';

export interface ApprovalCommandDependencies {
  services: Services<
    | 'sessionActivation'
    | 'agentRunReads'
    | 'agentRunUpdates'
    | 'agentToolCallReads'
    | 'agentToolCallLifecycle'
    | 'conversationTimeline'
    | 'conversationCopy'
    | 'vevaviDocumentIdentity'
    | 'vevaviDocuments'
    | 'vevaviRevisions'
  >;
  approvals: Pick<PiApprovalService, 'respond' | 'complete' | 'wasTakenBack'>;
  publisher: Pick<RuntimeStatePublisher, 'publishAgentState' | 'publishDurableAgentActivity'>;
  executeApprovedTool(call: ApprovedToolCall): Promise<unknown>;
  /** Writes the result of a call into the transcript. */
  checkpoint(result: InterruptedToolResult): boolean;
  resumeAgent(sessionId: string, runId: string): Promise<unknown>;
}

type Answer = RuntimeCommandOf<'approval.respond'>;
interface ToolOutcome {
  result: unknown;
  isError: boolean;
}

const interaction = 'agent.request_user_interaction';

/** Takes the user's answers to the questions of agents. */
export function createApprovalCommandHandler(dependencies: ApprovalCommandDependencies) {
  const { services, approvals } = dependencies;
  return createCommandHandler({
    'approval.respond': async (answer) => {
      const { type: _, ...response } = answer;
      services.sessionActivation.activateSession(answer.sessionId);
      // Whoever has just written at a card and answers at once has taken the question back with that.
      if (approvals.wasTakenBack(answer.approvalId)) return;
      const outcome = approvals.respond(response);
      const { request } = outcome;
      showSpokenAnswer(services, answer.sessionId, outcome);
      if (!request.toolCallId) throw new Error('Approval request is missing a Tool Call identity');
      if (!outcome.approved) {
        publishDenial(dependencies, answer, request);
        takeBackCards(services, answer.sessionId, request);
      }
      // The agent was waiting for it and goes on by itself.
      if (outcome.continuedInProcess) return;
      await actForAgent(dependencies, answer, outcome);
    },
  });
}

/** Carries an answer out after a restart, when nobody waits for it; the agent goes on with what came of it. */
async function actForAgent(
  dependencies: ApprovalCommandDependencies,
  { sessionId, runId }: Answer,
  { request, approved, interactionResponse }: ApprovalOutcome,
): Promise<void> {
  const { services, approvals, publisher, checkpoint, resumeAgent } = dependencies;
  const { agentRunUpdates, agentRunReads, conversationCopy: copy } = services;
  const { id: approvalId, toolCallId, toolName } = request;
  const settleRun = (patch: { status: 'queued' | 'failed'; detail: string }) => {
    agentRunUpdates.update(runId, patch);
    publisher.publishAgentState(sessionId);
  };
  if (request.completion === 'in_process') {
    settleRun({ status: 'failed', detail: copy('approval.interrupted') });
    return;
  }
  const outcome = approved
    ? await carryOut(dependencies, { sessionId, runId, request }, interactionResponse)
    : { result: copy(denialTexts[request.capability] ?? 'approval.userDenied'), isError: true };
  if (!outcome) return;
  // The user has stopped the run meanwhile.
  if (agentRunReads.get(runId)?.status === 'cancelled') return;
  try {
    settleStep(services, { runId, request }, outcome);
    checkpoint({ sessionId, toolCallId, toolName, ...outcome });
    approvals.complete({ runId, approvalId, ...outcome });
  } catch (error) {
    // What was done is stored with the run. When it goes on, the transcript is written from that.
    const message = normalizeAgentToolBatchError(error instanceof Error ? error.message : '');
    settleRun({ status: 'queued', detail: copy('recovery.checkpointRetry', { message }) });
    throw error;
  }
  settleRun({
    status: 'queued',
    detail: copy(approved ? 'approval.approvedResultRecovered' : 'approval.deniedResultStored'),
  });
  await resumeAgent(sessionId, runId);
}

/**
 * A tool that fails is no failure of the command: the agent learns of it and decides. Nothing when the runtime stops: the
 * next start finds out what came of the call, and a paid generation that was told as failed would be ordered again.
 */
async function carryOut(
  { executeApprovedTool }: ApprovalCommandDependencies,
  call: { sessionId: string; runId: string; request: ApprovalRequest },
  interactionResponse: InteractionResponse = { source: 'form', values: {} },
): Promise<ToolOutcome | undefined> {
  if (call.request.capability === interaction) return { result: interactionResponse, isError: false };
  try {
    return { result: await executeApprovedTool(call), isError: false };
  } catch (error) {
    if (isRuntimeStopped(error)) return undefined;
    const message = messageOf(error, 'Approved operation execution failed');
    return { result: normalizeAgentToolBatchError(message), isError: true };
  }
}

/** Ends the stored step of the call. Left open, it would be taken for interrupted when the run goes on. */
function settleStep(
  { agentToolCallReads, agentToolCallLifecycle }: ApprovalCommandDependencies['services'],
  { runId, request }: { runId: string; request: ApprovalRequest },
  { result, isError }: ToolOutcome,
): void {
  const step = agentToolCallReads.findByToolCall(runId, request.toolCallId);
  if (!step || !isActiveAgentStatus(step.status)) return;
  if (isError) agentToolCallLifecycle.failAgentToolCall(step.id, String(result));
  else if (step.executionOwner === 'tool_loop') agentToolCallLifecycle.completeAgentToolCall(step.id, result);
}

function showSpokenAnswer(
  { conversationTimeline }: ApprovalCommandDependencies['services'],
  sessionId: string,
  { request, interactionResponse }: ApprovalOutcome,
): void {
  if (request.capability !== interaction || interactionResponse?.source !== 'message') return;
  const { message: content } = interactionResponse;
  if (content) conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content });
}

/** The answer is stored and holds, whatever becomes of the cards. */
function takeBackCards(...refused: Parameters<typeof takeBackRefused>): void {
  try {
    takeBackRefused(...refused);
  } catch (error) {
    console.error('[Agent Runtime] The cards of a refused order could not be taken back', error);
  }
}

function publishDenial(
  { services, publisher }: ApprovalCommandDependencies,
  { sessionId, runId }: Answer,
  { id, toolCallId, toolName }: ApprovalRequest,
): void {
  const now = new Date().toISOString();
  publisher.publishDurableAgentActivity({
    sessionId,
    runId,
    idempotencyKey: `approval:${id}:denied`,
    activity: {
      id: `tool:${toolCallId}`,
      kind: 'tool',
      status: 'denied',
      toolName,
      output: services.conversationCopy('approval.userDenied'),
      createdAt: now,
      updatedAt: now,
    },
  });
}

/** What the model is told of a refusal, by capability. */
const denialTexts: Readonly<Record<string, PersistedConversationCopyKey | undefined>> = {
  'system.shell.exec': 'approval.denied.shell',
  'system.shell.exec.elevated': 'approval.denied.shell',
  'ambrel.cli.execute': 'approval.denied.ambrel',
  [interaction]: 'approval.denied.plan',
  'browser.interact': 'approval.denied.browser',
  'asset.catalog.collect': 'approval.denied.collect',
};
