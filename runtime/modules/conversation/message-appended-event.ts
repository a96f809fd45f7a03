import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { TimelineMessage } from '../../../shared/contracts/workspace.js';

export const conversationTimelineAggregateType = 'ConversationTimeline';
export const messageAppendedEventType = 'MessageAppended';

export interface MessageAppendedPayload {
  sessionId: string;
  fromRevision: number;
  toRevision: number;
  message: TimelineMessage;
}

export function messageAppendedEventId(messageId: string): string {
  return sha256Hex(`ambrel.conversation.message-appended.v1\0${messageId}`);
}

/** One message for each activity of a run that the user sees, however often it is reported. */
export function visibleAgentRunUpdateId(runId: string, activityId: string): string {
  return sha256Hex(`ambrel.agent-visible-update.v1\0${runId}\0${activityId}`);
}
