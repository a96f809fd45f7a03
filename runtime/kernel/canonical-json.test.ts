/*
 * Holds three writers of canonical JSON to what they share and to where they differ. The shared
 * part runs against each writer with generated values: one text per value, whatever the order of
 * its members. The rest pins the order of keys, the inputs that each writer refuses with its
 * message, and digests computed outside the program. Expected texts and digests here stand for
 * stored data, so a change that breaks one would no longer match what is already stored.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import { canonicalizeProviderInput } from './canonicalize-provider-input.js';
import { serializeDomainEventPayload } from './domain-event.js';
import { canonicalToolJson, hashToolJson, stableToolId, type ToolJson } from './tool-json.js';

const writers = { canonicalizeProviderInput, serializeDomainEventPayload, canonicalToolJson };

/** The value with the members of every object in the opposite order. */
function reversed(value: unknown): unknown {
  // Elements keep their places, because the order of an array is part of its value.
  if (Array.isArray(value)) return value.map(reversed);
  if (value === null || typeof value !== 'object') return value;
  // JavaScript lists index-like keys in ascending order whatever the order of insertion, so the
  // reversal takes effect for the other names.
  return Object.fromEntries(
    Object.entries(value)
      .reverse()
      .map(([key, member]) => [key, reversed(member)]),
  );
}

describe.each(Object.entries(writers))('%s', (_name, write) => {
  it('writes one text for a value, whatever the order of its members, that reads back as the value', async () => {
    // Leaves out names that a writer may refuse: tool JSON takes no empty name, and event payloads
    // reject some names of credentials.
    const members = fc.string({ minLength: 1 }).filter((name) => name !== '__proto__' && !/token|secret/i.test(name));
    // Numbers as names are mixed in because JavaScript orders them differently from other names.
    // The depth of 4 stays far below the 64 levels that tool JSON takes.
    const { value } = fc.letrec((tie) => ({
      value: fc.oneof(
        { maxDepth: 4 },
        fc.constantFrom(null, true, false),
        fc.string({ unit: 'binary' }),
        fc.double({ noNaN: true, noDefaultInfinity: true }),
        fc.array(tie('value')),
        fc.dictionary(fc.oneof(members, fc.nat().map(String)), tie('value'), { noNullPrototype: true }),
      ),
    }));
    await fc.assert(
      fc.property(value, (input) => {
        const text = write(input);
        expect(write(reversed(input))).toBe(text);
        expect(write(JSON.parse(text))).toBe(text);
        // The input goes through JSON as well, since -0 is written as 0 and toEqual tells the two
        // apart.
        expect(JSON.parse(text)).toEqual(JSON.parse(JSON.stringify(input)));
      }),
    );
  });

  it('accepts one object on two paths, but no cycle', () => {
    // Meeting the object a second time is fine as long as it does not contain itself; the cycle
    // below leads through an array back to its start.
    const shared = { a: -0 };
    expect(write({ one: shared, two: [shared] })).toBe('{"one":{"a":0},"two":[{"a":0}]}');
    const cycle: Record<string, unknown> = {};
    cycle.member = [cycle];
    expect(() => write(cycle)).toThrow(/cyclic reference/);
  });
});

it('keeps the two orders of keys apart, since hashes are stored over both', () => {
  // Array indices are whole numbers up to 4294967294 without leading zeros. So 9 and 10 come first
  // by value in two of the writers, while '01' and '4294967295' are sorted as text. Tool JSON
  // sorts all names as text, which puts '10' before '9'.
  const value = { b: 1, a: 2, B: 3, '10': 4, '9': 5, '01': 6, '4294967295': 7 };
  const indicesFirst = '{"9":5,"10":4,"01":6,"4294967295":7,"B":3,"a":2,"b":1}';
  expect(canonicalizeProviderInput(value)).toBe(indicesFirst);
  expect(serializeDomainEventPayload(value)).toBe(indicesFirst);
  expect(canonicalToolJson(value)).toBe('{"01":6,"10":4,"4294967295":7,"9":5,"B":3,"a":2,"b":1}');
});

