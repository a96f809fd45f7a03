import type { AgentRunStatus } from '../../../../shared/contracts/agent-execution.js';

const activeStatuses: ReadonlySet<AgentRunStatus> = new Set(['queued', 'running', 'waiting_approval']);

/** Whether a run, or a tool call of one, can still go on. */
export function isActiveAgentStatus(status: AgentRunStatus): boolean {
  return activeStatuses.has(status);
}

/**
 * A run with a target node belongs to that node: it neither speaks in the conversation nor changes its status. What it
 * does stays visible as activity.
 */
export function agentRunProjectsToConversation(vevaviNodeId?: string): boolean {
  return !vevaviNodeId;
}
