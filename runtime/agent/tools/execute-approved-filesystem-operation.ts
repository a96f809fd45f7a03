import type { ApprovalRequest } from '../../../shared/contracts/agent-execution.js';
import type { ApprovalRuntime } from '../approvals/pi-approval-service.js';
import { type ApprovedCallContext, runApproved } from './approved-call.js';

export interface ApprovedFilesystemOperation<T> {
  context: ApprovedCallContext & { sessionId: string; signal?: AbortSignal; approvalRuntime: ApprovalRuntime };
  toolCallId: string;
  /** The name under which the model knows the tool. */
  toolName: string;
  /** Absolute and without links, so that it means the same place afterwards. */
  path: string;
  access: 'read' | 'write';
  /** What would be written there. */
  words?: string;
  signal?: AbortSignal;
  operation(): Promise<T>;
  /** What is kept of the result with the run; all of it unless given. */
  kept?(result: T): unknown;
}

interface AccessTexts {
  riskClass: ApprovalRequest['riskClass'];
  title: string;
  summary: string;
  label: string;
}

const texts: Readonly<Record<'read' | 'write', AccessTexts>> = {
  read: {
    riskClass: 'R4',
    title: 'Allow access to read this location?',
    summary: 'The Agent needs to read a location outside the Project',
    label: 'Allow reading this location in this conversation',
  },
  write: {
    riskClass: 'R5',
    title: 'Allow access to modify this location?',
    summary: 'The Agent needs to modify a location outside the Project',
    label: 'Allow modifying this location in this conversation',
  },
};

/** Asks the user for exactly this place outside the project, and then acts. */
export async function executeApprovedFilesystemOperation<T>(request: ApprovedFilesystemOperation<T>): Promise<T> {
  const { context, toolCallId, toolName, path, access, words, operation, kept } = request;
  const { riskClass, title, summary, label } = texts[access];
  const approval = await context.approvalRuntime.request({
    agentRunId: context.runId,
    sessionId: context.sessionId,
    toolCallId,
    modelToolName: toolName,
    title,
    riskClass,
    input: { path, access, ...(words !== undefined && { words }) },
    signal: request.signal ?? context.signal,
    capability: `system.file.${access}.external`,
    executionOwner: 'tool_loop',
    summary: `${summary}: ${path}`,
    notice: { kind: 'filesystem.external', access, path },
    allowedDecisions: ['deny', 'allow_once', 'allow_session'],
    sessionGrant: { key: `${access}:${path}`, label },
  });
  return runApproved(context, approval, { run: operation, kept, failure: 'External file operation failed' });
}
