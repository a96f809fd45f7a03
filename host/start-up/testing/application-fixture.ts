import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { expect, onTestFinished, vi } from 'vitest';
import { freePort } from '../../../platform/free-port.js';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import type { AmbrelDesktop } from '../../../shared/contracts/desktop.js';
import { applicationProcesses, killProcess } from './application-processes.js';

declare const ambrelDesktop: AmbrelDesktop;

const program = fileURLToPath(new URL('./start-application.ts', import.meta.url));
const runtime = new URL('./fake-workspace-runtime.ts', import.meta.url).href;
const waiting = { timeout: 30_000, interval: 50 };

export interface TestApplication {
  folder: string;
  start(): { process: ChildProcess; ended: Promise<unknown[]>; errorText(): string };
  /** The page of a window, once there is one: the main window's, or that of another kind. */
  page(kind?: 'settings' | 'upgrade'): Promise<Page>;
  /** Everything that was started for this application and still runs. */
  processes(title?: string): number[];
  /** The host has ended, and its browser; the last helpers of that one need a moment longer. */
  ended(): Promise<void>;
}

/** A folder as the build leaves it, with an empty page and a runtime that does as told. */
export async function createTestApplication(): Promise<TestApplication> {
  const folder = temporaryFolder();
  const port = await freePort();
  for (const name of ['dist', 'out/runtime']) mkdirSync(join(folder, name), { recursive: true });
  writeFileSync(join(folder, 'package.json'), '{ "type": "module" }');
  writeFileSync(join(folder, 'dist', 'index.html'), '<!doctype html><title>Page</title>');
  writeFileSync(join(folder, 'out', 'runtime', 'index.js'), `import ${JSON.stringify(runtime)};`);
  const outDir = join(folder, 'out', 'host');
  await build({ configFile: 'tools/bridge.config.ts', logLevel: 'error', build: { outDir } });

  const processes = (title = '') => applicationProcesses(folder, title);
  onTestFinished(async () => {
    for (const id of processes()) killProcess(id);
    await vi.waitFor(() => {
      if (processes().length) throw new Error('Some processes of the test do not end');
    }, waiting);
  });

  return {
    folder,
    processes,
    ended: () => vi.waitFor(() => expect(processes()).toEqual([]), 5_000),
    start() {
      const env = { ...process.env, AMBREL_STAGE: 'dev', AMBREL_USER_DATA_PATH: join(folder, 'data'), LANG: 'en_US' };
      const child = spawn(process.execPath, [program, folder, String(port)], { env });
      let text = '';
      child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
        text += chunk;
      });
      return { process: child, ended: once(child, 'close'), errorText: () => text };
    },
    page: (kind) =>
      vi.waitFor(async () => {
        const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
        onTestFinished(() => browser.close());
        const pages = browser.contexts().flatMap((context) => context.pages());
        const page = pages.find((candidate) => windowKind(candidate.url()) === kind);
        if (!page) throw new Error(`There is no ${kind ?? 'main'} window`);
        await page.waitForLoadState();
        await page.evaluate(() => ambrelDesktop.getAppInfo()); // from then on the host knows that it has loaded
        return page;
      }, waiting),
  };
}

function windowKind(address: string): string | undefined {
  const { pathname, searchParams } = new URL(address);
  return pathname.endsWith('/dist/index.html') ? (searchParams.get('window') ?? undefined) : 'none of ours';
}
