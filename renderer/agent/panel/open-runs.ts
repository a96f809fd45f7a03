import type { AgentRun, ApprovalRequest } from '../../../shared/contracts/agent-execution.js';

export type WaitingRun = AgentRun & { approval: ApprovalRequest };

/** What the conversation is in the middle of. */
export interface OpenRuns {
  /** Is at work, or paused: new messages go to it. */
  activeRun?: AgentRun;
  /** Asks whether it may do something. */
  approvalRun?: WaitingRun;
  /** Asks the user to look through a plan. */
  interactionRun?: WaitingRun;
}

const interactionCapability = 'agent.request_user_interaction';

export function openRuns(runs: AgentRun[]): OpenRuns {
  const agentRuns = runs.filter(({ kernel }) => kernel === 'pi');
  const waiting = agentRuns.filter(
    (run): run is WaitingRun => run.status === 'waiting_approval' && run.approval !== undefined,
  );
  return {
    activeRun: agentRuns.find(({ status }) => status === 'queued' || status === 'running'),
    approvalRun: waiting.find(({ approval }) => approval.capability !== interactionCapability),
    interactionRun: waiting.find(({ approval }) => approval.capability === interactionCapability),
  };
}
