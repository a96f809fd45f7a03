/*
 * Turns one transcript entry into the activities that pages show, without a look at its
 * neighbours. A compaction gives a system activity, an answer gives itself and its tool calls, and
 * a tool result gives the ended call. Call and result get their id from the same `toolActivityId`,
 * by which `TranscriptProjection` joins them later. Entries with nothing to show still come back,
 * with an empty list, because the projection walks the active branch through their `parentId`.
 */
import type { TranscriptEntry, TranscriptMessage } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import type { GatewayAssistantMessage } from '../../gateway/pi-gateway-stream.js';
import { activityTime, assistantActivityId, toolActivityId } from './activity-identity.js';
import { blocksOf, contentText, hasFailed, presentAssistantMessage } from './assistant-presentation.js';
import { compactionCompleted } from './lifecycle-activity.js';
import { clipText, formatDetail } from './renderer-safe-value.js';
import { presentToolResult, shownResult } from './tool-result-presentation.js';
import { withoutNews } from './without-news.js';

/** What pages show of one entry. It is small: no image and no long text is left in it. */
export interface ShownEntry {
  id: string;
  parentId: string | null;
  /** The result of a tool call, whose activity began with the call. */
  isToolResult: boolean;
  activities: AgentActivity[];
}

/** The time of an entry that has none at all. */
const unknownTime = new Date(0).toISOString();

export function showEntry(entry: TranscriptEntry, locale: AppLocale): ShownEntry {
  const { id, parentId } = entry;
  const isToolResult = entry.type === 'message' && entry.message.role === 'toolResult';
  return { id, parentId, isToolResult, activities: activitiesOf(entry, locale) };
}

function activitiesOf(entry: TranscriptEntry, locale: AppLocale): AgentActivity[] {
  const time = activityTime(entry.timestamp, unknownTime);
  if (entry.type === 'compaction') {
    const times = { createdAt: time, updatedAt: time };
    return [{ id: `compaction:${entry.id}`, kind: 'system', ...compactionCompleted(locale), ...times }];
  }
  if (entry.type !== 'message') return [];
  switch (entry.message.role) {
    case 'assistant':
      return answerActivities(entry.message, entry, locale);
    case 'toolResult':
      return [toolResultActivity(withoutNews(entry.message), time, locale)];
    default:
      return [];
  }
}

function answerActivities(
  message: GatewayAssistantMessage,
  entry: TranscriptMessage,
  locale: AppLocale,
): AgentActivity[] {
  // The message's own time comes first, then that of its entry, then 1970 from `unknownTime`.
  const answeredAt = activityTime(message.timestamp, activityTime(entry.timestamp, unknownTime));
  // The entry is written when the answer is whole, and then its tools start.
  const endedAt = activityTime(entry.timestamp, answeredAt);
  const { shown } = presentAssistantMessage(message, locale);
  const answer: AgentActivity = {
    id: assistantActivityId(message.timestamp),
    kind: 'assistant',
    status: hasFailed(message) ? 'failed' : 'completed',
    ...shown,
    ...(shown.thinking && { thinkingStatus: 'completed' }),
    createdAt: answeredAt,
    updatedAt: endedAt,
  };
  // Calls start out as `running`, since this entry alone cannot tell how they ended. The
  // projection puts the result in their place, or ends them when an entry other than a tool result
  // follows on the branch.
  const calls = blocksOf(message.content).flatMap(({ type, id, name, arguments: args }): AgentActivity[] => {
    // Without a text as its id, a call could never be matched with its result, so it is left out.
    if (type !== 'toolCall' || typeof id !== 'string') return [];
    const input = formatDetail(args, locale);
    return [
      {
        id: toolActivityId(id),
        kind: 'tool',
        status: 'running',
        ...(typeof name === 'string' && { toolName: name }),
        ...(input !== undefined && { input }),
        createdAt: endedAt,
        updatedAt: endedAt,
      },
    ];
  });
  // An answer with nothing to show leaves no empty activity behind, but its calls stay.
  return Object.keys(shown).length > 0 ? [answer, ...calls] : calls;
}

/**
 * Knows only the end of the call, so `createdAt` is the end too. The projection puts the start and
 * the input of the call over it; when the branch lacks the call, the end stays.
 */
function toolResultActivity(
  message: Extract<TranscriptMessage['message'], { role: 'toolResult' }>,
  entryTime: string,
  locale: AppLocale,
): AgentActivity {
  const { toolCallId, toolName, content, isError, details } = message;
  // Kept whole for `presentToolResult`, which parses it as JSON to find the cost: a text cut in
  // the middle would no longer parse. Only `output` is clipped.
  const text = contentText(content, locale);
  const endedAt = activityTime(message.timestamp, entryTime);
  return {
    id: toolActivityId(toolCallId),
    kind: 'tool',
    toolName,
    ...presentToolResult({ toolName, isError, text, error: details }),
    output: clipText(shownResult(message, locale), locale),
    createdAt: endedAt,
    updatedAt: endedAt,
  };
}
