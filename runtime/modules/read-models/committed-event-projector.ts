import type { SQLiteDomainEventOutboxRepository } from '../../infrastructure/sqlite/sqlite-domain-event-outbox-repository.js';
import type { SQLiteEventConsumerCheckpointRepository } from '../../infrastructure/sqlite/sqlite-event-consumer-checkpoint-repository.js';
import { type Clock, systemClock } from '../../kernel/clock.js';
import type { DomainEvent, StoredDomainEvent } from '../../kernel/domain-event.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';

export interface CommittedEventBatch {
  readonly consumerId: string;
  /** How many events are behind the consumer that were not before, those that mean nothing to it included. */
  readonly projected: number;
  readonly lastSequence: number;
}

export interface CommittedEventProjectorDependencies {
  consumerId: string;
  unitOfWork: Pick<UnitOfWork, 'run'>;
  outbox: Pick<SQLiteDomainEventOutboxRepository, 'listAfter' | 'deleteSuperseded'>;
  checkpoints: Pick<SQLiteEventConsumerCheckpointRepository, 'get' | 'advance'>;
  projection: { concerns(event: DomainEvent): boolean; project(event: StoredDomainEvent): void };
  clock?: Clock;
}

const maximumLimit = 1_000;

/**
 * Hands each committed event to one consumer, in the order of the commits, and goes on after a restart where it was. An
 * event that fails is not passed over: those after it wait.
 */
export class CommittedEventProjector {
  readonly #deps: CommittedEventProjectorDependencies & { clock: Clock };

  constructor(deps: CommittedEventProjectorDependencies) {
    const consumerId = deps.consumerId.trim();
    if (!consumerId) throw new Error('Event consumerId cannot be empty');
    this.#deps = { ...deps, consumerId, clock: deps.clock ?? systemClock };
  }

  projectBatch(limit = 100): CommittedEventBatch {
    if (!Number.isFinite(limit) || limit < 1) throw new Error('Event projector limit must be positive');
    const { consumerId, outbox, checkpoints, projection, clock } = this.#deps;
    const events = outbox.listAfter(checkpoints.get(consumerId), Math.min(maximumLimit, Math.trunc(limit)));
    const now = clock.now();
    const firstLater = events.findIndex((event) => !isDue(event, now));
    const due = firstLater < 0 ? events : events.slice(0, firstLater);
    let projected = 0;
    let together: StoredDomainEvent[] = [];
    for (const event of due) {
      together.push(event);
      if (!projection.concerns(event) && event !== due.at(-1)) continue;
      projected += this.#project(together, now);
      together = [];
    }
    return Object.freeze({ consumerId, projected, lastSequence: checkpoints.get(consumerId) });
  }

  /**
   * Projects an event together with those before it that mean nothing to the consumer, because each transaction waits for
   * the disk. Leaves out what was projected already, as by a change that the projection of an earlier event caused.
   */
  #project(events: readonly StoredDomainEvent[], now: Date): number {
    const { consumerId, unitOfWork, outbox, checkpoints, projection } = this.#deps;
    return unitOfWork.run(() => {
      const checkpoint = checkpoints.get(consumerId);
      const fresh = events.filter(({ sequence }) => sequence > checkpoint);
      const last = fresh.at(-1);
      if (!last) return 0;
      if (projection.concerns(last)) projection.project(last);
      checkpoints.advance(consumerId, last.sequence, now);
      for (const event of fresh) outbox.deleteSuperseded(event);
      return fresh.length;
    });
  }
}

/**
 * An event that was never put off is due however late its time: the clock was set back since, and everything after the
 * event would wait until it catches up.
 */
function isDue({ occurredAt, availableAt }: StoredDomainEvent, now: Date): boolean {
  return availableAt === occurredAt || Date.parse(availableAt) <= now.getTime();
}
