/*
 * Checks how free wording in an agent's form is matched to models and their options, and how the
 * form is then completed. The first group guards the catalogs themselves, on which the rest
 * depends. The next covers the matching of field names, model names and values, and the last puts
 * these together: it fills in missing options, switches models and works out the values that will
 * be used.
 */
import { describe, expect, it } from 'vitest';
import type { InteractionField, InteractionRequest } from '../contracts/agent-execution.js';
import { directImageModels } from './direct-image-models.js';
import { directVideoModels } from './direct-video-models.js';
import {
  completeGenerationInteractionRequest,
  generationInteractionOptionName,
  generationInteractionValues,
  generationModel,
  generationOptionValue,
} from './generation-interaction-fields.js';

/**
 * These fields carry no `options`, so any selection for them counts as offered, unless a model
 * switch turns them into select fields.
 */
const field = (id: string, value: InteractionField['value'], label = id): InteractionField => ({
  id,
  label,
  value,
  type: 'text',
});
const form = (...fields: InteractionField[]): InteractionRequest => ({
  title: 'Poster',
  steps: [{ id: 'draw', title: 'Draw', fields }],
});
const fieldsOf = (request: InteractionRequest) => request.steps[0]!.fields!.map(({ id, value }) => [id, value]);
const model = (id: string) => generationModel(id)!;

describe('the model catalogs', () => {
  const all = [...directImageModels, ...directVideoModels];

  it('name every model once and every default among its values', () => {
    // Both counts and the total of 42 have to be changed when a model is added or removed.
    expect([directImageModels.length, directVideoModels.length]).toEqual([13, 29]);
    expect(new Set(all.map(({ id }) => id)).size).toBe(42);
    const options = all.flatMap((entry) => entry.options);
    expect(options.filter(({ values, defaultValue }) => !values.includes(defaultValue))).toEqual([]);
  });

  // `directModel` sets `acceptsVideos` only if `maxVideos` is given: 0 yields false, while an
  // absent limit leaves the property out.
  it('tell inputs that a model refuses from those that it does not know', () => {
    expect(model('seedance-1-0-pro')).toMatchObject({ acceptsVideos: false, maxVideos: 0, acceptsAudios: false });
    expect(model('z-image')).toMatchObject({ acceptsImages: false, maxImages: 0 });
    expect(model('z-image')).not.toHaveProperty('acceptsVideos');
  });
});

describe('recognising what the agent wrote', () => {
  // An id that equals an option name wins before any label is read, hence " Batch " despite its
  // label about duration. Otherwise the whole normalized text must match: "Image quality" passes
  // because "image" is an allowed prefix, "Light quality" does not. "Resolution" turns into
  // `image-size` for Nano Banana, whose only size option that is.
  it.each([
    ['Aspect Ratio', '画幅比例', undefined, 'aspect-ratio'],
    [' Batch ', 'How many seconds of duration?', undefined, 'batch'],
    ['n', '生成数量', undefined, 'batch'],
    ['out_put', 'Output-Format', undefined, 'output-format'],
    ['wide', 'Ｄｕｒａｔｉｏｎ', undefined, 'duration'],
    ['style', 'Style', undefined, undefined],
    ['head_count', 'Head count', undefined, undefined],
    ['people', '人物数量', undefined, undefined],
    ['light', 'Light quality', undefined, undefined],
    ['q', 'Image quality', undefined, 'quality'],
    ['length', '视频时长（秒）', undefined, 'duration'],
    ['resolution', 'Resolution', 'nano-banana', 'image-size'],
    ['resolution', 'Resolution', 'seedance-2-0', 'resolution'],
    ['resolution', 'Resolution', 'kling-3-0', 'resolution'],
  ])('the field "%s" labelled "%s", with model %s, is %s', (id, label, modelId, name) => {
    expect(generationInteractionOptionName({ id, label }, modelId ? model(modelId) : undefined)).toBe(name);
  });

  // A command counts as a name only if a single model uses it: "gpt-image" has one, "seedream" has
  // two.
  it.each([
    ['Seedream_50_Pro', 'seedream-50-pro'],
    [' seedream 5.0 PRO ', 'seedream-50-pro'],
    ['gpt-image', 'gpt-image-2'],
    ['seedream', undefined],
    ['', undefined],
  ])('the text "%s" names the model %s', (text, id) => {
    expect(generationModel(text)?.id).toBe(id);
  });

  // The number 6 is first sought as "6", then as "6s"; 7 leads to "7s", which this model lacks.
  // The result has the option's own spelling, so "4K" comes back as "4k".
  it.each([
    ['veo-3-1', 'duration', 6, '6s'],
    ['veo-3-1', 'duration', ' 6S ', '6s'],
    ['veo-3-1', 'duration', 7, undefined],
    ['kling-3-0', 'generate-audio', true, 'true'],
    ['seedance-2-0', 'resolution', '4K', '4k'],
  ])('%s takes %s %s as %s', (id, name, value, expected) => {
    const option = model(id).options.find((candidate) => candidate.name === name)!;
    expect(generationOptionValue(option, value)).toBe(expected);
  });
});

describe('completing a form', () => {
  const request = form(
    field('model', 'gpt-image-2'),
    field('style', 'ink'),
    field('比例', '1:1'),
    field('quality', 'high'),
  );

  // "比例" already stands for the aspect ratio, so only size and batch are appended, in the model's
  // order. The chosen "1:1" stays, although the model's default is "3:4".
  it('adds the options that the agent left out', () => {
    const completed = completeGenerationInteractionRequest(request);
    expect(fieldsOf(completed)).toEqual([
      ['model', 'gpt-image-2'],
      ['style', 'ink'],
      ['比例', '1:1'],
      ['quality', 'high'],
      ['image-size', '1K'],
      ['batch', '1'],
    ]);
    // A second pass finds nothing missing and must return the very same object, not an equal copy.
    expect(completeGenerationInteractionRequest(completed)).toBe(completed);
  });

  // Fields that are no model option, such as style, come first and keep their values. The options
  // follow in the new model's order: "比例" keeps its id but gets the default "16:9", and quality
  // goes because this model has no such option.
  it('starts from the defaults of a newly chosen model, in the fields that the user knows', () => {
    const completed = completeGenerationInteractionRequest(request, { 'draw.model': 'veo-3-1' });
    expect(fieldsOf(completed)).toEqual([
      ['model', 'veo-3-1'],
      ['style', 'ink'],
      ['duration', '4s'],
      ['比例', '16:9'],
      ['batch', '1'],
    ]);
  });

  it.each([
    ['no model field', form(field('style', 'ink'))],
    ['an unknown model', form(field('model', 'house-model'))],
    ['no steps', { title: 'Poster' } as InteractionRequest],
  ])('leaves a form with %s alone', (_, unknown) => {
    expect(completeGenerationInteractionRequest(unknown)).toBe(unknown);
  });

  // Hailuo 02 does not offer "7s", so the duration falls back to "6s". The batch is compared as
  // the text "3" but returned as the number it was.
  it('uses a selection only when the field offers it', () => {
    const selections = { 'draw.model': 'hailuo-02', 'draw.duration': '7s', 'draw.style': 'oil', 'draw.batch': 3 };
    expect(generationInteractionValues(request, selections)).toEqual({
      'draw.model': 'hailuo-02',
      'draw.style': 'oil',
      'draw.duration': '6s',
      'draw.batch': 3,
    });
    expect(generationInteractionValues({ title: 'Poster' } as InteractionRequest, {})).toEqual({});
  });
});
