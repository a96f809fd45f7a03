/*
 * Reduces an assistant message to what a page shows of it: text, thinking, power use and, if it
 * failed, a failure reference. The joined text is first parted into embedded thinking and visible
 * answer; the answer is then cut at the protocol marker, freed of its session title and clipped.
 * Blocks are read as unknown values, and those of an unexpected shape are dropped instead of
 * raising an error.
 */
import type { AgentActivity, AgentFailureRef } from '../../../shared/contracts/agent-execution.js';
import type { AppLocale } from '../../../shared/copy/locale.js';
import { persistedConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import { presentAgentError } from '../../../shared/failures/present-agent-error.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { GatewayAssistantMessage } from '../../gateway/pi-gateway-stream.js';
import { agentResponseWithoutSessionTitle } from '../../modules/conversation/agent-session-title.js';
import { clipText } from './renderer-safe-value.js';

/** Some models end their answer with calls in a language of their own. */
const protocolMarker = /<[|｜]\s*DSML\s*[|｜]/i;
/** The tags with which some models begin their private reasoning. */
const thinkingTag = /^\s*<think(?::([a-z0-9_-]{1,64}))?>/i;
/**
 * Matches while the streamed text could still become a thinking tag, such as "<thi" or
 * "<think:ab". Until that is settled nothing is shown, so that half a tag doesn't flash up as an
 * answer.
 */
const unfinishedThinkingTag = /^\s*<(?:t|th|thi|thin|think|think:[a-z0-9_-]{0,64})?$/i;

type Shown = Pick<AgentActivity, 'content' | 'thinking' | 'powerConsumption'>;

/** What there is to see of an answer, and whether the model still thinks aloud in it. */
export function presentAssistantMessage(
  message: GatewayAssistantMessage,
  locale: AppLocale,
): { shown: Shown; isThinkingOpen: boolean } {
  const embedded = splitEmbeddedThinking(contentText(message.content, locale));
  // Keeps what stands before the first marker: "Done <|DSML|x" leaves "Done ".
  const [beforeMarker = ''] = embedded.visible.split(protocolMarker, 1);
  const content = clipText(agentResponseWithoutSessionTitle(beforeMarker), locale);
  // Either source may be empty; trimming then removes the joining line break, so two empty ones
  // give no thinking at all.
  const thinking = clipText([nativeThinking(message.content), embedded.thinking].join('\n').trim(), locale);
  const powerConsumption = powerPoints(message.ambrelBilling?.charged_power_points);
  return {
    shown: {
      ...(content && { content }),
      ...(thinking && { thinking }),
      ...(powerConsumption !== undefined && { powerConsumption }),
    },
    isThinkingOpen: embedded.isOpen,
  };
}

export function hasFailed({ stopReason }: GatewayAssistantMessage): boolean {
  return stopReason === 'error' || stopReason === 'aborted';
}

export function assistantFailure(message: GatewayAssistantMessage): AgentFailureRef | undefined {
  // Without this an ordinary answer would get the fallback reason and count as a failed request.
  if (!hasFailed(message)) return undefined;
  const reason = message.stopReason === 'aborted' ? 'Request aborted' : 'Model request failed';
  return presentAgentError(message.ambrelFailure ?? message.errorMessage ?? reason, 'assistant');
}

/** Transcripts are files, so any block may be anything. */
export function contentText(content: unknown, locale: AppLocale): string {
  if (typeof content === 'string') return content.trim();
  const texts = blocksOf(content).flatMap(({ type, text }) => {
    if (type === 'text' && typeof text === 'string') return [text];
    return type === 'image' ? [persistedConversationCopy(locale, 'agent.transcript.imageContent')] : [];
  });
  return texts.join('\n').trim();
}

export function blocksOf(content: unknown): Record<string, unknown>[] {
  return Array.isArray(content) ? content.filter(isRecord) : [];
}

/**
 * Zero is a valid amount and is kept, which is why callers compare with undefined. Negative
 * numbers, NaN and infinity are refused.
 */
export function powerPoints(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined;
}

function nativeThinking(content: unknown): string {
  const thoughts = blocksOf(content).flatMap(({ type, thinking }) =>
    type === 'thinking' && typeof thinking === 'string' ? [thinking] : [],
  );
  return thoughts.join('\n').trim();
}

function splitEmbeddedThinking(text: string): { visible: string; thinking: string; isOpen: boolean } {
  if (unfinishedThinkingTag.test(text)) return { visible: '', thinking: '', isOpen: true };
  const [tag, id] = thinkingTag.exec(text) ?? [];
  if (tag === undefined) return { visible: text, thinking: '', isOpen: false };
  const rest = text.slice(tag.length);
  // The closing tag must carry the same id as the opening one. The id holds only letters, digits,
  // underscores and hyphens, so it needs no escaping in the pattern.
  const end = new RegExp(`</think${id ? `:${id}` : ''}>`, 'i').exec(rest);
  // Without a closing tag all the rest counts as thinking. With one, "<think:ab>plan</think:ab>Hi"
  // gives the thinking "plan" and the visible text "Hi".
  if (!end) return { visible: '', thinking: rest.trim(), isOpen: true };
  const visible = rest.slice(end.index + end[0].length);
  return { visible: visible.trim(), thinking: rest.slice(0, end.index).trim(), isOpen: false };
}
