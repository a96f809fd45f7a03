import react from '@vitejs/plugin-react';
import { defineConfig, type Plugin } from 'vite';

/**
 * The first paint waits until the page program has set the user's appearance. Vite writes the program's tag itself and
 * leaves out the attribute of ours that says so.
 */
const firstPaintWaits: Plugin = {
  name: 'first-paint-waits',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(page) {
      const tag = '<script type="module"';
      if (!page.includes(tag)) throw new Error(`The built page has no ${tag}: its first paint would not wait`);
      return page.replace(tag, `${tag} blocking="render"`);
    },
  },
};

/** The main window's program is read while the small one that asks for it still starts: everybody waits for that window. */
const mainWindowFirst: Plugin = {
  name: 'main-window-first',
  apply: 'build',
  transformIndexHtml: {
    order: 'post',
    handler(_page, { bundle = {} }) {
      const wanted = new Set<string>();
      const want = (fileName: string) => {
        const file = bundle[fileName];
        if (file?.type !== 'chunk' || file.isEntry || wanted.has(fileName)) return;
        wanted.add(fileName);
        file.imports.forEach(want);
      };
      const ofMainWindow = ['mount-window', 'workspace-window'];
      for (const file of Object.values(bundle)) {
        if (file.type === 'chunk' && ofMainWindow.includes(file.name)) want(file.fileName);
      }
      return [...wanted].map((fileName) => ({
        tag: 'link',
        attrs: { rel: 'modulepreload', href: `./${fileName}` },
        injectTo: 'head',
      }));
    },
  },
};

/**
 * Compiles the screen of a canvas as a whole while it is loaded, which happens in the background. Function by function, when
 * the first canvas opens, it would hold up that very moment.
 */
const compiledAhead: Plugin = {
  name: 'compiled-ahead',
  apply: 'build',
  generateBundle(_options, bundle) {
    const screen = Object.values(bundle).find((file) => file.type === 'chunk' && file.name === 'workspace-view');
    // The pages of benchmarks have none.
    if (screen?.type === 'chunk') screen.code = `//# allFunctionsCalledOnLoad\n${screen.code}`;
  },
};

export default defineConfig({
  root: 'renderer',
  base: './',
  plugins: [react(), firstPaintWaits, mainWindowFirst, compiledAhead],
  build: {
    target: 'chrome120',
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 2_000, // the pages are read from this machine
    rolldownOptions: {
      // The browser keeps a program with a single Chinese character in twice the memory, and reads it more slowly.
      output: { charset: 'ascii' },
      // Libraries say "use client" for servers that draw pages; there is none here.
      onLog: (level, log, report) => log.code !== 'MODULE_LEVEL_DIRECTIVE' && report(level, log),
    },
  },
});
