/*
 * Zooms into a canvas in a real browser until the bar of an order folds to a button, then measures
 * its width while hovered, pressed and closed again. One browser serves the tests here and is
 * closed after them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PreviewBrowser } from '../../testing/preview-browser.js';

const browser = new PreviewBrowser();
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

test('an order whose bar has no room at the card is a mark also under a resting pointer, and opens when pressed', async () => {
  const page = await browser.openCanvas('vevavi-generating-runs', { width: 1_200, height: 500 });
  const card = page.locator('.react-flow__node', { hasText: 'The ferry comes in.' });
  await card.click();
  await page.locator('.node-bar .bar--status').waitFor();
  // So large that nothing fits beside it. The view may have been placed only after the click.
  await card.hover();
  await page.keyboard.down('Control');
  await page.mouse.wheel(0, -1_000);
  const status = page.locator('.node-bar.is-folded .bar--status');
  // The folded class appears once the zoom has taken effect, so Control is released only after
  // this wait.
  await status.waitFor();
  await page.keyboard.up('Control');
  const width = async () => (await status.boundingBox())!.width;
  await status.hover();
  // The button is at most 28 wide.
  expect(await width()).toBeLessThan(30);
  await status.click();
  expect(await width()).toBeGreaterThan(150);
  await page.keyboard.press('Escape');
  expect(await width()).toBeLessThan(30);
  await page.close();
});
