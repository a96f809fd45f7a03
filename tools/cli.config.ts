import { defineConfig, type Plugin } from 'vite';
import { cliVersion } from '../packages/ambrel-cli/run-cli.js';

/** The program runs where it finds no libraries, and updates replace it as a package. */
const packageFile: Plugin = {
  name: 'package-file',
  generateBundle() {
    const source = JSON.stringify({ name: 'ambrel-cli', version: cliVersion, main: 'dist/index.js' });
    this.emitFile({ type: 'asset', fileName: 'package.json', source });
  },
};

export default defineConfig({
  plugins: [packageFile],
  ssr: { noExternal: true },
  build: {
    ssr: true,
    target: 'node20',
    rolldownOptions: {
      input: { index: 'packages/ambrel-cli/main.ts' },
      // A sandbox shows the program alone, and not the file beside it that would call it a module.
      output: { format: 'cjs', entryFileNames: 'dist/[name].js' },
    },
  },
});
