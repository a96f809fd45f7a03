/*
 * Short chains of steps go through planning, preflight and execution here, and the tests check the
 * report, the order of the events and the refusals. The context is a plain array into which steps
 * push their names, so it shows which of them ran. `preflight` turns a plan into the prepared run
 * that `execute` needs, and both get the same context. The service is shared by all tests; plans,
 * contexts and recorded events are made anew for each case.
 */
import { expect, it } from 'vitest';
import type { MigrationDescriptor } from '../../../../shared/compatibility/migration.js';
import { MigrationRegistry } from '../../../../shared/compatibility/migration-registry.js';
import { MigrationPlanningService } from './migration-planning-service.js';
import {
  type MigrationExecutionHooks,
  SynchronousMigrationExecutionService,
} from './synchronous-migration-execution-service.js';

const service = new SynchronousMigrationExecutionService();
const estimate = { requiredFreeBytes: 10, estimatedDurationMs: 5, requiresExclusiveAccess: false, warnings: ['slow'] };

/** Steps 1 to 2, 2 to 3 and so on; each writes its name into the context. */
function planOf(...changes: Partial<MigrationDescriptor<string[]>>[]) {
  // Versions must join without a gap: three changes give 1 to 2, 2 to 3 and 3 to 4, which matches
  // the target of `changes.length + 1` below. Without changes the plan goes from 1 to 1 and has no
  // steps.
  const descriptors = changes.map(
    (change, index): MigrationDescriptor<string[]> => ({
      id: `step-${index}`,
      ownerModule: 'test',
      resource: 'workspace-db',
      mode: 'transactional',
      startupBudget: 'blocking-short',
      backup: 'none',
      from: index + 1,
      to: index + 2,
      introducedIn: '1.0.0',
      checksum: 'a'.repeat(64),
      preflight: () => estimate,
      // `void` drops the number that `push` returns, so the step reports nothing and its result is
      // expected as `{}`.
      execute: (done) => void done.push(`step-${index}`),
      verify: () => ({ ok: true }),
      ...change,
    }),
  );
  const planning = new MigrationPlanningService(new MigrationRegistry(descriptors));
  return planning.createPlan('workspace-db', 1, changes.length + 1);
}

function recordingHooks(stopAt?: string): { seen: string[]; hooks: MigrationExecutionHooks } {
  const seen: string[] = [];
  return {
    seen,
    hooks: {
      beforePhase: ({ stepId, phase }) => {
        seen.push(`before ${phase} ${stepId}`);
        // The event is recorded before the throw, so `seen` also shows the phase at which the run
        // was stopped.
        if (`${phase} ${stepId}` === stopAt) throw new Error('stopped');
      },
      onProgress: ({ stepId, phase }) => seen.push(`${phase} ${stepId}`),
    },
  };
}

it('asks every step before the first one runs, and proves each before the next', () => {
  const done: string[] = [];
  const { seen, hooks } = recordingHooks();
  // The values tell the ways of combining apart: 10 and 30 must give the maximum 30 and not the
  // sum 40, one step is enough to require exclusive access, and 'slow' from both steps is listed
  // once.
  const larger = { ...estimate, requiredFreeBytes: 30, requiresExclusiveAccess: true, warnings: ['slow', 'big'] };
  const plan = planOf({ verify: () => ({ ok: true, details: { rows: 3 } }) }, { preflight: () => larger });
  expect(plan.hash).toMatch(/^[0-9a-f]{64}$/);

  const prepared = service.preflight(plan, done, hooks);
  expect(prepared).toMatchObject({ requiredFreeBytes: 30, requiresExclusiveAccess: true, warnings: ['slow', 'big'] });
  expect(done).toEqual([]);

  const report = service.execute(prepared, done, hooks);
  expect(done).toEqual(['step-0', 'step-1']);
  expect(report).toEqual({
    planHash: plan.hash,
    steps: [
      { id: 'step-0', ordinal: 0, estimate, result: {}, verification: { ok: true, details: { rows: 3 } } },
      { id: 'step-1', ordinal: 1, estimate: larger, result: {}, verification: { ok: true } },
    ],
  });
  expect(seen.slice(0, 4)).toEqual([
    'before preflight step-0',
    'preflight step-0',
    'before preflight step-1',
    'preflight step-1',
  ]);
  // The first four events belong to the preflights. The next five take step-0 to its completion,
  // so its proof comes before step-1 begins.
  expect(seen.slice(4, 9)).toEqual([
    'before executing step-0',
    'executing step-0',
    'before verifying step-0',
    'verifying step-0',
    'completed step-0',
  ]);
});

