/*
 * Times 500 units of work, each of which inserts a node and collects one event, against the same
 * two inserts in a transaction written by hand. Both sides use one database in a temporary folder
 * and the same statement for the node, so they differ in how the event and the transaction are
 * handled. The preparation has to run first, since it fills the variables that both sides read.
 * Rows pile up from round to round, as neither side deletes them.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Statement } from 'better-sqlite3';
import { openSQLiteConnection, type SQLiteConnection } from '../runtime/infrastructure/sqlite/connection.js';
import { SQLiteDomainEventOutboxRepository } from '../runtime/infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import { SQLiteUnitOfWork } from '../runtime/infrastructure/sqlite/sqlite-unit-of-work.js';
import { TransactionalDomainEventService } from '../runtime/kernel/transactional-domain-event-service.js';
import type { Benchmark } from './benchmark.js';

let folder: string;
let database: SQLiteConnection;
let events: TransactionalDomainEventService;
let insertNode: Statement;
let insertEvent: Statement;
/**
 * Counts on through all rounds of both sides. A number used twice would break the primary key of
 * the nodes and the unique keys of the outbox.
 */
let revision = 0;

const noon = '2026-01-01T12:00:00.000Z';

/** One alone is over too soon to be timed. */
const changesPerRound = 500;

function repeat(change: (node: { id: string; x: number; y: number }) => void): void {
  for (let count = 0; count < changesPerRound; count += 1) {
    // Raised before the change is made, because the callbacks read it for their event as well: the
    // first node is node-1, with event-1 and aggregate revision 1.
    revision += 1;
    change({ id: `node-${revision}`, x: revision, y: revision });
  }
}

export default {
  name: 'a unit of work with one event',
  target: 1.5,

  prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-bench-'));
    database = openSQLiteConnection(join(folder, 'workspace.sqlite'));
    database.exec(`
      CREATE TABLE nodes (id TEXT PRIMARY KEY, data_json TEXT NOT NULL);
      CREATE TABLE domain_event_outbox (sequence INTEGER PRIMARY KEY AUTOINCREMENT, event_id TEXT NOT NULL UNIQUE,
        aggregate_type TEXT NOT NULL, aggregate_id TEXT NOT NULL, aggregate_revision INTEGER NOT NULL,
        event_type TEXT NOT NULL, schema_version INTEGER NOT NULL, payload_json TEXT NOT NULL,
        correlation_id TEXT NOT NULL, causation_id TEXT, occurred_at TEXT NOT NULL, available_at TEXT NOT NULL,
        UNIQUE (aggregate_type, aggregate_id, aggregate_revision, event_type));`);
    insertNode = database.prepare('INSERT INTO nodes (id, data_json) VALUES (?, ?)');
    insertEvent = database.prepare(`
      INSERT INTO domain_event_outbox (event_id, aggregate_type, aggregate_id, aggregate_revision, event_type,
        schema_version, payload_json, correlation_id, causation_id, occurred_at, available_at)
      VALUES (?, 'VevaviDocument', 'canvas', ?, 'VevaviDocumentChanged', 1, ?, 'request', NULL, ?, ?)`);
    events = new TransactionalDomainEventService({
      unitOfWork: new SQLiteUnitOfWork(database),
      outbox: new SQLiteDomainEventOutboxRepository(database),
      // Does nothing, so that no delivery of events is timed.
      onCommitted: () => {},
    });
  },

  subject() {
    repeat((node) =>
      events.run((collector) => {
        // Prepared on the connection that the unit of work was given, so a transaction opened
        // there covers this row too.
        insertNode.run(node.id, JSON.stringify(node));
        collector.collect({
          eventId: `event-${revision}`,
          aggregateType: 'VevaviDocument',
          aggregateId: 'canvas',
          aggregateRevision: revision,
          eventType: 'VevaviDocumentChanged',
          schemaVersion: 1,
          payload: node,
          correlationId: 'request',
          occurredAt: noon,
          availableAt: noon,
        });
      }),
    );
  },

  /** Writes the same two rows in a bare transaction. */
  baseline() {
    repeat((node) => {
      // A transaction for each change, as on the other side. A single one around the round would
      // spare 499 of the 500 commits.
      database.exec('BEGIN IMMEDIATE');
      insertNode.run(node.id, JSON.stringify(node));
      insertEvent.run(`event-${revision}`, revision, JSON.stringify(node), noon, noon);
      database.exec('COMMIT');
    });
  },

  dispose() {
    database.close();
    rmSync(folder, { recursive: true });
  },
} satisfies Benchmark;
