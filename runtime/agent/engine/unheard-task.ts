import type { VevaviNodeWork } from '../../../shared/contracts/agent-commands.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import type { Services } from '../../store/store-services.js';
import type { AgentWorkspaceContext } from '../prompt/run-prompt.js';
import type { SaidOfGeneration } from '../tools/generation-execution-policy.js';

/** The task of a run. Cards are named by their ids, and read when the model is told. */
export interface RunTask {
  userText: string;
  generationMode?: SaidOfGeneration['chosenMode'];
  /** The words by which the transcript shows that the model has heard of it. */
  message: string;
  /** Absent from tasks of earlier releases, whose message says it all. */
  about?: {
    selectedNodeIds?: readonly string[];
    nodeWork?: VevaviNodeWork;
    workspaceContext?: AgentWorkspaceContext;
  };
}

type RunContexts = Services<'agentRuns' | 'agentRunUpdates'>;

/**
 * Keeps the task with the run until the model has heard it. After a crash in between, the transcript knows nothing of it,
 * and an agent that is only told to go on would not know with what.
 */
export function keepUnheardTask(runId: string, unheardTask: RunTask, { agentRunUpdates }: RunContexts): void {
  agentRunUpdates.update(runId, { context: { messages: [], unheardTask } });
}

export function findUnheardTask(runId: string, services: RunContexts): RunTask | undefined {
  const context = readContext(runId, services);
  const task = isRecord(context) ? context.unheardTask : undefined;
  return isRecord(task) ? (task as unknown as RunTask) : undefined;
}

/**
 * Forgets the task that the transcript has from now on. The run has done nothing yet, so its context holds nothing else
 * than what the user has asked for: the words may say how it generates, also after a restart, and the user may ask for the
 * same again. Nor would an empty one do, because after a crash a context tells the run of an agent from one that a command
 * has started.
 */
export function forgetUnheardTask(runId: string, services: RunContexts): void {
  const { userText: firstWords, generationMode, about } = findUnheardTask(runId, services) ?? {};
  services.agentRunUpdates.update(runId, { context: { messages: [], firstWords, generationMode, about } });
}

/** What the user has asked for with the message that began a run. */
export function findRequest(
  runId: string,
  services: RunContexts,
): Pick<RunTask, 'generationMode'> & NonNullable<RunTask['about']> & { prompt: string } {
  const context = readContext(runId, services);
  const { about } = findUnheardTask(runId, services) ?? (isRecord(context) ? (context as Partial<RunTask>) : {});
  const { words: prompt, chosenMode: generationMode } = findFirstWords(runId, services);
  return { ...about, prompt, ...(generationMode && { generationMode }) };
}

/** The words of the user with which the run has begun, whether or not the model has heard them. */
export function findFirstWords(runId: string, services: RunContexts): SaidOfGeneration {
  const context = readContext(runId, services);
  if (!isRecord(context)) return { words: '' };
  const { userText = context.firstWords, generationMode = context.generationMode } =
    findUnheardTask(runId, services) ?? {};
  return {
    words: typeof userText === 'string' ? userText : '',
    ...(generationMode === 'automatic' && { chosenMode: generationMode }),
  };
}

/** Nothing for a damaged one: whoever needs the rest of it will say so. */
const readContext = (runId: string, { agentRuns }: Pick<RunContexts, 'agentRuns'>): unknown =>
  parseJson(agentRuns.getContext(runId) ?? 'null');
