/*
 * Turns stored events of new messages into timeline deltas and hands them to the publish function
 * given at construction. An event is read step by step: its aggregate, schema version and
 * revisions first, then the message and its references, and a check that fails throws. The one
 * catch is in `project`, so an unreadable event is logged and dropped while later ones still go
 * out. No state is kept between events, so deltas leave in the order in which `project` is called.
 */
import type { ConversationTimelineDelta } from '../../../shared/contracts/application.js';
import {
  isMessageKind,
  isMessageReference,
  isMessageRole,
  maximumMessageReferences,
} from '../../../shared/contracts/timeline-message-values.js';
import type { MessageReference, TimelineMessage } from '../../../shared/contracts/workspace.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { aggregateRevision } from '../../kernel/aggregate-revision.js';
import { instantText } from '../../kernel/clock.js';
import type { DomainEvent, StoredDomainEvent } from '../../kernel/domain-event.js';
import { conversationTimelineAggregateType, messageAppendedEventType } from '../conversation/message-appended-event.js';

export const tellsOfMessage = ({ eventType }: DomainEvent) => eventType === messageAppendedEventType;

/** Tells pages of new messages, in the order in which these were stored. */
export class ConversationTimelineEventProjection {
  readonly concerns = tellsOfMessage;
  readonly #publish: (delta: ConversationTimelineDelta) => void;

  constructor(publish: (delta: ConversationTimelineDelta) => void) {
    this.#publish = publish;
  }

  /** Leaves out an event that cannot be read: pages miss its revision, and ask for the whole conversation. */
  project(event: StoredDomainEvent): void {
    let delta: ConversationTimelineDelta;
    // Only the reading stands inside the `try`: an error thrown by `#publish` reaches the caller
    // and is not logged as an unreadable event.
    try {
      delta = timelineDelta(event);
    } catch (error) {
      console.error(`Event ${event.eventId} of a new message cannot be read, and is left out`, error);
      return;
    }
    this.#publish(delta);
  }
}

function timelineDelta(event: StoredDomainEvent): ConversationTimelineDelta {
  const { payload, aggregateId, aggregateType, aggregateRevision: revision, schemaVersion } = event;
  if (aggregateType !== conversationTimelineAggregateType) {
    throw new Error('MessageAppended aggregate type is invalid');
  }
  if (schemaVersion !== 1) throw new Error('MessageAppended schema version is not supported');
  const { sessionId, fromRevision, toRevision, message } = record(payload);
  if (typeof sessionId !== 'string' || typeof fromRevision !== 'number' || typeof toRevision !== 'number') {
    throw new Error('MessageAppended revision identity is invalid');
  }
  // A message must move the conversation on by exactly one: from 4 to 5 passes, while from 4 to 6
  // or from 4 to 4 throws below.
  const isNext = aggregateRevision(toRevision) === aggregateRevision(fromRevision) + 1;
  // The payload repeats the conversation and revision that the event itself carries. The delta is
  // built from the payload, so a mismatch would send the message to the wrong stream or revision.
  if (sessionId !== aggregateId || !isNext || toRevision !== revision) {
    throw new Error('MessageAppended aggregate revision mismatch');
  }
  const change = Object.freeze({ type: 'append' as const, message: timelineMessage(message) });
  const changes: [typeof change] = [change];
  // Frozen in a statement of its own, because the result of `Object.freeze` has a readonly type,
  // while `changes` keeps its type of a tuple with one element.
  Object.freeze(changes);
  return Object.freeze({ streamId: sessionId, fromRevision, toRevision, changes });
}

/** Reads the message of an event that an older build may have written. */
function timelineMessage(value: unknown): TimelineMessage {
  const { id, role, kind, content, references, createdAt } = record(value);
  // A `createdAt` that is no text leaves `time` undefined, which fails the check below together
  // with the other fields.
  const time = typeof createdAt === 'string' ? instantText(createdAt) : undefined;
  if (typeof id !== 'string' || !isMessageRole(role) || !isMessageKind(kind) || typeof content !== 'string' || !time) {
    throw new Error('MessageAppended message contract is invalid');
  }
  const checkedReferences = messageReferences(references);
  return Object.freeze({
    id,
    role,
    kind,
    content,
    ...(checkedReferences.length > 0 && { references: checkedReferences }),
    createdAt: time,
  });
}

/**
 * Only `undefined` counts as no references; `null` throws. One bad reference rejects the whole
 * message, and an empty list makes the caller leave the field out.
 */
function messageReferences(value: unknown): MessageReference[] {
  if (value === undefined) return [];
  if (!Array.isArray(value) || value.length > maximumMessageReferences) {
    throw new Error('MessageAppended references contract is invalid');
  }
  return value.map((reference: unknown) => {
    if (!isMessageReference(reference)) throw new Error('MessageAppended reference contract is invalid');
    // Copies these three fields alone, so whatever else was stored with a reference does not reach
    // pages.
    const { nodeId, marker, title } = reference;
    return { nodeId, marker, title };
  });
}

function record(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new Error('MessageAppended payload must be an object');
  return value;
}
