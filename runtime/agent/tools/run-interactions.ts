import type { InteractionRequest, InteractionResponse } from '../../../shared/contracts/agent-execution.js';
import { isRecord } from '../../../shared/values/is-record.js';
import type { Services } from '../../store/store-services.js';

/** `manual`: the agent prepares drafts and stops. `automatic`: it may generate by itself. */
export type GenerationExecutionMode = NonNullable<InteractionResponse['executionMode']>;

export interface GenerationExecutionPolicy {
  /** What the user's message says about it. */
  explicitMode?: GenerationExecutionMode;
  /** The cards from which the user wants things generated automatically, whatever holds for the rest of the task. */
  automaticNodeIds?: readonly string[];
  /** When the user has last written something that takes back what they had chosen before. */
  withdrawnAt?: string;
}

export interface GenerationChoiceContext {
  runId: string;
  services: Services<'agentToolCallReads'>;
  generationExecutionPolicy?: GenerationExecutionPolicy;
}

/** A form that the user has answered. */
export interface CompletedInteraction {
  request?: InteractionRequest;
  values: InteractionResponse['values'];
  executionMode?: GenerationExecutionMode;
  answeredAt: string;
}

/** A call is stored under its capability while the user is asked. */
const toolNames = ['request_user_interaction', 'agent.request_user_interaction'];

/** The completed interactions of the run, the newest first. */
export function* completedInteractions({ runId, services }: GenerationChoiceContext): Generator<CompletedInteraction> {
  const calls = toolNames
    .flatMap((name) => services.agentToolCallReads.listByToolName(runId, name))
    .sort((left, right) => (left.createdAt < right.createdAt ? 1 : left.createdAt > right.createdAt ? -1 : 0));
  for (const { status, input, output, updatedAt: answeredAt } of calls) {
    if (status !== 'completed') continue;
    const stored = isRecord(output) ? output : {};
    // As the tool gave it, or as it was written down after a restart.
    const result = isRecord(stored.details) ? stored.details : stored;
    const executionMode = [result.executionMode, stored.executionMode].find(isMode);
    yield {
      ...(isRecord(input) && { request: input as unknown as InteractionRequest }),
      values: isRecord(result.values) ? (result.values as InteractionResponse['values']) : {},
      ...(executionMode && { executionMode }),
      answeredAt,
    };
  }
}

function isMode(value: unknown): value is GenerationExecutionMode {
  return value === 'manual' || value === 'automatic';
}
