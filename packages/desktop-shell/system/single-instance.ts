import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';

/** False when this instance is about to end. */
export type SecondInstanceListener = () => unknown;

/**
 * One instance for each user and data folder: the first one listens, a later one tells it by connecting. The address ends with
 * the process, however that ends, so nothing stale can lock the user out. While the first one ends, a later one waits
 * and takes its place: the user who starts the application right after closing it would otherwise see nothing open.
 */
export async function acquireSingleInstance(
  name: string,
  dataFolder: string,
  onSecondInstance: SecondInstanceListener,
): Promise<boolean> {
  const address = instanceAddress(name, dataFolder);
  for (;;) {
    if (await listen(address, onSecondInstance)) return true;
    if (await tell(address)) return false;
    // The other one has just ended. Only macOS keeps its socket as a file then.
    if (process.platform === 'darwin') rmSync(address, { force: true });
  }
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
      if (isEnding || error.code === 'ECONNREFUSED' || error.code === 'ENOENT') resolve(false);
      else reject(error);
    });
    socket.on('close', () => resolve(!isEnding));
  });
}

function instanceAddress(name: string, dataFolder: string): string {
  const key = createHash('sha256').update(`${userInfo().username}\0${dataFolder}`).digest('hex').slice(0, 32);
  const label = `${name.replace(/\W+/g, '-').toLowerCase()}-${key}`;
  if (process.platform === 'linux') return `\0${label}`; // not a file
  return process.platform === 'win32' ? `\\\\.\\pipe\\${label}` : join(tmpdir(), `${label}.sock`);
}
