import { type DomainEvent, DomainEventCollector, type DomainEventOutbox } from './domain-event.js';
import type { UnitOfWork } from './unit-of-work.js';

export interface TransactionalDomainEventServiceDependencies {
  unitOfWork: UnitOfWork;
  outbox: DomainEventOutbox;
  /** Told that these events stand in the outbox. It reads them there, with those before them. */
  onCommitted?: (events: readonly DomainEvent[]) => void;
  onCommittedError?: (error: unknown) => void;
}

/** Commits a change together with its events, and only then tells the listener. */
export class TransactionalDomainEventService {
  readonly #dependencies: TransactionalDomainEventServiceDependencies;

  constructor(dependencies: TransactionalDomainEventServiceDependencies) {
    this.#dependencies = dependencies;
  }

  run<T>(operation: (events: DomainEventCollector) => T): T {
    const { unitOfWork, outbox, onCommitted } = this.#dependencies;
    return unitOfWork.run(() => {
      const { value, events } = gatherEvents(operation);
      if (events.length > 0 && onCommitted) {
        // Before the events are written: an outer change that catches a failure half-way commits those written by then.
        unitOfWork.afterCommit(
          () => this.#notify(events),
          () => {}, // `#notify` reports by itself and never throws.
        );
      }
      outbox.append(events);
      return value;
    });
  }

  /** Runs a change inside a filesystem checkpoint, whose `commit` ends the transaction. */
  runWithExternalCommit<T>(operation: (events: DomainEventCollector) => T, commit: () => void): T {
    const { value, events } = gatherEvents(operation);
    this.#dependencies.outbox.append(events);
    commit();
    if (events.length > 0) this.#notify(events);
    return value;
  }

  /** A committed change is never reported as failed because of its listener. */
  #notify(events: readonly DomainEvent[]): void {
    const { onCommitted, onCommittedError } = this.#dependencies;
    try {
      onCommitted?.(events);
    } catch (error) {
      try {
        onCommittedError?.(error);
      } catch {
        // There is nobody left to tell.
      }
    }
  }
}

function gatherEvents<T>(operation: (events: DomainEventCollector) => T): { value: T; events: readonly DomainEvent[] } {
  const collector = new DomainEventCollector();
  const value = operation(collector);
  return { value, events: collector.drain() };
}
