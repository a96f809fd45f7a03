import type { AgentSessionEvent } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { agentActivityFromEvent } from './agent-activity-from-event.js';

/** About 30 a second: more than a page can draw. */
const updateIntervalMs = 33;

/**
 * Tells pages of a run while it happens. A model writes thousands of pieces, and each update holds the whole text so far:
 * only the newest state of an answer or tool is made into one, now and then, and before anything else is told.
 */
export class LiveAgentActivity {
  readonly #context: { runId: string; locale(): AppLocale; publish(activity: AgentActivity): void };
  /** The newest update of each answer and tool that pages do not know yet. */
  readonly #unshown = new Map<string | number, AgentSessionEvent>();
  #shownAt = Number.NEGATIVE_INFINITY;
  #timer: NodeJS.Timeout | undefined;

  constructor(context: { runId: string; locale(): AppLocale; publish(activity: AgentActivity): void }) {
    this.#context = context;
  }

  observe(event: AgentSessionEvent): void {
    const subject = updatedSubject(event);
    if (subject === undefined) {
      this.flush();
      this.#publish(event);
      return;
    }
    this.#unshown.set(subject, event);
    const waitMs = this.#shownAt + updateIntervalMs - performance.now();
    if (waitMs <= 0) this.flush();
    else this.#timer ??= setTimeout(() => this.flush(), waitMs).unref();
  }

  /** Tells what is left and ends the activity: there is nothing to tell afterwards. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#unshown.size === 0) return;
    this.#shownAt = performance.now();
    const events = [...this.#unshown.values()];
    this.#unshown.clear();
    for (const event of events) this.#publish(event);
  }

  #publish(event: AgentSessionEvent): void {
    const { runId, locale, publish } = this.#context;
    const activity = agentActivityFromEvent({ runId, event, locale: locale() });
    if (activity) publish(activity);
  }
}

/** What an event tells the newest state of, if a later one will tell more. */
function updatedSubject(event: AgentSessionEvent): string | number | undefined {
  if (event.type === 'message_update') return event.message.timestamp;
  return event.type === 'tool_execution_update' ? event.toolCallId : undefined;
}
