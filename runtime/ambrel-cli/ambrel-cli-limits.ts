/** What one call of the CLI may have. */
export const ambrelCliLimits = {
  maxArgs: 128,
  maxArgBytes: 4_096,
  maxOutputBytes: 256 * 1_024,
  maxManagedAssets: 30,
  maxTimeoutMs: 30 * 60 * 1_000,
} as const;
