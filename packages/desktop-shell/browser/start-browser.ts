import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { readableFileNames } from '../system/readable-file-names.js';
import { prepareProfile } from './browser-profile.js';
import { type BrowserOptions, browserEnvironment, browserSwitches } from './browser-switches.js';
import { DebuggingPipe, type DebuggingSession } from './debugging-pipe.js';

const START_LIMIT_MS = 30_000;
const PROFILE_RELEASE_LIMIT_MS = 5_000;
const CLOSE_LIMIT_MS = 5_000;
const ERROR_TEXT_LENGTH = 4_000;

export interface BrowserEnd {
  code: number | null;
  signal: NodeJS.Signals | null;
}

/** A browser process without any window. It ends when its pipe closes, hence also when this process is killed. */
export interface Browser {
  readonly options: BrowserOptions;
  readonly processId: number;
  readonly pipe: DebuggingPipe;
  readonly session: DebuggingSession;
  readonly engineVersion: string;
  readonly ended: Promise<BrowserEnd>;
  close(): Promise<void>;
}

/** Throws at once when it is plain that no browser can start; the promise tells of everything else. */
export function startBrowser(options: BrowserOptions): Promise<Browser> {
  refuseMissingDisplay(options);
  prepareProfile(options.profile);
  return launchWithFreeProfile(options);
}

async function launchWithFreeProfile(options: BrowserOptions): Promise<Browser> {
  const giveUp = Date.now() + PROFILE_RELEASE_LIMIT_MS;
  for (;;) {
    const browser = await launch(options);
    if (browser) return browser;
    // The browser of a killed run needs a moment to notice that it is alone.
    if (Date.now() > giveUp) {
      throw new Error(`Another browser uses the profile ${options.profile}. Close it and start again`);
    }
    await delay(100);
  }
}

/** `undefined` when another browser still holds the profile. */
async function launch(options: BrowserOptions): Promise<Browser | undefined> {
  const child = spawn(options.executable, browserSwitches(options), {
    // A session of its own: Ctrl+C in a terminal is for this process, which closes its windows in order.
    detached: true,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: { ...browserEnvironment(options), ...readableFileNames() },
  });
  const errorText = collectErrorText(child);
  const ended = new Promise<BrowserEnd>((resolve, reject) => {
    child.on('error', (cause) =>
      reject(new Error(`${options.executable} does not start: ${cause.message}`, { cause })),
    );
    child.on('exit', (code, signal) => resolve({ code, signal }));
  });
  const pipe = new DebuggingPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);

  const limit = new AbortController();
  const version = await Promise.race([
    pipe.browser.send('Browser.getVersion').catch(() => ended),
    delay(START_LIMIT_MS, undefined, { signal: limit.signal }),
  ]).finally(() => limit.abort());

  if (!version) {
    child.kill('SIGKILL');
    throw new Error(`${options.executable} did not answer within ${START_LIMIT_MS / 1000} seconds\n${errorText()}`);
  }
  if (!('product' in version)) {
    if (isProfileInUse(version, errorText())) return undefined;
    throw new Error(explainFailedStart(options.executable, version, errorText()));
  }
  return {
    options,
    processId: child.pid!, // it has answered
    pipe,
    session: pipe.browser,
    engineVersion: version.product.replace(/^.*\//, ''),
    ended,
    close: () => closeBrowser(child, pipe, ended),
  };
}

async function closeBrowser(child: ChildProcess, pipe: DebuggingPipe, ended: Promise<BrowserEnd>): Promise<void> {
  // The answer may get lost as the pipe closes; the end of the process is what counts.
  pipe.browser.send('Browser.close').catch(() => undefined);
  const timer = setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS);
  await ended;
  clearTimeout(timer);
}

function refuseMissingDisplay({ headless }: BrowserOptions): void {
  if (headless || process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  throw new Error('There is no display to open windows on. Start from a desktop session, or under xvfb-run');
}

function isProfileInUse({ code }: BrowserEnd, errorText: string): boolean {
  // 0: the other browser took the request over; 21: it refused.
  return code === 0 || code === 21 || errorText.includes('ProcessSingleton');
}

function explainFailedStart(executable: string, { code, signal }: BrowserEnd, errorText: string): string {
  if (errorText.includes('No usable sandbox')) {
    return 'The browser finds no usable sandbox for its pages. On Debian: apt install chromium-sandbox';
  }
  if (/Missing X server|cannot open display/i.test(errorText)) {
    return `The browser cannot reach the display ${process.env.DISPLAY}. Check DISPLAY and the access to it`;
  }
  return `${executable} ended at once (${signal ?? `exit code ${code}`})\n${errorText}`;
}

/** Keeps the end of what the browser reports, and keeps reading so that the browser never waits for us. */
function collectErrorText(child: ChildProcess): () => string {
  let text = '';
  child.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
    text = (text + chunk).slice(-ERROR_TEXT_LENGTH);
  });
  return () => text.trim();
}
