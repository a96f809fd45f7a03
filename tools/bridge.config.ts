import { defineConfig } from 'vite';

/** The script that every page gets before its own: a classic one, because the shell runs it as text. */
export default defineConfig({
  build: {
    target: 'chrome120',
    copyPublicDir: false,
    modulePreload: false,
    rolldownOptions: {
      input: 'host/bridge/desktop-bridge-script.ts',
      output: { format: 'iife', entryFileNames: 'desktop-bridge.js' },
    },
  },
});
