/*
 * Validates a form before it is put to the user and throws at the first problem, so one call
 * reports one thing to mend. Checks on the form as a whole come first, then each step in order
 * with its references before its fields, and the dependencies between steps last. No check changes
 * the form.
 */
import type {
  InteractionField,
  InteractionRequest,
  InteractionStep,
} from '../../../shared/contracts/agent-execution.js';

/** Refuses a form that the user could not answer, or that hides what comes later. Each message says what to mend. */
export function checkInteractionRequest({ title, description, steps }: InteractionRequest): void {
  // Only a form with a single step can be refused as partial. With two or more steps the wording
  // is not looked at.
  const [only, ...others] = steps;
  if (only && others.length === 0 && isFirstPhaseAlone([title, description, only.title, only.description])) {
    throw new Error(
      'Interaction workflow is explicitly partial. Include every known downstream step in one end-to-end review; do not present only the first phase and defer the remaining plan.',
    );
  }
  const stepIds = new Set<string>();
  for (const step of steps) {
    if (stepIds.has(step.id)) throw new Error(`Interaction step id must be unique: ${step.id}`);
    stepIds.add(step.id);
    checkReferences(step);
    checkFields(step);
  }
  checkDependencies(steps);
}

const initialPhase = /第\s*[一1]\s*步|当前步骤|(?:first|initial|current)\s+(?:step|phase)/i;
/**
 * The gaps between the words exclude sentence ends and line breaks, so both halves of a deferral
 * have to stand in one sentence of one text.
 */
const deferral =
  /(?:后续|之后|随后|完成后|通过后|验收后)[^。.!?\n]{0,48}(?:再|另行|稍后)?[^。.!?\n]{0,16}(?:规划|计划|确认|决定)|(?:plan|decide|confirm)[^.!?\n]{0,40}\b(?:later|after|afterwards|subsequently)\b/i;

/**
 * Both patterns must match, though they may do so in different texts. A title "First step" with
 * the description "We decide the rest later" is refused, while either of them alone passes.
 */
function isFirstPhaseAlone(texts: readonly (string | undefined)[]): boolean {
  const text = texts.filter(Boolean).join('\n');
  return initialPhase.test(text) && deferral.test(text);
}

function checkReferences({ prompt = '', references = [] }: InteractionStep): void {
  // Each match fills only one of the two groups, hence the fallback from one to the other. Numbers
  // count from 1: with a single reference "Image 1" passes, while "Image 2" and "Image 0" are
  // refused.
  for (const [, english, chinese] of prompt.matchAll(/\bimage\s*(\d+)\b|图\s*(\d+)/gi)) {
    const number = Number(english ?? chinese);
    if (number < 1 || number > references.length) {
      throw new Error(
        'Numbered image inputs require ordered references for every referenced image. Include existing Vevavi Node IDs and role labels in references, matching the prompt Image 1, Image 2 order, then resubmit the interaction.',
      );
    }
  }
  if (new Set(references.map(({ nodeId }) => nodeId)).size < references.length) {
    throw new Error('Interaction input references must have unique Node IDs');
  }
}

/**
 * Field ids need to be unique only within their step, so two steps may both have a field of the
 * same id. The key with the step id tells them apart in messages.
 */
function checkFields({ id: stepId, fields = [] }: InteractionStep): void {
  const fieldIds = new Set<string>();
  for (const field of fields) {
    const key = `${stepId}.${field.id}`;
    if (fieldIds.has(field.id)) throw new Error(`Interaction field id must be unique within a step: ${key}`);
    fieldIds.add(field.id);
    const problem = problemWith(field);
    if (problem) throw new Error(`Interaction ${problem}: ${key}`);
  }
}

function problemWith({ type, value, options = [], min, max }: InteractionField): string | undefined {
  switch (type) {
    case 'select':
    case 'segmented':
      if (options.length === 0) return 'choice field requires options';
      // The value is compared as text, so the number 2 matches an option whose value is "2".
      if (!options.some((option) => option.value === String(value))) return 'choice value must be one of its options';
      return undefined;
    case 'toggle':
      return typeof value === 'boolean' ? undefined : 'toggle value must be boolean';
    case 'number':
      if (typeof value !== 'number') return 'number value must be numeric';
      if (min !== undefined && value < min) return 'number is below min';
      if (max !== undefined && value > max) return 'number is above max';
      return undefined;
    case 'text':
      return undefined;
  }
}

/** A step may only wait for earlier ones. */
function checkDependencies(steps: readonly InteractionStep[]): void {
  // A step's own id is added only after its dependencies were checked. So a step that names
  // itself, a later step or an unknown id is refused, and no circle can arise.
  const earlier = new Set<string>();
  for (const { id, dependsOnStepIds = [] } of steps) {
    const wrong = dependsOnStepIds.find((dependency) => !earlier.has(dependency));
    if (wrong !== undefined) throw new Error(`Interaction step dependency is invalid: ${id}.${wrong}`);
    earlier.add(id);
  }
}
