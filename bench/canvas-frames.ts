import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { build } from 'vite';
import { openBuiltPage, startBrowser } from '../renderer/testing/preview-browser.js';
import type { Benchmark } from './benchmark.js';

/** Between the two columns beside it the canvas of the window is as large as the bare page. */
const columns = 200 + 390;
const stage = { width: 850, height: 900 };

const site = mkdtempSync(join(tmpdir(), 'ambrel-canvas-frames-'));
let browser: Browser;
let vevavi: Page;
let bare: Page;

async function buildPage(root: string, page: string): Promise<void> {
  const outDir = join(site, root);
  const input = join(root, page);
  await build({
    root,
    configFile: 'tools/pages.config.ts',
    logLevel: 'error',
    build: { outDir, emptyOutDir: true, rolldownOptions: { input } },
  });
}

const openPage = (path: string, width: number) => openBuiltPage(browser, { site, path, viewport: { ...stage, width } });

/** Over the canvas, far out, back over it and in again, as with a touchpad. Answers how many frames were drawn. */
async function framesOfMove(page: Page): Promise<number> {
  await page.bringToFront();
  return page.evaluate(async () => {
    const pane = document.querySelector('.react-flow__pane');
    if (!pane) throw new Error('There is no graph view on the page');
    const { left, top, width, height } = pane.getBoundingClientRect();
    const middle = { clientX: left + width / 2, clientY: top + height / 2 };
    const wheel = (move: WheelEventInit) =>
      pane.dispatchEvent(new WheelEvent('wheel', { bubbles: true, cancelable: true, ...middle, ...move }));
    let frames = 0;
    const phase = (perMs: WheelEventInit) =>
      new Promise<void>((done) => {
        const start = performance.now();
        let last = start;
        const frame = (now: number) => {
          frames += 1;
          const elapsed = Math.min(50, now - last);
          last = now;
          const { deltaX = 0, deltaY = 0, ctrlKey } = perMs;
          wheel({ deltaX: deltaX * elapsed, deltaY: deltaY * elapsed, ctrlKey });
          if (now - start < 600) requestAnimationFrame(frame);
          else done();
        };
        requestAnimationFrame(frame);
      });
    await phase({ deltaX: -3, deltaY: -2 });
    await phase({ deltaY: 2.4, ctrlKey: true });
    await phase({ deltaX: 0.4, deltaY: 0.3 });
    await phase({ deltaY: -2.4, ctrlKey: true });
    return frames;
  });
}

export default {
  name: 'Frames of a canvas with 5,000 cards against the bare graph view',
  target: 0.9,
  atLeast: true,
  async prepare() {
    await buildPage('renderer', 'testing/preview.html');
    await buildPage('bench/canvas-frames-page', 'bare.html');
    browser = await startBrowser();
    vevavi = await openPage('renderer/testing/preview.html?window=main&scene=vevavi-thousands', stage.width + columns);
    await vevavi.click('.project__open');
    await vevavi.waitForSelector('.react-flow__node');
    await vevavi.waitForTimeout(1_000);
    const transform = await vevavi.evaluate(() => {
      const { e, f, a } = new DOMMatrix(getComputedStyle(document.querySelector('.react-flow__viewport')!).transform);
      return [e, f, a].join();
    });
    bare = await openPage(`bench/canvas-frames-page/bare.html?viewport=${transform}`, stage.width);
    await bare.waitForSelector('.react-flow__node');
    await bare.waitForTimeout(1_000);
  },
  subject: () => framesOfMove(vevavi),
  baseline: () => framesOfMove(bare),
  async dispose() {
    await browser?.close();
    rmSync(site, { recursive: true, force: true });
  },
} satisfies Benchmark;
