/*
 * Covers the choice of a model for an agent run, from the requested one down to the first on
 * offer, and the list of models that can be picked.
 */
import { expect, it } from 'vitest';
import { resolveTovinAgentModel, tovinAgentModelOptions } from './tovin-models.js';

/**
 * Leaves the protocol out, so a list with just the configured model looks like one that stands in
 * for the catalog.
 */
const models = (...ids: string[]) => ids.map((id) => ({ id }));

// Two rows differ only in what the single entry hy3 tells. Without a protocol the list rules
// nothing out and the requested model stays; with one it counts as the real catalog, and hy3
// replaces the missing old.
it.each<[string, string | undefined, string, { id: string; protocol?: string }[] | undefined, string]>([
  ['the requested one', ' kimi-k3 ', 'hy3', models('hy3', 'kimi-k3'), 'kimi-k3'],
  ['the configured one, when the requested one is gone', 'old', 'hy3', models('a', 'hy3'), 'hy3'],
  ['the default, when both are gone', 'old', 'older', models('a', 'deepseek-v4-flash'), 'deepseek-v4-flash'],
  ['the first on offer, when the default is gone too', 'old', '', models('a', 'b'), 'a'],
  ['any requested one, while the catalog is unknown', 'old', 'hy3', undefined, 'old'],
  ['the requested one, while only the configured one is known', 'kimi-k3', 'hy3', models('hy3'), 'kimi-k3'],
  [
    'the configured one, when the catalog has no other',
    'old',
    'hy3',
    [{ id: 'hy3', protocol: 'anthropic-messages' }],
    'hy3',
  ],
  ['the configured one, while the catalog is unknown', ' ', 'hy3', [], 'hy3'],
])('an agent run takes %s', (_, requested, configured, available, model) => {
  expect(resolveTovinAgentModel(requested, configured, available)).toBe(model);
});

it('offers an unlisted current model first', () => {
  expect(tovinAgentModelOptions('house-model')[0]).toEqual({ id: 'house-model', label: 'house-model' });
  // A known model adds no entry, so the count stays at the six built-in ones.
  expect(tovinAgentModelOptions('kimi-k3')).toHaveLength(6);
});
