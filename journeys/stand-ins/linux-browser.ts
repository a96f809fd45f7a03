import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { onTestFinished } from 'vitest';
import { findBrowser } from '../../packages/desktop-shell/browser/find-browser.js';

/**
 * Runs the Chromium of this machine for an application under Wine, whose pipes lead nowhere else. Each connection begins with a
 * line, the arguments, and is then what the browser's debugging pipe would be. Answers the port.
 */
export async function serveLinuxBrowser(): Promise<number> {
  const server = createServer((socket) => void startBrowser(socket)).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

async function startBrowser(socket: Socket): Promise<void> {
  let head = Buffer.alloc(0);
  while (!head.includes('\n')) head = Buffer.concat([head, (await once(socket, 'data'))[0]]);
  socket.pause();
  const end = head.indexOf('\n');
  const args = (JSON.parse(head.subarray(0, end).toString()) as string[]).map((arg) =>
    arg.replace(/=Z:(.*)$/s, (_, path: string) => `=${path.replaceAll('\\', '/')}`),
  );
  const browser = spawn(findBrowser(), [...args, '--headless=new', '--no-sandbox'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const [input, output] = browser.stdio.slice(3) as [Duplex, Duplex];
  input.on('error', () => {}); // it has ended
  socket.on('error', () => browser.kill('SIGKILL'));
  input.write(head.subarray(end + 1));
  socket.pipe(input);
  output.pipe(socket);
  // Without its pipe it ends by itself.
  browser.on('exit', () => socket.destroy());
}
