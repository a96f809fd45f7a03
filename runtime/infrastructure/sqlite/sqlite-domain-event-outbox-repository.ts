/*
 * Stores domain events in a table and hands them out in the order of their sequence. An event
 * enters through `append`, which makes repeated delivery harmless by comparing whole rows, and is
 * then read in two independent ways: by sequence, for consumers that keep their own position, or
 * by publication state. Publishing changes only the bookkeeping columns and never those that
 * identify the event. Superseded events are deleted only up to the position of the slowest
 * consumer. No method opens a transaction, so the caller decides what is written together.
 */
import type { Statement } from 'better-sqlite3';
import { type Instant, instantText } from '../../kernel/clock.js';
import {
  type DomainEvent,
  type DomainEventOutbox,
  defineDomainEvent,
  domainEventPayloadText,
  type StoredDomainEvent,
} from '../../kernel/domain-event.js';
import type { SQLiteConnection } from './connection.js';

/** The columns that make an event what it is, as they are stored. */
interface EventColumns {
  event_id: string;
  aggregate_type: string;
  aggregate_id: string;
  aggregate_revision: number;
  event_type: string;
  schema_version: number;
  /**
   * Compared as text when an event is appended again, so the same event must always be written as
   * the same text.
   */
  payload_json: string;
  correlation_id: string;
  causation_id: string | null;
  occurred_at: string;
  available_at: string;
}

/**
 * What the outbox adds. These columns change after the event is stored, so they take no part in
 * the comparison of identities.
 */
interface OutboxRow extends EventColumns {
  sequence: number;
  published_at: string | null;
  attempts: number;
  last_error: string | null;
}

const maxErrorLength = 2_000;

