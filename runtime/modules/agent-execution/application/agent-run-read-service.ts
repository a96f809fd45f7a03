/*
 * Joins a stored run with its tool calls for reading and passes two further queries about runs
 * straight to the repository.
 */
import type { AgentRun } from '../../../../shared/contracts/agent-execution.js';
import type { AgentRunReadRepository } from '../ports/agent-run-repository.js';
import type { AgentToolCallReadRepository } from '../ports/agent-tool-call-repository.js';

export class AgentRunReadService {
  readonly #runReads: AgentRunReadRepository;
  readonly #toolCallReads: AgentToolCallReadRepository;

  constructor(parts: { runReads: AgentRunReadRepository; toolCallReads: AgentToolCallReadRepository }) {
    this.#runReads = parts.runReads;
    this.#toolCallReads = parts.toolCallReads;
  }

  get(runId: string): AgentRun | undefined {
    const run = this.#runReads.get(runId);
    // An unknown run gives undefined without asking for its calls. Otherwise the result is a new
    // object, with the calls as its steps, and the record from the repository is not altered.
    return run && { ...run, steps: this.#toolCallReads.listByRun(runId) };
  }

  listLatestFailed(sessionId: string): Pick<AgentRun, 'id' | 'createdAt'>[] {
    return this.#runReads.listLatestFailed(sessionId);
  }

  hasOtherAt(runId: string, time: string): boolean {
    return this.#runReads.hasOtherAt(runId, time);
  }
}
