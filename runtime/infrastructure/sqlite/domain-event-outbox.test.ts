/*
 * Checks that a change and the events it collects are kept or lost together, and that the listener
 * hears of them only after the commit. Each test calls setUp for a database of its own, where the
 * outbox, the unit of work and the test's own SQL share one connection and so one transaction. The
 * arrays told and errors record what the listener found and how it failed. The later tests drive
 * the outbox and the consumer checkpoints directly, since the two together decide which events may
 * be deleted.
 */
import { describe, expect, it } from 'vitest';
import { type DomainEventInput, defineDomainEvent } from '../../kernel/domain-event.js';
import { TransactionalDomainEventService } from '../../kernel/transactional-domain-event-service.js';
import { SQLiteDomainEventOutboxRepository } from './sqlite-domain-event-outbox-repository.js';
import { SQLiteEventConsumerCheckpointRepository } from './sqlite-event-consumer-checkpoint-repository.js';
import { SQLiteFilesystemCheckpoint } from './sqlite-filesystem-checkpoint.js';
import { SQLiteUnitOfWork } from './sqlite-unit-of-work.js';
import { addWord, temporaryDatabase, words } from './word-database-fixture.js';

const noon = '2026-01-01T12:00:00.000Z';

/**
 * The id follows from the revision, so two calls with the same revision describe the same event
 * unless `change` gives another id. `change` is spread last and wins over the defaults.
 */
function eventOf(revision: number, change: Partial<DomainEventInput> = {}): DomainEventInput {
  return {
    eventId: `event-${revision}`,
    aggregateType: 'VevaviDocument',
    aggregateId: 'canvas',
    aggregateRevision: revision,
    eventType: 'VevaviDocumentChanged',
    schemaVersion: 1,
    payload: { revision },
    correlationId: 'request',
    occurredAt: noon,
    availableAt: noon,
    ...change,
  };
}

function setUp() {
  const database = temporaryDatabase().open();
  const outbox = new SQLiteDomainEventOutboxRepository(database);
  const told: number[] = [];
  const errors: unknown[] = [];
  const unitOfWork = new SQLiteUnitOfWork(database);
  const events = new TransactionalDomainEventService({
    unitOfWork,
    outbox,
    // Notes how many events the outbox holds at each call: told equal to [1] means one call that
    // found one committed event. The transaction check stands before the push, so a call made too
    // early would leave told short.
    onCommitted: () => {
      expect(database.inTransaction).toBe(false);
      told.push(outbox.listAfter(0, 1000).length);
      // Thrown after the count is noted, and only at the first call, so tests that commit events
      // through the service also run with a failing listener.
      if (told.length === 1) throw new Error('the listener failed');
    },
    onCommittedError: (error) => errors.push(error),
  });
  return { database, outbox, unitOfWork, events, told, errors };
}

