import type { TimelineMessage } from '../../../shared/contracts/workspace.js';
import type { AggregateRevision } from '../../kernel/aggregate-revision.js';
import type { StoredTimelineMessage } from './session-records.js';

export interface TimelineInsert extends StoredTimelineMessage {
  /** False when the message was there already. */
  inserted: boolean;
}

/**
 * The rows of the timelines. Every operation joins the caller's transaction. Pages show a conversation by its times, so a new
 * message never gets an earlier one than those before it, also when the clock was set back.
 */
export interface ConversationMessageRepository {
  /** Gives the message as it is stored. */
  insert(sessionId: string, message: TimelineMessage): TimelineMessage;
  /** Inserts a message once. Fails when its id stands for another message. */
  insertIdempotent(sessionId: string, message: TimelineMessage): TimelineInsert;
  /** Inserts a message into the conversation in which the run works. */
  insertAgentRunUpdate(input: { runId: string; message: TimelineMessage }): TimelineInsert;
  find(messageId: string): StoredTimelineMessage | undefined;
  getTimelineRevision(sessionId: string): AggregateRevision;
  /** False when somebody else has changed the revision. */
  compareAndSetTimelineRevision(sessionId: string, expected: AggregateRevision, next: AggregateRevision): boolean;
  /** What user and agent said to each other, oldest first. */
  listTextConversation(sessionId: string): { role: 'user' | 'assistant'; content: string }[];
}
