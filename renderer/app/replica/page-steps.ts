import type { AgentRunStatus } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { entriesOfEach, isAgentsEntry, madeAt } from '../../../shared/vevavi/history-entries.js';
import { Listeners } from './listeners.js';
import { isAgentsQuestion, orderedAt } from './order-times.js';
import type { WorkspaceReplica } from './workspace-state.js';

export type Direction = VevaviHistoryEntry['direction'];

/** Something that the user has done at a canvas and its history does not have, such as another name for it. */
export interface PageStep {
  /** When it was done, undone or redone last. */
  at: string;
  /** When the user has done it. */
  madeAt: string;
  /** The card at which it was done, and whether that was to write there. */
  nodeId?: string;
  isOfWords?: boolean;
  /** Undoes or redoes it. */
  take(replica: WorkspaceReplica): Promise<void> | void;
  /** Leaves it as it is for good. */
  forget(): void;
}

/** Answers the newest step that undo or redo could take. */
type Source = (snapshot: AppSnapshot, direction: Direction) => PageStep | undefined;

const sources: Source[] = [];

const listeners = new Listeners();
/** Called when there are other steps than before, of which the snapshot tells nothing. */
export const hearPageSteps = listeners.subscribe;
export const tellPageSteps = listeners.tell;

export const addPageSteps = (source: Source): void => void sources.push(source);

/** The step that undo or redo takes next, unless that is one of the history of the open canvas, or an order. */
export function nextPageStep(snapshot: AppSnapshot | undefined, direction: Direction): PageStep | undefined {
  const next = newestPageStep(snapshot, direction);
  if (!next) return undefined;
  const change = entriesOf(snapshot).find((entry) => entry.direction === direction);
  const others = [change?.createdAt, ...lastOrderTimes(snapshot)];
  return others.some((time) => time !== undefined && time > next.at) ? undefined : next;
}

/** Answers the step, if it was the next one. */
export async function takePageStep(replica: WorkspaceReplica, direction: Direction): Promise<PageStep | undefined> {
  const { snapshot } = replica.getState();
  // Once the next change has cleared what was undone, nothing tells of them any more.
  for (let lost = newestOf(snapshot, 'undo'); lost && isOutOfReach(snapshot, lost); lost = newestOf(snapshot, 'undo'))
    lost.forget();
  const next = nextPageStep(snapshot, direction);
  await next?.take(replica);
  return next;
}

/** The next step that undo or redo takes on the way to this entry of the history, whatever else lies before it. */
export function pageStepBefore(
  snapshot: AppSnapshot | undefined,
  { direction, createdAt }: VevaviHistoryEntry,
): PageStep | undefined {
  const next = newestPageStep(snapshot, direction);
  return next && next.at > createdAt ? next : undefined;
}

/** When the user has last done something that the history does not have, and has not undone it. */
export const lastPageWorkAt = (snapshot: AppSnapshot | undefined): string | undefined =>
  newestPageStep(snapshot, 'undo')?.madeAt;

/** Whether redo would bring something back to the canvas that was undone after this time. */
export function hasUndoneSince(snapshot: AppSnapshot | undefined, time: string): boolean {
  const change = entriesOf(snapshot).find(({ direction }) => direction === 'redo');
  return [change?.createdAt, newestPageStep(snapshot, 'redo')?.at].some((at) => at !== undefined && at > time);
}

function newestPageStep(snapshot: AppSnapshot | undefined, direction: Direction): PageStep | undefined {
  const newest = newestOf(snapshot, direction);
  const isLost = direction === 'undo' ? isOutOfReach : isLeftBehind;
  return newest && isLost(snapshot, newest) ? undefined : newest;
}

/** What was undone before something new was done stays undone. */
const isLeftBehind = (snapshot: AppSnapshot | undefined, { at }: PageStep): boolean =>
  [lastChangeMadeAt(snapshot), lastPageWorkAt(snapshot)].some((time) => time !== undefined && time > at);

function newestOf(snapshot: AppSnapshot | undefined, direction: Direction): PageStep | undefined {
  const steps = snapshot ? sources.flatMap((source) => source(snapshot, direction) ?? []) : [];
  return steps.reduce<PageStep | undefined>((one, other) => (one && one.at >= other.at ? one : other), undefined);
}

/** Behind that many steps of the user, taken back or not, others may have been dropped that are newer than this one. */
function isOutOfReach(snapshot: AppSnapshot | undefined, { at }: PageStep): boolean {
  const since = entriesOf(snapshot).filter(({ id, createdAt }) => createdAt > at && !isAgentsEntry(id));
  return since.length >= entriesOfEach;
}

function lastChangeMadeAt(snapshot: AppSnapshot | undefined): string | undefined {
  const change = entriesOf(snapshot).find(({ id, direction }) => direction === 'undo' && !isAgentsEntry(id));
  return change && madeAt(change);
}

const lastOrderTimes = (snapshot: AppSnapshot | undefined): string[] =>
  snapshot?.activeSession?.runs
    .filter((run) => !endedStates.includes(run.status) && !isAgentsQuestion(run))
    .map(orderedAt) ?? [];

const endedStates: readonly AgentRunStatus[] = ['completed', 'failed', 'cancelled'];

const entriesOf = (snapshot: AppSnapshot | undefined) => snapshot?.activeVevavi?.vevaviHistory.entries ?? [];
