/*
 * Tests the rules that work on a record in memory: how a failure spreads, how the whole is summed
 * up, how outputs reach inputs and conditions, and what text a failure leaves. Most tests start
 * from `chain`, bring its steps into some state with `endStep` or by hand, and then call the
 * function in question. Times are passed in, so no result here hangs on the clock.
 */
import { describe, expect, it } from 'vitest';
import { DomainError } from '../../kernel/domain-error.js';
import type { ToolJson } from '../../kernel/tool-json.js';
import { durableTaskFailureMessage } from './durable-task-errors.js';
import { evaluateCondition, resolveDurableTaskInput } from './durable-task-input.js';
import {
  aggregateRun,
  applyFailurePolicy,
  createDurableTaskRecord,
  type DurableTaskRecord,
  type DurableTaskStepStatus,
  dependencyDecision,
  endStep,
} from './durable-task-record.js';
import type { DurableTaskCondition, DurableTaskItem, DurableTaskOperand } from './durable-task-spec.js';

/** `c` needs `b`, `b` needs `a`; `other` stands alone. */
function chain(members: Partial<DurableTaskItem> = {}): DurableTaskRecord {
  const item = (id: string, ...needs: string[]) => ({
    id,
    title: id,
    capability: 'test.run',
    input: null,
    dependsOn: needs.map((itemId) => ({ itemId, outcome: 'success' })),
    failurePolicy: 'fail_run',
  });
  // `members` change only `a`, the item that the others hang on. `other` shows whether a failure
  // reaches items that do not depend on it.
  const items = [{ ...item('a'), ...members }, item('b', 'a'), item('c', 'b'), item('other')];
  return createDurableTaskRecord('task', { schema: 'ambrel.durable-task.v1', summary: 'Chain', items }, 1000);
}

const statuses = ({ steps }: DurableTaskRecord) => Object.values(steps).map(({ status }) => status);

// The id of 64 characters is the counterpart that must pass.
it.each(['a word', '', '-'])('refuses the run id %j', (runId) => {
  expect(() => createDurableTaskRecord(runId, chain().spec)).toThrow('Run ID is invalid');
  expect(createDurableTaskRecord('f'.repeat(64), chain().spec).id).toHaveLength(64);
});

describe('the failure of an item', () => {
  // Statuses stand in the order a, b, c, other. The last two policies leave the same steps behind
  // and differ only in the outcome of the whole.
  it.each<[DurableTaskItem['failurePolicy'], DurableTaskStepStatus[], string]>([
    ['fail_run', ['failed', 'cancelled', 'cancelled', 'cancelled'], 'failed'],
    ['skip_dependents', ['failed', 'skipped', 'skipped', 'completed'], 'failed'],
    ['continue', ['failed', 'skipped', 'skipped', 'completed'], 'completed'],
  ])('under %s', (failurePolicy, expected, outcome) => {
    const record = chain({ failurePolicy });
    endStep(record.steps.a!, 'failed', 'detail');
    applyFailurePolicy(record, record.spec.items[0]!, 'detail');
    // What the scheduler does with the rest.
    for (const item of record.spec.items) {
      // Under `fail_run` the policy has already ended the rest, so nothing is left for this loop.
      // Otherwise the order of the spec matters: `b` must be skipped before `c` asks about it.
      if (record.steps[item.id]!.status !== 'pending') continue;
      endStep(record.steps[item.id]!, dependencyDecision(record, item) === 'ready' ? 'completed' : 'skipped', '');
    }
    aggregateRun(record, 2000);
    expect(statuses(record)).toEqual(expected);
    expect(record).toMatchObject({ status: outcome, progress: 100, updatedAt: 2000 });
  });
});

describe('the whole', () => {
  it('counts progress by weight and never falls back', () => {
    const record = chain({ weight: 7 });
    // The calls share one record, so their order counts.
    const progressAfter = (progress: number) => {
      record.steps.a!.progress = progress;
      aggregateRun(record, 2000);
      return record.progress;
    };
    // `a` has 7 of 10 parts, the other three items one each: 29 × 0.7 is 20.3 and gives 20, 100
    // gives 70. At 10 the sum would be 7, but the record keeps 70.
    expect([progressAfter(29), progressAfter(100), progressAfter(10)]).toEqual([20, 70, 70]);
    for (const step of Object.values(record.steps)) step.progress = 100;
    // All steps report 100 but none has ended, so the whole stops at 99.
    expect(progressAfter(100)).toBe(99);
  });

  it('is cancelled when a step was, even if nobody asked for it', () => {
    const record = chain();
    for (const step of Object.values(record.steps)) endStep(step, 'completed', '');
    // Set by hand after all steps have completed, so this one status alone must decide the
    // outcome.
    record.steps.other!.status = 'cancelled';
    aggregateRun(record, 2000);
    expect(record.status).toBe('cancelled');
  });

  it('never ends before it began, though the clock was set back', () => {
    const record = chain();
    // The time 10 lies before the creation at 1000. `updatedAt` must not fall below `createdAt`,
    // or `checkDurableTaskState` would refuse the record.
    aggregateRun(record, 10);
    expect(record.updatedAt).toBe(1000);
  });
});