it('has nothing to do for a plan without steps', () => {
  const { seen, hooks } = recordingHooks();
  const plan = planOf();
  const prepared = service.preflight(plan, [], hooks);
  expect(prepared).toMatchObject({ steps: [], requiredFreeBytes: 0, requiresExclusiveAccess: false, warnings: [] });
  expect(service.execute(prepared, [], hooks)).toEqual({ planHash: plan.hash, steps: [] });
  expect(seen).toEqual([]);
});

const lasting = (estimatedDurationMs: number) => () => ({ ...estimate, estimatedDurationMs });
// An undefined second value means that the preflight must pass. The short budget includes its
// limit, so 2000 ms pass and 2001 do not, while a background step is refused even at 0 ms.
// Negative durations and fractional record counts are invalid.
it.each<[Partial<MigrationDescriptor<string[]>>, string | undefined]>([
  [{ preflight: lasting(2_000) }, undefined],
  [{ preflight: lasting(2_001) }, 'Migration step-0 estimated duration 2001ms exceeds the blocking-short budget'],
  [{ preflight: lasting(120_000), startupBudget: 'blocking-with-progress' }, undefined],
  [
    { preflight: lasting(0), startupBudget: 'background' },
    'Migration step-0 must run as a Durable Task and cannot block startup',
  ],
  [{ preflight: lasting(-1) }, 'Migration step-0 preflight estimate is invalid'],
  [{ preflight: () => ({ ...estimate, affectedRecords: 1.5 }) }, 'Migration step-0 preflight estimate is invalid'],
  [
    { preflight: async () => estimate },
    'step-0 preflight cannot return a Promise from the synchronous Migration Executor',
  ],
])('keeps the start within its budget: %o', (change, refusal) => {
  const preflight = () => service.preflight(planOf(change), []);
  if (refusal) expect(preflight).toThrow(refusal);
  else expect(preflight).not.toThrow();
});

// The string 'true' is truthy, yet it must fail: a verification counts only when `ok` is the
// boolean.
it.each<[Partial<MigrationDescriptor<string[]>>, string]>([
  [{ verify: () => ({ ok: 'true' as unknown as boolean }) }, 'Migration step-1 verification failed'],
  [{ execute: async () => {} }, 'step-1 execute cannot return a Promise from the synchronous Migration Executor'],
])('stops at the step that fails, and keeps those before it: %o', (change, message) => {
  const done: string[] = [];
  const { seen, hooks } = recordingHooks();
  // The failing step stands between two good ones, so one run shows both what is kept and what is
  // never reached.
  const prepared = service.preflight(planOf({}, change, {}), done);
  expect(() => service.execute(prepared, done, hooks)).toThrow(message);
  // Nothing is asserted about step-1 itself, because in the first case it has already executed
  // when its verification fails.
  expect(done).toContain('step-0');
  expect(done).not.toContain('step-2');
  expect(seen).toContain('completed step-0');
  expect(seen.at(-1)).toBe('failed step-1');
});

it('lets a hook stop the run before anything is written', () => {
  const { seen, hooks } = recordingHooks('preflight step-1');
  expect(() => service.preflight(planOf({}, {}), [], hooks)).toThrow('stopped');
  // The two events skipped are those of step-0. A throw from the hook is reported as a failure of
  // the step, although its preflight had not begun.
  expect(seen.slice(2)).toEqual(['before preflight step-1', 'failed step-1']);
});
