/*
 * Joins two sources on each model, the catalog's options and the data packaged with the build, and
 * prefers the catalog field by field. Out of this come the definitions for the agent loop and the
 * level and budgets of a run. No state is kept between calls, so callers must pass the same
 * options each time for levels and definitions to agree.
 */
import type { ModelDefinition, ThinkingBudgets, WireProtocol } from '../../packages/agent-loop/index.js';
import { TOVIN_AGENT_MODEL_OPTIONS } from '../../shared/agents/tovin-models.js';
import type { ModelOption } from '../../shared/contracts/application.js';
import type { ThinkingLevel } from '../../shared/contracts/foundation.js';
import { thinkingLevels } from '../../shared/contracts/thinking-levels.js';
import { packagedModel, tovinModelFallbackProtocol } from './packaged-models.js';

export { tovinModelFallbackProtocol };

/** What the agent loop has to know of each model: those of the catalog, and the configured one in any case. */
export function createTovinModelDefinitions(
  configuredModel: string,
  availableModels: readonly ModelOption[] = [],
): ModelDefinition[] {
  // For a repeated id the last option wins, in the place of the first.
  const options = new Map(availableModels.map((option) => [option.id, option]));
  if (!options.has(configuredModel)) options.set(configuredModel, { id: configuredModel, label: configuredModel });
  return [...options.values()].map((option) => createTovinModelDefinition(option.id, option.protocol, option));
}

export function createTovinModelDefinition(
  modelId: string,
  protocol?: WireProtocol,
  option?: ModelOption,
): ModelDefinition {
  // An option for another model is disregarded as a whole, while an explicit `protocol` still
  // counts.
  const known = option?.id === modelId ? option : undefined;
  const packaged = packagedModel(modelId);
  const api = protocol ?? known?.protocol ?? tovinModelFallbackProtocol(modelId);
  // The catalog's thinking replaces the packaged one entirely; their levels are not merged.
  const levels = (known?.thinking ?? packaged.thinking)?.supportedLevels ?? [];
  // A catalog list such as ['audio'] ends up empty here and becomes ['text'] below, without a look
  // at the packaged modalities.
  const input = (known?.inputModalities ?? packaged.inputModalities).filter(isReadable);
  // An empty label also falls through to the shared list and then to the id. In `compat` later
  // spreads win: packaged settings override the defaults, and those for the Anthropic protocol
  // override both.
  return {
    id: modelId,
    name: known?.label || (TOVIN_AGENT_MODEL_OPTIONS.find(({ id }) => id === modelId)?.label ?? modelId),
    api,
    reasoning: levels.length > 0,
    ...(levels.length > 0 ? { thinkingLevelMap: thinkingLevelMap(levels) } : {}),
    input: input.length > 0 ? input : ['text'],
    // The gateway bills in power points.
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: known?.contextWindow ?? packaged.contextWindow,
    maxTokens: known?.maxOutputTokens ?? packaged.maxOutputTokens,
    compat: {
      supportsStore: false,
      supportsDeveloperRole: false,
      supportsReasoningEffort: false,
      maxTokensField: 'max_tokens',
      supportsLongCacheRetention: false,
      requiresReasoningContentOnAssistantMessages: false,
      ...packaged.compat,
      ...(api === 'anthropic-messages' ? packaged.anthropicCompat : {}),
    },
  };
}

/** None for a model that does not think. */
export function thinkingLevelsOf(modelId: string, availableModels: readonly ModelOption[] = []): ThinkingLevel[] {
  const option = availableModels.find(({ id }) => id === modelId);
  // The array may be the option's own, so a caller that wants to change it should copy it first.
  return (option?.thinking ?? packagedModel(modelId).thinking)?.supportedLevels ?? [];
}

/** How much thinking a run works with: as asked for, or as the model does by itself. */
export function tovinModelThinkingConfiguration(
  modelId: string,
  availableModels: readonly ModelOption[] = [],
  requestedLevel?: ThinkingLevel,
): { level?: ThinkingLevel; budgets?: ThinkingBudgets } {
  const option = availableModels.find(({ id }) => id === modelId);
  const thinking = option?.thinking ?? packagedModel(modelId).thinking;
  // For a model without thinking any requested level throws, 'off' included.
  if (requestedLevel && !thinking?.supportedLevels.includes(requestedLevel)) {
    throw new Error(`Model ${modelId} does not support thinking level ${requestedLevel}`);
  }
  // The budgets of all levels are returned, not just that of the chosen one.
  return thinking ? { level: requestedLevel ?? thinking.defaultLevel, budgets: thinking.budgets } : {};
}

/** The options with what the build knows of each model's thinking where the catalog is silent. */
export function tovinModelOptionsWithThinkingFallback(availableModels: readonly ModelOption[] = []): ModelOption[] {
  return availableModels.map((option) => {
    const { thinking } = packagedModel(option.id);
    // The clone keeps later changes to the option away from the packaged data.
    return option.thinking || !thinking ? option : { ...option, thinking: structuredClone(thinking) };
  });
}

const isReadable = (modality: string): modality is 'text' | 'image' => modality === 'text' || modality === 'image';

/**
 * Each known level gets a key: support for low and high gives low: 'low', medium: null, high:
 * 'high'.
 */
const thinkingLevelMap = (supported: readonly ThinkingLevel[]): ModelDefinition['thinkingLevelMap'] =>
  Object.fromEntries(thinkingLevels.map((level) => [level, supported.includes(level) ? level : null])) as Record<
    ThinkingLevel,
    ThinkingLevel | null
  >;
