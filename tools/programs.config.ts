import { existsSync } from 'node:fs';
import { defineConfig } from 'vite';
import { ignoreMovedMarks, nodeEntries } from './node-entries.js';

/** What starts as a process of its own, by its place under `out/`. Addresses and arguments of these files are fixed. */
const programs = {
  'host/index': 'host/index.ts',
  'runtime/index': 'runtime/index.ts',
  'local-services/index': 'packages/local-services/main.ts',
  'agent-loop/memory-extension': 'packages/agent-loop/memory-extension.ts',
  'make-sample-project': 'tools/make-sample-project.ts',
};

export default defineConfig({
  plugins: [nodeEntries()],
  // Hundreds of small files of libraries take a process longer to load than all of its own code. Left outside is what has
  // native parts, and what looks for files beside its own.
  ssr: { noExternal: true, external: ['better-sqlite3', 'sharp', 'playwright-core'] },
  build: {
    ssr: true,
    target: 'node22',
    outDir: 'out',
    emptyOutDir: true,
    sourcemap: true,
    rolldownOptions: {
      onLog: ignoreMovedMarks,
      input: Object.fromEntries(Object.entries(programs).filter(([, file]) => existsSync(file))),
      output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' },
    },
  },
});
