/*
 * Checks how raw input for vevavi.inspect is normalized or refused, how a call maps to a stored
 * task and back, and how large an answer may be. The input cases call the normalizer directly, and
 * the task case sends a spec through validation and decoding. The answer case drives the adapter
 * with a stubbed inspection service and control functions that do nothing.
 */
import { describe, expect, it } from 'vitest';
import { validateDurableTaskSpec } from '../modules/durable-task/durable-task-spec.js';
import type { VevaviInspection } from '../modules/vevavi-agent/vevavi-inspection.js';
import {
  createVevaviInspectAdapter,
  decodeVevaviInspectDurableTaskInput,
  vevaviInspectToolDefinition,
} from './vevavi-inspect-adapter.js';
import {
  createVevaviInspectDurableTaskSpec,
  normalizeVevaviInspectOptions,
  vevaviInspectDurableTaskId,
} from './vevavi-inspect-task.js';

describe('the input of an inspection', () => {
  const defaults = { cursor: 0, limit: 40, includeItems: false };
  // Both values sit on the upper limit. The repeated ' node ' also shows that ids are neither
  // trimmed nor freed of duplicates.
  const longest = { query: 'q'.repeat(120), nodeIds: Array.from({ length: 100 }, () => ' node ') };

  it.each<[unknown, object]>([
    [undefined, defaults],
    [{ cursor: null, limit: null, includeItems: null, scope: 'all' }, defaults],
    [
      { ...longest, limit: 100 },
      { ...defaults, ...longest, limit: 100 },
    ],
  ])('%j is understood, and stays the same when it is checked again', (input, expected) => {
    const options = normalizeVevaviInspectOptions(input);
    expect(options).toEqual(expected);
    // The normalizer runs when a spec is made and again in the adapter's invoke, so a second pass
    // must change nothing.
    expect(normalizeVevaviInspectOptions(options)).toEqual(expected);
  });

  // Null counts as absent for cursor, limit and includeItems, but not for the whole input or for
  // query.
  it.each<[unknown, string]>([
    [null, 'vevavi.inspect input must be an object'],
    [{ cursor: 1.5 }, 'vevavi.inspect cursor is invalid'],
    [{ limit: 0 }, 'vevavi.inspect limit must be 1–100'],
    [{ limit: 101 }, 'vevavi.inspect limit must be 1–100'],
    [{ includeItems: 'true' }, 'vevavi.inspect includeItems must be a boolean'],
    [{ query: null }, 'vevavi.inspect query is invalid'],
    [{ query: 'q'.repeat(121) }, 'vevavi.inspect query is invalid'],
    [{ nodeIds: [''] }, 'vevavi.inspect nodeIds is invalid'],
    [{ nodeIds: Array.from({ length: 101 }, () => 'node') }, 'vevavi.inspect nodeIds is invalid'],
  ])('%j is refused', (input, problem) => {
    expect(() => normalizeVevaviInspectOptions(input)).toThrow(problem);
  });
});

it('has a task of its own for each call, in which its input comes back', () => {
  // Stored tasks are found by it.
  expect(vevaviInspectDurableTaskId('run', 'call')).toBe(
    '04411e40d864df205028adeef8c651c3c4ac5a01f68878a043e0d3e82d5af166',
  );
  // The order of the two ids counts, so swapping them gives another task.
  expect(vevaviInspectDurableTaskId('call', 'run')).not.toBe(vevaviInspectDurableTaskId('run', 'call'));
  expect(() => vevaviInspectDurableTaskId('run', ' ')).toThrow('toolCallId must not be empty');
  expect(() => createVevaviInspectDurableTaskSpec(' ')).toThrow('sessionId must not be empty');
  const [item] = validateDurableTaskSpec(createVevaviInspectDurableTaskSpec('session', { limit: 5 })).items;
  expect(item).toMatchObject({ retry: { maxAttempts: 2, backoffMs: 50 }, failurePolicy: 'fail_run' });
  // Just a limit was given; the normalizer filled in the other two.
  const input = { cursor: 0, limit: 5, includeItems: false };
  expect(decodeVevaviInspectDurableTaskInput(item!.input)).toEqual({ sessionId: 'session', input });
});

describe('the answer of an inspection', () => {
  const inspect = (answer: object) => {
    const adapter = createVevaviInspectAdapter({ inspect: () => answer as VevaviInspection });
    const control = {
      reportProgress: async () => {},
      checkpoint: async () => {},
      executeEffect: async () => ({ value: null }),
    };
    const { capability } = vevaviInspectToolDefinition.spec;
    return adapter.invoke(
      { capability, sessionId: 'session', input: {}, signal: new AbortController().signal },
      control,
    );
  };

  it('may have two megabytes, and not one byte more', async () => {
    // The wrapper takes 11 bytes and each x one, so the JSON text has exactly the wanted size:
    // 2097152 bytes need 2097141 times x.
    const fill = (bytes: number) => ({ text: 'x'.repeat(bytes - '{"text":""}'.length) });
    const largest = fill(2 * 1024 * 1024);
    // JSON.stringify drops the absent member before the size is measured, so this answer stays on
    // the limit.
    expect(await inspect({ ...largest, absent: undefined })).toEqual({ value: largest });
    await expect(inspect(fill(2 * 1024 * 1024 + 1))).rejects.toThrow(
      'vevavi.inspect output is not valid JSON: Value exceeds the 2097152-byte limit',
    );
  });
});
