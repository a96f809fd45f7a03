import { longestArguments } from '../../shared/generation/generation-arguments.js';

/** What one call of the CLI may have. */
export const ambrelCliLimits = {
  maxArgs: 128,
  maxArgBytes: longestArguments,
  maxOutputBytes: 256 * 1_024,
  maxManagedAssets: 30,
  maxTimeoutMs: 30 * 60 * 1_000,
} as const;
