/*
 * Times how long the stars of six materials take to change after a click, in a long library and in
 * a short one. Both are opened from the same built page and scrolled to their end and back first,
 * so that the long one carries all that it has loaded. The clock runs inside the page, which
 * leaves the hovering and the calls from Playwright out of the sum.
 */
import type { Page } from 'playwright-core';
import type { Benchmark } from './benchmark.js';
import { BuiltPages } from './built-pages/built-pages.js';

const pages = new BuiltPages();
let large: Page;
let small: Page;

async function openLibrary(scene: string): Promise<Page> {
  const page = await pages.open(`renderer/testing/preview.html?window=main&scene=${scene}`, {
    width: 1_480,
    height: 940,
  });
  await page.click('.project__open');
  await page.click('[data-diagnostic-action=open-material-library]');
  await page.waitForSelector('.material');
  // Who has scrolled past all of them and is back at the beginning.
  await page.evaluate(async () => {
    const scroller = document.querySelector('.materials')!;
    // Scrolls down screen by screen, then waits 100 ms and compares heights. If the list has grown
    // meanwhile, it goes on from there; an unchanged height means that the end is reached.
    for (let height = 0; height !== scroller.scrollHeight; ) {
      height = scroller.scrollHeight;
      // The pixel of tolerance is for fractional scroll positions, with which the sum can stay
      // just below the height.
      for (; scroller.scrollTop + scroller.clientHeight < height - 1; await new Promise(requestAnimationFrame)) {
        scroller.scrollTop += scroller.clientHeight;
      }
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    scroller.scrollTop = 0;
    await new Promise((resolve) => setTimeout(resolve, 100));
  });
  return page;
}

/** Presses the stars of several pictures, and waits for each until it shows. */
async function timeOfStars(page: Page): Promise<number> {
  await page.bringToFront();
  let time = 0;
  for (let index = 0; index < 6; index += 1) {
    await page.hover(`.material[data-index="${index}"]`);
    time += await page.evaluate(async () => {
      // Looks the button up anew at each use, since drawing the page again may replace the
      // element.
      const star = () => document.querySelector<HTMLButtonElement>('.material__actions [aria-pressed]')!;
      const before = star().getAttribute('aria-pressed');
      const start = performance.now();
      // A click on a disabled button does nothing, so the wait for it counts as part of the time.
      while (star().disabled) await new Promise(requestAnimationFrame);
      star().click();
      // Waits for a change and not for a certain value: a later round presses the same six stars
      // and turns them back.
      while (star().getAttribute('aria-pressed') === before) await new Promise(requestAnimationFrame);
      return performance.now() - start;
    });
  }
  return time;
}

export default {
  name: 'stars in a library of 2,500 materials that were all scrolled past, beside one of 50',
  target: 1.5,
  async prepare() {
    await pages.build('renderer', 'testing/preview.html');
    large = await openLibrary('long-library');
    small = await openLibrary('short-library');
  },
  subject: () => timeOfStars(large),
  baseline: () => timeOfStars(small),
  dispose: () => pages.close(),
} satisfies Benchmark;
