import { toolCallsOf } from '../../../packages/agent-loop/index.js';
import { createApprovalRequest } from '../approvals/approval-request.js';
import type { ApprovalRuntime } from '../approvals/approval-runtime.js';
import { withoutImages } from '../tools/approved-external-file-tools.js';
import type { ApprovedToolCall } from '../tools/execute-approved-runtime-tool.js';
import { createPiCustomTools } from '../tools/pi-custom-tools.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { messagesIn } from '../transcripts/checkpoint-interrupted-pi-tool-result.js';
import { agentWorkingDirectory, openPiTranscript } from '../transcripts/open-pi-transcript.js';

/**
 * Carries out access to a file outside the project that the user allowed after the tool that asked was gone. It had done
 * nothing yet. The question names only the place, so the call is taken from the conversation and made again: when it asks
 * the same question, it has the answer.
 */
export async function repeatApprovedFileCall(
  { sessionId, request }: ApprovedToolCall,
  context: PiRunContext,
): Promise<unknown> {
  const { toolCallId, toolName } = request;
  const call = messagesIn(openPiTranscript(sessionId, context).activeBranch())
    .flatMap(({ message }) => toolCallsOf(message))
    .findLast(({ id, name }) => id === toolCallId && name === toolName);
  const tools = createPiCustomTools({
    context: { ...context, approvalRuntime: answeredBefore(request.id) },
    cwd: agentWorkingDirectory(sessionId, context),
    modelSupportsImages: true,
  });
  const tool = tools.find(({ name }) => name === toolName);
  if (!call || !tool) throw new Error('The approved call is missing from the conversation; make it again');
  return withoutImages(await tool.execute(toolCallId, structuredClone(call.arguments)));
}

/** The id of a question covers all that the user was shown. */
function answeredBefore(approvalId: string): ApprovalRuntime {
  return {
    async request(question) {
      if (createApprovalRequest(question).id === approvalId) return { approvalId };
      throw new Error('The place that was approved is another one now; make the call again to ask for it');
    },
    // Whoever took the answer writes down what came of it.
    complete() {},
  };
}