describe('a change with events', () => {
  it('commits both and tells the listener, whose failure is not the change’s', () => {
    const { database, outbox, events, told, errors } = setUp();
    const result = events.run((collector) => {
      addWord(database, 'changed');
      // Keys out of order and spaces around the cause are deliberate: the stored text below has
      // its keys sorted at both levels, and the cause comes back trimmed.
      collector.collect(eventOf(1, { payload: { b: 1, a: { d: 2, c: 3 } }, causationId: ' cause ' }));
      expect(told).toEqual([]);
      return 'result';
    });
    expect(result).toBe('result');
    expect(words(database)).toEqual(['changed']);
    expect(told).toEqual([1]);
    expect(errors).toEqual([new Error('the listener failed')]);
    expect(database.prepare('SELECT payload_json FROM domain_event_outbox').pluck().get()).toBe(
      '{"a":{"c":3,"d":2},"b":1}',
    );
    // Sequences start at 1, so 0 asks from the beginning. toEqual passes over keys that are
    // undefined, so this does not prove that the optional fields are missing.
    expect(outbox.listAfter(0, 1)).toEqual([
      {
        ...eventOf(1),
        payload: { a: { c: 3, d: 2 }, b: 1 },
        causationId: 'cause',
        sequence: 1,
        attempts: 0,
      },
    ]);
  });

  it('writes a payload once, which may hold a whole document', () => {
    const { outbox, events } = setUp();
    // The getter counts how often the payload is walked. A second serialization, say one for a
    // check and one for the insert, would make this 2.
    let reads = 0;
    const payload = {
      get document() {
        reads += 1;
        return 'long';
      },
    };
    events.run((collector) => collector.collect(eventOf(1, { payload })));
    expect(reads).toBe(1);
    expect(outbox.listAfter(0, 1)).toMatchObject([{ payload: { document: 'long' } }]);
  });

  it('keeps neither when it fails, and tells nobody', () => {
    const { database, outbox, events, told } = setUp();
    const change = (revision: number) =>
      events.run((collector) => {
        addWord(database, `revision ${revision}`);
        collector.collect(eventOf(revision));
        if (revision === 2) throw new Error('the change failed');
      });
    expect(() => change(2)).toThrow('the change failed');
    change(1);
    // Another event under a revision that has one already.
    expect(() =>
      events.run((collector) => {
        // The word is written before the event is refused, so its absence from the list below
        // shows that the refused event takes the finished write back with it.
        addWord(database, 'a second first revision');
        // A new id under the same aggregate and revision gets past the check for a repeated id and
        // meets the unique constraint instead.
        collector.collect(eventOf(1, { eventId: 'other' }));
      }),
    ).toThrow('UNIQUE constraint failed');
    expect(words(database)).toEqual(['revision 1']);
    expect(outbox.listAfter(0, 1000)).toHaveLength(1);
    expect(told).toEqual([1]);
  });

  // The inner failure is caught by expect within the outer unit, which therefore commits. The
  // first event is still in that transaction, so the listener has to be told even though the run
  // that collected it threw.
  it('tells of the events that an outer change commits although a later one was refused', () => {
    const { outbox, unitOfWork, events, told } = setUp();
    unitOfWork.run(() => {
      expect(() =>
        events.run((collector) => {
          collector.collect(eventOf(1));
          collector.collect(eventOf(1, { eventId: 'other' }));
        }),
      ).toThrow('UNIQUE constraint failed');
    });
    expect(outbox.listAfter(0, 1000)).toHaveLength(1);
    expect(told).toEqual([1]);
  });

  it('writes and tells nothing without events', () => {
    const { database, events, told } = setUp();
    events.run(() => addWord(database, 'quiet'));
    expect(words(database)).toEqual(['quiet']);
    expect(told).toEqual([]);
  });

  it('inside a filesystem checkpoint tells the listener after the caller’s commit', () => {
    const { database, events, told } = setUp();
    const checkpoint = new SQLiteFilesystemCheckpoint(database);
    // The checkpoint owns the transaction here, so the service gets the commit as a callback and
    // can tell the listener once that has returned.
    const change = (commit: () => void) =>
      events.runWithExternalCommit((collector) => collector.collect(eventOf(1)), commit);

    // The callback throws in place of committing: the error reaches the caller, and told stays
    // empty.
    expect(() =>
      checkpoint.run(() =>
        change(() => {
          throw new Error('the disk is gone');
        }),
      ),
    ).toThrow('the disk is gone');
    expect(told).toEqual([]);

    checkpoint.run((transaction) => change(transaction.commit));
    expect(told).toEqual([1]);

    // The other way cannot know of the commit, so it refuses and the change fails.
    expect(() => checkpoint.run(() => events.run((collector) => collector.collect(eventOf(2))))).toThrow('external');
  });
});

