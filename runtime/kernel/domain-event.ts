import { aggregateRevision } from './aggregate-revision.js';
import { type Instant, instantText } from './clock.js';
import { serializeDomainEventPayload } from './domain-event-payload.js';
import { requiredLabel } from './required-label.js';

export { serializeDomainEventPayload };

/** A fact about a committed change of an aggregate. */
export interface DomainEvent {
  readonly eventId: string;
  readonly aggregateType: string;
  readonly aggregateId: string;
  /** The revision that the aggregate reached with the change. */
  readonly aggregateRevision: number;
  readonly eventType: string;
  /** The version of the payload's form. */
  readonly schemaVersion: number;
  readonly payload: unknown;
  readonly correlationId: string;
  readonly causationId?: string;
  readonly occurredAt: string;
  /** Consumers leave the event alone before this time. */
  readonly availableAt: string;
}

export interface DomainEventInput extends Omit<DomainEvent, 'occurredAt' | 'availableAt'> {
  readonly occurredAt: Instant;
  readonly availableAt: Instant;
}

/** An event as the outbox gives it back. */
export interface StoredDomainEvent extends DomainEvent {
  /** Rises in the order of the commits, with gaps. */
  readonly sequence: number;
  readonly publishedAt?: string;
  readonly attempts: number;
  readonly lastError?: string;
}

export interface DomainEventOutbox {
  /** Called inside the transaction of the change, so that both commit or neither does. */
  append(events: readonly DomainEvent[]): void;
}

/** The texts of the events that were defined here. Whole documents travel in payloads, which take long to write. */
const payloadTexts = new WeakMap<object, string>();

/** The payload as the outbox stores it: that of the moment when the event was defined. */
export function domainEventPayloadText(event: DomainEvent): string {
  return payloadTexts.get(defineDomainEvent(event))!;
}

/** Checks an event and brings its labels and times into their stored form, once. */
export function defineDomainEvent(event: DomainEventInput): DomainEvent {
  if (payloadTexts.has(event as DomainEvent)) return event as DomainEvent;
  const occurredAt = instantText(event.occurredAt);
  const availableAt = instantText(event.availableAt);
  if (!occurredAt || !availableAt) throw new Error('Domain Event timestamp is invalid');
  if (!Number.isSafeInteger(event.schemaVersion) || event.schemaVersion < 1) {
    throw new Error('Domain Event schemaVersion must be a positive integer');
  }
  aggregateRevision(event.aggregateRevision);
  const payloadJson = serializeDomainEventPayload(event.payload);
  const definedEvent = Object.freeze({
    eventId: requiredLabel('Domain Event eventId', event.eventId),
    aggregateType: requiredLabel('Domain Event aggregateType', event.aggregateType),
    aggregateId: requiredLabel('Domain Event aggregateId', event.aggregateId),
    aggregateRevision: event.aggregateRevision,
    eventType: requiredLabel('Domain Event eventType', event.eventType),
    schemaVersion: event.schemaVersion,
    payload: event.payload,
    correlationId: requiredLabel('Domain Event correlationId', event.correlationId),
    ...(event.causationId !== undefined && {
      causationId: requiredLabel('Domain Event causationId', event.causationId),
    }),
    occurredAt,
    availableAt,
  });
  payloadTexts.set(definedEvent, payloadJson);
  return definedEvent;
}

/** Gathers the events of one change while it runs. */
export class DomainEventCollector {
  readonly #events: DomainEvent[] = [];
  #drained = false;

  collect(event: DomainEventInput): void {
    if (this.#drained) throw new Error('Domain Event collector has already been drained');
    this.#events.push(defineDomainEvent(event));
  }

  snapshot(): readonly DomainEvent[] {
    return Object.freeze([...this.#events]);
  }

  /** Ends the collecting: an event that came later would be lost, so it is refused. */
  drain(): readonly DomainEvent[] {
    if (this.#drained) throw new Error('Domain Event collector cannot be drained more than once');
    this.#drained = true;
    return this.snapshot();
  }
}
