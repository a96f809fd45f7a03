/*
 * Drives the projector with the real outbox, checkpoints and transactions of SQLite, and with the
 * projection that turns appended messages into deltas for pages. A test appends events, calls
 * `projectBatch` and looks at what reached `published`. Each call of `openProjector` makes a new
 * projector over the same database, so all that carries over is what was stored, as after a
 * restart. Sequence numbers come from the outbox and start at 1 in each test, while revisions are
 * chosen by the test, so the two can differ.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { ConversationTimelineDelta } from '../../../shared/contracts/application.js';
import { SQLiteDomainEventOutboxRepository } from '../../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteEventConsumerCheckpointRepository } from '../../infrastructure/sqlite/sqlite-event-consumer-checkpoint-repository.js';
import { SQLiteUnitOfWork } from '../../infrastructure/sqlite/sqlite-unit-of-work.js';
import { type Clock, fixedClock } from '../../kernel/clock.js';
import type { DomainEvent } from '../../kernel/domain-event.js';
import { createWorkspaceDatabase } from '../../testing/workspace-database.js';
import { CommittedEventProjector } from './committed-event-projector.js';
import { ConversationTimelineEventProjection } from './conversation-timeline-event-projection.js';

const noon = '2030-01-01T12:00:00.000Z';
const message = { id: 'm', role: 'user', kind: 'message', content: 'Hello', createdAt: noon };

/** The event that makes a revision of the conversation "s". */
function messageAppended(revision: number, change: Partial<DomainEvent> = {}): DomainEvent {
  // `change` replaces whole fields. A test that alters one part of the payload has to pass the
  // complete payload.
  return {
    eventId: `event ${revision}`,
    aggregateType: 'ConversationTimeline',
    aggregateId: 's',
    aggregateRevision: revision,
    eventType: 'MessageAppended',
    schemaVersion: 1,
    payload: { sessionId: 's', fromRevision: revision - 1, toRevision: revision, message },
    correlationId: 'c',
    occurredAt: noon,
    availableAt: noon,
    ...change,
  };
}

let append: (...events: DomainEvent[]) => void;
let listStored: () => number[];
let published: ConversationTimelineDelta[];
let openProjector: (parts?: { clock?: Clock; publish?: typeof publish }) => CommittedEventProjector;
/**
 * Looks `published` up when called, so it fills the array of the running test although that is
 * replaced before each one.
 */
const publish = (delta: ConversationTimelineDelta): void => {
  published.push(delta);
};
beforeEach(() => {
  const { connection, dispose } = createWorkspaceDatabase();
  onTestFinished(dispose);
  const outbox = new SQLiteDomainEventOutboxRepository(connection);
  append = (...events) => outbox.append(events);
  listStored = () => outbox.listAfter(0, 1000).map(({ sequence }) => sequence);
  published = [];
  // The spaces around the consumer id are trimmed by the projector, so batches report `pages`. The
  // clock stands at noon, the time at which the events become available unless a test says
  // otherwise.
  openProjector = (parts = {}) =>
    new CommittedEventProjector({
      consumerId: ' pages ',
      unitOfWork: new SQLiteUnitOfWork(connection),
      outbox,
      checkpoints: new SQLiteEventConsumerCheckpointRepository(connection),
      projection: new ConversationTimelineEventProjection(parts.publish ?? publish),
      clock: parts.clock ?? fixedClock(noon),
    });
});

