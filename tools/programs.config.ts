import { existsSync } from 'node:fs';
import http from 'node:http';
import tls from 'node:tls';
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
 * Imports without what Node.js makes when somebody first reads it: of `node:http` the classes of `fetch`, which take a third of
 * the time that such a process needs to load, of `node:tls` all certificates. An import statement would read everything.
 */
const lightModules: Readonly<Record<string, object>> = { 'node:http': http, 'node:tls': tls };
const lightImports: Plugin = {
  name: 'light-imports',
  enforce: 'pre',
  resolveId: (source, _importer, { kind }) =>
    source in lightModules && kind === 'import-statement' ? `\0light-${source}` : undefined,
  load(id) {
    const source = /^\0light-(.*)/.exec(id)?.[1];
    if (!source) return undefined;
    const names = Object.entries(Object.getOwnPropertyDescriptors(lightModules[source])).flatMap(([name, { get }]) =>
      get ? [] : name,
    );
    return `const module = process.getBuiltinModule('${source}');
      export default module;
      export const { ${names.join()} } = module;`;
  },
};

export default defineConfig({
  plugins: [nodeEntries(), lightImports],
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
