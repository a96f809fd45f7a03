import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { WebSocket } from 'undici';
import { browserSwitches } from '../packages/desktop-shell/browser/browser-switches.js';
import { findBrowser } from '../packages/desktop-shell/browser/find-browser.js';
import { type LocalServices, startLocalServices } from '../packages/local-services/index.js';
import { freePort } from '../platform/free-port.js';
import type { Benchmark } from './benchmark.js';
import { startApplication } from './fixtures/start-application.js';

let folder: string;
let services: LocalServices;

export default {
  name: 'from the start to a usable main window, against the same browser with an empty page',
  target: 2.5,

  async prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-start-'));
    services = await startLocalServices({ anyPort: true });
  },

  /** Starts with data and a profile of earlier starts, as on every day but the first. */
  subject: () =>
    timeUntilUsable({
      start: (port) => startApplication(folder, services.addresses, port),
      page: 'https://application.invalid/',
      // There is something to press, and the runtime answers the page.
      isUsable: `Boolean(document.querySelector('button')) && ambrelDesktop.invoke({ type: 'bootstrap' }).then(({ ok }) => ok)`,
    }),

  baseline: () =>
    timeUntilUsable({
      start(port) {
        const profile = join(folder, 'bare');
        const switches = browserSwitches({ executable: '', profile, headless: true, debugPort: port });
        const own = ['--remote-debugging-pipe=cbor', '--no-startup-window']; // of the application's way to open windows
        const others = switches.filter((name) => !own.includes(name));
        return spawn(findBrowser(), [...others, 'data:text/html,<p>Empty'], { stdio: 'ignore' });
      },
      page: 'data:text/html',
      isUsable: `document.readyState === 'complete'`,
    }),

  async dispose() {
    await services.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  },
} satisfies Benchmark;

interface Start {
  start(debugPort: number): ChildProcess;
  /** How the page's address begins. */
  page: string;
  isUsable: string;
}

/** Both sides are watched from outside, through the browser's debugging port. */
async function timeUntilUsable({ start, page, isUsable }: Start): Promise<number> {
  const port = await freePort();
  const begin = performance.now();
  const child = start(port);
  const ended = once(child, 'exit');
  const usable = async () => {
    const socket = new WebSocket(await findPage(port, page));
    await once(socket as unknown as NodeJS.EventEmitter, 'open');
    while (!(await evaluate(socket, isUsable))) await delay(5);
    return performance.now() - begin;
  };
  const time = await Promise.race([usable(), ended.then(() => undefined)]);
  if (time === undefined) throw new Error('The start ended before there was a page to use');
  child.kill('SIGTERM');
  await ended;
  return time;
}

async function findPage(port: number, address: string): Promise<string> {
  for (;;) {
    const targets = await fetch(`http://127.0.0.1:${port}/json/list`)
      .then((response) => response.json() as Promise<{ url: string; webSocketDebuggerUrl: string }[]>)
      .catch(() => []); // the browser does not listen yet
    const found = targets.find(({ url }) => url.startsWith(address));
    if (found) return found.webSocketDebuggerUrl;
    await delay(5);
  }
}

function evaluate(socket: WebSocket, expression: string): Promise<unknown> {
  return new Promise((resolve) => {
    socket.onmessage = ({ data }) => resolve(JSON.parse(String(data)).result?.result?.value);
    const params = { expression, awaitPromise: true, returnByValue: true };
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }));
  });
}
