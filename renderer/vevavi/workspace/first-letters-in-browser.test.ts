/*
 * Sends real key strokes through a browser to sample canvases and checks where the characters
 * land: in the text editor, in the prompt of a card, in the composer, or with the canvas, where
 * bare letters are orders. One browser serves the whole run, and each test opens a page of its own
 * in it and closes that at the end. New cards come from the menu by way of choose, and what takes
 * time to appear is waited for or polled rather than read at once.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PreviewBrowser } from '../../testing/preview-browser.js';

const browser = new PreviewBrowser();
// The start of a browser gets up to 60 seconds here, far beyond the usual limit of a hook.
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

/** Cards and their editors take a while on a busy machine. */
const inTime = { timeout: 20_000 };

/**
 * Returns right after the click on the menu item, without waiting for the editor of the new card.
 * Tests that type next therefore cover the gap before that editor is there.
 */
async function choose(page: Page, kind: string) {
  await page.getByRole('button', { name: 'New node' }).click();
  await page.getByRole('menuitem', { name: kind }).click();
}

test('what is typed from the choice of a new card on stands there, also by an input method', async () => {
  const page = await browser.openCanvas('vevavi');
  const text = page.locator('.text-editor textarea');
  const prompt = page.locator('.generation-bar [contenteditable]');

  // The handle points at a live array inside the page. The observer looks at each change of the
  // tree, so even a generation bar that shows for a moment while the text card opens is caught,
  // which a look at the end would miss.
  const passing = await page.evaluateHandle(() => {
    const found: Element[] = [];
    const look = () => found.push(...document.querySelectorAll('.generation-bar'));
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
    return found;
  });
  await choose(page, 'Text');
  await page.keyboard.type('very good view', { delay: 20 });
  await expect.poll(() => text.inputValue(), inTime).toBe('very good view');
  expect(await passing.evaluate(({ length }) => length)).toBe(0);
  // Undo takes back what was typed without a pause, not a single letter.
  await page.waitForTimeout(800);
  await page.keyboard.type(' here', { delay: 20 });
  // The pause above splits the typing in two. The first undo takes back the five characters of "
  // here", the second the whole of "very good view".
  for (const left of ['very good view', '']) {
    await page.keyboard.press('Control+z');
    expect(await text.inputValue()).toBe(left);
  }
  await page.keyboard.press('Control+y');
  await page.keyboard.press('Escape');
  await text.waitFor({ state: 'detached' });

  await choose(page, 'Image');
  await page.keyboard.type('view\nof a ', { delay: 20 });
  const session = await page.context().newCDPSession(page);
  // The composition begins before the prompt is known to be there, as with a user who types on at
  // once. The letters "hai" stand provisionally until insertText puts the final character in their
  // place.
  await session.send('Input.imeSetComposition', { text: 'hai', selectionStart: 3, selectionEnd: 3 });
  await prompt.waitFor();
  await session.send('Input.insertText', { text: '海' });
  await expect.poll(() => prompt.innerText(), inTime).toContain('view\nof a 海');
  await page.keyboard.type('!');
  await expect.poll(() => prompt.innerText(), inTime).toContain('海!');
  // None of it was a key of the canvas.
  expect(await page.getByRole('button', { name: 'Select nodes' }).count()).toBe(1);
  await page.close();
});

test('one Escape ends a new text', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  const [text, prompt, card] = [
    page.locator('.text-editor'),
    page.locator('.generation-bar'),
    page.locator('.react-flow__node.selected'),
  ];
  // One press has to do both: the editor goes, and the prompt ends up folded instead of open. A
  // second Escape would hide a prompt that had opened in between.
  const endWriting = async () => {
    await text.waitFor(inTime);
    await page.keyboard.press('Escape');
    await text.waitFor({ state: 'detached' });
    await page.locator('.folded-prompt').waitFor();
    expect(await prompt.count()).toBe(0);
  };
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  await choose(page, 'Text');
  await endWriting();
  await card.dblclick();
  await endWriting();
  await card.click();
  await prompt.waitFor();
  await page.close();
});

