/*
 * Tables of cases pin down how a kept recipe becomes a provenance record and which values pass as
 * generation settings. The first table sends each recipe through a helper that sets the fixed note
 * aside, then compares strictly, so a member without a value must be absent rather than undefined.
 * The second only asks for true or false.
 */
import { expect, it } from 'vitest';
import { normalizedVevaviGenerationProvenance } from './vevavi-agent-projection.js';
import { validVevaviNodeGenerationSpec } from './vevavi-generation-spec.js';

/**
 * Without a description there is no record at all, so undefined stays distinct from a record that
 * is merely empty.
 */
const provenance = (recipe: unknown) => {
  const { description, ...rest } = normalizedVevaviGenerationProvenance(recipe) ?? {};
  return description === undefined ? undefined : rest;
};
const withArgs = (...args: unknown[]) => ({ parameters: { args } });

it.each<[unknown, unknown]>([
  [undefined, undefined],
  [{ prompt: 'A fox', output: 'text' }, undefined],
  [
    { prompt: ' A fox ', provider: ' ambrel ' },
    { provider: 'ambrel', userIntent: 'A fox' },
  ],
  [{ prompt: 'A fox', parameters: [] }, undefined],
  [
    withArgs('generate', '--ratio', '16:9', '--aspect-ratio', '1:1', '--duration', '5', '--audio', 'YES', 7),
    { command: 'generate', parameters: { aspectRatio: '1:1', durationSeconds: 5, audio: 'yes' } },
  ],
  [
    withArgs('kling', '--prompt', ' Run ', '--batch', 'two', '--duration', ' 0x10 ', '--audio', 'loud', '--model'),
    { command: 'kling', effectivePrompt: 'Run', parameters: { durationSeconds: 16 } },
  ],
  [withArgs('kling', '--size', '', '--image-size', '4K', '--duration', ' ', '--prompt'), { command: 'kling' }],
  [
    withArgs('seedream', '--resolution', '2K', '--resolution', '4K'),
    { command: 'seedream', parameters: { resolution: '2K' } },
  ],
])('reads from %j how a card was made', (recipe, expected) => {
  expect(provenance(recipe)).toStrictEqual(expected);
});

// Pairs sit on both sides of a limit: a parameter text of 240 characters passes and one of 241
// fails.
it.each<[unknown, boolean]>([
  [{ kind: 'video', durationSeconds: 120, parameters: { tool: 'x'.repeat(240) } }, true],
  [{ kind: 'video', durationSeconds: 1.5 }, false],
  [{ kind: 'audio' }, false],
  [{ kind: 'image', model: ' ' }, false],
  [{ kind: 'image', model: 'x'.repeat(201) }, false],
  [{ kind: 'image', aspectRatio: '5:4' }, false],
  [{ kind: 'image', resolution: '480p' }, false],
  [{ kind: 'image', parameters: { tool: 'x'.repeat(241) } }, false],
  [{ kind: 'image', parameters: { '': 'x' } }, false],
  [null, false],
])('takes %j for settings of a draft: %s', (value, valid) => {
  expect(validVevaviNodeGenerationSpec(value)).toBe(valid);
});