describe('a provider input', () => {
  it('loses members without a value and has null for missing elements', () => {
    expect(canonicalizeProviderInput({ b: 1, a: { d: undefined, c: -0 } })).toBe('{"a":{"c":0},"b":1}');
    // biome-ignore lint/suspicious/noSparseArray: the hole is the case.
    expect(canonicalizeProviderInput([1, , undefined])).toBe('[1,null,null]');
  });

  it.each<[unknown, string]>([
    [undefined, 'Provider input must not be empty'],
    [[Number.NaN], 'Provider input must not contain non-finite numbers'],
    [{ a: () => 1 }, 'Provider input contains unsupported type function'],
    [1n, 'Provider input contains unsupported type bigint'],
    [{ at: new Date() }, 'Provider input may only contain plain JSON objects'],
  ])('is refused: %o', (value, message) => {
    expect(() => canonicalizeProviderInput(value)).toThrow(message);
  });
});

describe('a domain event payload', () => {
  // A missing member or element is an error here, where provider input drops it or writes null. In
  // the case with api_key the bigint comes first, yet the name is reported: names are checked
  // before the values are written.
  it.each<[unknown, string]>([
    [{ a: undefined }, 'Domain Event payload must not contain undefined'],
    [new Array(1), 'Domain Event payload must not contain undefined'],
    [1n, 'Domain Event payload must not contain bigint'],
    [Number.POSITIVE_INFINITY, 'Domain Event payload must not contain non-finite numbers'],
    [new Map(), 'Domain Event payload may only contain plain JSON objects'],
    [{ a: 1n, api_key: 1 }, 'Domain Event payload must not persist sensitive field: api_key'],
    [[{ Authorization: 1 }], 'Domain Event payload must not persist sensitive field: Authorization'],
    [{ 'refresh-token': 1 }, 'Domain Event payload must not persist sensitive field: refresh-token'],
  ])('is refused: %o', (payload, message) => {
    expect(() => serializeDomainEventPayload(payload)).toThrow(message);
  });

  it('keeps a member that JavaScript takes for the prototype', () => {
    // JSON.parse makes this an ordinary member. Copying it by assignment would set the prototype
    // instead and lose the member.
    const text = '{"__proto__":{"b":1},"a":2}';
    expect(serializeDomainEventPayload(JSON.parse(text))).toBe(text);
  });

  it('may count tokens', () => {
    expect(serializeDomainEventPayload({ tokenCount: 1, authToken: 2 })).toBe('{"authToken":2,"tokenCount":1}');
  });
});

describe('tool JSON', () => {
  // Wraps the text in that many arrays: nested(2) is [['core']].
  const nested = (levels: number): unknown => (levels === 0 ? 'core' : [nested(levels - 1)]);

  // The path leads to the refused value, with $ for the root. A bad name is reported at the object
  // that holds it, hence $.a for the nameless member.
  it.each<[string, unknown, string]>([
    ['65 levels', nested(65), `$${'[0]'.repeat(65)} Tool JSON nesting is too deep`],
    ['a missing element', { list: [1, undefined] }, '$.list[1] is not Tool JSON'],
    ['a number without end', { a: { b: Number.NaN } }, '$.a.b must be a finite number'],
    ['a date', [new Date()], '$[0] must be a plain object'],
    ['a nameless member', { a: { '': 1 } }, '$.a contains an invalid field name'],
    ['an overlong name', { ['x'.repeat(257)]: 1 }, '$ contains an invalid field name'],
    ['10,001 elements', Array(10_001).fill(0), '$ array is too large'],
    [
      '10,001 members',
      Object.fromEntries(Array.from({ length: 10_001 }, (_, index) => [`m${index}`, 0])),
      '$ object has too many fields',
    ],
  ])('refuses %s and names the place', (_case, value, message) => {
    // An Error makes toThrow compare the whole message; a string would match a part of it.
    expect(() => canonicalToolJson(value)).toThrow(new Error(message));
  });

  it('takes 64 levels', () => {
    expect(canonicalToolJson(nested(64))).toContain('core');
  });

  it('has identities that are part of stored data', () => {
    // Computed with `printf 'domain\0["a",1]' | sha256sum` and the like.
    expect(stableToolId('domain', ['a', 1])).toBe('0a2606056a54358552c97df537e539cc455fd687ff7e958b3b7ec341b90c3535');
    // The quotes in the canonical text keep the number 1 and the text '1' apart.
    expect(stableToolId('domain', ['a', '1'] as ToolJson[])).not.toBe(stableToolId('domain', ['a', 1]));
    expect(hashToolJson('domain', { b: 1, a: 2 })).toBe(
      'e3237cdfc9a6280121ac3ab54392658e98f5b89273af956ae60f328acbe40c5f',
    );
  });
});
