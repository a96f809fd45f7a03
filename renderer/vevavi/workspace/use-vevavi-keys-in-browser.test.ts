/*
 * Presses keys at a focused card in a real browser and reads from its open prompt what they wrote.
 * The steps build on one another: the text one of them leaves is what the next writes on, and
 * Delete comes last because it takes the card away.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PreviewBrowser } from '../../testing/preview-browser.js';

const browser = new PreviewBrowser();
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

/** Cards and their editors take a while on a busy machine. */
const inTime = { timeout: 20_000 };

test('keys that are pressed at a card write in its open prompt, and a held space bar moves the view', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  const { keyboard, mouse } = page;
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  const cards = page.locator('.react-flow__node');
  const card = cards.filter({ hasText: 'Steam rises' }).first();
  const prompt = page.locator('.generation-bar [contenteditable]');
  const count = await cards.count();
  const atCard = async (act: () => Promise<unknown>, ending: RegExp) => {
    await card.focus();
    await act();
    await expect.poll(() => prompt.innerText(), inTime).toMatch(ending);
  };
  await card.click();
  await prompt.waitFor();

  await atCard(() => keyboard.press('Backspace'), / window$/);
  await atCard(() => keyboard.type(' at', { delay: 20 }), / window at$/);
  // The 6 goes down while the space bar is still held. The space has to be written before it, and
  // letting go of the bar must not add a second one: " at" becomes " at 6".
  const quickly = async () => {
    await keyboard.down('Space');
    await keyboard.down('6');
    await keyboard.up('Space');
  };
  await atCard(quickly, / window at 6$/);
  // The arrow moves the caret in the prompt and not the card, so the 1 lands before the 6.
  await atCard(() => keyboard.press('ArrowLeft').then(() => keyboard.type('1')), / window at 16$/);

  const view = () => page.locator('.react-flow__viewport').getAttribute('style');
  const before = await view();
  const stage = (await page.locator('.stage').boundingBox())!;
  const pan = async () => {
    await mouse.move(stage.x + 40, stage.y + 200);
    await keyboard.down('Space');
    await mouse.down();
    await mouse.move(stage.x + 90, stage.y + 220, { steps: 5 });
    await mouse.up();
    await keyboard.up('Space');
  };
  // The same ending as before shows that a space bar held for a drag writes nothing.
  await atCard(pan, / window at 16$/);
  expect(await view()).not.toBe(before);
  expect(await cards.count()).toBe(count);
  await card.focus();
  // Backspace went to the written prompt above, but Delete means the card even while the prompt is
  // open.
  await keyboard.press('Delete');
  await expect.poll(() => cards.count(), inTime).toBe(count - 1);
  await page.close();
});
