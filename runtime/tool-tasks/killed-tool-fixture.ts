import { fork } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import type { DurableToolCall, DurableToolsOptions } from './durable-tools-fixture.js';

/** For tests: begins the call in another process, which ends at once when it reaches the moment. */
export async function killDurableTool(
  place: { path: string; folder: string },
  moment: string,
  call: DurableToolCall,
  environment: DurableToolsOptions['environment'] = {},
): Promise<void> {
  const program = fileURLToPath(new URL('./durable-tools-crash-process.ts', import.meta.url));
  const words = [place.path, place.folder, moment, JSON.stringify(call), JSON.stringify(environment)];
  const [, signal] = await once(fork(program, words), 'exit');
  if (signal !== 'SIGKILL') throw new Error(`The call never came to the moment "${moment}"`);
}
