/*
 * Pins the text and the hash that identify a batch of tool calls. Stored batches are recognised by
 * this hash, so a change in member order, number format or prefix would make them look like
 * different ones.
 */
import { expect, it } from 'vitest';
import { agentToolBatchHash, canonicalToolBatchJson } from './agent-tool-batch-hash.js';

it('gives a batch the identity that stored ones have', () => {
  const call = { ordinal: 0, toolCallId: 'one', toolName: 'vevavi_inspect', normalizedInput: {} };
  // Written out of order on purpose; the hash must not depend on it.
  const rawInput = { b: 3, 10: 2, 2: 1 };
  // Computed with `printf 'ambrel.agent-tool-batch.v1\0[{"normalizedInput":{},"ordinal":0,…}]' | sha256sum`.
  const hash = '1612ac76ac8a8a2e667c464a91e86b3d675779774276cf72d52fccec39292884';
  expect(agentToolBatchHash([{ ...call, rawInput }])).toBe(hash);
  expect(agentToolBatchHash([{ ...call, rawInput: { ...rawInput, b: 4 } }])).not.toBe(hash);
});

it('writes an input as JSON with its members in order, without those that have no value', () => {
  const shared = { z: -0 };
  // Members named by numbers come in numeric order, 2 before 10, where sorting them as strings
  // would swap them. The shared object appears twice without being taken for a cycle.
  expect(canonicalToolBatchJson({ b: [shared, shared], 10: null, 2: 'x', a: undefined })).toBe(
    '{"2":"x","10":null,"b":[{"z":0},{"z":0}]}',
  );
});

it.each<[string, unknown]>([
  ['no value', undefined],
  ['an element without a value', { list: [1, undefined] }],
  ['a number without end', [Number.POSITIVE_INFINITY]],
  ['a function', { a: () => 1 }],
  ['a date', { at: new Date() }],
])('refuses %s', (_case, value) => {
  expect(() => canonicalToolBatchJson(value)).toThrow('Tool input contains a non-JSON value');
});

it('refuses an input that contains itself', () => {
  const input: Record<string, unknown> = {};
  input.list = [input];
  expect(() => canonicalToolBatchJson(input)).toThrow('Tool input contains a circular reference');
});
