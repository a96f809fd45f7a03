/*
 * Turns one event of a running agent session into the entry a page shows for it, or into nothing.
 * The event type picks one of three builders: for assistant messages, for tool executions, and for
 * compaction or retry notices. Each builder returns an entry without times, and the entry point
 * adds these last. No state is kept between calls, so later events about the same message or call
 * are tied to earlier ones by the id alone.
 */
import type { AgentSessionEvent } from '../../../packages/agent-loop/index.js';
import type { AgentActivity } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { modelRequestActivityId } from '../../../shared/replica/agent-activity.js';
import type { GatewayAssistantMessage } from '../../gateway/pi-gateway-stream.js';
import { activityTime, assistantActivityId, toolActivityId } from './activity-identity.js';
import { assistantFailure, contentText, hasFailed, presentAssistantMessage } from './assistant-presentation.js';
import { lifecycleActivity } from './lifecycle-activity.js';
import { clipText, formatDetail } from './renderer-safe-value.js';
import { presentToolResult, shownResult } from './tool-result-presentation.js';

export interface AgentEventContext {
  runId: string;
  locale: AppLocale;
  /** Default: now. */
  eventTime?: string;
}

type MessageEvent = Extract<AgentSessionEvent, { type: 'message_update' | 'message_end' }>;
/**
 * Selected by the member toolCallId and not by type names, so an event variant that gains this
 * member also lands in toolActivity.
 */
type ToolEvent = Extract<AgentSessionEvent, { toolCallId: string }>;
type Shown = Omit<AgentActivity, 'createdAt' | 'updatedAt'>;

/** What pages show of a moment in a run: nothing for most of them. */
export function agentActivityFromEvent({
  event,
  ...context
}: AgentEventContext & { event: AgentSessionEvent }): AgentActivity | undefined {
  const { eventTime = new Date().toISOString() } = context;
  const times = { createdAt: eventTime, updatedAt: eventTime };
  switch (event.type) {
    case 'message_update':
    case 'message_end': {
      const shown = assistantActivity(event, context);
      // createdAt stands after the spread so that it replaces the event time: it is derived from
      // the message's own timestamp, while updatedAt moves on with each update.
      return shown && { ...shown, ...times, createdAt: activityTime(event.message.timestamp, eventTime) };
    }
    case 'tool_execution_start':
    case 'tool_execution_update':
    case 'tool_execution_end':
      return { ...toolActivity(event, context.locale), ...times };
    case 'compaction_start':
    case 'compaction_end':
    case 'auto_retry_start':
    case 'auto_retry_end':
      return { ...lifecycleActivity(event, context), ...times };
    default:
      return undefined;
  }
}

function assistantActivity(event: MessageEvent, { runId, locale }: AgentEventContext): Shown | undefined {
  // Message events can carry other roles too; those produce no entry.
  if (event.message.role !== 'assistant') return undefined;
  const message: GatewayAssistantMessage = event.message;
  const { shown, isThinkingOpen } = presentAssistantMessage(message, locale);
  const error = assistantFailure(message);
  // An answer made of tool calls alone, without text, thinking or a charge, gets no entry unless
  // it failed.
  if (!error && Object.keys(shown).length === 0) return undefined;

  const isUpdate = event.type === 'message_update';
  // Thinking is open either inside a tag in the text or as a block of the model's own, which only
  // the update type reveals. At message_end this is false, so the thinking is then shown as
  // completed.
  const isThinking = isUpdate && (isThinkingOpen || /^thinking_(?:start|delta)$/.test(event.update.type));
  // A failed request, its retries and the notices of the gateway are one entry.
  const isFailedRequest = !isUpdate && message.stopReason === 'error';
  return {
    id: isFailedRequest ? modelRequestActivityId(runId) : assistantActivityId(message.timestamp),
    kind: 'assistant',
    status: isUpdate ? 'running' : hasFailed(message) ? 'failed' : 'completed',
    ...shown,
    ...(shown.thinking && { thinkingStatus: isThinking ? 'running' : 'completed' }),
    ...(error && { error }),
  };
}

function toolActivity(event: ToolEvent, locale: AppLocale): Shown {
  const named = { id: toolActivityId(event.toolCallId), kind: 'tool' as const, toolName: event.toolName };
  // The end event supplies no input here, so whoever merges entries by id has to keep the input
  // from the earlier ones.
  if (event.type === 'tool_execution_end') {
    const { result, isError } = event;
    // The full text decides how the result is classed, while the output shown is worked out
    // separately and clipped.
    const text = contentText(result.content, locale);
    const output = shownResult(result, locale);
    return {
      ...named,
      ...presentToolResult({ toolName: event.toolName, isError, text, error: result.details }),
      ...(output && { output: clipText(output, locale) }),
    };
  }
  const input = formatDetail(event.args, locale);
  // On a start event this is false, and spreading false below adds no output member.
  const output = event.type === 'tool_execution_update' && contentText(event.partialResult.content, locale);
  return {
    ...named,
    status: 'running',
    ...(input !== undefined && { input }),
    ...(output && { output: clipText(output, locale) }),
  };
}
