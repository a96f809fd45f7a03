/*
 * Takes messages for a conversation, stores them through the message repository and keeps the
 * session up to date. Every write ends in #commit, which runs the insert it is handed, has
 * #appendEvent record a row that is new, and then touches the session. The writers differ in where
 * the id of a message comes from: a fresh one, one the caller brings, or a hash of run and
 * activity. Only the latter two can meet a message that is already there.
 */
import { randomUUID } from 'node:crypto';
import type { MessageReference, SessionStatus, TimelineMessage } from '../../../shared/contracts/workspace.js';
import { nextAggregateRevision, OptimisticConcurrencyError } from '../../kernel/aggregate-revision.js';
import type { DomainEventCollector } from '../../kernel/domain-event.js';
import type { TransactionalDomainEventService } from '../../kernel/transactional-domain-event-service.js';
import type { ConversationMessageRepository, TimelineInsert } from './conversation-message-repository.js';
import {
  conversationTimelineAggregateType,
  type MessageAppendedPayload,
  messageAppendedEventId,
  messageAppendedEventType,
  visibleAgentRunUpdateId,
} from './message-appended-event.js';
import type { StoredTimelineMessage } from './session-records.js';
import type { SessionSettingsService } from './session-settings-service.js';
import { checkedTimelineMessage } from './timeline-message-rules.js';

export interface TimelineMessageInput {
  sessionId: string;
  role: TimelineMessage['role'];
  kind: TimelineMessage['kind'];
  content: string;
  references?: readonly MessageReference[];
}

/**
 * Without createId, addMessage takes random UUIDs. The other writers do not use it, because their
 * ids must come out the same when a message is repeated.
 */
export interface ConversationTimelineDependencies {
  messages: ConversationMessageRepository;
  sessionSettings: Pick<SessionSettingsService, 'touch'>;
  domainEvents: TransactionalDomainEventService;
  now: () => string;
  createId?: () => string;
}

/**
 * Writes what users read in a conversation. Each new message takes the next revision of the timeline and leaves an event
 * under it, all in one transaction; from these events pages learn of the message.
 */
export class ConversationTimelineService {
  readonly #dependencies: ConversationTimelineDependencies;

  constructor(dependencies: ConversationTimelineDependencies) {
    this.#dependencies = dependencies;
  }

  /**
   * The message is built and checked before the transaction opens, so an error there leaves
   * timeline and session untouched. The references are copied into an array of their own.
   */
  addMessage({ sessionId, role, kind, content, references }: TimelineMessageInput): TimelineMessage {
    const { messages, now, createId = randomUUID } = this.#dependencies;
    const message = checkedTimelineMessage({
      id: createId(),
      role,
      kind,
      content,
      references: references && [...references],
      createdAt: now(),
    });
    // The id is fresh, so the insert counts as new without asking the repository, and an event
    // follows each time.
    return this.#commit(() => ({
      sessionId,
      message: messages.insert(sessionId, message),
      inserted: true,
    })).message;
  }

  /** A notice of the application itself. */
  addSystemEvent(sessionId: string, content: string): void {
    // Two equal notices are two messages, since each gets its own id.
    this.addMessage({ sessionId, role: 'system', kind: 'event', content });
  }

  /** Adds a message whose id follows from what it tells of: told again, it is the same message. */
  appendKnownMessage(sessionId: string, message: TimelineMessage, status?: SessionStatus): StoredTimelineMessage {
    const checkedMessage = checkedTimelineMessage(message);
    return this.#commit(() => this.#dependencies.messages.insertIdempotent(sessionId, checkedMessage), status);
  }

  findMessage(messageId: string): StoredTimelineMessage | undefined {
    return this.#dependencies.messages.find(messageId);
  }

  /** Shows an activity of a run in its conversation, once. Nothing for empty content. */
  addAgentRunUpdate(runId: string, activityId: string, content: string): TimelineMessage | undefined {
    const { messages, now } = this.#dependencies;
    // Trimmed before it enters the hash, so "a" and " a " are the same activity. A blank one
    // throws even if the content is blank as well.
    const trimmedActivityId = activityId.trim();
    if (!trimmedActivityId) throw new Error('Agent activity identity cannot be empty');
    const trimmedContent = content.trim();
    if (!trimmedContent) return undefined;
    const message: TimelineMessage = {
      id: visibleAgentRunUpdateId(runId, trimmedActivityId),
      role: 'assistant',
      kind: 'event',
      content: trimmedContent,
      createdAt: now(),
    };
    // Nobody passes the session here: the repository gets the run, and #commit reads the session
    // from the stored result.
    return this.#commit(() => messages.insertAgentRunUpdate({ runId, message })).message;
  }

  /** What user and agent said to each other. */
  listText(sessionId: string): { role: 'user' | 'assistant'; content: string }[] {
    return this.#dependencies.messages.listTextConversation(sessionId);
  }

  /**
   * The callback runs inside the transaction, so row, revision, event and touch belong together. A
   * repeated message skips the revision and the event, but still touches the session and hands on
   * the status.
   */
  #commit(insert: () => TimelineInsert, status?: SessionStatus): StoredTimelineMessage {
    return this.#dependencies.domainEvents.run((events) => {
      const { inserted, ...stored } = insert();
      if (inserted) this.#appendEvent(events, stored);
      this.#dependencies.sessionSettings.touch(stored.sessionId, status);
      return stored;
    });
  }

  /**
   * Moves the timeline on by one step and describes that step in the event. The first message of a
   * new conversation goes from revision 0 to 1.
   */
  #appendEvent(events: DomainEventCollector, { sessionId, message }: StoredTimelineMessage): void {
    const { messages, now } = this.#dependencies;
    const fromRevision = messages.getTimelineRevision(sessionId);
    const toRevision = nextAggregateRevision(fromRevision);
    // Fails when the revision is no longer the one just read. The throw leaves the transaction
    // callback before an event is collected, and the second read tells the error which revision is
    // there now.
    if (!messages.compareAndSetTimelineRevision(sessionId, fromRevision, toRevision)) {
      throw new OptimisticConcurrencyError(fromRevision, messages.getTimelineRevision(sessionId));
    }
    // Derived from the message id, so a message has the same event id whenever it is computed.
    const eventId = messageAppendedEventId(message.id);
    const collectedAt = now();
    events.collect({
      eventId,
      aggregateType: conversationTimelineAggregateType,
      aggregateId: sessionId,
      aggregateRevision: toRevision,
      eventType: messageAppendedEventType,
      schemaVersion: 1,
      payload: { sessionId, fromRevision, toRevision, message } satisfies MessageAppendedPayload,
      correlationId: eventId,
      occurredAt: collectedAt,
      availableAt: collectedAt,
    });
  }
}
