import { rmSync } from 'node:fs';
import { dirname, join, posix, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { LogLevel, RolldownLog } from 'rolldown';
import { build, type Plugin } from 'vite';

let testFolder: string | undefined;
/** Each bundle gets a folder of its own: two tests may ask for the same file at once, and one must not take it from the other. */
let entryCount = 0;

function testEntries(): string {
  if (!testFolder) {
    const folder = resolve('node_modules/.cache/entries', String(process.pid));
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    testFolder = folder;
  }
  return testFolder;
}

/**
 * Bundles worker threads and child processes, which Vite leaves out: code names them as
 * `new URL('./some-worker.ts', import.meta.url)` and gets the address of the built file, in tests too.
 */
export const nodeEntries = (): Plugin => ({
  name: 'node-entries',
  enforce: 'pre',
  async transform(code, id) {
    if (id.includes('node_modules')) return;
    const entries = [...code.matchAll(/new URL\('(\.[^']+\.ts)', import\.meta\.url\)/g)];
    if (!entries.length) return;
    for (const [whole, path = ''] of entries) {
      const file = resolve(dirname(id), path);
      if (process.env.VITEST) {
        const outDir = join(testEntries(), String(entryCount++));
        await build({
          configFile: false,
          logLevel: 'error',
          plugins: [nodeEntries()],
          build: {
            ssr: file,
            target: 'node22',
            outDir,
            rolldownOptions: { output: { entryFileNames: 'entry.js' } },
          },
        });
        code = code.replace(whole, `new URL('${pathToFileURL(`${outDir}/entry.js`)}')`);
      } else {
        const reference = this.emitFile({ type: 'chunk', id: file });
        code = code.replace(whole, `new URL('node-entry:${reference}', import.meta.url)`);
      }
    }
    return { code, map: null };
  },
  renderChunk(code, chunk) {
    if (!code.includes('node-entry:')) return null;
    return code.replace(/node-entry:([\w$]+)/g, (_, reference: string) => {
      const target = posix.relative(posix.dirname(chunk.fileName), this.getFileName(reference));
      return target.startsWith('.') ? target : `./${target}`;
    });
  },
});

/** The replaced addresses are shorter or longer than the source, which only moves the marks of their own lines. */
export const ignoreMovedMarks = (
  level: LogLevel,
  log: RolldownLog,
  report: (level: LogLevel, log: RolldownLog) => void,
) => {
  if (log.code !== 'SOURCEMAP_BROKEN') report(level, log);
};
