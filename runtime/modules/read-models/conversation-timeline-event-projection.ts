import type { ConversationTimelineDelta } from '../../../shared/contracts/application.js';
import type { MessageReference, TimelineMessage } from '../../../shared/contracts/workspace.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { aggregateRevision } from '../../kernel/aggregate-revision.js';
import { instantText } from '../../kernel/clock.js';
import type { StoredDomainEvent } from '../../kernel/domain-event.js';
import { conversationTimelineAggregateType, messageAppendedEventType } from '../conversation/message-appended-event.js';

/** Tells pages of new messages, in the order in which these were stored. */
export class ConversationTimelineEventProjection {
  readonly #publish: (delta: ConversationTimelineDelta) => void;

  constructor(publish: (delta: ConversationTimelineDelta) => void) {
    this.#publish = publish;
  }

  project(event: StoredDomainEvent): void {
    if (event.eventType !== messageAppendedEventType) return;
    if (event.aggregateType !== conversationTimelineAggregateType) {
      throw new Error('MessageAppended aggregate type is invalid');
    }
    if (event.schemaVersion !== 1) throw new Error('MessageAppended schema version is not supported');
    this.#publish(timelineDelta(event));
  }
}

function timelineDelta({ payload, aggregateId, aggregateRevision: revision }: StoredDomainEvent) {
  const { sessionId, fromRevision, toRevision, message } = record(payload);
  if (typeof sessionId !== 'string' || typeof fromRevision !== 'number' || typeof toRevision !== 'number') {
    throw new Error('MessageAppended revision identity is invalid');
  }
  const isNext = aggregateRevision(toRevision) === aggregateRevision(fromRevision) + 1;
  if (sessionId !== aggregateId || !isNext || toRevision !== revision) {
    throw new Error('MessageAppended aggregate revision mismatch');
  }
  const change = Object.freeze({ type: 'append' as const, message: timelineMessage(message) });
  const changes: [typeof change] = [change];
  Object.freeze(changes);
  return Object.freeze({ streamId: sessionId, fromRevision, toRevision, changes });
}

const roles: readonly unknown[] = ['user', 'assistant', 'system'] satisfies TimelineMessage['role'][];
const kinds: readonly unknown[] = ['message', 'event', 'approval'] satisfies TimelineMessage['kind'][];

/** Of an event that an older build may have written. */
function timelineMessage(value: unknown): TimelineMessage {
  const { id, role, kind, content, references, createdAt } = record(value);
  const time = typeof createdAt === 'string' ? instantText(createdAt) : undefined;
  if (
    typeof id !== 'string' ||
    !roles.includes(role) ||
    !kinds.includes(kind) ||
    typeof content !== 'string' ||
    !time
  ) {
    throw new Error('MessageAppended message contract is invalid');
  }
  const checkedReferences = messageReferences(references);
  return Object.freeze({
    id,
    role: role as TimelineMessage['role'],
    kind: kind as TimelineMessage['kind'],
    content,
    ...(checkedReferences.length > 0 && { references: checkedReferences }),
    createdAt: time,
  });
}

function messageReferences(value: unknown): MessageReference[] {
  if (value === undefined) return [];
  if (!Array.isArray(value) || value.length > 64) {
    throw new Error('MessageAppended references contract is invalid');
  }
  return value.map((reference) => {
    const { nodeId, marker, title } = record(reference);
    if (!isLabel(nodeId, 200) || !isLabel(marker, 100) || !isLabel(title, 160)) {
      throw new Error('MessageAppended reference contract is invalid');
    }
    return { nodeId, marker, title };
  });
}

function isLabel(value: unknown, maximumLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maximumLength;
}

function record(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new Error('MessageAppended payload must be an object');
  return value;
}
