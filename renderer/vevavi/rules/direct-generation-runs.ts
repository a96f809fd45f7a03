import type { AgentRun, AgentToolCall, OrderState } from '../../../shared/contracts/agent-execution.js';
import { supportedLocales } from '../../../shared/copy/locale.js';
import { persistedWorkspaceCopy } from '../../../shared/copy/persisted-workspace-copy.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { textsOf } from './revision-recipe.js';

const callIdPrefix = 'direct-image-';

/** Stored in the language that the runtime spoke when the run began. */
const directRunTitles: ReadonlySet<string> = new Set(
  supportedLocales.flatMap((locale) =>
    (['GenerateImage', 'GenerateVideo', 'RemoveBackground', 'ExpandImage'] as const).map((work) =>
      persistedWorkspaceCopy(locale, `run.direct${work}.title`),
    ),
  ),
);

/** A paid generation that a card's bar started, without the agent. */
export function isDirectGenerationRun({ approval, steps, title, vevaviNodeId }: AgentRun): boolean {
  if (approval?.notice?.kind === 'vevaviDirect.generate') return true;
  if ([approval, ...steps].some((call) => call?.toolCallId.startsWith(callIdPrefix))) return true;
  // An agent run is titled with what the user wrote, which may be these very words; but it is bound to no card.
  return vevaviNodeId !== undefined && directRunTitles.has(title);
}

/** The card that the run fills. Runs of an earlier release name it in what they were to do. */
export const cardOfRun = ({ vevaviNodeId, approval, steps }: AgentRun): string | undefined =>
  vevaviNodeId ?? [approval, ...steps].map((call) => targetNodeId(call?.input)).find(Boolean);

function targetNodeId(input: unknown): string | undefined {
  const id = typeof input === 'object' && input && 'targetNodeId' in input ? input.targetNodeId : undefined;
  return typeof id === 'string' && id ? id : undefined;
}

const isPaidWork = ({ toolName }: AgentToolCall) => toolName === 'ambrel.cli.execute';

/**
 * The run whose paid work comes before that of this one, which has not been sent yet: a conversation places one order at a
 * time. Pages hear of the steps of a run late, so one without any stands in line by its age.
 */
export function runAheadOf(run: AgentRun, runs: readonly AgentRun[]): AgentRun | undefined {
  const hasPaidStep = ({ steps }: AgentRun, status: AgentToolCall['status']) =>
    steps.some((step) => isPaidWork(step) && step.status === status);
  const line = runs.filter(
    (other) =>
      other.status === 'running' &&
      (isDirectGenerationRun(other) || hasPaidStep(other, 'running') || hasPaidStep(other, 'queued')),
  );
  const first = line.find((other) => hasPaidStep(other, 'running')) ?? line.at(-1);
  return line.includes(run) && first !== run ? first : undefined;
}

/** What the latest order of a run took, if it is known. */
export function pointsTakenBy({ steps }: AgentRun): number | undefined {
  const points = steps
    .filter(isPaidWork)
    .map(({ output }) => (isRecord(output) ? output.powerPointsConsumption : undefined))
    .findLast((value) => typeof value === 'number');
  return points as number | undefined;
}

/** How much of the latest order of a run has arrived, when some of it could not be made. */
export function partlyMadeBy({ steps }: Pick<AgentRun, 'steps'>): PartlyMade | undefined {
  const { output } = steps.findLast(isPaidWork) ?? {};
  const { artifactCount: arrived, notMade } = isRecord(output) ? output : {};
  if (typeof arrived !== 'number' || !isRecord(notMade) || typeof notMade.count !== 'number') return undefined;
  return { arrived, ordered: arrived + notMade.count, reasons: textsOf(notMade.reasons) };
}

export interface PartlyMade {
  arrived: number;
  ordered: number;
  /** The words of the service. */
  reasons: string[];
}

export const isUnderWay = (run: AgentRun | undefined): run is AgentRun =>
  run !== undefined && ['queued', 'running', 'waiting_approval'].includes(run.status);

/** Orders for which nothing comes any more. */
const endedForGood: ReadonlySet<OrderState['is'] | undefined> = new Set([
  'unsent',
  'refused',
  'expired',
  'ofOtherAccount',
]);

/**
 * Whether nothing comes of an order, or nobody knows. Nobody is told that what they have stopped has failed, nor what may
 * still arrive.
 */
export function troubleOf(run: AgentRun | undefined): 'failed' | 'uncertain' | undefined {
  if (run?.status !== 'failed') return undefined;
  const { category } = presentAgentError(run.detail, 'system');
  if (category === 'cancelled') return undefined;
  const state = run.order?.is;
  if (state === 'uncertain') return 'uncertain';
  const mayArrive = category === 'submission_unknown' || category === 'result_unavailable';
  return mayArrive && !endedForGood.has(state) ? undefined : 'failed';
}

/** What was ordered last at the card. The newest run stands first. */
export const lastOrderFor = (nodeId: string, runs: readonly AgentRun[]): AgentRun | undefined =>
  runs.find(({ vevaviNodeId }) => vevaviNodeId === nodeId);

/** What the bar of a card shows: the generation under way, or how the latest one has ended. */
export function directGenerationRunForNode(nodeId: string, runs: AgentRun[]): AgentRun | undefined {
  const ofNode = runs.filter((run) => isDirectGenerationRun(run) && cardOfRun(run) === nodeId);
  const live = ofNode.find(isUnderWay);
  if (live) return live;
  const [latest] = ofNode;
  const troubled = troubledAgentOrder(nodeId, runs);
  return troubled && (!latest || latest.createdAt < troubled.createdAt) ? troubled : latest;
}

/**
 * The agent's latest order for a card, if it has failed or brought only a part, as a run of its own: that of the agent goes
 * on, and may end well.
 */
function troubledAgentOrder(nodeId: string, runs: readonly AgentRun[]): AgentRun | undefined {
  const orders = runs
    .filter((run) => !isDirectGenerationRun(run))
    .flatMap((run) => run.steps.filter(isPaidWork).map((step) => ({ run, step })))
    .filter(({ step }) => targetNodeId(step.input) === nodeId)
    .sort((one, other) => (one.step.createdAt < other.step.createdAt ? -1 : 1));
  const { run, step } = orders.at(-1) ?? {};
  if (!run || !step) return undefined;
  const { status, createdAt, updatedAt, error: detail, order } = step;
  if (status !== 'failed' && !partlyMadeBy({ steps: [step] })) return undefined;
  // The user has changed the card, or made its content, before anything was ordered.
  if (presentAgentError(detail, 'system').detail?.code === 'ambrel_order_outdated') return undefined;
  return { ...run, status, detail, createdAt, updatedAt, steps: [step], order };
}
