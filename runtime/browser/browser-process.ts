import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser } from 'playwright-core';
import type { BrowserProcessOptions, BrowserRequest, BrowserStarted } from './browser-process-messages.js';
import { browserSwitches, launchBrowser, prepareProfile } from './launch-browser.js';

// A process of its own that has the agent's browser and outlives nobody: when the runtime lets go of it, or is killed, it
// ends the browser and removes what that has written. It also does all work with pages, so that a page that sends huge
// texts or endless events holds up nobody else.

const gracefulEndMs = 3_000;
const options = JSON.parse(process.argv[2] ?? '') as BrowserProcessOptions;
const starting = startBrowser();

/** The browser comes first. Everything else that this process needs is loaded while it starts. */
async function startBrowser(): Promise<Browser> {
  const environment = { ...process.env };
  // Of its own accord the browser reaches nobody: only pages have a proxy.
  for (const name of Object.keys(environment)) if (/_proxy$/i.test(name)) delete environment[name];
  const { executablePath, channel } = options.browser;
  const profile = join(options.folder, 'profile');
  prepareProfile(profile);
  const pipe = executablePath && launchBrowser(executablePath, profile, environment);
  // The driver's own files. The browser itself keeps the real folder: the paths of its sockets must be short.
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) process.env[name] = options.folder;
  const { chromium } = await import('playwright-core');
  if (pipe) return chromium.connectOverCDP(pipe);
  return chromium.launch({
    channel,
    env: environment,
    args: browserSwitches(profile),
    ignoreDefaultArgs: true,
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  });
}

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
  const [{ BrowserWork }, { createPageReader, pageReaderName }, { selectors }] = await Promise.all([
    import('./browser-work.js'),
    import('./page-reader.js'),
    import('playwright-core'),
  ]);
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
