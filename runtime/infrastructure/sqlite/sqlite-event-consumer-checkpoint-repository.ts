import { type Instant, instantText } from '../../kernel/clock.js';
import type { SQLiteConnection } from './connection.js';

/** How far each consumer has read the outbox. */
export class SQLiteEventConsumerCheckpointRepository {
  readonly #database: SQLiteConnection;

  constructor(database: SQLiteConnection) {
    this.#database = database;
  }

  /** The sequence of the last event that the consumer has handled; 0 before the first. */
  get(consumerId: string): number {
    const row = this.#database
      .prepare<[string], { last_sequence: number }>(
        'SELECT last_sequence FROM event_consumer_checkpoints WHERE consumer_id = ?',
      )
      .get(requiredConsumerId(consumerId));
    return row?.last_sequence ?? 0;
  }

  /** Called in the transaction of what the event caused, so that no event is handled twice. */
  advance(consumerId: string, sequence: number, updatedAt: Instant): void {
    const id = requiredConsumerId(consumerId);
    if (!Number.isSafeInteger(sequence) || sequence < 0) throw new Error('Event checkpoint sequence is invalid');
    const time = instantText(updatedAt);
    if (!time) throw new Error('Event checkpoint updatedAt time is invalid');
    if (sequence < this.get(id)) throw new Error('Event consumer checkpoint cannot move backward');
    this.#database
      .prepare<[string, number, string]>(
        `INSERT INTO event_consumer_checkpoints (consumer_id, last_sequence, updated_at) VALUES (?, ?, ?)
         ON CONFLICT (consumer_id) DO UPDATE SET last_sequence = excluded.last_sequence, updated_at = excluded.updated_at`,
      )
      .run(id, sequence, time);
  }
}

function requiredConsumerId(consumerId: string): string {
  const id = consumerId.trim();
  if (!id) throw new Error('Event consumerId cannot be empty');
  return id;
}
