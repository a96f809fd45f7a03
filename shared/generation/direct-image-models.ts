/*
 * Declares the image models that can be run directly, each as a CLI subcommand with its input
 * limit and the option values it takes. The entries are plain data: `directModel` derives the
 * description key and `acceptsImages`, and `choice` makes the first value the default unless a
 * third argument names another. Model lookup, draft checks and form completion read this list
 * together with the video models. Its order shows in the alternatives that a refused draft
 * suggests.
 */
import { batch, choice, type DirectModel, directModel } from './direct-model.js';

/**
 * The order matters: "1:1" is the default where the list is used alone, as for Z-Image, and "auto"
 * where that is put before it.
 */
const ratios = ['1:1', '2:3', '3:2', '4:3', '3:4', '16:9', '9:16', '21:9'] as const;
const outputFormat = choice('output-format', ['jpeg', 'png']);

const nanoBananaRatios = ['auto', ...ratios, '4:5', '5:4'] as const;
/**
 * Give a model one size option at most. A draft's `resolution` of "2K" lands here as `image-size`,
 * which would be ambiguous with two.
 */
const nanoBananaSize = choice('image-size', ['1K', '2K', '4K']);

/**
 * Three entries share this command, so the text "midjourney" alone finds no model; an id, label or
 * model value must tell them apart.
 */
const midjourney = {
  command: 'midjourney',
  maxImages: 1,
  options: [choice('aspect-ratio', ['1:1', '4:3', '3:4', '16:9', '9:16'])],
};

/**
 * Ids must be unique across this list and the video models, because lookup returns the first
 * match. Keep the id "gpt-image-2": `usualModel` searches for it when a draft names no image
 * model.
 */
export const directImageModels: readonly DirectModel[] = [
  directModel({
    id: 'qwen-image-edit',
    label: 'Qwen Image Edit',
    command: 'qwen-image-edit',
    maxImages: 5,
    options: [batch],
  }),
  directModel({
    id: 'seedream-50-pro',
    label: 'Seedream 5.0 Pro',
    command: 'seedream',
    modelValue: 'Seedream_50_Pro',
    maxImages: 10,
    options: [choice('image-size', ['1K', '2K']), choice('aspect-ratio', ['auto', ...ratios]), outputFormat, batch],
  }),
  directModel({
    id: 'seedream-50-lite',
    label: 'Seedream 5.0 Lite',
    command: 'seedream',
    modelValue: 'Seedream_50_Lite',
    maxImages: 14,
    options: [
      choice('image-size', ['2K', '3K']),
      choice('aspect-ratio', ratios, '3:4'),
      outputFormat,
      choice('tool', ['none', 'web_search']),
      batch,
    ],
  }),
  directModel({
    id: 'z-image',
    label: 'Z-Image',
    command: 'z-image',
    maxImages: 0,
    options: [choice('aspect-ratio', ratios), batch],
  }),
  directModel({
    id: 'nano-banana',
    label: 'Nano Banana',
    command: 'nano-banana-edit',
    modelValue: 'nano1',
    maxImages: 9,
    options: [choice('aspect-ratio', nanoBananaRatios), nanoBananaSize, batch],
  }),
  directModel({
    id: 'nano-banana-pro',
    label: 'Nano Banana Pro',
    command: 'nano-banana-edit',
    modelValue: 'nano',
    maxImages: 9,
    options: [choice('aspect-ratio', nanoBananaRatios), nanoBananaSize, batch],
  }),
  directModel({
    id: 'nano-banana-2',
    label: 'Nano Banana 2',
    command: 'nano-banana-edit',
    modelValue: 'nano2',
    maxImages: 9,
    options: [choice('aspect-ratio', [...nanoBananaRatios, '1:4', '4:1', '1:8', '8:1']), nanoBananaSize, batch],
  }),
  directModel({ id: 'midjourney-6-1', label: 'Midjourney 6.1', modelValue: 'Midjourney_6_1', ...midjourney }),
  directModel({ id: 'midjourney-7', label: 'Midjourney 7', modelValue: 'Midjourney_7', ...midjourney }),
  directModel({ id: 'midjourney-niji-6', label: 'Midjourney Niji 6', modelValue: 'Midjourney_Niji_6', ...midjourney }),
  directModel({
    id: 'firered-image-edit',
    label: 'FireRed Image Edit',
    command: 'firered-image-edit',
    maxImages: 3,
    options: [choice('aspect-ratio', ['auto', '1:1', '2:3', '3:2', '4:3', '3:4', '16:9', '9:16']), batch],
  }),
  directModel({
    id: 'grok-imagine',
    label: 'Grok Imagine',
    command: 'grok-imagine',
    maxImages: 1,
    options: [batch],
  }),
  directModel({
    id: 'gpt-image-2',
    label: 'GPT Image 2',
    command: 'gpt-image',
    maxImages: 5,
    options: [
      choice('aspect-ratio', ['auto', ...ratios], '3:4'),
      choice('image-size', ['1K', '2K', '4K']),
      choice('quality', ['low', 'medium', 'high']),
      batch,
    ],
  }),
];
