import { existsSync } from 'node:fs';
import http from 'node:http';
import { defineConfig, type Plugin } from 'vite';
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

/**
 * Imports of `node:http` without the classes of `fetch`, which nobody takes from there. An import statement would read them
 * all, and Node.js would load `fetch` for that, in a third of the time that such a process takes to load.
 */
const lightHttp: Plugin = {
  name: 'light-http',
  enforce: 'pre',
  resolveId: (source, _importer, { kind }) =>
    source === 'node:http' && kind === 'import-statement' ? '\0light-http' : undefined,
  load(id) {
    if (id !== '\0light-http') return undefined;
    const names = Object.entries(Object.getOwnPropertyDescriptors(http)).flatMap(([name, { get }]) =>
      get ? [] : name,
    );
    return `const http = process.getBuiltinModule('node:http');
      export default http;
      export const { ${names.join()} } = http;`;
  },
};

export default defineConfig({
  plugins: [nodeEntries(), lightHttp],
  // Hundreds of small files of libraries take a process longer to load than all of its own code.
  ssr: { noExternal: true, external: externalLibraries },
  build: {
    ssr: true,
    target: 'node22',
    sourcemap: true,
    rolldownOptions: {
      onLog: ignoreMovedMarks,
      input: Object.fromEntries(Object.entries(programs).filter(([, file]) => existsSync(file))),
      output: {
        entryFileNames: '[name].js',
        chunkFileNames: 'chunks/[name]-[hash].js',
        banner: notesItsUser,
        // As for the pages: Node.js reads a program with a single Chinese character more slowly.
        charset: 'ascii',
        // They are a tenth of the text, which Node.js reads at each start.
        comments: { jsdoc: false },
      },
    },
  },
});
