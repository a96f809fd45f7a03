import type { AgentSession, AgentSessionEvent } from '../../../packages/agent-loop/index.js';
import { tellPages } from '../approvals/tell-pages.js';
import type { PiRunContext } from '../tools/pi-run-context.js';
import { vevaviToolWorkNodeIds } from '../tools/vevavi-tool-node-association.js';
import { LiveAgentActivity } from '../transcripts/live-agent-activity.js';
import type { PiRunBudget } from './pi-run-budget.js';

export interface WatchedPiSession {
  context: PiRunContext;
  session: AgentSession;
  budget: PiRunBudget;
  /** Holds the cards of the calls that are under way. */
  nodeIds: Set<string>;
}

/** Shows pages what the agent does, and counts it. Gives the way to end that. */
export function watchPiSession({ context, session, budget, nodeIds }: WatchedPiSession): () => void {
  const { runId, sessionId, services, notify } = context;
  const live = new LiveAgentActivity({
    runId,
    locale: services.getAppLocale,
    publish: (activity) => notify({ type: 'agent.activity', sessionId, runId, activity }),
  });
  const cardsOfCalls = new Map<string, readonly string[]>();
  const showCards = () => {
    const before = [...nodeIds].join();
    nodeIds.clear();
    for (const id of [...cardsOfCalls.values()].flat()) nodeIds.add(id);
    if ([...nodeIds].join() !== before) tellPages(() => context.notifySnapshot());
  };
  const unsubscribe = session.subscribe((event) => {
    budget.observe(event);
    // The budget itself tells why the agent was stopped.
    if (budget.exceeded && isAbortedAnswer(event)) return;
    if (isOpenQuestion(event, context)) return;
    if (event.type === 'tool_execution_start') {
      cardsOfCalls.set(event.toolCallId, vevaviToolWorkNodeIds(context, event.toolName, event.args));
      showCards();
    } else if (event.type === 'tool_execution_end' && cardsOfCalls.delete(event.toolCallId)) showCards();
    live.observe(event);
  });
  return () => {
    unsubscribe();
    live.flush();
  };
}

/** The tool has given up, as the time of the run is over. The user can answer all the same, and then it goes on. */
function isOpenQuestion(event: AgentSessionEvent, { runId, services }: PiRunContext): boolean {
  if (event.type !== 'tool_execution_end' || !event.isError) return false;
  const run = services.agentRunReads.get(runId);
  return run?.status === 'waiting_approval' && run.approval?.toolCallId === event.toolCallId;
}

function isAbortedAnswer(event: AgentSessionEvent): boolean {
  return event.type === 'message_end' && event.message.role === 'assistant' && event.message.stopReason === 'aborted';
}
