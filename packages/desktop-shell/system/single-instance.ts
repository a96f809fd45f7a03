import { createHash } from 'node:crypto';
import { lstatSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { ownTemporaryFolder } from './own-temporary-folder.js';

/** False when this instance is about to end. */
export type SecondInstanceListener = () => unknown;

/**
 * One instance for each user and data folder: the first one listens, a later one tells it by connecting. Nobody answers
 * for a process that has ended, however it did, so nothing stale can lock the user out. While the first one ends, a later
 * one waits and takes its place: the user who starts the application right after closing it would otherwise see nothing open.
 */
export async function acquireSingleInstance(
  name: string,
  dataFolder: string,
  onSecondInstance: SecondInstanceListener,
): Promise<boolean> {
  const address = instanceAddress(name, dataFolder);
  for (;;) {
    if (await listen(address, onSecondInstance)) return true;
    const socketFile = timeOf(address);
    if (await tell(address)) return false;
    // The other one has ended, and its file may be left. A third one may have put its own there meanwhile.
    if (socketFile !== undefined && timeOf(address) === socketFile) rmSync(address, { force: true });
  }
}

/** Nothing on Windows, where an address is no file. */
function timeOf(address: string): number | undefined {
  return process.platform === 'win32' ? undefined : lstatSync(address, { throwIfNoEntry: false })?.ctimeMs;
}

function listen(address: string, onSecondInstance: SecondInstanceListener): Promise<boolean> {
  const server = createServer((socket) => {
    socket.on('error', () => undefined); // the other instance may leave without a goodbye
    if (onSecondInstance() === false)
      socket.unref().write('ending'); // and the connection ends with this process
    else socket.end();
  });
  server.unref();
  return new Promise((resolve, reject) => {
    server.on('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(false) : reject(error),
    );
    server.listen(address, () => resolve(true));
  });
}

/** False when the other one has ended, if need be after waiting for that. */
function tell(address: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const socket = connect(address);
    let isEnding = false;
    socket.on('data', () => {
      isEnding = true;
    });
    socket.on('error', (error: NodeJS.ErrnoException) => {
      // Reset where it was already too busy with its end to answer.
      if (isEnding || ['ECONNREFUSED', 'ENOENT', 'ECONNRESET'].includes(error.code ?? '')) resolve(false);
      else reject(error);
    });
    socket.on('close', () => resolve(!isEnding));
  });
}

function instanceAddress(name: string, dataFolder: string): string {
  const key = createHash('sha256').update(`${userInfo().username}\0${dataFolder}`).digest('hex').slice(0, 32);
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name.replace(/\W+/g, '-').toLowerCase()}-${key}`;
  // Any user could take an address that is no file, and keep the application from starting. A socket's path has to be short.
  return join(ownTemporaryFolder(), `${key}.sock`);
}