describe('committed events', () => {
  it('reach a consumer in order and once, also over a restart', () => {
    append(messageAppended(1), messageAppended(2, { aggregateType: 'VevaviDocument', eventType: 'Changed' }));
    append(messageAppended(3));
    // The limit 2.7 is cut to 2. The second event means nothing to the projection but is counted
    // and passed, or the consumer would read it again each time.
    expect(openProjector().projectBatch(2.7)).toEqual({ consumerId: 'pages', projected: 2, lastSequence: 2 });
    expect(openProjector().projectBatch()).toEqual({ consumerId: 'pages', projected: 1, lastSequence: 3 });
    expect(openProjector().projectBatch()).toEqual({ consumerId: 'pages', projected: 0, lastSequence: 3 });
    expect(published.map(({ toRevision }) => toRevision)).toEqual([1, 3]);
    // The first one was superseded by the third.
    expect(listStored()).toEqual([2, 3]);
  });

  it('are left alone when another batch was faster', () => {
    append(messageAppended(1), messageAppended(2));
    // It looks at the clock once it has listed the events.
    const clock = {
      now: () => {
        openProjector().projectBatch(1);
        return new Date(noon);
      },
    };
    expect(openProjector({ clock }).projectBatch()).toMatchObject({ projected: 1, lastSequence: 2 });
    expect(published.map(({ toRevision }) => toRevision)).toEqual([1, 2]);
  });

  it('wait for one that comes later', () => {
    const change = messageAppended(2, { eventType: 'Changed' });
    const later = messageAppended(3, { availableAt: '2030-01-01T12:00:01.000Z' });
    // Event 3 becomes available a second after noon and stops the batch, and event 4 waits behind
    // it although it is due. Event 2 means nothing to the consumer, but as the last one due it
    // still moves the checkpoint to 2.
    append(messageAppended(1), change, later, messageAppended(4));
    expect(openProjector().projectBatch()).toMatchObject({ projected: 2, lastSequence: 2 });
  });

  it('do not wait for the clock when it was set back after one of them', () => {
    const later = '2030-01-01T13:00:00.000Z';
    // Its time lies an hour ahead of the clock, but both its times are equal, so it was never put
    // off and is due at once.
    append(messageAppended(1, { occurredAt: later, availableAt: later }), messageAppended(2));
    expect(openProjector().projectBatch()).toMatchObject({ projected: 2, lastSequence: 2 });
  });

  it('wait for one that failed', () => {
    append(messageAppended(1), messageAppended(2), messageAppended(3));
    // Fails on the second delta. The first has its own transaction and stays done, while the
    // checkpoint does not move past 1.
    const publishFirst = (delta: ConversationTimelineDelta) => {
      if (delta.toRevision === 2) throw new Error('No page');
      publish(delta);
    };
    expect(() => openProjector({ publish: publishFirst }).projectBatch()).toThrow('No page');
    // Goes on with events 2 and 3. The first is not sent again, which the list of revisions below
    // confirms.
    expect(openProjector().projectBatch()).toMatchObject({ projected: 2, lastSequence: 3 });
    expect(published.map(({ toRevision }) => toRevision)).toEqual([1, 2, 3]);
  });

  it('need a consumer and a limit', () => {
    for (const limit of [0, Number.NaN, Number.POSITIVE_INFINITY]) {
      expect(() => openProjector().projectBatch(limit)).toThrow('Event projector limit must be positive');
    }
    // A limit above the maximum of 1000 is lowered and not refused.
    expect(openProjector().projectBatch(5_000)).toMatchObject({ projected: 0 });
  });
});

describe('a new message', () => {
  it('goes to pages in the form that they know', () => {
    const reference = { nodeId: 'n', marker: '@1', title: 'Cat' };
    const payloadOf = (fields: object) => ({
      payload: { sessionId: 's', fromRevision: 0, toRevision: 1, message: { ...message, ...fields } },
    });
    // The same instant as noon UTC, written with an offset. Pages get it in the UTC form, which is
    // why the expected message has the `createdAt` of the plain one.
    const createdAt = '2030-01-01T13:00:00+01:00';
    // `more` is a field that pages do not know, once in the message and once in a reference. Both
    // must be gone from the delta.
    append(messageAppended(1, payloadOf({ createdAt, references: [{ ...reference, more: 1 }], more: 1 })));
    openProjector().projectBatch();
    expect(published).toEqual([
      {
        streamId: 's',
        fromRevision: 0,
        toRevision: 1,
        changes: [{ type: 'append', message: { ...message, references: [reference] } }],
      },
    ]);
  });

  // Sound in itself, so that each row below spoils one thing and must fail for the reason beside
  // it.
  const payload = { sessionId: 's', fromRevision: 0, toRevision: 1, message };
  const withMessage = (fields: object) => ({ payload: { ...payload, message: { ...message, ...fields } } });
  it.each([
    [{ aggregateType: 'VevaviDocument' }, 'MessageAppended aggregate type is invalid'],
    [{ schemaVersion: 2 }, 'MessageAppended schema version is not supported'],
    [{ payload: [] }, 'MessageAppended payload must be an object'],
    [{ payload: { ...payload, toRevision: '1' } }, 'MessageAppended revision identity is invalid'],
    [{ payload: { ...payload, fromRevision: -1 } }, 'Aggregate revision must be a non-negative safe integer'],
    [{ payload: { ...payload, sessionId: 't' } }, 'MessageAppended aggregate revision mismatch'],
    [{ payload: { ...payload, toRevision: 2 } }, 'MessageAppended aggregate revision mismatch'],
    [{ aggregateRevision: 2 }, 'MessageAppended aggregate revision mismatch'],
    [withMessage({ role: 'robot' }), 'MessageAppended message contract is invalid'],
    [withMessage({ createdAt: 'today' }), 'MessageAppended message contract is invalid'],
    [withMessage({ references: {} }), 'MessageAppended references contract is invalid'],
    [withMessage({ references: [{ nodeId: 'n', marker: '', title: 'Cat' }] }), 'MessageAppended reference contract'],
  ])('is left out when unsound, and holds up no other (%#)', (change, reason) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    // One row gives the unsound event the revision 2, so the sound one takes 3 and the two never
    // share a revision.
    append(messageAppended(1, change), messageAppended(3));
    // Both events count as projected: an unsound message is logged and passed over, unlike a
    // failure of `publish`, which stops the batch.
    expect(openProjector().projectBatch()).toMatchObject({ projected: 2 });
    expect(published.map(({ toRevision }) => toRevision)).toEqual([3]);
    // The second argument of the log call is the error. Without a call the text would be
    // `undefined`, and the check would fail.
    expect(String(log.mock.lastCall?.[1])).toContain(reason);
  });
});
