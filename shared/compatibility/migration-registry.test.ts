/*
 * Tests which steps a MigrationRegistry refuses, what it hands back and which plans it finds. The
 * steps come from `step`, which builds a valid descriptor and lets a case replace single fields.
 * The planning cases share one registry, which works because planning does not change it.
 */
import { describe, expect, it } from 'vitest';
import {
  InvalidMigrationDescriptorError,
  type MigrationDescriptor,
  MigrationPlanUnavailableError,
} from './migration.js';
import { MigrationRegistry } from './migration-registry.js';

/**
 * Passes the checksum pattern as it stands; in upper case it fails, which one case below uses.
 */
const checksum = 'a'.repeat(64);

/**
 * `change` is spread last, so it also wins with undefined, which is how a case takes an operation
 * away.
 */
function step(from: number, to: number, change: object = {}): MigrationDescriptor {
  return {
    id: `2026-08-30.step-${from}-to-${to}`,
    ownerModule: 'workspace',
    resource: 'storage-layout',
    mode: 'transactional',
    startupBudget: 'blocking-short',
    backup: 'none',
    from,
    to,
    introducedIn: '0.1.0',
    checksum,
    // The registry only checks that the three operations are functions; it does not call them.
    preflight: () => ({ requiredFreeBytes: 0, estimatedDurationMs: 0, requiresExclusiveAccess: false, warnings: [] }),
    execute: () => ({}),
    verify: () => ({ ok: true }),
    ...change,
  };
}

describe('registering migration steps', () => {
  // Every row but the last breaks two neighbouring checks and expects the earlier complaint, which
  // pins their order. "toString" would pass a lookup that also finds inherited properties.
  it.each<[string, object]>([
    ['Migration ID is invalid: a', { id: 'a', ownerModule: ' ' }],
    ['Migration s1 ownerModule must not be empty', { ownerModule: ' ', resource: 'x' }],
    ['Migration s1 resource is invalid', { resource: 'x', mode: 'x' }],
    ['Migration s1 mode is invalid', { mode: 'x', startupBudget: 'x' }],
    ['Migration s1 startupBudget is invalid', { startupBudget: 'toString', backup: 'x' }],
    ['Migration s1 backup policy is invalid', { backup: 'x', from: -1 }],
    ['Migration s1 from version is invalid', { from: -1, to: -1 }],
    ['Migration s1 to version must exceed from', { from: 2, to: 2, introducedIn: '1.0' }],
    ['Migration s1 introducedIn is invalid', { introducedIn: '1.0', checksum: '' }],
    ['Migration s1 checksum is invalid', { checksum: checksum.toUpperCase(), preflight: undefined }],
    ['Migration s1 preflight is missing', { preflight: undefined, execute: undefined }],
    ['Migration s1 execute is missing', { execute: undefined, verify: undefined }],
    ['Migration s1 verify is missing', { verify: undefined }],
  ])('names the first fault: %s', (message, change) => {
    expect(() => new MigrationRegistry([step(0, 1, { id: 's1', ...change })])).toThrow(
      new InvalidMigrationDescriptorError(message),
    );
  });

  // Each pair collides in one way only: first the ids with different starts, then the starts with
  // different ids. Two steps from 4 are refused even though both lead to 5.
  it('refuses a second step with the same id or the same start', () => {
    expect(() => new MigrationRegistry([step(1, 2, { id: 'same' }), step(2, 3, { id: 'same' })])).toThrow(
      'Migration ID is duplicated: same',
    );
    expect(() => new MigrationRegistry([step(4, 5), step(4, 5, { id: 'other' })])).toThrow(
      'Migration path is ambiguous: storage-layout 4 points to both 5 and 5',
    );
  });

  it('keeps the given order and the very records, which nobody can change any more', () => {
    const [late, early] = [step(2, 3), step(1, 2)];
    const registry = new MigrationRegistry([late, early]);
    expect(registry.list()).toEqual([late, early]);
    expect(registry.get(early.id)).toBe(early);
    expect(() => {
      // Modules run in strict mode, where writing to a frozen field throws instead of being
      // ignored.
      early.to = 9;
    }).toThrow(TypeError);
  });
});

describe('planning', () => {
  // Out of order on purpose, with two steps leading to 4 and none leaving 5.
  const registry = new MigrationRegistry([step(4, 5), step(1, 4), step(2, 4), step(6, 7)]);

  it('walks from version to version', () => {
    const plan = registry.plan('storage-layout', 2, 5);
    expect(plan.steps.map(({ descriptor, ordinal }) => [ordinal, descriptor.from, descriptor.to])).toEqual([
      [0, 2, 4],
      [1, 4, 5],
    ]);
    expect(plan.canonicalIdentity).toBe(
      [
        'ambrel.migration-plan.v1',
        'storage-layout',
        '2->5',
        `2026-08-30.step-2-to-4:2->4:${checksum}`,
        `2026-08-30.step-4-to-5:4->5:${checksum}`,
      ].join('\n'),
    );
  });

  // The walk ends before its first lookup, so it does not matter that no step is registered for
  // this resource.
  it('has nothing to do between equal versions, whatever the resource', () => {
    expect(registry.plan('workspace-db', 11, 11)).toMatchObject({
      steps: [],
      canonicalIdentity: 'ambrel.migration-plan.v1\nworkspace-db\n11->11',
    });
  });

  // A fractional target fails the same check as a downgrade and shares its message. From 1 to 7
  // the walk reaches 4 and 5 before it finds the gap; from 2 the only step leads to 4, past the
  // target 3.
  it.each<[string, number, number]>([
    ['Migration source version is invalid: -1', -1, 4],
    ['Migration downgrade is unsupported: storage-layout 5->4', 5, 4],
    ['Migration downgrade is unsupported: storage-layout 1->4.5', 1, 4.5],
    ['Migration path is incomplete: storage-layout lacks a descriptor with from=5', 1, 7],
    ['Migration 2026-08-30.step-2-to-4 overshoots target version 3', 2, 3],
  ])('explains why there is no plan: %s', (message, from, to) => {
    expect(() => registry.plan('storage-layout', from, to)).toThrow(new MigrationPlanUnavailableError(message));
  });
});
