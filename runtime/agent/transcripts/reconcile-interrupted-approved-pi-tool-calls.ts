import type { AgentToolCall } from '../../../shared/contracts/agent-execution.js';
import {
  type DurableAgentMessage,
  parseDurableAgentContext,
  toolResultMessage,
} from '../../modules/agent-execution/domain/durable-agent-context.js';
import { reconcileSessionTranscriptFile } from '../../modules/conversation/session-storage.js';
import {
  checkpointInterruptedPiToolResult,
  type PiTranscriptContext,
} from './checkpoint-interrupted-pi-tool-result.js';
import { type InterruptedRun, reconcileInterruptedPiToolSteps } from './reconcile-interrupted-pi-tool-steps.js';
import { readStoredToolCalls, storedOutcome } from './stored-tool-outcomes.js';

/**
 * Settles, before a run goes on, the calls that the user had approved when the application stopped. Nobody knows what
 * they did, so they fail and are not made again, unless their outcome was stored. The caller tells pages.
 */
export function reconcileInterruptedApprovedPiToolCalls(run: InterruptedRun, context: PiTranscriptContext): void {
  const { agentApprovalService, conversationCopy, sessionTranscripts } = context.services;
  const { sessionId, runId } = run;
  const unknown = new Set<string>();
  for (const call of agentApprovalService.listInterruptedApprovedPiToolCalls(runId)) {
    const { stepId, toolCallId, toolName, input: toolInput, externalExecutionId: executionId } = call;
    if (call.sessionId !== sessionId) {
      throw new Error('Interrupted approval recovery Session identity does not match');
    }
    if (call.contextHasResult) {
      settleAsStored(run, call, context);
      continue;
    }
    const error = executionId
      ? conversationCopy('recovery.approvedExternalExecution', { executionId })
      : conversationCopy('recovery.approvedUnknownEffect');
    // First the transcript: a stop in between finds the call again.
    const result = { ...run, toolCallId, toolName, toolInput, result: error, isError: true, repairBranch: true };
    checkpointInterruptedPiToolResult(result, context);
    agentApprovalService.settleInterruptedApprovedPiToolCall({ runId, stepId, toolCallId, toolName, error });
    unknown.add(toolCallId);
  }
  answerOpenCalls(run, context);
  const changes = unknown.size + reconcileInterruptedPiToolSteps({ ...run, exceptToolCallIds: unknown }, context);
  if (changes > 0) reconcileSessionTranscriptFile(sessionTranscripts, context.agentDataRoot, sessionId);
}

/** The tool had told its outcome, and only its step does not know. */
function settleAsStored(
  run: InterruptedRun,
  { stepId, toolCallId }: { stepId: string; toolCallId: string },
  { services }: PiTranscriptContext,
): void {
  const stored = readStoredToolCalls(run, services)?.results.get(toolCallId);
  if (!stored) throw new Error('Interrupted-approval recovery outcome is missing');
  const { result, isError } = storedOutcome(stored.output);
  const { agentToolCallLifecycle: steps } = services;
  if (isError) steps.failAgentToolCall(stepId, typeof result === 'string' ? result : JSON.stringify(result));
  else steps.completeAgentToolCall(stepId, result);
}

/**
 * A step ends a moment before its run hears of it, and a durable one begins a moment after the user has answered. A stop in
 * between leaves the call open in the context of the run, and a run with an open call cannot complete.
 */
function answerOpenCalls(run: InterruptedRun, { services }: PiTranscriptContext): void {
  const { agentRuns, agentRunUpdates, agentToolCallReads, conversationCopy } = services;
  const open = readStoredToolCalls(run, services)?.unresolved ?? [];
  if (open.length === 0) return;
  const { messages, ...context } = parseDurableAgentContext(agentRuns.getContext(run.runId));
  const results = open.flatMap((call) => {
    const step = agentToolCallReads.findByToolCall(run.runId, call.toolCallId);
    const outcome = step
      ? endOf(step)
      : errorText(refusalOf(messages, call.toolCallId) ?? conversationCopy('recovery.orphanToolCall'));
    return outcome ? [toolResultMessage(call, outcome)] : [];
  });
  if (results.length === 0) return;
  agentRunUpdates.update(run.runId, { context: { ...context, messages: [...messages, ...results] } });
}

/** What the user was shown of the refusal of a call, if they have refused it. */
function refusalOf(messages: readonly DurableAgentMessage[], toolCallId: string): string | undefined {
  const parts = messages.flatMap(({ content }) => (typeof content === 'string' ? [] : content));
  const requests = parts.filter((part) => part.type === 'tool-approval-request');
  const approvalId = requests.find(({ toolCall }) => toolCall.toolCallId === toolCallId)?.approvalId;
  const responses = parts.filter((part) => part.type === 'tool-approval-response');
  return responses.find((response) => response.approvalId === approvalId && !response.approved)?.reason;
}

/** Nothing while the step can still go on. */
function endOf(step: AgentToolCall): object | undefined {
  switch (step.status) {
    case 'completed':
      return { type: 'json', value: step.output ?? null };
    case 'failed':
    case 'cancelled':
      return errorText(step.error ?? '');
    default:
      return undefined;
  }
}

const errorText = (value: string) => ({ type: 'error-text', value });
