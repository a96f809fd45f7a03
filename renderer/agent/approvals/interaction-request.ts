import { type AgentToolName, agentToolFacts } from '../../../shared/agents/agent-tools.js';
import type {
  InteractionField,
  InteractionRequest,
  InteractionResponse,
  InteractionValue,
} from '../../../shared/contracts/agent-execution.js';
import { directVideoModels } from '../../../shared/generation/direct-video-models.js';
import {
  generationInteractionOptionName,
  generationInteractionValues,
} from '../../../shared/generation/generation-interaction-fields.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { keptTexts } from '../../app/bridge/kept-texts.js';
import type { Translate } from '../../app/locale/translate.js';
import { optionValueText } from '../../vevavi/rules/option-value-text.js';

// The agent writes these forms as data, and their words freely.

export type InteractionValues = InteractionResponse['values'];

export function interactionDefaultValues(request: InteractionRequest): InteractionValues {
  return generationInteractionValues(request, {});
}

interface Chosen {
  /** What the form began with. */
  start: string;
  values: InteractionValues;
}

const startOf = (request: InteractionRequest) => JSON.stringify(interactionDefaultValues(request));

/** What the user has set in a plan that waits. An answer in words takes it along. */
export function chosenValues(questionId: string, request: InteractionRequest): InteractionValues {
  const chosen = keptTexts.read<Chosen>(`plan:${questionId}`);
  return chosen?.start === startOf(request) ? chosen.values : interactionDefaultValues(request);
}

export function keepChosenValues(questionId: string, request: InteractionRequest, values: InteractionValues): void {
  const chosen: Chosen = { start: startOf(request), values: generationInteractionValues(request, values) };
  keptTexts.keep(`plan:${questionId}`, chosen);
}

export function interactionValueKey(stepId: string, fieldId: string): string {
  return `${stepId}.${fieldId}`;
}

/** The input as a request, or nothing when no card could show it: the agent may call its tool with anything. */
export function interactionRequest(input: unknown): InteractionRequest | undefined {
  const { title, steps } = isRecord(input) ? input : {};
  const isRequest = typeof title === 'string' && Array.isArray(steps) && steps.every(isStep);
  return isRequest ? (input as InteractionRequest) : undefined;
}

export function parseInteractionRequest(text?: string): InteractionRequest | undefined {
  return interactionRequest(parsedObject(text));
}

export function parseInteractionResponse(text?: string): InteractionResponse | undefined {
  const response = parsedObject(text);
  const isResponse = (response.source === 'form' || response.source === 'message') && isRecord(response.values);
  return isResponse ? (response as unknown as InteractionResponse) : undefined;
}

type Fields = Record<string, unknown>;

const isListOf = (value: unknown, test: (entry: Fields) => boolean) =>
  value === undefined || (Array.isArray(value) && value.every((entry) => isRecord(entry) && test(entry)));
const areTexts = (...values: unknown[]) => values.every((value) => typeof value === 'string');

function isStep(step: unknown): boolean {
  return (
    isRecord(step) &&
    areTexts(step.id, step.title) &&
    isListOf(step.references, ({ nodeId, label }) => areTexts(nodeId, label)) &&
    isListOf(step.fields, ({ id, label, options }) => areTexts(id, label) && isListOf(options, () => true))
  );
}

/** Tools answer in words, too. */
function parsedObject(text = ''): Fields {
  const value = parseJson(text);
  return isRecord(value) ? value : {};
}

const fieldOrder = [
  /model/,
  /aspectratio/,
  /imagesize|videosize|resolution/,
  /duration/,
  /audio/,
  /quality/,
  /batch|count/,
  /outputformat/,
  /^tool$/,
];
const lastPlace = 10;

/** The model comes first, then what decides most about the result. */
export function interactionFieldOrder({ id }: Pick<InteractionField, 'id'>): number {
  const name = id
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s_\-:/()]/g, '');
  const place = fieldOrder.findIndex((words) => words.test(name));
  return place < 0 ? lastPlace : place;
}

export function sortInteractionFields(fields: InteractionField[]): InteractionField[] {
  return [...fields].sort((left, right) => interactionFieldOrder(left) - interactionFieldOrder(right));
}

export function interactionMediaIcon(tool = '', model?: InteractionValue): 'image' | 'video' {
  const isVideoModel = directVideoModels.some(({ id }) => id === model);
  return isVideoModel || /video|kling|minimax|seedance/i.test(tool) ? 'video' : 'image';
}

/** Work that no service does, and whose tools mean nothing to the user. */
export function isLocalInteractionTool(tool: string): boolean {
  return /^(?:bash|shell_exec|skill_script)$/.test(tool.trim());
}

/** Whether the step is done with a tool of the application, whose name in the code says nothing to the user. */
export const isOwnTool = (tool: string): boolean => agentToolFacts(tool.trim()) !== undefined;

/** `ambrel_cli · seedream (Seedream_50_Pro, 2K)` is Seedream_50_Pro. */
export function interactionToolLabel(tool: string, translate: Translate): string {
  if (isOwnTool(tool)) return translate(`agent.step.${tool.trim() as AgentToolName}`);
  const route = tool.replace(/^\s*ambrel_cli\s*[·.-]?\s*/i, '').trim();
  const detail = /[(（]([^)）]*)[)）]/.exec(route)?.[1];
  return detail === undefined ? route : (detail.split(/[,，]/)[0] ?? '').trim();
}

export function interactionOptionLabel(input: {
  field: InteractionField;
  value: string;
  label: string;
  translate: Translate;
}): string {
  const { field, value, label, translate } = input;
  return optionValueText(generationInteractionOptionName(field), value, translate) ?? label;
}
