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
