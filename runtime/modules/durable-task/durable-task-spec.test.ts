/*
 * Exercises `validateDurableTaskSpec` alone, with specs built from small helpers. `item` and
 * `spec` give the least that is valid, and a test overrides just the member it is about, so that a
 * refusal can have no other cause. One test covers what comes back from a good spec, a table
 * covers the refusals with their exact messages, and the last test walks the nesting limits from
 * both sides.
 */
import { describe, expect, it } from 'vitest';
import { validateDurableTaskSpec } from './durable-task-spec.js';

const item = (id: string, members: object = {}) => ({
  id,
  title: 'Title',
  capability: 'test.run',
  input: null,
  dependsOn: [],
  failurePolicy: 'fail_run',
  ...members,
});
const spec = (...items: object[]) => ({ schema: 'ambrel.durable-task.v1', summary: 'Summary', items });
const needs = (itemId: string, outcome = 'success') => ({ itemId, outcome });
const exists = { op: 'exists', value: { literal: null } };
/**
 * Wraps `leaf` from the inside out, one layer per level: `nested(2, 1, list)` gives `[[1]]`, and
 * with 0 levels the leaf comes back bare.
 */
const nested = (levels: number, leaf: unknown, wrap: (inner: unknown) => unknown): unknown =>
  levels ? nested(levels - 1, wrap(leaf), wrap) : leaf;
const nots = (levels: number) => nested(levels, exists, (condition) => ({ op: 'not', condition }));
/** 1 + 4 + 4 × 14 = 61 nodes, and `more`. */
const manyConditions = (more: number) => ({
  op: 'and',
  conditions: [
    ...Array.from({ length: 4 }, () => ({ op: 'or', conditions: Array(14).fill(exists) })),
    ...Array(more).fill(exists),
  ],
});
/**
 * A chain in which c depends on b and b on a. The reference sits in the input of c, so b is a
 * direct dependency and a an indirect one, which is not enough to be referenced.
 */
const withRef = ($ref: unknown, members: object = {}) =>
  spec(
    item('a'),
    item('b', { dependsOn: [needs('a')] }),
    item('c', { dependsOn: [needs('b')], input: [{ $ref, ...members }] }),
  );

describe('a durable task spec', () => {
  it('is stored with folded texts and its known members only', () => {
    // Texts inside an input are data and keep their blanks, while the id in a `$ref` is folded
    // like the id it names. An empty `path` and unknown members are dropped. `$refs` is an
    // ordinary key.
    const input = { text: '  two  blanks ', $refs: [{ $ref: { itemId: ' A ', path: [], other: 1 } }] };
    // A numeric string is turned into a number; 10 attempts and 3,600,000 ms are the highest
    // values allowed.
    const retry = { maxAttempts: '10', backoffMs: 3_600_000 };
    expect(
      validateDurableTaskSpec({
        ...spec(
          item(' A '),
          item('b', { title: 'a\u3000\n title', dependsOn: [needs('A')], input, retry, weight: 100 }),
        ),
        summary: ' a\r\n  summary ',
        other: true,
      }),
    ).toEqual({
      schema: 'ambrel.durable-task.v1',
      summary: 'a summary',
      items: [
        item('A'),
        item('b', {
          title: 'a title',
          dependsOn: [needs('A')],
          input: { text: '  two  blanks ', $refs: [{ $ref: { itemId: 'A' } }] },
          retry: { maxAttempts: 10, backoffMs: 3_600_000 },
          weight: 100,
        }),
      ],
    });
  });

  // Each row has one fault, except the item that depends on itself: its outcome `never` is unknown
  // too, which shows that the self-dependency is checked first.
  it.each<[string, unknown]>([
    ['Durable Task schema must be ambrel.durable-task.v1', { ...spec(item('a')), schema: 'v2' }],
    ['summary length must be 1–240', { ...spec(item('a')), summary: ' \n ' }],
    ['items must contain 1–100 task items', spec()],
    ['items[1].id must be a string', spec(item('a'), { id: 1 })],
    ['Task item ID -a is invalid', spec(item('-a'))],
    ['Task item IDs must be unique', spec(item('a'), item(' a'))],
    ['Task item a capability is invalid', spec(item('a', { capability: 'test.Run' }))],
    ['Task item a depends on missing item b', spec(item('a', { dependsOn: [needs('b')] }))],
    ['Task item a must not depend on itself', spec(item('a', { dependsOn: [needs('a', 'never')] }))],
    ['Task item b must not repeat a dependency', spec(item('a'), item('b', { dependsOn: [needs('a'), needs('a')] }))],
    ['Task item a maxAttempts must be 1–10', spec(item('a', { retry: { maxAttempts: 11, backoffMs: 0 } }))],
    ['Task item a backoffMs is invalid', spec(item('a', { retry: { maxAttempts: 1, backoffMs: 3_600_001 } }))],
    ['Task item a weight is invalid', spec(item('a', { weight: 0 }))],
    ['items[0].input must be valid JSON', spec(item('a', { input: undefined }))],
    ['items[0].input.a[1] must be a finite number', spec(item('a', { input: { a: [1, Number.NaN] } }))],
    ['items[0].input must contain only JSON objects and arrays', spec(item('a', { input: new Map() }))],
    ['items[2].input[0] $ref object must not contain other fields', withRef({ itemId: 'b' }, { other: 1 })],
    ['items[2].input[0].$ref may reference only direct dependencies of the current item', withRef({ itemId: 'a' })],
    ['items[2].input[0].$ref.path[1] is not a valid path segment', withRef({ itemId: 'b', path: [0, -1] })],
    ['items[0].condition.op is not an allowed condition operator', spec(item('a', { condition: { op: 'xor' } }))],
    [
      'items[0].condition.value must contain exactly one of literal or ref',
      spec(item('a', { condition: { op: 'exists', value: {} } })),
    ],
    [
      'Durable Task must not contain cyclic dependencies',
      spec(item('a', { dependsOn: [needs('b')] }), item('b', { dependsOn: [needs('a')] })),
    ],
  ])('is refused: %s', (message, value) => {
    // The matcher compares the whole message; a plain string would pass on a mere part of it.
    expect(() => validateDurableTaskSpec(value)).toThrow(expect.objectContaining({ message }));
  });

  // Each limit is tried at the last accepted value and at the next one: 64 and 65 arrays, 8 and 9
  // `not` levels, 61 + 3 = 64 and 61 + 4 = 65 condition nodes.
  it('may nest values and conditions only so far', () => {
    const check = (members: object) => () => validateDurableTaskSpec(spec(item('a', members)));
    const list = (inner: unknown) => [inner];
    expect(check({ input: nested(64, 1, list) })).not.toThrow();
    expect(check({ input: nested(65, 1, list) })).toThrow('JSON nesting is too deep');
    expect(check({ condition: nots(8) })).not.toThrow();
    expect(check({ condition: nots(9) })).toThrow('exceeds the condition depth limit');
    expect(check({ condition: manyConditions(3) })).not.toThrow();
    expect(check({ condition: manyConditions(4) })).toThrow('has too many condition nodes');
    // The list is its own first element, so the path in the message ends at `[0]`, where it is met
    // again, and the circle is reported instead of the depth.
    const circular: unknown[] = [];
    circular.push(circular);
    expect(check({ input: circular })).toThrow('items[0].input[0] must not contain circular references');
  });
});
