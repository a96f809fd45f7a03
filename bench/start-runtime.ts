import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Benchmark } from './benchmark.js';
import { timeFirstStart, timeUntil } from './fixtures/start-process.js';

let folder: string;

/** Starts the runtime with all that a first start has to make but the sample project, until the host hears of it. */
export default {
  name: 'start the runtime on a new data root, over an empty process',
  target: 4,

  prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-start-'));
  },

  subject: () => timeFirstStart(folder, folder),

  /** Loads the database's driver, as everything does that keeps data. */
  baseline() {
    const program = "import 'better-sqlite3'; process.send({ type: 'ready' });";
    return timeUntil('ready', () =>
      spawn(process.execPath, ['--input-type=module', '-e', program], {
        stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      }),
    );
  },

  dispose() {
    rmSync(folder, { recursive: true, force: true });
  },
} satisfies Benchmark;
