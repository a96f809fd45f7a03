import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { PageCommand } from '../../../shared/contracts/runtime-commands.js';

/** When the user has last said yes to a question of the run. */
const allowedAt = new Map<string, string>();

export function noteAnswer(command: PageCommand): void {
  if (command.type !== 'approval.respond' || command.decision === 'deny') return;
  allowedAt.set(command.runId, new Date().toISOString());
}

/** When the user has given the order: with the yes, if it had to ask. They may have done something else in between. */
export const orderedAt = ({ id, createdAt }: Pick<AgentRun, 'id' | 'createdAt'>): string =>
  allowedAt.get(id) ?? createdAt;
