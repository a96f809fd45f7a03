import type {
  InteractionField,
  InteractionRequest,
  InteractionStep,
  InteractionValue,
} from '../contracts/agent-execution.js';
import { directImageModels } from './direct-image-models.js';
import {
  type DirectModel,
  type DirectModelOption,
  type GenerationOptionName,
  generationOptionNames,
} from './direct-model.js';
import { directVideoModels } from './direct-video-models.js';

export type { GenerationOptionName } from './direct-model.js';

/** What the user chose, by "<step id>.<field id>". */
export type InteractionSelections = Readonly<Record<string, InteractionValue>>;

/** What is made may be named before the option: "Image quality", 视频时长. */
const results = '(?:图片|图像|画面|视频|生成|输出|结果|images?|pictures?|videos?|generated?|output|results?)*';
const named = (words: string) => new RegExp(`^${results}(?:${words})$`);

// The agent words its forms freely, in English or Chinese, and asks about the picture in them, too: "Head count" is no
// number of results, "Light quality" none of the model's. So the id or the label must name the option and nothing else.
const optionNames: readonly (readonly [GenerationOptionName, names: RegExp])[] = [
  ['image-size', /^(?:图片|图像)尺寸$|^imagesize$/],
  ['video-size', /^视频尺寸$|^videosize$/],
  ['aspect-ratio', named('画幅|比例|画幅比例|宽高比|(?:aspect)?ratio')],
  ['resolution', named('清晰度|分辨率|resolution')],
  ['duration', named('时长秒?|duration(?:in)?s?(?:ec(?:ond)?s?)?')],
  ['generate-audio', named('音频|环境音|声音|audio')],
  ['quality', named('质量|画质|quality')],
  ['batch', named('数量|张数|批次|批次数量|(?:batch)?count|batch(?:size)?|numberof(?:images|pictures|videos|results)')],
  ['output-format', named('输出格式|outputformat')],
  ['tool', named('联网|联网搜索|webaccess')],
];
const sizeOptionNames: readonly GenerationOptionName[] = ['resolution', 'image-size', 'video-size'];
const models = [...directImageModels, ...directVideoModels];

/** Which model option a field of a form stands for. */
export function generationInteractionOptionName(
  field: Pick<InteractionField, 'id' | 'label'>,
  model?: DirectModel,
): GenerationOptionName | undefined {
  const name =
    generationOptionNames.find((candidate) => isSameText(candidate, field.id.trim())) ??
    optionNames.find(
      ([, names]) => names.test(normalizedText(field.id)) || names.test(normalizedText(field.label)),
    )?.[0];
  if (!model || !name || !sizeOptionNames.includes(name)) return name;
  // People say "resolution" and "size" for the same thing. With a single such option there is no doubt which is meant.
  const sizes = model.options.filter((option) => sizeOptionNames.includes(option.name));
  return sizes.length === 1 ? sizes[0]!.name : name;
}

/** The model with that id, label or model value, or the only one of that command. */
export function generationModel(text: string): DirectModel | undefined {
  const wanted = text.trim();
  const named = models.find(({ id, label, modelValue = id }) =>
    [id, label, modelValue].some((name) => isSameText(name, wanted)),
  );
  if (named) return named;
  const [model, ...others] = models.filter(({ command }) => isSameText(command, wanted));
  return others.length === 0 ? model : undefined;
}

/** The option's own spelling of a value; for a duration, 5 and "5 seconds" stand for "5s". */
export function generationOptionValue(option: DirectModelOption, value: InteractionValue): string | undefined {
  const wanted = String(value).trim();
  const find = (text: string) => option.values.find((candidate) => isSameText(candidate, text));
  return find(wanted) ?? (option.name === 'duration' ? find(`${Number.parseInt(wanted, 10)}s`) : undefined);
}

/** Whether the form is about making something that costs power points. The agent also asks about other things. */
export function isGenerationPlan({ steps }: InteractionRequest): boolean {
  // Requests are written by a model and may come without steps.
  return Array.isArray(steps) && steps.some(isGenerationStep);
}

export function isGenerationStep({ cost, prompt, tool = '', fields = [] }: InteractionStep): boolean {
  const choosesModel = fields.some(({ value }) => typeof value === 'string' && generationModel(value));
  return cost === 'paid' || Boolean(prompt) || tool.includes('ambrel_cli') || choosesModel;
}

/**
 * Makes every option of the chosen models a field of the form, so that the user approves exactly what will run.
 * Returns the same request when nothing is missing.
 */
export function completeGenerationInteractionRequest(
  request: InteractionRequest,
  selections: InteractionSelections = {},
): InteractionRequest {
  // Requests are written by a model and may come without steps.
  if (!Array.isArray(request.steps)) return request;
  const steps = request.steps.map((step) => completeStep(step, selections));
  return steps.some((step, index) => step !== request.steps[index]) ? { ...request, steps } : request;
}

/** The value of every field that will be used, by "<step id>.<field id>". */
export function generationInteractionValues(
  request: InteractionRequest,
  selections: InteractionSelections,
): Record<string, InteractionValue> {
  const values: Record<string, InteractionValue> = {};
  for (const step of completeGenerationInteractionRequest(request, selections).steps ?? []) {
    for (const field of step.fields ?? []) {
      const key = `${step.id}.${field.id}`;
      const value = selections[key] ?? field.value;
      // A selection may stem from the choices of another model.
      const isOffered = !field.options?.length || field.options.some((option) => option.value === String(value));
      values[key] = isOffered ? value : field.value;
    }
  }
  return values;
}

function completeStep(step: InteractionStep, selections: InteractionSelections): InteractionStep {
  const fields = step.fields ?? [];
  const modelField = fields.find((field) => /model|模型/.test(normalizedName(field)));
  if (!modelField) return step;
  const selected = selections[`${step.id}.${modelField.id}`] ?? modelField.value;
  const model = typeof selected === 'string' ? generationModel(selected) : undefined;
  if (!model) return step;
  if (selected !== modelField.value) {
    const others = fields.filter((field) => field !== modelField);
    return { ...step, fields: [{ ...modelField, value: selected }, ...fieldsForNewModel(others, model)] };
  }
  const present = new Set(fields.map((field) => generationInteractionOptionName(field, model)));
  const missing = model.options.filter(({ name }) => !present.has(name));
  return missing.length === 0
    ? step
    : { ...step, fields: [...fields, ...missing.map((option) => optionField(option))] };
}

/** Options start from their defaults again: the old values were chosen for another model. */
function fieldsForNewModel(fields: readonly InteractionField[], model: DirectModel): InteractionField[] {
  return [
    ...fields.filter((field) => !generationInteractionOptionName(field)),
    ...model.options.map((option) =>
      optionField(
        option,
        fields.find((field) => generationInteractionOptionName(field, model) === option.name),
      ),
    ),
  ];
}

function optionField(
  { name, values, defaultValue }: DirectModelOption,
  { id, label }: Pick<InteractionField, 'id' | 'label'> = { id: name, label: name },
): InteractionField {
  return { id, label, type: 'select', value: defaultValue, options: values.map((value) => ({ value, label: value })) };
}

function normalizedName({ id, label }: Pick<InteractionField, 'id' | 'label'>): string {
  return normalizedText(`${id} ${label}`);
}

function normalizedText(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s_\-:/()]/g, '');
}

const isSameText = (left: string, right: string) => left.toLowerCase() === right.toLowerCase();
