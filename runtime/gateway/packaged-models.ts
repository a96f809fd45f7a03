import type { ModelCompatibility, WireProtocol } from '../../packages/agent-loop/index.js';
import type { ModelOption } from '../../shared/contracts/application.js';

type Thinking = NonNullable<ModelOption['thinking']>;

/** What a build knows of a model by itself, for whatever the gateway's catalog does not say. */
export interface PackagedModel {
  contextWindow: number;
  maxOutputTokens: number;
  inputModalities: string[];
  thinking?: Thinking;
  /** Where the model departs from the wire protocols. No catalog tells this. */
  compat: Partial<ModelCompatibility>;
  /** Where the model departs from the Anthropic-messages protocol, when it speaks that. */
  anthropicCompat?: Partial<ModelCompatibility>;
}

const packagedModels: ReadonlyMap<string, PackagedModel> = new Map([
  [
    'deepseek-v4-flash',
    {
      contextWindow: 1_048_576,
      maxOutputTokens: 384_000,
      inputModalities: ['text'],
      thinking: { defaultLevel: 'high', supportedLevels: ['high'], budgets: { high: 16_384 } },
      compat: { requiresReasoningContentOnAssistantMessages: true, supportsFinishReason: false },
    },
  ],
  [
    'kimi-k3',
    {
      contextWindow: 1_048_576,
      maxOutputTokens: 131_072,
      inputModalities: ['text', 'image'],
      thinking: {
        defaultLevel: 'medium',
        supportedLevels: ['low', 'medium', 'high'],
        budgets: { low: 2_048, medium: 8_192, high: 16_384 },
      },
      compat: { requiresReasoningContentOnAssistantMessages: true },
      // It thinks without signing. Only with an empty signature does its thinking go back to it as thinking; otherwise it
      // would become visible text.
      anthropicCompat: { allowEmptySignature: true, forceAdaptiveThinking: true },
    },
  ],
]);

const unknownModel: PackagedModel = {
  contextWindow: 128_000,
  maxOutputTokens: 16_384,
  inputModalities: ['text'],
  compat: {},
};

const anthropicModels = new Set(['deepseek-v4-flash', 'deepseek-v4-pro', 'kimi-k3', 'glm-5.3', 'hy3']);

export const packagedModel = (modelId: string): PackagedModel => packagedModels.get(modelId) ?? unknownModel;

/** The protocol of a model for which the catalog names none. */
export const tovinModelFallbackProtocol = (modelId: string): WireProtocol =>
  anthropicModels.has(modelId) ? 'anthropic-messages' : 'openai-completions';
