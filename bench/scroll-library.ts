/*
 * Counts the frames drawn while the library of 5,000 materials scrolls, against a bare grid with
 * as many pictures. `prepare` builds and opens both pages, and brings the library to its end once
 * so that all materials are loaded. The same function then scrolls either page for the same time,
 * which makes the two counts comparable. More frames are better here, so the target is a lower
 * bound.
 */
import type { Page } from 'playwright-core';
import type { Benchmark } from './benchmark.js';
import { BuiltPages } from './built-pages/built-pages.js';

const count = 5_000;
const sheet = { width: 900, height: 900 };
/** The width of the canvases, the conversation and the sources, which stand beside the pictures. */
const columns = 200 + 390 + 176 + 32;

const pages = new BuiltPages();
let library: Page;
let bare: Page;

async function openLibrary(): Promise<Page> {
  const path = 'renderer/testing/preview.html?window=main&scene=full-library';
  // The other columns take 798 pixels, so a window of 1,698 leaves the pictures the 900 that the
  // bare grid has.
  const page = await pages.open(path, { ...sheet, width: sheet.width + columns });
  await page.click('.project__open');
  await page.click('[data-diagnostic-action=open-material-library]');
  await page.waitForSelector('.material');
  // Who scrolls to the end gets all of it.
  await page.evaluate(async (last) => {
    const scroller = document.querySelector('.materials')!;
    // Jumps to the bottom once per frame, as the list may grow after each jump, until the picture
    // with index 4,999 exists. The scene must hold that many, or the loop does not end.
    while (!document.querySelector(`[data-index="${last}"]`)) {
      scroller.scrollTop = scroller.scrollHeight;
      await new Promise(requestAnimationFrame);
    }
  }, count - 1);
  return page;
}

/** Down and up again, as fast as somebody who looks for a picture. Answers how many frames were drawn meanwhile. */
async function framesOfScrolling(page: Page, selector: string): Promise<number> {
  // Both pages stay open, and a browser holds back the animation frames of a page in the
  // background.
  await page.bringToFront();
  return page.evaluate(async (scrollerSelector) => {
    const scroller = document.querySelector(scrollerSelector)!;
    // Starts a third of the way down, which leaves room to scroll in both directions.
    scroller.scrollTop = scroller.scrollHeight / 3;
    const turnMs = 1_200;
    let frames = 0;
    const start = performance.now();
    for (let last = start; last - start < 2 * turnMs; frames += 1) {
      const now = await new Promise<number>(requestAnimationFrame);
      const direction = now - start < turnMs ? 1 : -1;
      // Moves 3 pixels per millisecond, so a frame of 16 ms scrolls 48. After a long pause the
      // step is capped at 150 pixels, so that a slow page does not leap over its content.
      scroller.scrollTop += direction * 3 * Math.min(50, now - last);
      last = now;
    }
    return frames;
  }, selector);
}

export default {
  name: 'Frames of scrolling 5,000 materials against a bare grid of pictures',
  target: 0.9,
  atLeast: true,
  async prepare() {
    await pages.build('renderer', 'testing/preview.html');
    await pages.build('bench/library-frames-page', 'bare.html');
    library = await openLibrary();
    bare = await pages.open(`bench/library-frames-page/bare.html?materials=${count}`, sheet);
    await bare.waitForTimeout(1_000);
  },
  subject: () => framesOfScrolling(library, '.materials'),
  baseline: () => framesOfScrolling(bare, '#grid'),
  dispose: () => pages.close(),
} satisfies Benchmark;
