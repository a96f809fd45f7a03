import type { AgentActivity, AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import { endedActivity } from '../../../shared/replica/agent-activity.js';
import { isRuntimeSessionNotice } from './activity-texts.js';
import {
  type DeliveryMessage,
  deliveriesAfterWords,
  withDeliveriesInPlace,
  withJoinedDeliveries,
} from './joined-deliveries.js';
import { once } from './once.js';
import { rememberedWords } from './remembered-words.js';
import { timeOf } from './time-of.js';

export interface ActivityItem {
  type: 'activity';
  id: string;
  time: number;
  activity: AgentActivity;
  /** The answer stands below as a message; only its thinking is shown. */
  suppressAssistantContent: boolean;
  /** Failed, but later work went past it. */
  recovered: boolean;
}

export interface MessageItem {
  type: 'message';
  id: string;
  time: number;
  message: DeliveryMessage;
}

/** Finished steps in a row, folded into one line. */
export interface ProcessItem {
  type: 'process';
  id: string;
  time: number;
  items: ActivityItem[];
}

export type TimelineItem = ActivityItem | MessageItem | ProcessItem;

export interface TimelineInput {
  messages: TimelineMessage[];
  activities: AgentActivity[];
  runs?: AgentRun[];
  /** The failure of a command that the runtime may have recorded, too. */
  transientActivity?: AgentActivity;
  /** When the run began that works or waits, if there is one. Until it ends, failures are attempts. */
  pendingSince?: string;
  /** Nobody works on the calls of such a run until it goes on. */
  isPaused?: boolean;
}

export const interactionToolName = 'request_user_interaction';

/** What was said and what was done, as one conversation. */
export function timelineItems(input: TimelineInput): TimelineItem[] {
  const messages = messagesInPlace(input);
  const items = [...messageItems(messages), ...activityItems(input)].sort(inTime);
  const runPending = input.pendingSince !== undefined;
  return withProcesses(withRecovered(items, runPending), runPending);
}

const stopNotice = '已停止当前任务；已完成的步骤和交付物会保留。';
const legacyWelcomes: ReadonlySet<string> = new Set([
  '这是当前画布中的一个新对话。可直接引用画布内容或描述你的目标。',
  'This is a new conversation on this canvas. Reference canvas content directly, or describe what you want to do.',
]);

const deliveriesAfter = once((messages: TimelineMessage[]) => deliveriesAfterWords(messages.filter(isShown)));
const knownPlaces = new WeakMap<TimelineMessage[], { lateIds: string; messages: TimelineMessage[] }>();

/** The user may write while something is made that was ordered before. */
function messagesInPlace({ messages, activities }: TimelineInput): TimelineMessage[] {
  const late = deliveriesAfter(messages).filter(({ words, delivery }) =>
    activities.some(
      ({ kind, status, createdAt, updatedAt }) =>
        kind === 'tool' &&
        timeOf(createdAt) < timeOf(words.createdAt) &&
        (status === 'running' || timeOf(updatedAt) >= timeOf(delivery.createdAt)),
    ),
  );
  if (late.length === 0) return messages;
  const lateIds = late.map(({ delivery }) => delivery.id).join();
  const known = knownPlaces.get(messages);
  if (known?.lateIds === lateIds) return known.messages;
  const placed = withDeliveriesInPlace(messages, late);
  knownPlaces.set(messages, { lateIds, messages: placed });
  return placed;
}

const messageItems = once((messages: TimelineMessage[]) =>
  withJoinedDeliveries(messages.filter(isShown)).map(
    (message): MessageItem => ({
      type: 'message',
      id: `message:${message.id}`,
      time: timeOf(message.createdAt),
      message,
    }),
  ),
);

function isShown(message: TimelineMessage): boolean {
  const { role, kind, content } = message;
  // A pending approval is shown as its card.
  if (kind === 'approval') return false;
  if (role === 'assistant' && kind === 'message' && content === stopNotice) return false;
  return !isRuntimeSessionNotice(message) && !legacyWelcomes.has(content.trim());
}

function activityItems({
  messages,
  activities,
  runs = [],
  transientActivity,
  pendingSince,
  isPaused,
}: TimelineInput): ActivityItem[] {
  const replies = replyTexts(messages);
  const begins = new Map(runs.map(({ id, createdAt }) => [id, timeOf(createdAt)]));
  // A run never begins before the message that it answers. Its activities may, when the clock was set back.
  const beginOf = ({ runId = '', createdAt }: AgentActivity) => Math.max(timeOf(createdAt), begins.get(runId) ?? 0);
  const workBegan = pendingSince === undefined || isPaused ? Number.POSITIVE_INFINITY : timeOf(pendingSince);
  const items = activities.flatMap((recorded): ActivityItem | [] => {
    const begin = beginOf(recorded);
    const activity = isCutOff(recorded, begin, workBegan) ? ended(recorded) : recorded;
    const { id, kind, content, thinking } = activity;
    // They belong to the bars of cards.
    if (id.startsWith('tool:direct-image-')) return [];
    const isReply = kind === 'assistant' && content !== undefined && replies.has(content.trim());
    return isReply && !thinking ? [] : activityItem(activity, begin, isReply);
  });
  if (transientActivity && !isRecorded(transientActivity, activities)) {
    items.push({
      ...activityItem(transientActivity, beginOf(transientActivity), false),
      id: `transient-activity:${transientActivity.id}`,
    });
  }
  return items;
}

/** Nobody tells how a tool has ended that a crash cut off, or that was at work where this conversation branches off. */
function isCutOff({ kind, status }: AgentActivity, begin: number, workBegan: number): boolean {
  return kind === 'tool' && status === 'running' && begin < workBegan;
}

const ended = once(endedActivity);

const replyTexts = once((messages: TimelineMessage[]) => {
  const replies = messages.filter(({ role, kind }) => role === 'assistant' && kind === 'message');
  return new Set(replies.map(({ content }) => content.trim()));
});

const knownActivityItems = new WeakMap<AgentActivity, ActivityItem>();

function activityItem(activity: AgentActivity, time: number, suppressAssistantContent: boolean): ActivityItem {
  const known = knownActivityItems.get(activity);
  if (known?.time === time && known.suppressAssistantContent === suppressAssistantContent) return known;
  const item: ActivityItem = {
    type: 'activity',
    id: `activity:${activity.id}`,
    time,
    activity,
    suppressAssistantContent,
    recovered: false,
  };
  knownActivityItems.set(activity, item);
  return item;
}

const sameFailureMs = 5_000;

function isRecorded({ updatedAt }: AgentActivity, activities: AgentActivity[]): boolean {
  return activities.some(
    ({ kind, status, updatedAt: recordedAt }) =>
      kind !== 'tool' && status === 'failed' && Math.abs(timeOf(recordedAt) - timeOf(updatedAt)) <= sameFailureMs,
  );
}

/** The older first. Of the same time, thinking comes before what was thought of; all else keeps its order. */
function inTime(left: TimelineItem, right: TimelineItem): number {
  return left.time - right.time || Number(isThinkingAlone(right)) - Number(isThinkingAlone(left));
}

const isThinkingAlone = (item: TimelineItem) => item.type === 'activity' && item.suppressAssistantContent;

function withRecovered(items: TimelineItem[], runPending: boolean): TimelineItem[] {
  const lastProgress = runPending ? items.length : items.findLastIndex(isProgress);
  return items.map((item, index) => {
    const isFailed = item.type === 'activity' && item.activity.status === 'failed';
    return isFailed && index < lastProgress ? { ...item, recovered: true } : item;
  });
}

function isProgress(item: TimelineItem): boolean {
  return item.type !== 'activity' || item.activity.status === 'completed' || item.activity.status === 'running';
}

function isProcessStep(item: TimelineItem): item is ActivityItem {
  if (item.type !== 'activity') return false;
  const { status, kind, content, thinking, toolName } = item.activity;
  if (kind === 'tool' && item.recovered) return true;
  if (status !== 'completed') return false;
  // Without a word, the model has only called a tool: what that cost belongs to the step.
  if (kind === 'assistant') return Boolean(thinking) || !content?.trim();
  return kind === 'tool' && toolName !== interactionToolName && rememberedWords(item.activity) === undefined;
}

function withProcesses(items: TimelineItem[], runPending: boolean): TimelineItem[] {
  const grouped: TimelineItem[] = [];
  for (const [index, item] of items.entries()) {
    const last = grouped.at(-1);
    // What the agent has just said or failed at stays in sight until it does something else, or is stored as its answer.
    const isNewest = runPending && index === items.length - 1;
    const staysInSight = isNewest && (saysSomething(item) || (item.type === 'activity' && item.recovered));
    if (!isProcessStep(item) || staysInSight) grouped.push(item);
    else if (last?.type === 'process') last.items.push(item);
    // Named after its first step alone: the user may have opened it, and more steps will follow.
    else grouped.push({ type: 'process', id: `process:${item.id}`, time: item.time, items: [item] });
  }
  return grouped.flatMap((item) => {
    const hasSteps = item.type !== 'process' || item.items.some(isStep);
    return hasSteps ? item : item.items.filter(({ activity }) => activity.thinking);
  });
}

/** Whether the agent has done something, and not only thought or said which tool to use. */
export const isStep = ({ activity }: ActivityItem) => activity.kind === 'tool';

function saysSomething(item: TimelineItem): boolean {
  if (item.type !== 'activity' || item.suppressAssistantContent) return false;
  return item.activity.kind === 'assistant' && Boolean(item.activity.content?.trim());
}

/** Whether an entry shows the same as before, so that it need not be drawn again. */
export function isSameItem(left: TimelineItem, right: TimelineItem): boolean {
  if (left === right) return true;
  if (left.id !== right.id) return false;
  if (left.type === 'message') return right.type === 'message' && left.message === right.message;
  if (left.type === 'activity') return right.type === 'activity' && isSameActivityItem(left, right);
  if (right.type !== 'process' || left.items.length !== right.items.length) return false;
  return left.items.every((item, index) => isSameActivityItem(item, right.items[index]));
}

function isSameActivityItem(left: ActivityItem, right?: ActivityItem): boolean {
  return (
    left.activity === right?.activity &&
    left.suppressAssistantContent === right.suppressAssistantContent &&
    left.recovered === right.recovered
  );
}
