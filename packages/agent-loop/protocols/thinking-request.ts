import type { Model, StreamOptions, ThinkingLevel } from '../model.js';

const defaultBudgets: Record<ThinkingLevel, number> = {
  off: 0,
  minimal: 1_024,
  low: 2_048,
  medium: 8_192,
  high: 16_384,
  xhigh: 32_768,
  max: 65_536,
};

/** The level to ask the service for; `undefined` where nothing is asked for or the model has no such level. */
export function thinkingLevelFor(model: Model, level: ThinkingLevel | undefined): ThinkingLevel | undefined {
  if (!model.reasoning || !level) return undefined;
  return (model.thinkingLevelMap ? model.thinkingLevelMap[level] : level) ?? undefined;
}

/** Thinking counts as output: at least a quarter of it stays for the answer. */
export function thinkingBudget(level: ThinkingLevel, options: StreamOptions, maxTokens: number): number {
  return Math.min(options.thinkingBudgets?.[level] ?? defaultBudgets[level], Math.floor(maxTokens * 0.75));
}
