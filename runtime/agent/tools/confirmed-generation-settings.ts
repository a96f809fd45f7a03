/*
 * Recovers what the user confirmed for one step of a plan from the completed forms of a run. The
 * forms are searched for the step; its model is settled first, because the names and permitted
 * values of the other options depend on it, and then each option field is checked and collected.
 * Contradictory or unsupported answers throw, so that no draft is made with settings the user did
 * not choose.
 */
import type { InteractionField, InteractionStep, InteractionValue } from '../../../shared/contracts/agent-execution.js';
import type { AspectRatio } from '../../../shared/contracts/foundation.js';
import { vevaviGenerationAspectRatios } from '../../../shared/contracts/image-generation-brief.js';
import type { DirectModel } from '../../../shared/generation/direct-model.js';
import {
  completeGenerationInteractionRequest,
  generationInteractionOptionName,
  generationModel,
  generationOptionValue,
} from '../../../shared/generation/generation-interaction-fields.js';
import { type CompletedInteraction, completedInteractions, type GenerationChoiceContext } from './run-interactions.js';

/**
 * The draft schema in create-vevavi-node-tool.ts offers the same list. A confirmed size outside it
 * is kept in `parameters` only.
 */
export const resolutions = ['1K', '2K', '4K', '720p', '1080p'] as const;

/** What the user has approved for one step of a plan, in the form in which a draft keeps it. */
export interface ConfirmedGenerationSettings {
  /** The source cards in the order of the images in the prompt. */
  sourceNodeIds?: string[];
  model?: string;
  /** The parameters by option name. */
  parameters: Record<string, string>;
  aspectRatio?: AspectRatio;
  resolution?: (typeof resolutions)[number];
  durationSeconds?: number;
}

type Values = CompletedInteraction['values'];

/** The settings from the newest form of the run that has the step; `undefined` when none has. */
export function confirmedGenerationSettings(
  context: GenerationChoiceContext,
  stepId: string,
  kind: 'image' | 'video',
): ConfirmedGenerationSettings | undefined {
  // The first match ends the search, so "newest" rests on the order in which
  // `completedInteractions` yields the forms. An entry without a request has no steps and is
  // passed over.
  for (const { request, values } of completedInteractions(context)) {
    // The chosen model decides which options the form has.
    const { steps = [] } = request ? completeGenerationInteractionRequest(request, values) : {};
    const step = steps.find(({ id }) => id === stepId);
    if (step) return settingsOf(step, values, kind);
  }
  return undefined;
}

function settingsOf(step: InteractionStep, values: Values, kind: 'image' | 'video'): ConfirmedGenerationSettings {
  const { fields = [], references = [] } = step;
  // Answers are keyed by step and field: field `ratio` of step `s1` is read from `s1.ratio`. Only
  // a missing answer falls back to the field's own value; `false` or empty text counts as an
  // answer.
  const chosen = (field: InteractionField) => values[`${step.id}.${field.id}`] ?? field.value;
  const modelField = fields.find(isModelField);
  const model = modelField && confirmedModel(chosen(modelField), kind);

  const parameters = new Map<string, string>();
  for (const field of fields) {
    const name = field === modelField ? undefined : generationInteractionOptionName(field, model);
    if (!name) continue;
    const value = optionValue(chosen(field), name, model);
    // Two fields may stand for the same option. `5s` twice is accepted, `5s` and `10s` throw.
    if ((parameters.get(name) ?? value) !== value) {
      throw new Error(`Confirmed generation parameters conflict: ${name}`);
    }
    parameters.set(name, value);
  }
  const aspectRatio = vevaviGenerationAspectRatios.find((ratio) => ratio === parameters.get('aspect-ratio'));
  const resolution = resolutions.find((size) => size === parameters.get('resolution'));
  // `5s` and `5` both give 5. Anything else, such as `5.5s`, sets no `durationSeconds` but stays
  // in `parameters`.
  const duration = /^(\d+)s?$/.exec(parameters.get('duration') ?? '')?.[1];
  // Unset settings are left out rather than set to `undefined`, since the caller spreads this
  // object over the model's own settings and would erase them.
  return {
    ...(references.length > 0 && { sourceNodeIds: references.map(({ nodeId }) => nodeId) }),
    ...(model && { model: model.id }),
    parameters: Object.fromEntries(parameters),
    ...(aspectRatio && { aspectRatio }),
    ...(resolution && { resolution }),
    ...(duration && { durationSeconds: Number(duration) }),
  };
}

function confirmedModel(value: InteractionValue, kind: 'image' | 'video'): DirectModel | undefined {
  if (typeof value !== 'string') return undefined;
  const model = generationModel(value);
  // A model without a media type counts as an image model, so it is refused for a video step.
  if ((model?.mediaType ?? 'image') === kind && model) return model;
  throw new Error('Confirmed generation model is unknown or ambiguous; use an exact model ID');
}

function optionValue(value: InteractionValue, name: string, model: DirectModel | undefined): string {
  // Without a model there are no options to check against, so the answer is taken as it is.
  if (!model) return String(value);
  const option = model.options.find((known) => known.name === name);
  const confirmed = option && generationOptionValue(option, value);
  if (confirmed !== undefined) return confirmed;
  throw new Error(`Confirmed generation parameter is unsupported: ${model.id}.${name}`);
}

/** The agent names fields freely: "AI model", "视频模型". */
function isModelField({ id, label }: InteractionField): boolean {
  // NFKC turns full-width letters into plain ones, and separators go, so `Mo-del` matches too. Id
  // and label are tested as one string.
  return /模型|model/i.test(`${id}${label}`.normalize('NFKC').replace(/[\s_\-:/()]/g, ''));
}
