import type { ThinkingLevel } from './foundation.js';

/** The levels from none to the most. */
export const thinkingLevels: readonly ThinkingLevel[] = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];

export const isThinkingLevel = (value: unknown): value is ThinkingLevel =>
  (thinkingLevels as readonly unknown[]).includes(value);
