import type {
  InteractionField,
  InteractionRequest,
  InteractionResponse,
  InteractionStep,
  InteractionValue,
} from '../../../shared/contracts/agent-execution.js';
import { commandLimits } from '../../../shared/contracts/command-limits.js';
import { completeGenerationInteractionRequest } from '../../../shared/generation/generation-interaction-fields.js';
import { isRecord } from '../../../shared/values/is-record.js';

const maxMessageLength = commandLimits.messageLength;
const maxValues = 640;
const maxResponseLength = 64_000;

/** Refuses an answer that does not fit the form that the user was shown. */
export function checkInteractionResponse(form: unknown, response: InteractionResponse): void {
  checkShape(response);
  const { values } = response;
  const fields = fieldsByKey(form, values);
  if (Object.keys(values).length !== fields.size) {
    throw new Error('Interaction response fields do not match the current form');
  }
  for (const [key, value] of Object.entries(values)) {
    const field = fields.get(key);
    if (!field) throw new Error(`Interaction response contains an unknown field: ${key}`);
    const problem = problemWith(field, value);
    if (problem) throw new Error(`${problem}: ${key}`);
  }
}

/** Pages send it, so its type is a claim. */
function checkShape(response: InteractionResponse): void {
  const { source, values, message, executionMode } = response;
  const isAnswer = source === 'form' || source === 'message';
  if (!isAnswer || !isRecord(values)) throw new Error('Interaction response format is invalid');
  if (source === 'message' && !isMessage(message)) {
    throw new Error(`Conversation reply must contain between 1 and ${maxMessageLength} characters`);
  }
  if (executionMode !== undefined && executionMode !== 'manual' && executionMode !== 'automatic') {
    throw new Error('Interaction execution mode is invalid');
  }
  if (Object.keys(values).length > maxValues || JSON.stringify(response).length > maxResponseLength) {
    throw new Error('Interaction response is too large');
  }
  if (!Object.values(values).every((value) => ['string', 'number', 'boolean'].includes(typeof value))) {
    throw new Error('Interaction field value type is invalid');
  }
}

function isMessage(message: unknown): boolean {
  return typeof message === 'string' && message.trim() !== '' && message.length <= maxMessageLength;
}

/** The form follows the answer: another model has other options. */
function fieldsByKey(form: unknown, values: InteractionResponse['values']): Map<string, InteractionField> {
  // A model wrote the form.
  const steps = named<InteractionStep>(isRecord(form) ? form.steps : undefined).map((step) => ({
    ...step,
    fields: named<InteractionField>(step.fields),
  }));
  const completed = completeGenerationInteractionRequest({ ...(form as InteractionRequest), steps }, values);
  return new Map(
    completed.steps.flatMap((step) => (step.fields ?? []).map((field) => [`${step.id}.${field.id}`, field])),
  );
}

function named<T extends { id: string }>(entries: unknown): T[] {
  return Array.isArray(entries) ? entries.filter((entry) => isRecord(entry) && typeof entry.id === 'string') : [];
}

function problemWith({ type, options = [], min, max }: InteractionField, value: InteractionValue): string | undefined {
  switch (type) {
    case 'toggle':
      return typeof value === 'boolean' ? undefined : 'Interaction field must be a boolean';
    case 'number':
      if (typeof value !== 'number' || !Number.isFinite(value)) return 'Interaction field must be a finite number';
      if (typeof min === 'number' && value < min) return 'Interaction field is below its minimum';
      if (typeof max === 'number' && value > max) return 'Interaction field is above its maximum';
      return undefined;
    case 'select':
    case 'segmented':
      return options.some((option) => option.value === String(value))
        ? undefined
        : 'The current Tool does not support this interaction field value';
    default:
      return undefined;
  }
}
