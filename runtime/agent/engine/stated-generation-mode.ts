import type { Services } from '../../store/store-services.js';
import {
  type GenerationExecutionPolicy,
  inferLatestGenerationExecutionMode,
  takesBackGenerationMode,
} from '../tools/generation-execution-policy.js';
import { ownWords } from './run-instructions.js';
import { findFirstWords, findUnheardTask } from './unheard-task.js';

/**
 * How the user wants paid generation to run, by all that they have written in this run and nothing else. Read anew each
 * time: a word that takes it back holds before the model hears it, and after a restart.
 */
export function statedGenerationPolicy(
  runId: string,
  services: Services<'agentRuns' | 'agentRunUpdates' | 'agentInputs'>,
): GenerationExecutionPolicy {
  return {
    get explicitMode() {
      const firstWords = findUnheardTask(runId, services)?.userText ?? findFirstWords(runId, services);
      const addedWords = services.agentInputs.listAll(runId).map(({ content }) => ownWords(content));
      return inferLatestGenerationExecutionMode(firstWords, addedWords);
    },
    get withdrawnAt() {
      const inputs = services.agentInputs.listAll(runId);
      return inputs.findLast(({ content }) => takesBackGenerationMode(ownWords(content)))?.createdAt;
    },
  };
}
