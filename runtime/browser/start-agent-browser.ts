import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Browser, LaunchOptions } from 'playwright-core';
import { findBrowser } from '../../packages/desktop-shell/browser/find-browser.js';
import type { StartedBrowser } from './browser-process.js';

export interface AgentBrowser {
  connection: Browser;
  /** Settles when its processes and its profile are gone. */
  end(): Promise<void>;
}

const connectTimeoutMs = 5_000;
const endTimeoutMs = 5_000;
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

/** A new browser without any history. Its profile lies in a folder below `root` for as long as it runs. */
export async function startAgentBrowser(root: string, signal: AbortSignal): Promise<AgentBrowser> {
  const browser = chooseBrowser();
  mkdirSync(root, { recursive: true });
  const folder = mkdtempSync(join(root, 'browser-'));
  foldersInUse.add(folder);
  const entry = fileURLToPath(new URL('./browser-process.ts', import.meta.url));
  const child = fork(entry, [folder, JSON.stringify(browser)], { stdio: ['ignore', 'ignore', 'pipe', 'ipc'] });
  let started: StartedBrowser | undefined;
  const end = async () => {
    await endProcess(child, started?.pid);
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    foldersInUse.delete(folder);
  };
  try {
    const [{ chromium }, announcement] = await Promise.all([import('playwright-core'), announced(child, signal)]);
    started = announcement;
    return { connection: await chromium.connect(started.endpoint, { timeout: connectTimeoutMs }), end };
  } catch (failure) {
    await end();
    throw failure;
  }
}

/** Removes the profiles of browsers that were killed together with everything that looked after them. */
export async function clearAbandonedBrowsers(root: string): Promise<void> {
  const folders = readFolder(root).map((name) => join(root, name));
  const abandoned = folders.filter((folder) => !foldersInUse.has(folder));
  await Promise.all(abandoned.map((folder) => rm(folder, { recursive: true, force: true, maxRetries: 5 })));
}

/** What the process says once the browser runs. */
function announced(child: ChildProcess, signal: AbortSignal): Promise<StartedBrowser> {
  return new Promise((resolve, reject) => {
    const output: string[] = [];
    child.stderr?.setEncoding('utf8').on('data', (chunk: string) => output.push(chunk));
    child.once('message', (started) => resolve(started as StartedBrowser));
    child.once('error', reject);
    child.once('close', () => {
      console.error('[Agent browser] The browser did not start', output.join('').slice(-4_000));
      reject(new Error('The browser could not be started; the log of the application says why'));
    });
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
    if (signal.aborted) reject(signal.reason);
  });
}

/** It ends its browser once nobody holds the channel to it. */
async function endProcess(child: ChildProcess, browserPid?: number): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  const exited = once(child, 'exit');
  const timer = setTimeout(() => {
    child.kill('SIGKILL');
    if (browserPid !== undefined) killGroup(browserPid);
  }, endTimeoutMs);
  if (child.connected) child.disconnect();
  await exited;
  clearTimeout(timer);
}

function killGroup(pid: number): void {
  try {
    process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL');
  } catch {
    // It has gone by itself.
  }
}

function readFolder(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // no agent has used a browser yet
  }
}
