import { type DomainEvent, DomainEventCollector, type DomainEventOutbox } from './domain-event.js';
import type { UnitOfWork } from './unit-of-work.js';

export interface TransactionalDomainEventServiceDependencies {
  unitOfWork: UnitOfWork;
  outbox: DomainEventOutbox;
  /** Told that new events stand in the outbox; it reads them there. */
  onCommitted?: () => void;
  onCommittedError?: (error: unknown) => void;
}

/** Commits a change together with its events, and only then tells the listener. */
export class TransactionalDomainEventService {
  readonly #dependencies: TransactionalDomainEventServiceDependencies;

  constructor(dependencies: TransactionalDomainEventServiceDependencies) {
    this.#dependencies = dependencies;
  }

  run<T>(operation: (events: DomainEventCollector) => T): T {
    const { unitOfWork, onCommitted } = this.#dependencies;
    return unitOfWork.run(() => {
      const { value, events } = this.#appendEventsOf(operation);
      if (events.length > 0 && onCommitted) {
        unitOfWork.afterCommit(
          () => this.#notify(),
          () => {}, // `#notify` reports by itself and never throws.
        );
      }
      return value;
    });
  }

  /** For a change inside a filesystem checkpoint, whose `commit` ends the transaction. */
  runWithExternalCommit<T>(operation: (events: DomainEventCollector) => T, commit: () => void): T {
    const { value, events } = this.#appendEventsOf(operation);
    commit();
    if (events.length > 0) this.#notify();
    return value;
  }

  #appendEventsOf<T>(operation: (events: DomainEventCollector) => T): { value: T; events: readonly DomainEvent[] } {
    const collector = new DomainEventCollector();
    const value = operation(collector);
    const events = collector.drain();
    this.#dependencies.outbox.append(events);
    return { value, events };
  }

  /** A committed change is never reported as failed because of its listener. */
  #notify(): void {
    const { onCommitted, onCommittedError } = this.#dependencies;
    try {
      onCommitted?.();
    } catch (error) {
      try {
        onCommittedError?.(error);
      } catch {
        // There is nobody left to tell.
      }
    }
  }
}
