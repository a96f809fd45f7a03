/*
 * Turns activity records into the localized sentences that the timeline shows, and finds the
 * failure behind a failed one. The line for a run comes from the newest running activity, or else
 * from the newest of all, with the tool named by stepName. Structured fields such as error,
 * lifecycle and phase are read first; stored text and tool output are parsed only as a fallback.
 * Nothing here keeps state, so the same records and locale give the same text.
 */
import type { AgentActivity, AgentFailureRef } from '../../../shared/contracts/agent-execution.js';
import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { presentToolFailure } from '../../../shared/failures/present-tool-failure.js';
import { isWaitingNotice } from '../../../shared/replica/agent-activity.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import { type Translate, translate } from '../../app/locale/translate.js';
import { stepName } from './step-name.js';
import { timeOf } from './time-of.js';

/** Why a failed activity failed; older records hold only what the tool or the model said. */
export function activityFailure(activity: AgentActivity): AgentFailureRef {
  const { error, kind, toolName, output, content } = activity;
  // The recorded error is handed back as it is. Only without one is the text read, for tools
  // together with the tool name, since shell output may not be taken at its word.
  if (error) return error;
  return kind === 'tool' ? presentToolFailure({ toolName, text: output }) : presentAgentError(content, kind);
}

type Lifecycle = NonNullable<AgentActivity['lifecycle']>;

/**
 * The Record type asks for a message for each lifecycle kind, so a new kind without one does not
 * compile.
 */
const lifecycleMessages: Readonly<Record<Lifecycle['kind'], MessageKey>> = {
  'gateway.credentialRefresh': 'agent.lifecycle.gateway.credentialRefresh',
  'gateway.retry': 'agent.lifecycle.gateway.retry',
  'compaction.started': 'agent.lifecycle.compaction.started',
  'compaction.completed': 'agent.lifecycle.compaction.completed',
  'autoRetry.started': 'agent.lifecycle.autoRetry.started',
  'autoRetry.completed': 'agent.lifecycle.autoRetry.completed',
};

export function lifecycleNoticeText({ kind, attempt, maxAttempts }: Lifecycle, t: Translate): string | undefined {
  // A stored kind that is not in the table gives undefined instead of a translation without a key.
  // Attempt numbers fill the message, as in "(2/3)".
  return Object.hasOwn(lifecycleMessages, kind) ? t(lifecycleMessages[kind], { attempt, maxAttempts }) : undefined;
}

export function systemActivityText(activity: AgentActivity, t: Translate): string | undefined {
  const { lifecycle, content } = activity;
  // What is stored speaks to engineers, and does not say what the user can do.
  if (isWaitingNotice(activity)) return t('agent.run.interrupted');
  // Once there is a lifecycle, content is not used, even if the kind is unknown and the result is
  // undefined.
  return lifecycle ? lifecycleNoticeText(lifecycle, t) : content;
}

/** What the agent is doing, for the line above the composer. */
export function runStatusText(activities: AgentActivity[], runStatus: 'queued' | 'running', locale: AppLocale): string {
  const t: Translate = (key, values) => translate(locale, key, values);
  // Must come first: a queued run may still hold activities marked as running.
  if (runStatus === 'queued') return t('agent.run.paused');
  const running = latest(activities.filter(({ status }) => status === 'running'));
  // Falls through to the pause text when nothing runs, and also when the running activity has
  // nothing to say, such as a system record with blank content.
  return (running && runningText(running, t)) ?? pauseText(latest(activities), t);
}

/**
 * toSorted works on a copy, so the caller's list keeps its order. The sort is stable: of two
 * records with the same time the later in the list wins. An empty list gives undefined.
 */
const latest = (activities: AgentActivity[]): AgentActivity | undefined =>
  activities.toSorted((one, other) => timeOf(one.updatedAt) - timeOf(other.updatedAt)).at(-1);

function runningText(activity: AgentActivity, t: Translate): string | undefined {
  const { kind, thinkingStatus, lifecycle, content } = activity;
  if (kind === 'tool') return t('agent.run.executingTool', { tool: stepName(activity, t) });
  if (kind === 'assistant') return t(thinkingStatus === 'running' ? 'agent.run.thinking' : 'agent.run.composing');
  if (lifecycle) return lifecycleNoticeText(lifecycle, t) ?? t('agent.run.continuing');
  // Blank content becomes undefined, so that the caller's ?? can take over; an empty string would
  // not let it.
  return content?.trim() || undefined;
}

