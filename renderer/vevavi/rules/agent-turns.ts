import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import { isDirectGenerationRun } from './direct-generation-runs.js';

/** The run that the agent is to end first: a text for a card waits for the answer in the conversation, and the other way round. */
export function turnBefore(run: AgentRun, runs: readonly AgentRun[]): AgentRun | undefined {
  const isAtWork = (other: AgentRun) =>
    other.kernel === 'pi' && ['running', 'waiting_approval'].includes(other.status) && !isDirectGenerationRun(other);
  if (run.status !== 'running' || !isAtWork(run)) return undefined;
  // The newest run stands first.
  return runs.find((other) => isAtWork(other) && other.createdAt < run.createdAt);
}
