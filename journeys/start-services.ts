/*
 * Runs the built local services as a child process and takes the first line it prints as JSON: the
 * control URL becomes the control object, the rest the addresses. The build in `out` has to exist
 * beforehand.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { onTestFinished } from 'vitest';
import {
  controlLocalServices,
  type LocalServices,
  type LocalServicesAddresses,
  type LocalServicesControl,
} from '../packages/local-services/index.js';
import { projectRoot } from './project-root.js';

export interface RunningServices {
  addresses: LocalServicesAddresses;
  control: LocalServicesControl;
}

/** Online services for one test alone, which end with it. */
export async function startServices(): Promise<RunningServices> {
  const program = spawn(process.execPath, ['out/local-services/index.js', '--any-port'], {
    cwd: projectRoot,
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'], // it ends with us
  });
  // Listening starts at once, so the cleanup also finishes when the program has ended before it is
  // killed.
  const ended = once(program, 'exit');
  onTestFinished(async () => {
    program.kill();
    await ended;
  });
  // Without this, a program that ends before printing would leave the test waiting. The race also
  // handles the later rejection that the cleanup's kill causes.
  const failed = ended.then(([code]) => Promise.reject(new Error(`The local services ended with code ${code}`)));
  const [line] = await Promise.race([once(createInterface({ input: program.stdout as Readable }), 'line'), failed]);
  const { controlUrl, ...addresses }: LocalServicesAddresses & Pick<LocalServices, 'controlUrl'> = JSON.parse(line);
  return { addresses, control: controlLocalServices(controlUrl) };
}
