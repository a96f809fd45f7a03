import { DomainError } from './domain-error.js';

/** Numbers the committed states of an aggregate: 0 before the first, then one more for each change. */
export type AggregateRevision = number;

export const initialAggregateRevision: AggregateRevision = 0;

/** Somebody else has changed the aggregate since the caller read it. */
export class OptimisticConcurrencyError extends DomainError {
  override readonly name = 'OptimisticConcurrencyError';
  readonly expected: number;
  readonly actual: number;

  constructor(expected: number, actual: number) {
    super('aggregate.revision_conflict', `Aggregate revision conflict: expected ${expected}, received ${actual}`, {
      expected,
      actual,
    });
    this.expected = expected;
    this.actual = actual;
  }
}

export function aggregateRevision(value: number): AggregateRevision {
  if (!Number.isSafeInteger(value) || value < 0) {
    throw new Error('Aggregate revision must be a non-negative safe integer');
  }
  return value;
}

export function nextAggregateRevision(current: AggregateRevision): AggregateRevision {
  return aggregateRevision(current + 1);
}

export function assertAggregateRevision(actual: AggregateRevision, expected: AggregateRevision): void {
  if (actual !== expected) throw new OptimisticConcurrencyError(expected, actual);
}

/** Called right before an aggregate is written: proves that nobody was faster and gives the revision to store. */
export function commitAggregateRevision(actual: AggregateRevision, expected: AggregateRevision): AggregateRevision {
  assertAggregateRevision(actual, expected);
  return nextAggregateRevision(actual);
}
