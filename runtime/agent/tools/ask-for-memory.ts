import type { AgentToolResult, MemoryQuestion } from '../../../packages/agent-loop/index.js';
import type { ApprovalNotice } from '../../../shared/contracts/agent-execution.js';
import { type ApprovedCallContext, runApproved } from './approved-call.js';

type Subject = Extract<ApprovalNotice, { kind: 'memory' }>['about'];

const titles: Readonly<Record<Subject, string>> = {
  user: 'Remember this of you?',
  procedure: 'Keep this procedure for all Projects?',
  skill: 'Keep this in your own Skills?',
  otherProjects: 'Look through your other Projects?',
};

/**
 * Asks with the very words: what the agent remembers steers it in conversations to come, and may come from a page that it
 * has read. What it remembers of the project stands in the conversation, and is no question.
 */
export function askForMemory(
  context: ApprovedCallContext & {
    sessionId: string;
    signal?: AbortSignal;
  },
): (
  question: Omit<MemoryQuestion, 'about'> & { about: Subject | 'project' },
  act: () => Promise<AgentToolResult>,
) => Promise<AgentToolResult> {
  const { approvalRuntime, sessionId, runId: agentRunId } = context;
  return async ({ toolCallId, toolName, about, words, signal = context.signal }, act) => {
    if (about === 'project') return act();
    const approval = await approvalRuntime.request({
      agentRunId,
      sessionId,
      toolCallId,
      modelToolName: toolName,
      signal,
      capability: 'agent.memory',
      executionOwner: 'tool_loop',
      riskClass: 'R3',
      input: { words },
      title: titles[about],
      summary: words,
      notice: { kind: 'memory', about },
      allowedDecisions: ['deny', 'allow_once', 'allow_session'],
      sessionGrant: { key: `memory:${about}`, label: 'Allow this in this conversation' },
    });
    return runApproved(context, approval, { run: act, failure: 'The memory could not be used' });
  };
}