export class SQLiteDomainEventOutboxRepository implements DomainEventOutbox {
  readonly #database: SQLiteConnection;
  #insert?: Statement<[EventColumns]>;
  #deleteSuperseded?: Statement<[string, string, number, string]>;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /** An event that is appended again changes nothing; another event under its id is refused. */
  append(events: readonly DomainEvent[]): void {
    // Prepared at the first use, because repositories are built before the schema is installed.
    this.#insert ??= this.#database.prepare(`
      INSERT INTO domain_event_outbox (event_id, aggregate_type, aggregate_id, aggregate_revision, event_type,
        schema_version, payload_json, correlation_id, causation_id, occurred_at, available_at)
      VALUES (@event_id, @aggregate_type, @aggregate_id, @aggregate_revision, @event_type,
        @schema_version, @payload_json, @correlation_id, @causation_id, @occurred_at, @available_at)
      ON CONFLICT (event_id) DO NOTHING`);
    // An error at a later event does not take back the earlier ones; for all or nothing, the
    // caller needs a transaction around the call.
    for (const event of events) {
      const columns = columnsOf(event);
      // A known id inserts nothing and gives 0 changes; only then is the stored row read and
      // compared. The conflict clause covers `event_id` alone, so a breach of any other constraint
      // still throws.
      const isNew = this.#insert.run(columns).changes > 0;
      if (!isNew && !this.#isStored(columns)) {
        throw new Error(`Domain Event ${event.eventId} conflicts with an existing event identity`);
      }
    }
  }

  /**
   * The given sequence is not included: a reader passes the last one it has seen, and 0 to begin.
   */
  listAfter(sequence: number, limit: number): StoredDomainEvent[] {
    if (!Number.isSafeInteger(sequence) || sequence < 0) {
      throw new Error('Domain Event sequence must be a non-negative safe integer');
    }
    assertLimit(limit);
    return this.#database
      .prepare<[number, number], OutboxRow>(
        'SELECT * FROM domain_event_outbox WHERE sequence > ? ORDER BY sequence LIMIT ?',
      )
      .all(sequence, limit)
      .map(storedEvent);
  }

  /**
   * Deletes the earlier events of the same kind and aggregate that every consumer has handled: they hold whole documents,
   * and nobody reads them again. The newest one stays, because it tells which revision the aggregate has reached.
   */
  deleteSuperseded({ aggregateType, aggregateId, aggregateRevision, eventType }: DomainEvent): void {
    // It runs with each event.
    this.#deleteSuperseded ??= this.#database.prepare(`
      DELETE FROM domain_event_outbox
      WHERE aggregate_type = ? AND aggregate_id = ? AND aggregate_revision < ? AND event_type = ?
        AND sequence <= (SELECT min(last_sequence) FROM event_consumer_checkpoints)`);
    // With the slowest consumer at 10, an earlier revision at sequence 9 goes and one at 12 stays.
    // Without any checkpoint the minimum is NULL, the comparison is never true, and nothing is
    // deleted.
    this.#deleteSuperseded.run(aggregateType, aggregateId, aggregateRevision, eventType);
  }

  /** The events that nobody has marked as published and that may be published at the given time. */
  listUnpublished(availableAt: Instant, limit: number): StoredDomainEvent[] {
    // The column is compared as text, so both sides must be in the one format in which times are
    // stored.
    const latest = requiredTime('Domain Event availableAt', availableAt);
    assertLimit(limit);
    return this.#database
      .prepare<[string, number], OutboxRow>(
        `SELECT * FROM domain_event_outbox
         WHERE published_at IS NULL AND available_at <= ? ORDER BY sequence LIMIT ?`,
      )
      .all(latest, limit)
      .map(storedEvent);
  }

  /** The first time stays. */
  markPublished(eventId: string, publishedAt: Instant): void {
    // Clears the last error but keeps the number of attempts. An unknown id changes nothing,
    // without an error.
    this.#database
      .prepare<[string, string]>(
        `UPDATE domain_event_outbox SET published_at = coalesce(published_at, ?), last_error = NULL
         WHERE event_id = ?`,
      )
      .run(requiredTime('Domain Event publishedAt', publishedAt), eventId);
  }

  /**
   * A failure that arrives after the event was published is ignored, so it cannot bring back an
   * error that publishing has cleared.
   */
  recordPublishFailure(eventId: string, error: string): void {
    this.#database
      .prepare<[string, string]>(
        `UPDATE domain_event_outbox SET attempts = attempts + 1, last_error = ?
         WHERE event_id = ? AND published_at IS NULL`,
      )
      .run(error.slice(0, maxErrorLength), eventId);
  }

  #isStored(columns: EventColumns): boolean {
    const stored = this.#database
      .prepare<[string], OutboxRow>('SELECT * FROM domain_event_outbox WHERE event_id = ?')
      .get(columns.event_id);
    // The names come from the new columns, which leaves out the sequence and the publication state
    // of the stored row. The comparison is strict, which is why an absent cause must be null on
    // both sides.
    const names = Object.keys(columns) as (keyof EventColumns)[];
    return stored !== undefined && names.every((name) => stored[name] === columns[name]);
  }
}

function columnsOf(input: DomainEvent): EventColumns {
  const event = defineDomainEvent(input);
  return {
    event_id: event.eventId,
    aggregate_type: event.aggregateType,
    aggregate_id: event.aggregateId,
    aggregate_revision: event.aggregateRevision,
    event_type: event.eventType,
    schema_version: event.schemaVersion,
    payload_json: domainEventPayloadText(event),
    correlation_id: event.correlationId,
    causation_id: event.causationId ?? null,
    occurred_at: event.occurredAt,
    available_at: event.availableAt,
  };
}

function storedEvent(row: OutboxRow): StoredDomainEvent {
  // Kept outside the object, because that is frozen and could not hold the parsed value. Later
  // reads get the same object, which is not frozen itself. Text that is no valid JSON throws at
  // the first read, not while events are listed.
  let payload: unknown;
  return Object.freeze({
    sequence: row.sequence,
    eventId: row.event_id,
    aggregateType: row.aggregate_type,
    aggregateId: row.aggregate_id,
    aggregateRevision: row.aggregate_revision,
    eventType: row.event_type,
    schemaVersion: row.schema_version,
    /** Parsed for whoever reads it: it may hold a whole document, and most consumers want other events. */
    get payload() {
      payload ??= JSON.parse(row.payload_json);
      return payload;
    },
    correlationId: row.correlation_id,
    ...(row.causation_id && { causationId: row.causation_id }),
    occurredAt: row.occurred_at,
    availableAt: row.available_at,
    ...(row.published_at && { publishedAt: row.published_at }),
    attempts: row.attempts,
    ...(row.last_error && { lastError: row.last_error }),
  });
}

function assertLimit(limit: number): void {
  if (!Number.isSafeInteger(limit) || limit < 1 || limit > 1_000) {
    throw new Error('Domain Event query limit must be an integer from 1 to 1000');
  }
}

/**
 * An invalid time must fail here: bound into a query, it would quietly match the wrong rows.
 */
function requiredTime(label: string, instant: Instant): string {
  const text = instantText(instant);
  if (!text) throw new Error(`${label} time is invalid`);
  return text;
}
