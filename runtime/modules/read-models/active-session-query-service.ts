import type { AgentRun, AgentToolCall, OrderState } from '../../../shared/contracts/agent-execution.js';
import type { ActiveSession, AgentRunDelta, OpenOrder, SessionWork } from '../../../shared/contracts/application.js';
import { inCreationOrder } from '../../../shared/replica/creation-order.js';
import type { AgentToolCallReadRepository } from '../agent-execution/ports/agent-tool-call-repository.js';
import type { ActiveSessionReadRepository } from './projection-repositories.js';
import { RevisionStream } from './revision-stream.js';

export interface ActiveSessionQueryDependencies {
  repository: ActiveSessionReadRepository;
  toolCalls: Pick<AgentToolCallReadRepository, 'listByRunIds'>;
  /** Asked for each call unless both it and its run went well. */
  orderStateOf(call: AgentToolCall): OrderState | undefined;
  listOpenOrders(vevaviId: string): OpenOrder[];
  createStreamId: () => string;
}

/** A conversation as its page shows it, without the activity of agents, which is published apart. */
export class ActiveSessionQueryService {
  readonly #deps: ActiveSessionQueryDependencies;
  /**
   * What pages have been told of the runs of each session. A stream stays for good: without it, the next change of its
   * session would reach no page.
   */
  readonly #streams = new Map<string, RevisionStream>();

  constructor(deps: ActiveSessionQueryDependencies) {
    this.#deps = deps;
  }

  /**
   * The session for a page that takes the whole conversation: a change of its runs goes into it, and makes no delta.
   */
  get(sessionId: string): ActiveSession {
    const session = this.read(sessionId);
    const { runs, openOrders, hasStandingApproval } = session;
    const stream = this.#streamOf(sessionId);
    stream.advance({ runs, openOrders, hasStandingApproval });
    return { ...session, agentRunStreamId: stream.id, agentRunRevision: stream.revision };
  }

  /** The session for readers inside the runtime: pages miss no delta because of it. */
  read(sessionId: string): Omit<ActiveSession, 'agentRunStreamId' | 'agentRunRevision'> {
    const { summary, timelineRevision } = this.#requireSession(sessionId);
    return {
      ...summary,
      timelineRevision,
      messages: inCreationOrder(this.#deps.repository.listMessages(sessionId)),
      agentActivity: [],
      agentActivityCursor: 0,
      ...this.#work(summary),
    };
  }

  /** Nothing when no page can have read the conversation before. */
  refreshRuns(sessionId: string): AgentRunDelta | undefined {
    const work = this.#work(this.#requireSession(sessionId).summary);
    const stream = this.#streamOf(sessionId);
    if (!stream.advance(work)) return undefined;
    const { streamId, ...delta } = stream.delta({ type: 'replace' as const, ...work });
    return { streamId, sessionId, ...delta };
  }

  #requireSession(sessionId: string) {
    const session = this.#deps.repository.findSession(sessionId);
    if (!session) throw new Error('Session does not exist');
    return session;
  }

  #work({ id, vevaviId }: Pick<ActiveSession, 'id' | 'vevaviId'>): SessionWork {
    const openOrders = this.#deps.listOpenOrders(vevaviId);
    return {
      runs: this.#runs(id),
      ...(openOrders.length > 0 && { openOrders }),
      ...(this.#deps.repository.hasStandingApproval(id) && { hasStandingApproval: true }),
    };
  }

  #runs(sessionId: string): AgentRun[] {
    const runs = this.#deps.repository.listRuns(sessionId);
    const calls = this.#deps.toolCalls.listByRunIds(runs.map(({ id }) => id));
    const described = new Set<string>();
    return runs.map((listed) => {
      const { vevaviNodeId, status } = listed;
      const steps = (calls.get(listed.id) ?? []).map((call) => {
        const wentWell = status === 'completed' && call.status === 'completed';
        const order = wentWell ? undefined : this.#deps.orderStateOf(call);
        return order ? { ...call, order } : call;
      });
      const run = { ...listed, steps };
      if (!vevaviNodeId || described.has(vevaviNodeId)) return run;
      described.add(vevaviNodeId);
      const { order } = (status !== 'completed' && steps.findLast((step) => step.order)) || {};
      return order ? { ...run, order } : run;
    });
  }

  #streamOf(sessionId: string): RevisionStream {
    const stream =
      this.#streams.get(sessionId) ?? new RevisionStream(this.#deps.createStreamId(), 'Agent Run streamId');
    this.#streams.set(sessionId, stream);
    return stream;
  }
}
