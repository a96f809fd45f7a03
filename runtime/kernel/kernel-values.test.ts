import { describe, expect, it } from 'vitest';
import {
  aggregateRevision,
  assertAggregateRevision,
  commitAggregateRevision,
  nextAggregateRevision,
  OptimisticConcurrencyError,
} from './aggregate-revision.js';
import { fixedClock } from './clock.js';
import { DomainError } from './domain-error.js';
import { err, mapResult, ok, unwrapResult } from './result.js';
import { createTypedIdFactory, typedId } from './typed-id.js';

describe('a domain error', () => {
  it('keeps its code trimmed and its details to itself', () => {
    const details = { nodeId: 'node' };
    const error = new DomainError(' node.missing ', 'The node is gone', details, { cause: 'why' });
    details.nodeId = 'other';
    expect(error).toMatchObject({
      name: 'DomainError',
      code: 'node.missing',
      message: 'The node is gone',
      cause: 'why',
    });
    expect(error.details).toEqual({ nodeId: 'node' });
    expect(Object.isFrozen(error.details)).toBe(true);
    expect(new DomainError('code', 'text')).not.toHaveProperty('details');
  });

  it('cannot be made without a code', () => {
    expect(() => new DomainError('  ', 'text')).toThrow('Domain Error code cannot be empty');
  });
});

describe('an aggregate revision', () => {
  it.each([-1, 1.5, 2 ** 53, Number.NaN])('is never %s', (value) => {
    expect(() => aggregateRevision(value)).toThrow('Aggregate revision must be a non-negative safe integer');
  });

  it('rises by one, up to the last exact number', () => {
    expect(nextAggregateRevision(0)).toBe(1);
    expect(commitAggregateRevision(4, 4)).toBe(5);
    expect(aggregateRevision(Number.MAX_SAFE_INTEGER)).toBe(Number.MAX_SAFE_INTEGER);
    expect(() => nextAggregateRevision(Number.MAX_SAFE_INTEGER)).toThrow('safe integer');
  });

  it('tells a writer that somebody was faster', () => {
    const conflict = new OptimisticConcurrencyError(3, 4);
    expect(() => assertAggregateRevision(4, 3)).toThrow(conflict);
    expect(conflict).toBeInstanceOf(DomainError);
    expect(conflict).toMatchObject({
      name: 'OptimisticConcurrencyError',
      code: 'aggregate.revision_conflict',
      message: 'Aggregate revision conflict: expected 3, received 4',
      details: { expected: 3, actual: 4 },
    });
  });
});

it('maps and unwraps results without touching a failure', () => {
  const error = new Error('broken');
  const failure = err(error);
  expect(mapResult(ok(2), (value) => value * 2)).toEqual({ ok: true, value: 4 });
  expect(mapResult(failure, () => 'never')).toBe(failure);
  expect(() => unwrapResult(failure)).toThrow(error);
});

it('checks typed ids after trimming them', () => {
  const longest = 'x'.repeat(240);
  expect(typedId('Project', ` ${longest} `)).toBe(longest);
  expect(() => typedId('Project', `${longest}x`)).toThrow('Project ID cannot exceed 240 characters');
  const factory = createTypedIdFactory('Project', () => ' ');
  expect(() => factory.create()).toThrow('Project ID cannot be empty');
});

it('gives a fixed time that no caller can move', () => {
  const clock = fixedClock('2026-01-01T00:00:00Z');
  clock.now().setFullYear(1999);
  expect(clock.now().toISOString()).toBe('2026-01-01T00:00:00.000Z');
  expect(() => fixedClock('soon')).toThrow('Clock instant is invalid');
});
