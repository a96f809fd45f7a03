import { expect, it } from 'vitest';
import { DomainEventCollector, type DomainEventInput, defineDomainEvent } from './domain-event.js';

const event: DomainEventInput = {
  eventId: 'event',
  aggregateType: 'VevaviDocument',
  aggregateId: 'canvas',
  aggregateRevision: 1,
  eventType: 'VevaviDocumentChanged',
  schemaVersion: 1,
  payload: {},
  correlationId: 'request',
  occurredAt: new Date('2026-01-01T01:00:00+01:00'),
  availableAt: Date.UTC(2026, 0),
};

it('brings labels and times into their stored form', () => {
  const defined = defineDomainEvent({ ...event, eventId: ' event ' });
  expect(defined).toEqual({
    ...event,
    occurredAt: '2026-01-01T00:00:00.000Z',
    availableAt: '2026-01-01T00:00:00.000Z',
  });
  expect(defined).not.toHaveProperty('causationId');
  expect(Object.isFrozen(defined)).toBe(true);
});

it.each<[Partial<DomainEventInput>, string]>([
  [{ availableAt: 'soon', schemaVersion: 0 }, 'Domain Event timestamp is invalid'],
  [{ schemaVersion: 0, aggregateRevision: -1 }, 'Domain Event schemaVersion must be a positive integer'],
  [{ aggregateRevision: -1, payload: 1n }, 'Aggregate revision must be a non-negative safe integer'],
  [{ payload: 1n, eventId: '' }, 'Domain Event payload must not contain bigint'],
  [{ eventId: ' ', aggregateId: '' }, 'Domain Event eventId must not be empty'],
  [{ causationId: 'x'.repeat(241) }, 'Domain Event causationId must not exceed 240 characters'],
])('refuses a wrong event, by its first fault: %o', (fault, message) => {
  expect(() => defineDomainEvent({ ...event, ...fault })).toThrow(message);
});

it('collects until it is drained, and then loses nothing silently', () => {
  const collector = new DomainEventCollector();
  expect(() => collector.collect({ ...event, eventId: '' })).toThrow('eventId');
  collector.collect(event);
  expect(collector.drain()).toHaveLength(1);
  expect(() => collector.collect(event)).toThrow('Domain Event collector has already been drained');
  expect(() => collector.drain()).toThrow('Domain Event collector cannot be drained more than once');
  expect(collector.snapshot()).toHaveLength(1);
});