describe('the outbox', () => {
  it('takes an event twice, but not another one under its id', () => {
    const { outbox } = setUp();
    const first = { ...eventOf(1), occurredAt: noon, availableAt: noon };
    outbox.append([first, first]);
    // The payload is a new object with equal content, so repeats are compared by value and not by
    // reference.
    outbox.append([{ ...first, payload: { revision: 1 } }]);
    expect(() => outbox.append([{ ...first, payload: { revision: 7 } }])).toThrow(
      'Domain Event event-1 conflicts with an existing event identity',
    );
    // The payload is the same here and only the cause differs, which is enough for a conflict.
    expect(() => outbox.append([{ ...first, causationId: 'cause' }])).toThrow('conflicts');
    expect(outbox.listAfter(0, 1000)).toHaveLength(1);
  });

  it('lists by sequence, and the unpublished ones from their time on', () => {
    const { outbox } = setUp();
    const later = '2026-01-01T13:00:00.000Z';
    // Event 1 has the lowest sequence but is due an hour after the others, which separates the
    // order of listing from the time of availability.
    outbox.append([
      { ...eventOf(1), occurredAt: noon, availableAt: later },
      { ...eventOf(2), occurredAt: noon, availableAt: noon },
      { ...eventOf(3), occurredAt: noon, availableAt: noon },
    ]);
    const ids = (list: readonly { eventId: string }[]) => list.map((event) => event.eventId);
    // The start is exclusive: after sequence 1 with a limit of 1 comes event 2. The next query
    // includes its bound, as events available at exactly noon are listed.
    expect(ids(outbox.listAfter(1, 1))).toEqual(['event-2']);
    expect(ids(outbox.listUnpublished(noon, 10))).toEqual(['event-2', 'event-3']);

    // Of 3000 characters the first 2000 are kept, and the attempt is counted.
    outbox.recordPublishFailure('event-2', 'x'.repeat(3_000));
    expect(outbox.listAfter(1, 1)[0]).toMatchObject({ attempts: 1, lastError: 'x'.repeat(2_000) });
    outbox.markPublished('event-2', later);
    // Publishing is final: the second call does not replace the first time, and the failure
    // recorded next neither raises attempts to 2 nor brings back an error.
    outbox.markPublished('event-2', noon);
    outbox.recordPublishFailure('event-2', 'too late');
    expect(outbox.listAfter(1, 1)[0]).toMatchObject({ attempts: 1, publishedAt: later });
    expect(outbox.listAfter(1, 1)[0]).not.toHaveProperty('lastError');
    expect(ids(outbox.listUnpublished(later, 10))).toEqual(['event-1', 'event-3']);
  });

  it('keeps of each aggregate the newest event and what some consumer has not handled', () => {
    const { database, outbox } = setUp();
    const checkpoints = new SQLiteEventConsumerCheckpointRepository(database);
    // The aggregate goes into the id because both aggregates have a revision 1, which would
    // otherwise share one id and conflict.
    const event = (revision: number, change: Partial<DomainEventInput> = {}) =>
      defineDomainEvent(eventOf(revision, { eventId: `${change.aggregateId} ${revision}`, ...change }));
    const other = { aggregateId: 'other' };
    // Gives sequences 1, 3, 4 and 5 to the canvas and 2 to the other aggregate.
    outbox.append([event(1), event(1, other), event(2), event(3), event(4)]);
    const sequences = () => outbox.listAfter(0, 1000).map(({ sequence }) => sequence);

    // With no consumer recorded yet, nothing counts as handled and nothing is deleted.
    outbox.deleteSuperseded(event(4));
    expect(sequences()).toEqual([1, 2, 3, 4, 5]);
    checkpoints.advance('fast', 5, noon);
    checkpoints.advance('slow', 3, noon);
    // The slowest consumer sets the limit, 3: sequences 1 and 3 go, 4 still waits for it, 5 is the
    // newest, and 2 belongs to the other aggregate.
    outbox.deleteSuperseded(event(4));
    expect(sequences()).toEqual([2, 4, 5]);
    checkpoints.advance('slow', 5, noon);
    outbox.deleteSuperseded(event(4));
    // Sequence 5 stays although both consumers have handled it, because the newest event of an
    // aggregate is kept.
    expect(sequences()).toEqual([2, 5]);
  });

  it('refuses queries that make no sense', () => {
    const { outbox } = setUp();
    expect(outbox.listAfter(0, 1000)).toEqual([]);
    // Both arguments are wrong, which fixes the order of the checks: the sequence comes before the
    // limit, and below, the time does too.
    expect(() => outbox.listAfter(-1, 0)).toThrow('Domain Event sequence must be a non-negative safe integer');
    expect(() => outbox.listAfter(0, 1001)).toThrow('Domain Event query limit must be an integer from 1 to 1000');
    expect(() => outbox.listUnpublished('soon', 0)).toThrow('Domain Event availableAt time is invalid');
    expect(() => outbox.markPublished('event-1', Number.NaN)).toThrow('Domain Event publishedAt time is invalid');
  });
});

// A consumer without a checkpoint stands at 0, its id is trimmed, and repeating the same position
// is allowed. The last three calls have one fault less each time, so they also fix the order of
// the checks: id, sequence, time.
it('moves a consumer only forward', () => {
  const checkpoints = new SQLiteEventConsumerCheckpointRepository(setUp().database);
  expect(checkpoints.get('timeline')).toBe(0);
  checkpoints.advance(' timeline ', 7, noon);
  checkpoints.advance('timeline', 7, noon);
  expect(() => checkpoints.advance('timeline', 6, noon)).toThrow('Event consumer checkpoint cannot move backward');
  expect(checkpoints.get('timeline')).toBe(7);
  expect(() => checkpoints.advance(' ', -1, 'soon')).toThrow('Event consumerId cannot be empty');
  expect(() => checkpoints.advance('timeline', -1, 'soon')).toThrow('Event checkpoint sequence is invalid');
  expect(() => checkpoints.advance('timeline', 8, 'soon')).toThrow('Event checkpoint updatedAt time is invalid');
});
