import type { VevaviNodeGenerationSpec } from '../contracts/vevavi.js';
import { directImageModels } from './direct-image-models.js';
import type { DirectModel, DirectModelOption } from './direct-model.js';
import { directVideoModels } from './direct-video-models.js';
import { generationModel, generationOptionValue } from './generation-interaction-fields.js';

const sizeOptions: ReadonlySet<string> = new Set(['image-size', 'video-size', 'resolution']);

/** The model of a picture or film for which nobody has chosen one. */
export function usualModel(kind: 'image' | 'video'): DirectModel {
  return kind === 'video' ? directVideoModels[0]! : directImageModels.find(({ id }) => id === 'gpt-image-2')!;
}

/** What a draft says of the options of its model, by their names. Agents and earlier versions have members for some. */
export function draftParameters(generation: VevaviNodeGenerationSpec | undefined): Readonly<Record<string, string>> {
  const { aspectRatio, resolution, durationSeconds, parameters } = generation ?? {};
  return {
    ...(aspectRatio && { 'aspect-ratio': aspectRatio }),
    ...(resolution && { resolution }),
    ...(durationSeconds && { duration: `${durationSeconds}s` }),
    ...parameters,
  };
}

/** Finds the value that a model has for an option. Models name their sizes differently, and each has one at most. */
export function parameterFor(
  option: DirectModelOption,
  parameters: Readonly<Record<string, string>>,
): string | undefined {
  const isOther = (name: string) => sizeOptions.has(option.name) && sizeOptions.has(name);
  const value =
    parameters[option.name] ?? Object.entries(parameters).find(([name]) => name !== option.name && isOther(name))?.[1];
  return value === undefined ? undefined : generationOptionValue(option, value);
}

/**
 * The settings of a draft as they are stored: a model that exists, and what was chosen of its options. What is not given
 * stays as it was before, if the model can do it. Refuses what the model cannot do, because the draft would be made, and
 * paid for, otherwise than it was wanted.
 */
export function draftSettings(
  given: VevaviNodeGenerationSpec,
  before?: VevaviNodeGenerationSpec,
): VevaviNodeGenerationSpec {
  const { kind } = given;
  const earlier = before?.kind === kind ? before : undefined;
  const wanted = given.model ?? earlier?.model;
  if (kind === 'text') return { kind, ...(wanted && { model: wanted }) };
  const [asked, kept] = [draftParameters(given), draftParameters(earlier)];
  if (!wanted && !Object.keys({ ...asked, ...kept }).length) return { kind };

  const model = wanted ? generationModel(wanted) : usualModel(kind);
  if (!model || (model.mediaType ?? 'image') !== kind) {
    throw new Error(`No model for this ${kind} is called ${wanted}. Name one of the models exactly, or none`);
  }
  const parameters = new Map<string, string>();
  for (const option of model.options) {
    const value = parameterFor(option, asked) ?? parameterFor(option, kept);
    if (value !== undefined) parameters.set(option.name, value);
  }
  for (const [name, value] of Object.entries(asked)) {
    if (!canMake(model, { [name]: value })) throw new Error(refusal(model, { name, value, asked }));
  }
  return { kind, model: model.id, ...(parameters.size > 0 && { parameters: Object.fromEntries(parameters) }) };
}

type Parameters = Readonly<Record<string, string>>;

const canMake = ({ options }: DirectModel, asked: Parameters) =>
  Object.entries(asked).every(([name, value]) => options.some((option) => parameterFor(option, { [name]: value })));

function refusal(
  model: DirectModel,
  { name, value, asked }: { name: string; value: string; asked: Parameters },
): string {
  const { label, options, mediaType } = model;
  const option = options.find((known) => known.name === name || (sizeOptions.has(name) && sizeOptions.has(known.name)));
  const others = (mediaType === 'video' ? directVideoModels : directImageModels).filter((other) =>
    canMake(other, asked),
  );
  const wayOut = [
    option ? `take one of ${option.values.join(', ')}` : 'leave it out',
    ...(others.length > 0 ? [`take another model: ${others.map(({ id }) => id).join(', ')}`] : []),
  ];
  return `${label} has no ${name}${option ? ` ${value}` : ''}. Either ${wayOut.join(', or ')}`;
}
