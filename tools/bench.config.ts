/*
 * Builds each TypeScript file that stands directly in `bench/` into a Node program of the same
 * base name, so that `run.ts` becomes `run.js`. `bench/` is looked up from the working directory.
 */
import { readdirSync } from 'node:fs';
import { defineConfig } from 'vite';
import { ignoreMovedMarks, nodeEntries } from './node-entries.js';

const files = readdirSync('bench').filter((name) => name.endsWith('.ts'));

export default defineConfig({
  plugins: [nodeEntries()],
  build: {
    ssr: true,
    target: 'node22',
    outDir: 'node_modules/.cache/bench',
    emptyOutDir: true,
    rolldownOptions: {
      onLog: ignoreMovedMarks,
      input: Object.fromEntries(files.map((name) => [name.slice(0, -3), `bench/${name}`])),
      output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' },
    },
  },
});
