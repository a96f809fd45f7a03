import { supportedLocales } from '../../shared/copy/locale.js';
import type { ConversationCopy, PersistedConversationCopyKey } from '../../shared/copy/persisted-conversation-copy.js';
import { persistedWorkspaceCopy } from '../../shared/copy/persisted-workspace-copy.js';
import { presentAgentError } from '../../shared/failures/present-agent-error.js';
import { scanStoredAgentContext } from '../modules/agent-execution/domain/durable-agent-context.js';
import { isPageCommandCall } from '../modules/durable-task/durable-task-binding.js';
import { storedStepFailure } from '../modules/durable-task/durable-task-errors.js';
import type { BoundTask } from './bound-task-identity.js';
import { outcomeOf, stepOf } from './bound-task-outcome.js';
import type { BoundTaskProjection, TaskCoordinatorServices } from './bound-task-projection.js';

/** Details that say what to do next, whatever has become of the call. The others report a success. */
const detailsForAnyOutcome: ReadonlySet<PersistedConversationCopyKey | undefined> = new Set([
  'durable.recovery.browser',
  'durable.recovery.projectShell',
  'durable.recovery.authorizedShell',
]);

/** A run has come so far at least when one of its tools has finished. */
const leastProgress = 92;

/**
 * Brings runs up to date whose tools have finished without them. Made for one pass, in which it reads the long context of
 * a run once, and not once for each of its calls.
 */
export class AgentRunSettlement {
  readonly #services: TaskCoordinatorServices;
  readonly #projection: BoundTaskProjection;
  /** The calls to which the agent has had no answer, by run. */
  readonly #unansweredCalls = new Map<string, Set<string>>();

  constructor(services: TaskCoordinatorServices, projection: BoundTaskProjection) {
    this.#services = services;
    this.#projection = projection;
  }

  /** Lets the run go on with the outcome; one without an agent ends. Tells whether the run has changed. */
  settle(task: BoundTask): boolean {
    const { unitOfWork, agentRuns } = this.#services;
    return unitOfWork.run(() => {
      const hasNoted = this.noteOutcome(task);
      if (isPageCommandCall(task.binding)) this.#endRun(task);
      else if (agentRuns.getStatus(task.binding.agentRunId) === 'running') this.#queueRun(task);
      else return hasNoted;
      return true;
    });
  }

  isUnanswered({ agentRunId, toolCallId }: BoundTask['binding']): boolean {
    return this.#unansweredCallsOf(agentRunId).has(toolCallId);
  }

  /** An answer that the agent has had already stays, even if the task has ended otherwise since. */
  noteOutcome(task: BoundTask): boolean {
    const { agentRunId, toolCallId } = task.binding;
    if (!this.#unansweredCallsOf(agentRunId).delete(toolCallId)) return false;
    this.#projection.noteOutcome(task.binding, outcomeOf(task));
    return true;
  }

  #unansweredCallsOf(agentRunId: string): Set<string> {
    let calls = this.#unansweredCalls.get(agentRunId);
    if (!calls) {
      const context = scanStoredAgentContext(this.#services.agentRuns.getContext(agentRunId));
      calls = new Set(context?.unresolved.map(({ toolCallId }) => toolCallId));
      this.#unansweredCalls.set(agentRunId, calls);
    }
    return calls;
  }

  /** One command may ask for several pictures, and has ended when all of them have. */
  #endRun(task: BoundTask): void {
    const { agentRunReads, agentRunUpdates } = this.#services;
    const { agentRunId, toolCallId } = task.binding;
    if (this.#unansweredCallsOf(agentRunId).size > 0) return;
    const others = agentRunReads.get(agentRunId)!.steps.filter((step) => step.toolCallId !== toolCallId);
    const status = worstEnd([stepOf(task), ...others].map((call) => call.status));
    agentRunUpdates.update(agentRunId, {
      status,
      progress: 100,
      detail: pageCommandDetail(this.#services, task, status),
      approval: null,
      context: null,
    });
  }

  #queueRun(task: BoundTask): void {
    const { agentRunReads, agentRunUpdates, conversationCopy } = this.#services;
    const { agentRunId } = task.binding;
    agentRunUpdates.update(agentRunId, {
      status: 'queued',
      progress: Math.max(leastProgress, agentRunReads.get(agentRunId)!.progress),
      detail: agentRunDetail(task, conversationCopy),
    });
  }
}

function worstEnd(statuses: readonly string[]): 'completed' | 'cancelled' | 'failed' {
  if (statuses.every((status) => status === 'completed')) return 'completed';
  return statuses.every((status) => status === 'completed' || status === 'cancelled') ? 'cancelled' : 'failed';
}

function agentRunDetail(task: BoundTask, copy: ConversationCopy): string | undefined {
  const { recoveryDetailKey, recoveryDetail } = task.tool;
  const isTrue = stepOf(task).status === 'completed' || detailsForAnyOutcome.has(recoveryDetailKey);
  if (!isTrue) return copy('recovery.piWaitingAfterRestart');
  return recoveryDetailKey ? copy(recoveryDetailKey) : recoveryDetail;
}

const videoTitles: ReadonlySet<string> = new Set(
  supportedLocales.map((locale) => persistedWorkspaceCopy(locale, 'run.directGenerateVideo.title')),
);

/** What has become of a command of a page that a restart has interrupted. */
export function pageCommandDetail(
  { agentRunReads, conversationCopy }: TaskCoordinatorServices,
  task: BoundTask,
  status = worstEnd([stepOf(task).status]),
): string {
  if (status === 'cancelled') return conversationCopy('durable.direct.cancelled');
  if (status !== 'completed') {
    const error = storedStepFailure(stepOf(task));
    const { category, detail } = presentAgentError(error, 'system');
    // Nobody may be told to start again what may have been paid for, or what would fail again for a reason that is known.
    const saysMore = category === 'submission_unknown' || detail !== undefined;
    return error !== undefined && saysMore ? error : conversationCopy('durable.direct.failed');
  }
  // The title is in the language that the application had when the run began.
  const isVideo = videoTitles.has(agentRunReads.get(task.binding.agentRunId)!.title);
  return conversationCopy(isVideo ? 'durable.direct.videoRecovered' : 'durable.direct.imageRecovered');
}
