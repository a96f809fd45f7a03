import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { LaunchOptions } from 'playwright-core';
import { findBrowser } from '../../packages/desktop-shell/browser/find-browser.js';
import { rejectWhenAborted } from '../infrastructure/network/reject-when-aborted.js';
import type {
  BrowserAnswer,
  BrowserProcessOptions,
  BrowserRequest,
  BrowserStarted,
} from './browser-process-messages.js';
import { killBrowser } from './launch-browser.js';

/** A browser, and the process that works with its pages. */
export interface AgentBrowser {
  readonly isRunning: boolean;
  /** One question at a time. Fails when the process ends before it has answered. */
  ask(request: BrowserRequest): Promise<BrowserAnswer>;
  /** Settles when its processes and its profile are gone. */
  end(): Promise<void>;
}

const endTimeoutMs = 5_000;
/** Pages can send whatever they like. It may take this process along, but not the machine. */
const mostMemory = '--max-old-space-size=1024';
const foldersInUse = new Set<string>();

/** Where the browsers of agents keep their profiles for as long as they run. */
export const agentBrowserFolder = (artifactRoot: string): string => join(artifactRoot, 'pi-agent', 'browsers');

/** Why agents have no browser on this machine, if that is so. */
export function missingBrowserReason(): string | undefined {
  try {
    chooseBrowser();
    return undefined;
  } catch (error) {
    return (error as Error).message;
  }
}

/** The channel that the user has named, or the browser that the windows use. */
function chooseBrowser(): LaunchOptions {
  const channel = process.env.AMBREL_BROWSER_CHANNEL?.trim();
  if (channel) return { channel };
  try {
    return { executablePath: findBrowser() };
  } catch (cause) {
    const advice = 'install Chrome or Edge, or specify a channel with AMBREL_BROWSER_CHANNEL';
    throw new Error(`The Agent could not start a browser; ${advice}`, { cause });
  }
}

export interface AgentBrowserOptions extends Pick<BrowserProcessOptions, 'locale' | 'isEverythingLocal'> {
  /** A folder below it holds the profile for as long as the browser runs. */
  root: string;
  signal: AbortSignal;
}

/** A new browser without any history. */
export async function startAgentBrowser({ root, signal, ...options }: AgentBrowserOptions): Promise<AgentBrowser> {
  const browser = chooseBrowser();
  mkdirSync(root, { recursive: true });
  const folder = mkdtempSync(join(root, 'browser-'));
  foldersInUse.add(folder);
  const entry = fileURLToPath(new URL('./browser-process.ts', import.meta.url));
  const child = fork(entry, [JSON.stringify({ folder, browser, ...options } satisfies BrowserProcessOptions)], {
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    execArgv: [mostMemory],
    // On Windows it would else open a console. The types do not know this option.
    ...({ windowsHide: true } as object),
  });
  let started: BrowserStarted | undefined;
  const end = async () => {
    await endProcess(child, started?.pid);
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    foldersInUse.delete(folder);
  };
  const errors = collectErrors(child);
  try {
    const starting = nextMessage<BrowserStarted>(child, 'The browser could not be started; the log says why');
    started = await rejectWhenAborted(
      () => starting,
      signal,
      () => signal.reason,
    );
  } catch (failure) {
    await end();
    if (!signal.aborted) console.error('[Agent browser] The browser did not start', errors());
    throw failure;
  }
  return {
    get isRunning() {
      return child.connected;
    },
    async ask(request) {
      const answer = nextMessage<BrowserAnswer>(child, 'The browser has ended unexpectedly. Open the page again');
      child.send(request);
      return answer;
    },
    end,
  };
}

/** Removes the profiles of browsers that were killed together with everything that looked after them. */
export async function clearAbandonedBrowsers(root: string): Promise<void> {
  const folders = readFolder(root).map((name) => join(root, name));
  const abandoned = folders.filter((folder) => !foldersInUse.has(folder));
  await Promise.all(abandoned.map((folder) => rm(folder, { recursive: true, force: true, maxRetries: 5 })));
}

/** The last that the process has written. */
function collectErrors(child: ChildProcess): () => string {
  let output = '';
  child.stderr?.setEncoding('utf8').on('data', (chunk: string) => {
    output = (output + chunk).slice(-4_000);
  });
  return () => output;
}

/** What the process says next, unless it ends first. */
async function nextMessage<T>(child: ChildProcess, failure: string): Promise<T> {
  const over = new AbortController();
  const { signal } = over;
  const ended = once(child, 'close', { signal }).then(() => {
    throw new Error(failure);
  });
  try {
    const [message] = await Promise.race([once(child, 'message', { signal }), ended]);
    return message as T;
  } finally {
    over.abort();
  }
}

/** Ends the process, which ends its browser once nobody holds the channel to it. */
async function endProcess(child: ChildProcess, browserPid?: number): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  const exited = once(child, 'exit');
  const timer = setTimeout(() => {
    child.kill('SIGKILL');
    if (browserPid !== undefined) killBrowser(browserPid);
  }, endTimeoutMs);
  if (child.connected) child.disconnect();
  await exited;
  clearTimeout(timer);
}

function readFolder(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // no agent has used a browser yet
  }
}
