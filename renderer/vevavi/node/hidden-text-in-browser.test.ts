/*
 * Checks in a browser how a card behaves when its height does not suit its text, since both tests
 * depend on real layout and style sheets. One browser is started before the tests and shared; each
 * test opens a page of the same canvas and closes it at its end. The first works a card with the
 * mouse, the second measures bare markup put into the canvas.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PreviewBrowser } from '../../testing/preview-browser.js';

const browser = new PreviewBrowser();
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

test('a card that is too low for its text says so, and shows all of it at a press', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  // Heights are read in screen pixels, so a zoom still running would change them between two
  // readings.
  await page.locator('[data-zooming]').waitFor({ state: 'detached' });
  const card = page.locator('.react-flow__node').filter({ hasText: 'Brief' }).first();
  const mark = card.getByTitle('Show all of the text');
  const height = async () => (await card.boundingBox())!.height;
  // Positive values make the card higher, negative ones lower. The box is read anew at each call,
  // because the corner has moved since the last one.
  const drawCorner = async (lower: number) => {
    const { x, y, width, height } = (await card.boundingBox())!;
    await page.mouse.move(x + width, y + height);
    await page.mouse.down();
    await page.mouse.move(x + width, y + height + lower, { steps: 5 });
    await page.mouse.up();
  };
  await card.click();
  const whole = await height();
  await drawCorner(40);
  await expect.poll(height).toBeGreaterThan(whole + 30);
  expect(await mark.isVisible()).toBe(false);
  await drawCorner(-whole);
  await mark.waitFor();
  expect(await height()).toBeLessThan(whole);
  await mark.click();
  await mark.waitFor({ state: 'hidden' });
  expect(Math.abs((await height()) - whole)).toBeLessThan(12);
  await page.close();
});

test('a card that is too low for two lines with their padding shows both', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  const shown = await page.evaluate(() => {
    const place = document.createElement('div');
    place.innerHTML = `<div class="creative-node creative-node--instruction is-user-sized">
      <div class="creative-node__text"><p>One</p><p>Two</p></div></div>`;
    document.querySelector('.react-flow__viewport')!.append(place);
    // Text that does not fit shows as extra width, hence the comparison of widths. From 48 on, 8
    // pixels more height move the first line down by 4: the text stays in the middle.
    return [47, 48, 56, 64].map((height) => {
      place.style.cssText = `width: 160px; height: ${height}px`;
      const { scrollWidth, clientWidth } = place.querySelector('.creative-node__text')!;
      const { y } = place.querySelector('p')!.getBoundingClientRect();
      return scrollWidth > clientWidth ? 'cut' : Math.round(y - place.getBoundingClientRect().y);
    });
  });
  expect(shown).toEqual(['cut', 4, 8, 12]);
  await page.close();
});
