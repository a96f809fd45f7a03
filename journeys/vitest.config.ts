import { defineConfig } from 'vitest/config';

/** One application at a time: each fills the machine, and none may wait for another's processor time. */
export default defineConfig({
  test: {
    include: ['journeys/**/*.test.ts'],
    environment: 'node',
    fileParallelism: false,
    testTimeout: 180_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 15_000 } },
  },
});
