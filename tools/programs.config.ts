import { existsSync } from 'node:fs';
import { defineConfig } from 'vite';
import { externalLibraries } from './external-libraries.js';
import { ignoreMovedMarks, nodeEntries } from './node-entries.js';

/** What starts as a process of its own, by its place under `out/`. Addresses and arguments of these files are fixed. */
const programs = {
  'host/index': 'host/index.ts',
  'runtime/index': 'runtime/index.ts',
  'local-services/index': 'packages/local-services/main.ts',
  'agent-loop/memory-extension': 'packages/agent-loop/memory-extension.ts',
  'make-sample-project': 'tools/make-sample-project.ts',
};

/**
 * Code that notes process ids in `users/`, by which later builds know whether this one is in use. An installed
 * application has no such folder.
 */
const noteUser = `
import { writeFileSync as noteUser } from 'node:fs';
try { noteUser(new URL('../../users/' + process.pid, import.meta.url), ''); } catch {}`;
const notesItsUser = ({ name }: { name: string }) => (name in programs && name.includes('/') ? noteUser : '');

export default defineConfig({
  plugins: [nodeEntries()],
  // Hundreds of small files of libraries take a process longer to load than all of its own code.
  ssr: { noExternal: true, external: externalLibraries },
  build: {
    ssr: true,
    target: 'node22',
    sourcemap: true,
    rolldownOptions: {
      onLog: ignoreMovedMarks,
      input: Object.fromEntries(Object.entries(programs).filter(([, file]) => existsSync(file))),
      output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js', banner: notesItsUser },
    },
  },
});
