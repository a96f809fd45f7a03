import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readlinkSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { type BrowserOptions, windowSwitches } from './browser-switches.js';

const ANSWER_LIMIT_MS = 2_000;

/**
 * Opens a window without browser controls, which the debugging protocol cannot do. A browser that is started again with
 * the same profile hands its command line to the running one and ends; the window opens there. We hand it over ourselves,
 * which saves the 0.3 seconds of that second start, and start it only where that does not work.
 */
export async function openApplicationWindow(
  options: BrowserOptions,
  address: string,
  browserGone: AbortSignal,
): Promise<void> {
  const command = [options.executable, ...windowSwitches(options), `--app=${address}`];
  if (await handOver(options.profile, command)) return;
  // Without a running browser the second start would become one itself, which nobody knows and nobody ends.
  browserGone.throwIfAborted();
  const start = spawn(options.executable, command.slice(1), {
    stdio: 'ignore',
    signal: browserGone,
    killSignal: 'SIGKILL',
  });
  await once(start, 'exit');
}

function handOver(profile: string, command: string[]): Promise<boolean> {
  let socketPath: string;
  try {
    // The link's target is short: a socket's path may have no more than 107 characters.
    socketPath = readlinkSync(join(profile, 'SingletonSocket'));
  } catch {
    return Promise.resolve(false); // other systems have no such socket
  }
  return new Promise((resolve) => {
    let answer = '';
    const socket = connect(socketPath);
    socket.setTimeout(ANSWER_LIMIT_MS, () => socket.destroy());
    socket.on('data', (chunk) => {
      answer += chunk;
    });
    socket.on('error', () => undefined); // 'close' follows
    socket.on('close', () => resolve(answer === 'ACK'));
    socket.end(['START', process.cwd(), ...command].join('\0'));
  });
}
