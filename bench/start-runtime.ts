import { type ChildProcess, fork, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Benchmark } from './benchmark.js';

let folder: string;

/** With all that a first start has to make, until the host hears of it. */
export default {
  name: 'start the runtime on a new data root, over an empty process',
  target: 4,

  prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-start-'));
  },

  subject() {
    const root = join(folder, randomUUID());
    mkdirSync(root);
    const folders = ['artifacts', 'agent', 'scratch', 'Projects'].map((name) => join(root, name));
    const launch = [join(root, 'workspace.sqlite'), process.cwd(), ...folders, process.execPath];
    const identity = ['run', '11', '11', '2', randomUUID(), '0.1.0'];
    return timeUntil('runtime.protocol.ready', () =>
      fork('out/runtime/index.js', [...launch, ...identity], { serialization: 'advanced' }),
    );
  },

  /** It loads the database's driver, as everything does that keeps data. */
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

async function timeUntil(type: string, start: () => ChildProcess): Promise<number> {
  const startedAt = performance.now();
  const child = start();
  const time = await new Promise<number>((resolve, reject) => {
    child.on('message', (message: { type?: string }) => {
      if (message.type === type) resolve(performance.now() - startedAt);
    });
    child.on('exit', () => reject(new Error('The process has ended before it was ready')));
  });
  child.kill('SIGKILL');
  await once(child, 'exit');
  return time;
}
