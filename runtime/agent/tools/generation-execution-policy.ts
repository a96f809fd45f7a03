import { isGenerationPlan } from '../../../shared/generation/generation-interaction-fields.js';
import {
  completedInteractions,
  type GenerationChoiceContext,
  type GenerationExecutionMode,
} from './run-interactions.js';

export { type ConfirmedGenerationSettings, confirmedGenerationSettings } from './confirmed-generation-settings.js';
export {
  inferExplicitGenerationExecutionMode,
  inferLatestGenerationExecutionMode,
  type SaidOfGeneration,
  takesBackGenerationMode,
} from './explicit-generation-mode.js';
export type {
  GenerationChoiceContext,
  GenerationExecutionMode,
  GenerationExecutionPolicy,
} from './run-interactions.js';

/**
 * How paid generation runs in this task: as the user wrote, or else as they last chose in a form. What is made from given
 * cards may have a mode of its own.
 */
export function currentRunGenerationExecutionMode(
  context: GenerationChoiceContext,
  sourceNodeIds: readonly string[] = [],
): GenerationExecutionMode | undefined {
  if (!context.generationExecutionPolicy) return undefined;
  const { explicitMode, automaticNodeIds = [], withdrawnAt = '' } = context.generationExecutionPolicy;
  if (sourceNodeIds.length && sourceNodeIds.every((id) => automaticNodeIds.includes(id))) return 'automatic';
  if (explicitMode) return explicitMode;
  for (const { request, executionMode, answeredAt } of completedInteractions(context)) {
    if (answeredAt < withdrawnAt) break;
    // Whoever has answered a question about something else has not agreed to generate.
    if (executionMode && (!request || isGenerationPlan(request))) return executionMode;
  }
  return undefined;
}

/** Refuses what leads to paid generation until the user has chosen how it runs. */
export function assertCurrentRunGenerationChoice(
  context: GenerationChoiceContext,
  sourceNodeIds?: readonly string[],
): GenerationExecutionMode | undefined {
  if (!context.generationExecutionPolicy) return undefined;
  const mode = currentRunGenerationExecutionMode(context, sourceNodeIds);
  if (mode) return mode;
  throw new Error(
    'This task has no generation execution-mode choice. Call request_user_interaction now; do not reuse a manual or automatic choice from an earlier task.',
  );
}

/** Refuses paid generation by the agent unless the user has left it to the agent. */
export function assertCurrentRunAutomaticGeneration(
  context: GenerationChoiceContext,
  sourceNodeIds?: readonly string[],
): void {
  if (assertCurrentRunGenerationChoice(context, sourceNodeIds) !== 'manual') return;
  throw new Error(
    'This task selected manual generation. Create the configured Vevavi Drafts and stop; do not call paid generation automatically.',
  );
}
