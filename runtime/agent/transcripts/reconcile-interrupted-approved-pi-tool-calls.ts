import type { AgentToolCall } from '../../../shared/contracts/agent-execution.js';
import {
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
 * Before a run goes on: settles the calls that the user had approved when the application stopped. Nobody knows what they
 * did, so they fail and are not made again, unless their outcome was stored. The caller tells pages.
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
  answerCallsOfEndedSteps(run, context);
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
 * A step ends a moment before its run hears of it. A stop in between leaves the call open in the context of the run, and
 * a run with an open call cannot complete.
 */
function answerCallsOfEndedSteps(run: InterruptedRun, { services }: PiTranscriptContext): void {
  const { agentRuns, agentRunUpdates, agentToolCallReads } = services;
  const open = readStoredToolCalls(run, services)?.unresolved ?? [];
  const results = open.flatMap((call) => {
    const outcome = endOf(agentToolCallReads.findByToolCall(run.runId, call.toolCallId));
    return outcome ? [toolResultMessage(call, outcome)] : [];
  });
  if (results.length === 0) return;
  const { messages, ...context } = parseDurableAgentContext(agentRuns.getContext(run.runId));
  agentRunUpdates.update(run.runId, { context: { ...context, messages: [...messages, ...results] } });
}

/** Nothing while the step can still go on. */
function endOf(step: AgentToolCall | undefined): object | undefined {
  switch (step?.status) {
    case 'completed':
      return { type: 'json', value: step.output ?? null };
    case 'failed':
    case 'cancelled':
      return { type: 'error-text', value: step.error ?? '' };
    default:
      return undefined;
  }
}
