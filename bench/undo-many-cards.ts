import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { type LocalServices, startLocalServices } from '../packages/local-services/index.js';
import { freePort } from '../platform/free-port.js';
import { createWorkspaceStore } from '../runtime/store/store.js';
import '../renderer/app/bridge/ambrel-desktop.js';
import type { Benchmark } from './benchmark.js';
import { startApplication } from './fixtures/start-application.js';

const cardCount = 5_000;
const movedCount = 500;
const columns = 100;

let folder: string;
let services: LocalServices;
let application: { host: ChildProcess; browser: Browser; page: Page } | undefined;
let sessionId: string;

export default {
  name: 'undo a move of 500 among 5,000 cards until it is drawn, against the move until it is stored',
  target: 1.5,

  async prepare() {
    folder = mkdtempSync(join(tmpdir(), 'ambrel-undo-'));
    services = await startLocalServices({ anyPort: true });
    // The first start makes the folders for the data.
    await start();
    await end();
    sessionId = addProject();
    const page = await start();
    await page.getByRole('button', { name: 'Sign in to Ambrel' }).first().click();
    await page.getByRole('button', { name: 'Film' }).first().click();
    await page.locator('.react-flow__node').first().waitFor();
  },

  /** Takes the time from the key to the frame that shows the first card back in its place. */
  subject: () =>
    page().evaluate(
      () =>
        new Promise<number>((resolve) => {
          const place = () => document.querySelector<HTMLElement>('[data-id="card-0"]')?.style.transform;
          const moved = place();
          const begin = performance.now();
          const look = () =>
            requestAnimationFrame(() => {
              if (place() === moved) look();
              // The next frame begins once this one is drawn.
              else requestAnimationFrame(() => resolve(performance.now() - begin));
            });
          const key = { key: 'z', code: 'KeyZ', ctrlKey: true, bubbles: true, cancelable: true };
          document.body.dispatchEvent(new KeyboardEvent('keydown', key));
          look();
        }),
    ),

  /** What the page sends when the cards are let go of. */
  async baseline() {
    const time = await page().evaluate(
      async ({ sessionId, positions }) => {
        const begin = performance.now();
        const answer = await window.ambrelDesktop!.invoke({ type: 'vevavi.nodes.move', sessionId, positions });
        if (!answer.ok) throw new Error(JSON.stringify(answer.failure));
        return performance.now() - begin;
      },
      { sessionId, positions: Array.from({ length: movedCount }, (_, card) => placeOf(card, 40)) },
    );
    await page().locator('[data-id="card-0"][style*="translate(40px, 40px)"]').waitFor();
    return time;
  },

  async dispose() {
    await end();
    await services.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  },
} satisfies Benchmark;

function page(): Page {
  if (!application) throw new Error('The application does not run');
  return application.page;
}

async function start(): Promise<Page> {
  const port = await freePort();
  const host = startApplication(folder, services.addresses, port);
  while (host.exitCode === null) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined);
    const pages = browser?.contexts().flatMap((context) => context.pages()) ?? [];
    const page = pages.find((candidate) => candidate.url().includes('/dist/index.html'));
    if (browser && page) {
      application = { host, browser, page };
      await page.getByRole('button').first().waitFor();
      return page;
    }
    await browser?.close();
    await delay(50);
  }
  throw new Error(`The application ended with code ${host.exitCode}`);
}

async function end(): Promise<void> {
  if (!application) return;
  const { host, browser, page } = application;
  const ended = once(host, 'exit');
  await page.close();
  await ended;
  await browser.close();
  application = undefined;
}

/** Answers the id of its conversation. */
function addProject(): string {
  const databasePath = join(folder, 'data', 'state', 'workspace.sqlite');
  if (!existsSync(databasePath)) throw new Error('The workspace database is elsewhere now');
  const store = createWorkspaceStore(databasePath, { managedProjectsRoot: join(folder, 'Projects') });
  const { workspaceCreation, vevaviDocuments, unitOfWork } = store.services;
  const { sessionId, vevaviId } = workspaceCreation.createManagedProject('Film');
  unitOfWork.run(() => {
    for (let card = 0; card < cardCount; card += 1) {
      const { nodeId, x, y } = placeOf(card, 0);
      const data = { eyebrow: 'NOTE', title: `Card ${card}`, description: 'A red sailing boat on a lake at dawn' };
      vevaviDocuments.insertNode({ id: nodeId, vevaviId, kind: 'instruction', x, y, data });
    }
    vevaviDocuments.writeView(vevaviId, { background: 'dots', viewport: { x: 100, y: 100, zoom: 0.8 } });
  });
  store.close();
  return sessionId;
}

function placeOf(card: number, shift: number): { nodeId: string; x: number; y: number } {
  return { nodeId: `card-${card}`, x: (card % columns) * 400 + shift, y: Math.floor(card / columns) * 300 + shift };
}
