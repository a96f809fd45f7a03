import react from '@vitejs/plugin-react';
import { defineConfig } from 'vitest/config';
import { nodeEntries } from './tools/node-entries.js';

export default defineConfig({
  plugins: [nodeEntries(), react()],
  test: {
    include: ['{shared,platform,packages,runtime,host,tools}/**/*.test.ts', 'renderer/**/*.test.{ts,tsx}'],
    // Pages' tests name their environment in the first line: // @vitest-environment happy-dom
    environment: 'node',
    fsModuleCache: false, // the programs that `nodeEntries` bundles for a module last only as long as their run
    // A busy machine is slow, and a test that hangs fails all the same.
    testTimeout: 60_000,
    expect: { poll: { timeout: 15_000 } },
  },
});
