import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Benchmark } from './benchmark.js';
import { timeFirstStart } from './fixtures/start-process.js';

let folder: string;

/** The sample project is there when the window opens, so it is restored before. */
export default {
  name: 'the first start of the runtime with its sample project, over that without',
  target: 2,

  prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-start-'));
  },

  subject: () => timeFirstStart(folder, process.cwd()),
  baseline: () => timeFirstStart(folder, folder),

  dispose() {
    rmSync(folder, { recursive: true, force: true });
  },
} satisfies Benchmark;