test('what is typed at a card that is not open is no order to the canvas, and the space bar opens it after a pause', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  const cards = page.locator('.react-flow__node');
  const text = page.locator('.text-editor textarea');
  await cards.filter({ hasText: 'Brief' }).first().click();
  // Number and texts are taken before typing, so that a card that is made, removed or changed by a
  // stray letter shows up in the comparison.
  const [count, before] = [await cards.count(), await cards.allInnerTexts()];
  // The text holds a digit, spaces, a line break and the letter v, and Backspace follows: keys
  // that could order something at a selected card. The spaces in the middle of typing must not
  // open the card either.
  await page.keyboard.type('3 very good boats\nto', { delay: 20 });
  await page.keyboard.press('Backspace');
  await page.waitForTimeout(1_100);
  expect([await cards.count(), await cards.allInnerTexts()]).toEqual([count, before]);
  expect(await text.count()).toBe(0);
  expect(await page.getByRole('button', { name: 'Select nodes' }).count()).toBe(1);
  await page.keyboard.press(' ');
  await text.waitFor();
  await page.close();
});

test('whoever chooses something at a prompt goes on writing there, and gives no orders to the canvas', async () => {
  const page = await browser.openCanvas('vevavi');
  const composer = page.getByRole('textbox', { name: 'Describe the task' });
  await composer.click();
  await page.getByRole('button', { name: /^Agent execution mode/ }).click();
  await page.getByRole('option').last().click();
  await page.keyboard.type('very ');
  await page.getByRole('button', { name: 'Open Skills' }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /^Close/ })
    .first()
    .click();
  await page.keyboard.type('good ');
  expect(await composer.innerText()).toContain('very good');
  await page.getByRole('button', { name: 'New conversation' }).last().click();
  await page.keyboard.type('view');
  expect((await composer.innerText()).trim()).toBe('view');

  await choose(page, 'Image');
  const prompt = page.locator('.generation-bar [contenteditable]');
  await page.locator('.generation-bar [contenteditable]:focus').waitFor();
  await page.locator('.generation-bar__choices button').first().click();
  await page.locator('.picker > header button').click();
  await page.keyboard.type('over the sea');
  await expect.poll(() => prompt.innerText(), inTime).toContain('over the sea');

  const remove = page.getByRole('button', { name: /^Remove the reference/ });
  // Takes the first card that fits the selector, be it a menu item of the picker or a card on the
  // canvas, and waits until the reference can be removed again.
  const take = async (choice: string) => {
    await page.getByRole('button', { name: 'Use another card of the canvas as a reference' }).click();
    await page.locator(choice).first().click();
    await remove.waitFor();
  };
  const cards = page.locator('.react-flow__node');
  const count = await cards.count();
  await take('.picker .menu__item');
  await page.keyboard.type(', calm');
  await remove.click();
  await remove.waitFor({ state: 'detached' });
  await page.keyboard.type(' and blue');
  await take('.react-flow__node:has(img)');
  await remove.press('Enter');
  await remove.waitFor({ state: 'detached' });
  // Backspace takes one letter of "ss", not the card. With the pieces typed before, the prompt
  // then reads "over the sea, calm and blues".
  await page.keyboard.type('ss');
  await page.keyboard.press('Backspace');
  await expect.poll(() => prompt.innerText(), inTime).toContain('over the sea, calm and blues');
  await take('.picker .menu__item');
  // The second reference is taken by hand, since take waits for a single remove button and
  // playwright refuses to wait on a locator that fits two.
  await page.getByRole('button', { name: 'Use another card of the canvas as a reference' }).click();
  await page.locator('.picker .menu__item').first().click();
  const reference = page.locator('.reference-chips li').nth(1);
  // The chip is dropped on itself, 32 pixels further on. The order stays the same, but the drag
  // could have taken the keyboard away from the prompt.
  await reference.dragTo(reference, { sourcePosition: { x: 8, y: 8 }, targetPosition: { x: 40, y: 8 } });
  await page.keyboard.type('!');
  await expect.poll(() => prompt.innerText(), inTime).toContain('blues!');
  expect(await cards.count()).toBe(count);
  await page.close();
});

test('whoever comes to a prompt that is written already goes on at its end', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  const press = (selector: string, hasText?: string) => page.locator(selector, { hasText }).first().click();
  await press('.react-flow__node', 'Brief');
  await press('.folded-prompt');
  await page.keyboard.type('!');
  await expect.poll(() => page.locator('.generation-bar textarea').inputValue(), inTime).toBe('What it is about!');
  // An open prompt may lie over the next card.
  await page.keyboard.press('Escape');

  await press('.react-flow__node', 'Steam rises');
  await press('.generation-bar__choices button');
  await press('.picker > header button');
  await page.keyboard.type('!');
  const prompt = page.locator('.generation-bar [contenteditable]');
  // The dot before the exclamation mark belongs to the prompt, so the pattern holds only if the
  // new character went to the very end.
  await expect.poll(() => prompt.innerText(), inTime).toMatch(/^Steam rises .* window\.!$/);
  await page.close();
});
