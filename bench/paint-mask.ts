/*
 * Counts the animation frames that the mask painter gets through during two seconds of one stroke,
 * on a page with 300 strokes and on a page with one. `prepare` opens both pages in one browser and
 * they stay open, with nothing here that removes the measured strokes between rounds. The answer
 * is a count and not a time, so more is better, hence `atLeast`.
 */
import type { Page } from 'playwright-core';
import { PreviewBrowser } from '../renderer/testing/preview-browser.js';
import type { Benchmark } from './benchmark.js';

const browser = new PreviewBrowser();
let after300: Page;
let after1: Page;

/** The painter over a picture of 4,096 × 4,096 pixels, with as many strokes. */
async function openPainter(strokes: number): Promise<Page> {
  const page = await browser.openCanvas('vevavi-large-picture');
  const card = page.locator('.react-flow__node').first();
  await card.evaluate((element) => {
    const event = { bubbles: true, cancelable: true, clientX: 400, clientY: 200 };
    element.dispatchEvent(new MouseEvent('contextmenu', event));
  });
  await page.getByRole('menuitem', { name: 'Mask editing' }).click();
  const surface = page.getByLabel('Mask drawing area');
  const { x, y, width, height } = (await surface.boundingBox())!;
  for (let stroke = 0; stroke < strokes; stroke += 1) {
    // Strokes start evenly spread down the left side. Of 300 on a height of 600, the first starts
    // 1 pixel below the top and the second 3.
    const top = y + (height * (stroke + 0.5)) / strokes;
    await page.mouse.move(x + 10, top);
    await page.mouse.down();
    // Each ends at the mirrored height, so they all cross in the middle: one from 1 below the top
    // ends 1 above the bottom. A single stroke is level.
    await page.mouse.move(x + width - 10, y + height - (top - y), { steps: 3 });
    await page.mouse.up();
  }
  return page;
}

/** Paints one long stroke for two seconds, with a new point in each frame. Answers how many there were. */
async function framesOfStroke(page: Page): Promise<number> {
  await page.bringToFront();
  // Coming to the front is work of its own, and more where much is painted.
  await page.waitForTimeout(500);
  const surface = page.getByLabel('Mask drawing area');
  const { x, y, width, height } = (await surface.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  // The real mouse begins and ends the stroke; the moves between are dispatched inside the page,
  // without a trip to the driver for each.
  await page.mouse.down();
  const frames = await surface.evaluate(async (canvas) => {
    const { left, top, width, height } = canvas.getBoundingClientRect();
    const start = performance.now();
    let frames = 0;
    for (let now = start; now - start < 2_000; frames += 1) {
      // One pass waits for one frame, so slow drawing lowers the count.
      now = await new Promise<number>(requestAnimationFrame);
      // The factor 1.3 below lets the path wander instead of retracing one ellipse, and 0.4 keeps
      // it between 10% and 90% of the surface.
      const turn = (now - start) / 60;
      const place = {
        clientX: left + width * (0.5 + 0.4 * Math.cos(turn)),
        clientY: top + height * (0.5 + 0.4 * Math.sin(turn * 1.3)),
      };
      canvas.dispatchEvent(new PointerEvent('pointermove', { bubbles: true, ...place }));
    }
    return frames;
  });
  await page.mouse.up();
  return frames;
}

export default {
  name: 'Frames while painting a mask of 4,096 × 4,096 pixels after 300 strokes against after one',
  target: 0.9,
  atLeast: true,
  async prepare() {
    await browser.start();
    after300 = await openPainter(300);
    after1 = await openPainter(1);
  },
  subject: () => framesOfStroke(after300),
  baseline: () => framesOfStroke(after1),
  dispose: () => browser.close(),
} satisfies Benchmark;
