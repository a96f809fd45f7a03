import { rmSync } from 'node:fs';
import { type Browser, chromium, selectors } from 'playwright-core';
import type { BrowserProcessOptions, BrowserRequest, BrowserStarted } from './browser-process-messages.js';
import { BrowserWork } from './browser-work.js';
import { createPageReader, pageReaderName } from './page-reader.js';

// A process of its own that has the agent's browser and outlives nobody: when the runtime lets go of it, or is killed, it
// ends the browser and removes what that has written. It also does all work with pages, so that a page that sends huge
// texts or endless events holds up nobody else.

const gracefulEndMs = 3_000;
const options = JSON.parse(process.argv[2] ?? '') as BrowserProcessOptions;

const environment = { ...process.env };
// Of its own accord the browser reaches nobody: only pages have a proxy.
for (const name of Object.keys(environment)) if (/_proxy$/i.test(name)) delete environment[name];
// The driver makes the profile in the folder for temporary files. The browser itself keeps the real one: the paths of its
// sockets must be short.
for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = options.folder;

const starting = chromium.launch({
  ...options.browser,
  env: environment,
  // It visits foreign pages. Chromium cannot start its sandbox for root.
  chromiumSandbox: process.getuid?.() !== 0,
  handleSIGINT: false,
  handleSIGTERM: false,
  handleSIGHUP: false,
  // Otherwise pages open windows without end, and the agent sees the last one.
  ignoreDefaultArgs: ['--disable-popup-blocking'],
  args: [
    // Nothing may leave this machine but through the proxy, which also resolves the names.
    '--disable-quic',
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    '--force-webrtc-ip-handling-policy=disable_non_proxied_udp', // its name in older browsers
    '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1',
  ],
});

let ending: Promise<never> | undefined;

/** Several things can call for it, one of which is that it has begun. */
function end(exitCode = 0): Promise<never> {
  ending ??= finish(exitCode);
  return ending;
}

async function finish(exitCode: number): Promise<never> {
  try {
    const browser = await starting;
    // The driver kills the browser when this process exits.
    await Promise.race([browser.close(), new Promise((resolve) => setTimeout(resolve, gracefulEndMs))]);
  } finally {
    rmSync(options.folder, { recursive: true, force: true, maxRetries: 5 });
    process.exit(exitCode);
  }
}

/** The id of the process that leads the browser's process group. */
async function processIdOf(browser: Browser): Promise<number | undefined> {
  const session = await browser.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  return processInfo.find(({ type }) => type === 'browser')?.id;
}

process.once('disconnect', () => void end());
// A terminal sends them to all of its processes. The runtime says when it no longer needs the browser.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => {});

try {
  await selectors.register(pageReaderName, createPageReader, { contentScript: true });
  const [work, pid] = await Promise.all([BrowserWork.start(starting, options), starting.then(processIdOf)]);
  (await starting).once('disconnected', () => void end());
  process.on('message', async (request: BrowserRequest) => {
    process.send?.(await work.answer(request));
  });
  process.send?.({ pid } satisfies BrowserStarted);
} catch (failure) {
  console.error(failure);
  await end(1);
}
