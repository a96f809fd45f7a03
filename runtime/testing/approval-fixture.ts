/*
 * Prepares a run whose stored context holds one finished call, and a request for approval of a
 * second one. `pause` hands that request to the approval service together with the messages
 * including the open call; `decide` then answers it with the stored messages plus a response. Both
 * have defaults for the plain case, and a test overrides just the part it is about.
 */
import type { ApprovalRequest } from '../../shared/contracts/agent-execution.js';
import type { ApprovalDecisionInput } from '../modules/agent-execution/application/agent-approval-service.js';
import type { ApprovalPauseDefinition } from '../modules/agent-execution/application/approval-requests.js';
import type {
  DurableAgentContext,
  DurableAgentMessage,
} from '../modules/agent-execution/domain/durable-agent-context.js';
import { toolCallMessages } from './agent-execution-fixture.js';
import { openAgentRunEndings } from './agent-run-endings-fixture.js';

/** For tests: a run that has made one call, and the call "call" for which it needs the user's approval. */
export function openApproval({
  vevaviNodeId,
  ...members
}: { vevaviNodeId?: string } & Partial<Omit<ApprovalRequest, 'revision'>> = {}) {
  const opened = openAgentRunEndings();
  const { approvalService, context, database } = opened;
  const earlier = toolCallMessages('earlier', { a: 1, b: 2 }, 'result');
  // The context begins with the earlier call and its result only; the call to approve comes in
  // with `pause`.
  const runId = opened.startRun({ vevaviNodeId, messages: earlier });
  // `members` is spread last, so a test can replace any of these values, even `runId` or `id`.
  // With another `id`, `decide` needs that id as its `approvalId`, since its default stays
  // `approval`.
  const request: Omit<ApprovalRequest, 'revision'> = {
    id: 'approval',
    runId,
    toolName: 'write',
    toolCallId: 'call',
    capability: 'system.file.write.external',
    executionOwner: 'tool_loop',
    riskClass: 'R5',
    title: 'Write',
    summary: 'Write a file?',
    allowedDecisions: ['deny', 'allow_once', 'allow_session'],
    sessionGrant: { key: 'write:/art', label: 'Allow modifying this location in this conversation' },
    input: { path: '/art', access: 'write' },
    ...members,
  };
  // Read from the merged request, so an overridden tool name or input also reaches the call
  // message and the pause.
  const { toolCallId, toolName, capability, executionOwner, input } = request;
  const call: DurableAgentMessage = {
    role: 'assistant',
    content: [{ type: 'tool-call', toolCallId, toolName, input }],
  };
  // Read anew at each call, so it shows what the run holds at that moment.
  const storedMessages = () => (context(runId) as DurableAgentContext).messages;
  return {
    ...opened,
    runId,
    /** The messages of the earlier call, and that of the one to approve. */
    earlier,
    call,
    storedMessages,
    // The definition's `toolName` is the capability, while the call message and the request keep
    // the tool's own name, here `write`. Overrides in `approval` change the request alone and
    // leave the definition as it is.
    pause: ({
      definition,
      approval,
      messages = [...earlier, call],
    }: {
      definition?: Partial<ApprovalPauseDefinition>;
      approval?: Partial<ApprovalRequest>;
      messages?: DurableAgentMessage[];
    } = {}) =>
      approvalService.pauseAgentRunForApproval(
        runId,
        { toolCallId, toolName: capability, kind: 'creative', input, executionOwner, ...definition },
        {
          approval: { ...request, ...approval },
          context: { messages },
          progress: 24,
          detail: 'Waiting',
          message: request.summary,
        },
      ),
    // Both `deny` and `false` give a response with `approved: false`; any other decision gives
    // `true`. The default messages are worked out when `decide` is called, so it belongs after
    // `pause`: with three messages stored, four are handed over.
    decide: (
      decision: ApprovalDecisionInput['decision'],
      {
        approvalId = 'approval',
        expectedRevision,
        messages = [...storedMessages(), responseTo(approvalId, decision !== 'deny' && decision !== false)],
      }: { approvalId?: string; expectedRevision?: number; messages?: DurableAgentMessage[] } = {},
    ) =>
      approvalService.decideAgentRunApproval({
        runId,
        approvalId,
        decision,
        checkpoint: { context: { messages }, progress: 28, detail: 'Decided', expectedRevision },
      }),
    decisions: () =>
      database.prepare('SELECT * FROM agent_approval_decisions').all() as Record<string, string | number>[],
    grants: () => database.prepare('SELECT * FROM agent_approval_session_grants').all(),
  };
}

export function responseTo(approvalId: string, approved: boolean): DurableAgentMessage {
  return { role: 'tool', content: [{ type: 'tool-approval-response', approvalId, approved }] };
}
