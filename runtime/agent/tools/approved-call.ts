import type { Services } from '../../store/store-services.js';
import type { AllowedApproval, ApprovalRuntime } from '../approvals/pi-approval-service.js';

export interface ApprovedCallContext {
  runId: string;
  services: Services<'agentToolCallLifecycle'>;
  approvalRuntime: ApprovalRuntime;
}

export interface ApprovedCall<T> {
  run(): T | Promise<T>;
  /** The part of the result that is kept with the run. */
  kept(result: T): unknown;
  /** Said of a failure that says nothing itself. */
  failure: string;
}

/** Carries out what the user has allowed, and writes down what came of it: after a restart the run goes on from there. */
export async function runApproved<T>(
  { runId, services, approvalRuntime }: ApprovedCallContext,
  { approvalId, agentToolCallId }: AllowedApproval,
  call: ApprovedCall<T>,
): Promise<T> {
  const { agentToolCallLifecycle } = services;
  let result: T;
  try {
    result = await call.run();
  } catch (error) {
    const message = (error instanceof Error && error.message) || call.failure;
    writeDown(() => {
      if (agentToolCallId) agentToolCallLifecycle.failAgentToolCall(agentToolCallId, message);
      approvalRuntime.complete({ runId, approvalId, result: message, isError: true });
    });
    throw error;
  }
  writeDown(() => {
    const kept = call.kept(result);
    if (agentToolCallId) agentToolCallLifecycle.completeAgentToolCall(agentToolCallId, kept);
    approvalRuntime.complete({ runId, approvalId, result: kept, isError: false });
  });
  return result;
}

/** The call has ended one way or the other, and the model must hear of that, not of what failed afterwards. */
function writeDown(record: () => void): void {
  try {
    record();
  } catch (error) {
    console.error('[Agent Runtime] The outcome of an approved call could not be kept with its run', error);
  }
}
