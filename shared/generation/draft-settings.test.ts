/*
 * Checks how a new draft is merged with an earlier one and when it is refused. Accepted drafts are
 * compared with the exact settings to be stored, refused ones with a part of the message. The
 * cases run against the real model catalogs, so a change to a model's options or defaults can
 * change what is expected here.
 */
import { expect, it } from 'vitest';
import type { VevaviNodeGenerationSpec } from '../contracts/vevavi.js';
import { directImageModels } from './direct-image-models.js';
import { directVideoModels } from './direct-video-models.js';
import { draftSettings } from './draft-settings.js';

const image = (given: Omit<VevaviNodeGenerationSpec, 'kind'> = {}) => ({ kind: 'image' as const, ...given });
/**
 * Serves as the earlier draft. GPT Image 2 offers "4K" but not "4:5", so a switch to that model
 * keeps the size and drops the shape.
 */
const banana = image({ model: 'nano-banana', parameters: { 'aspect-ratio': '4:5', 'image-size': '4K' } });

it.each<[string, VevaviNodeGenerationSpec, VevaviNodeGenerationSpec | undefined, object]>([
  ['nothing chosen', image(), undefined, { kind: 'image' }],
  [
    'a shape alone',
    image({ aspectRatio: '4:3' }),
    undefined,
    { model: 'gpt-image-2', parameters: { 'aspect-ratio': '4:3' } },
  ],
  [
    'a size under the name that the model has for it',
    image({ model: 'Nano Banana', resolution: '2K' }),
    undefined,
    { model: 'nano-banana', parameters: { 'image-size': '2K' } },
  ],
  [
    'a length',
    { kind: 'video', model: 'kling-3-0', durationSeconds: 10 },
    undefined,
    { model: 'kling-3-0', parameters: { duration: '10s' } },
  ],
  [
    'one setting, and keeps the others',
    image({ aspectRatio: '16:9' }),
    banana,
    { model: 'nano-banana', parameters: { 'aspect-ratio': '16:9', 'image-size': '4K' } },
  ],
  [
    'another model, and keeps what that one can do',
    image({ model: 'gpt-image-2' }),
    banana,
    { model: 'gpt-image-2', parameters: { 'image-size': '4K' } },
  ],
  ['a text', { kind: 'text', model: 'studio-4' }, banana, { kind: 'text', model: 'studio-4' }],
])('a draft takes %s', (_, given, before, expected) => {
  expect(draftSettings(given, before)).toEqual({ kind: given.kind, ...expected });
});

// The first row names no model and so falls to GPT Image 2, where "5s" matches no option. The last
// row relies on Kling 3.0 being first among the video models.
it.each([
  [image({ durationSeconds: 5 }), 'GPT Image 2 has no duration. Either leave it out'],
  [
    image({ model: 'z-image', parameters: { 'aspect-ratio': '4:5' } }),
    '4:5. Either take one of 1:1, 2:3, 3:2, 4:3, 3:4, 16:9, 9:16, 21:9, or take another model: nano-banana',
  ],
  [image({ model: 'kling-3-0' }), 'No model for this image is called kling-3-0'],
  [
    { kind: 'video', aspectRatio: '16:9' },
    'Kling 3.0 has no aspect-ratio. Either leave it out, or take another model: ',
  ],
] as const)('refuses %j, which would be made otherwise', (given, problem) => {
  expect(() => draftSettings(given)).toThrow(problem);
});

// `parameterFor` accepts a size under any of the three names. With two size options in one model,
// a single given value could fill both.
it('can tell the one size of a model by any name', () => {
  const sizes = [...directImageModels, ...directVideoModels].map(
    ({ options }) => options.filter(({ name }) => /size|resolution/.test(name)).length,
  );
  expect(Math.max(...sizes)).toBe(1);
});
