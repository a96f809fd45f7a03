import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PreviewBrowser } from '../../testing/preview-browser.js';

const browser = new PreviewBrowser();
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

/** Cards take a while on a busy machine. */
const inTime = { timeout: 20_000 };

const readView = (page: Page) =>
  page.locator('.react-flow__viewport').evaluate((view) => {
    const { a: zoom, e: x, f: y } = new DOMMatrix(getComputedStyle(view).transform);
    return { zoom, x, y };
  });

const drawn = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));

async function openWhole(scene: string): Promise<Page> {
  const page = await browser.openCanvas(scene);
  // The view goes there at once.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  await drawn(page);
  return page;
}

test('each click selects the card under the pointer, and the view stays where it is', async () => {
  const page = await openWhole('vevavi-tens');
  const before = await readView(page);
  const cards = await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').all();
  for (const card of cards.slice(0, 12)) {
    const { x, y, width, height } = (await card.boundingBox())!;
    await page.mouse.click(x + width / 2, y + height / 2);
    await expect.poll(() => card.getAttribute('class'), inTime).toContain('selected');
    // Its bar is there by the next click.
    await drawn(page);
  }
  expect(await readView(page)).toEqual(before);
  await page.close();
});

test('fingers that double their distance on a touchpad double the zoom', async () => {
  const page = await openWhole('vevavi');
  const { zoom } = await readView(page);
  await page.mouse.move(600, 400);
  await page.keyboard.down('Control');
  for (let step = 0; step < 10; step += 1) await page.mouse.wheel(0, -10 * Math.LN2);
  await expect.poll(async () => (await readView(page)).zoom / zoom, inTime).toBeCloseTo(2, 1);
  await page.close();
});