/** What the agent does between two steps. */
function pauseText(last: AgentActivity | undefined, t: Translate): string {
  if (!last) return t('agent.run.understanding');
  const isTool = last.kind === 'tool';
  // A known name is put in quotation marks; a record without toolName gets the plain general word.
  const tool = last.toolName ? `“${stepName(last, t)}”` : t('agent.tool');
  if (last.status === 'failed') {
    return isTool ? t('agent.run.toolFailedAdjusting', { tool }) : t('agent.run.stepIncompleteAdjusting');
  }
  return isTool ? t('agent.run.toolDonePlanning', { tool }) : t('agent.run.continuing');
}

/**
 * Says how a tool call stands. The phase and the approval flag count only while it runs, and
 * recovered only changes the wording of a failure.
 */
export function toolStatusText(input: {
  activity: AgentActivity;
  awaitingApproval: boolean;
  locale: AppLocale;
  /** The step failed, but later work went past that. */
  recovered: boolean;
}): string {
  const { activity, awaitingApproval, locale, recovered } = input;
  const t = (key: MessageKey) => translate(locale, key);
  switch (activity.status) {
    case 'running':
      // Checked before the flag, so a call that waits behind another confirmation says so even
      // when awaitingApproval is set.
      if (activity.phase === 'queued_approval') return t('agent.tool.waitingPrevious');
      if (awaitingApproval || activity.phase === 'waiting_approval') return t('agent.tool.waitingApproval');
      return cliProviderStatusText(activity, locale) ?? t('agent.tool.running');
    case 'denied':
      return t('agent.tool.denied');
    case 'failed':
      return t(recovered ? 'agent.tool.attemptFailed' : 'agent.tool.failed');
    case 'completed':
      return t('agent.tool.completed');
  }
}

/**
 * Keys are lower case with underscores, the form to which cliProviderStatusText brings a report
 * before looking it up. A new entry in another form would never match.
 */
const providerStatuses: Readonly<Record<string, MessageKey>> = Object.fromEntries([
  ...['pending', 'queued', 'submitted', 'created', 'waiting'].map((status) => [status, 'agent.tool.queued']),
  ...['running', 'processing', 'in_progress', 'generating'].map((status) => [status, 'agent.tool.generating']),
]);

/** Each service words the state of a generation in its own way. */
export function cliProviderStatusText(activity: AgentActivity, locale: AppLocale): string | undefined {
  const { status, toolName, output } = activity;
  // Undefined lets toolStatusText use its general wording for a running tool.
  if (status !== 'running' || toolName !== 'ambrel_cli' || !output) return undefined;
  // " In-Progress " becomes "in_progress", which is shown as generating.
  const reported = providerStatus(output)
    ?.trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_');
  // Own keys only: a report of "constructor" would otherwise find the inherited function and pass
  // it on as a message key.
  const key = reported && Object.hasOwn(providerStatuses, reported) ? providerStatuses[reported] : undefined;
  return key && translate(locale, key);
}

/** Not every output is data. */
function providerStatus(output: string): string | undefined {
  // The cast proves nothing about the output: null needs the ?. and a providerStatus that is no
  // string is dropped below.
  const status = (parseJson(output) as { providerStatus?: unknown } | null | undefined)?.providerStatus;
  return typeof status === 'string' ? status : undefined;
}

/**
 * These match text already stored, so rewording them leaves old lines unrecognised. Each is tied
 * to the start, so a reply that quotes a notice further on is kept. None has the g flag, so test
 * remembers no position between calls.
 */
const sessionNotices = [
  /^已在当前画布新建空白 PI Session [\da-f-]{8,}；旧对话不会进入新上下文。$/i,
  /^已恢复 PI Session [\da-f-]{8,}。$/i,
  /^已使用 PI 原生 SessionManager 从 [\da-f-]{8,} 创建分支。$/i,
  /^(?:PI Session 命令：|当前画布的 PI Sessions：)(?:\r?\n|$)/i,
  /^当前画布还没有 PI Session。$/,
  /^当前 PI Session 后续运行将使用 /,
];

/** Older versions wrote such lines about conversations into the conversations. */
export function isRuntimeSessionNotice({ role, kind, content }: TimelineMessage): boolean {
  // Both must fit: an ordinary message with the same words is not a notice.
  if (role !== 'assistant' || kind !== 'event') return false;
  const text = content.trim();
  return sessionNotices.some((notice) => notice.test(text));
}