describe('the output of an item', () => {
  // Without an argument `a` fails and has no output; null would count as one.
  function withOutput(output?: ToolJson): DurableTaskRecord {
    const record = chain();
    endStep(record.steps.a!, output === undefined ? 'failed' : 'completed', '');
    if (output !== undefined) record.steps.a!.output = output;
    return record;
  }
  const ref = (...path: (string | number)[]) => ({ $ref: { itemId: 'a', path } });

  it('takes the place of references in inputs', () => {
    const record = withOutput({ list: [{ name: 'first' }, null] });
    expect(resolveDurableTaskInput(record, { deep: [ref('list', 0, 'name'), ref('list', 1)] })).toEqual({
      deep: ['first', null],
    });
    // In turn: an index past the end, a name asked of a list, an inherited member, and an index
    // into an object. Each must count as missing and not give some value of JavaScript's own.
    for (const path of [['list', 2], ['list', 'length'], ['toString'], ['list', 0, 0]]) {
      expect(() => resolveDurableTaskInput(record, [ref(...path)])).toThrow(
        'input[0] cannot resolve persisted output from task item a',
      );
    }
    // An empty path asks for the whole output, which a failed step does not have.
    expect(() => resolveDurableTaskInput(withOutput(), ref())).toThrow('cannot resolve');
  });

  const literal = (value: ToolJson): DurableTaskOperand => ({ literal: value });
  const missing: DurableTaskOperand = { ref: { itemId: 'a', path: ['missing'] } };
  const two: DurableTaskOperand = { ref: { itemId: 'a', path: ['two'] } };
  // Each condition is decided against the output `{ two: 2 }`. The rows with `missing` fix that
  // absence equals absence, differs from null and satisfies no ordering; the row with '3' fixes
  // that text is not turned into a number.
  it.each<[boolean, DurableTaskCondition]>([
    [true, { op: 'exists', value: two }],
    [false, { op: 'exists', value: missing }],
    [true, { op: 'eq', left: missing, right: missing }],
    [true, { op: 'neq', left: missing, right: literal(null) }],
    [true, { op: 'eq', left: literal({ a: [1], b: 2 }), right: literal({ b: 2, a: [1] }) }],
    [false, { op: 'eq', left: literal({ a: 1 }), right: literal({ b: 1 }) }],
    [true, { op: 'gte', left: two, right: literal(2) }],
    [false, { op: 'gt', left: two, right: literal(2) }],
    [false, { op: 'gt', left: literal('3'), right: two }],
    [true, { op: 'lt', left: literal(1), right: two }],
    [false, { op: 'lte', left: missing, right: two }],
    [true, { op: 'contains', left: literal('text'), right: literal('') }],
    [true, { op: 'contains', left: literal([[1], 2]), right: literal([1]) }],
    [false, { op: 'contains', left: literal(12), right: two }],
    [true, { op: 'not', condition: { op: 'and', conditions: [{ op: 'exists', value: missing }] } }],
  ])('decides conditions: %s for %j', (expected, condition) => {
    expect(evaluateCondition(withOutput({ two: 2 }), condition)).toBe(expected);
  });
});

it('keeps the code of a business refusal in the failure text', () => {
  // The message is escaped inside the JSON text, and `values` is left out because the error has no
  // details.
  expect(durableTaskFailureMessage(new DomainError('agent_node_run_active', 'Busy "now"'))).toBe(
    '{"runtimeError":{"code":"agent_node_run_active"},"diagnostic":"Busy \\"now\\""}',
  );
  expect(durableTaskFailureMessage(new Error('plain'))).toBe('plain');
  // A thrown value that is no Error loses its own text to the fixed message.
  expect(durableTaskFailureMessage('thrown text')).toBe('Agent Tool Call execution failed');
});
