import { messageOf } from '../../../shared/values/message-of.js';
import { failureText } from '../../modules/durable-task/durable-task-errors.js';
import { isRuntimeStopped } from '../../modules/durable-task/runtime-stopped.js';
import type { Services } from '../../store/store-services.js';
import { writeOutcome } from '../approvals/call-outcomes.js';
import type { AllowedApproval, ApprovalRuntime } from '../approvals/pi-approval-service.js';

export interface ApprovedCallContext {
  runId: string;
  services: Services<'agentToolCallLifecycle'>;
  approvalRuntime: ApprovalRuntime;
}

export interface ApprovedCall<T> {
  run(): T | Promise<T>;
  /** What is kept of the result with the run; all of it unless given. */
  kept?(result: T): unknown;
  /** Said of a failure that says nothing itself. */
  failure?: string;
}

/** Carries out what the user has allowed, and writes down what came of it: after a restart the run goes on from there. */
export async function runApproved<T>(
  { runId, services, approvalRuntime }: ApprovedCallContext,
  { approvalId, agentToolCallId }: AllowedApproval,
  { run, kept = (result) => result, failure = 'The approved operation failed' }: ApprovedCall<T>,
): Promise<T> {
  const { agentToolCallLifecycle } = services;
  let result: T;
  try {
    result = await run();
  } catch (error) {
    // What came of the call is found out by the next start: a paid generation may have begun.
    if (isRuntimeStopped(error)) throw error;
    const message = failureText(error, messageOf(error, failure));
    writeOutcome(runId, () => {
      if (agentToolCallId) agentToolCallLifecycle.failAgentToolCall(agentToolCallId, message);
      approvalRuntime.complete({ runId, approvalId, result: message, isError: true });
    });
    throw error;
  }
  writeOutcome(runId, () => {
    const output = kept(result);
    if (agentToolCallId) agentToolCallLifecycle.completeAgentToolCall(agentToolCallId, output);
    approvalRuntime.complete({ runId, approvalId, result: output, isError: false });
  });
  return result;
}
