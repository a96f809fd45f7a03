import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';

/** The question of each run to which the user has last said yes, and when. */
const allowed = new Map<string, { approvalId: string; at: string }>();

export function noteAnswer(command: PageCommand): void {
  if (command.type !== 'approval.respond' || command.decision === 'deny') return;
  allowed.set(command.runId, { approvalId: command.approvalId, at: new Date().toISOString() });
}

/** When the user has given the order: with the yes, if it had to ask. They may have done something else in between. */
export const orderedAt = ({ id, createdAt }: Pick<AgentRun, 'id' | 'createdAt'>): string =>
  allowed.get(id)?.at ?? createdAt;

/** Whether the run does nothing but wait for an answer. What was allowed before may still be at work. */
export const isAsking = ({ id, status, approval, steps }: AgentRun): boolean =>
  status === 'waiting_approval' &&
  allowed.get(id)?.approvalId !== approval?.id &&
  !steps.some((step) => step.status === 'running');

/** The agent asks in the conversation: nothing that the user has done. At a card, a question answers their own press. */
export const isAgentsQuestion = (run: AgentRun): boolean => run.vevaviNodeId === undefined && isAsking(run);
