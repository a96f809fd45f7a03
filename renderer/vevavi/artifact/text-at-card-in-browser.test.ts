/*
 * Drives the text editor of a card in a real browser and measures what is on the screen. The tests
 * share one browser, started before the first and closed after the last, but each opens a canvas
 * page of its own and closes it at the end. They mostly follow the same path: show the whole
 * canvas, double click a card, write, and compare the boxes of editor, card and conversation.
 * Boxes are read again after each change, since an earlier one no longer tells where things are.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PreviewBrowser } from '../../testing/preview-browser.js';
import { overlaps } from '../rules/rectangles.js';

const browser = new PreviewBrowser();
// Starting may take up to a minute, which is more than a hook gets by default.
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

test('a text is written beside its card, which stays in sight, and a press elsewhere closes the editor', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  const card = page.locator('.react-flow__node').filter({ hasText: 'Brief' }).first();
  const editor = page.getByRole('dialog');
  const field = editor.getByRole('textbox');
  // Measured anew at each call, because the editor grows with its text. The fixed pair can be
  // spread into the two arguments of overlaps.
  const boxes = async () => [(await card.boundingBox())!, (await editor.boundingBox())!] as const;

  await card.dblclick();
  await field.waitFor();
  expect(overlaps(...(await boxes()))).toBe(false);
  const veil = page.locator('.viewer-veil');
  // This computed colour is fully transparent: the veil lies over the canvas without dimming it.
  expect(await veil.evaluate((element) => getComputedStyle(element).backgroundColor)).toBe('rgba(0, 0, 0, 0)');
  // However much is written, neither the card nor the text is hidden.
  await page.keyboard.press('Control+End');
  await page.keyboard.type('\nAnd more'.repeat(30));
  expect(overlaps(...(await boxes()))).toBe(false);
  const [, { y, height }] = await boxes();
  expect([y >= 0, y + height <= page.viewportSize()!.height]).toEqual([true, true]);

  await editor.getByRole('button', { name: 'Maximize the viewer' }).click();
  // Polled, as the new size need not be there right after the click.
  await expect.poll(async () => (await editor.boundingBox())!.width).toBe(page.viewportSize()!.width - 24);
  // The next keys go on with the text.
  await page.keyboard.type('## Large');
  // Reads the value of a text area, or the text content where the field has no value.
  expect(await field.evaluate((text: HTMLTextAreaElement) => text.value || text.textContent)).toContain('## Large');
  await editor.getByRole('button', { name: 'Restore the viewer size' }).click();
  // Longer than a double click takes.
  await page.waitForTimeout(500);
  // Whoever looks elsewhere on the canvas goes on writing.
  await page.getByRole('button', { name: 'Zoom out' }).click();
  const before = await card.boundingBox();
  await page.mouse.move(400, 100);
  // Dragging with the middle button moves the canvas. The changed box of the card proves that it
  // did, before the typing shows that the field still has the keys.
  await page.mouse.down({ button: 'middle' });
  await page.mouse.move(430, 130, { steps: 3 });
  await page.mouse.up({ button: 'middle' });
  expect(await card.boundingBox()).not.toEqual(before);
  await page.keyboard.type('## Later');
  expect(await field.evaluate((text: HTMLTextAreaElement) => text.value || text.textContent)).toContain('## Later');
  await page.mouse.click(3, 3);
  await editor.waitFor({ state: 'detached' });
  await page.close();
});

test('undo in a text takes back one phrase after the other, and leads to where it was', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  await page.locator('.react-flow__node').filter({ hasText: 'Brief' }).first().dblclick();
  const field = page.getByRole('dialog').getByRole('textbox');
  const { keyboard } = page;
  // The caret is read along with the text, because undo has to bring back both.
  const seen = () => field.evaluate((text: HTMLTextAreaElement) => [text.value, text.selectionStart]);
  // Presses one key at a time and notes the state after each, so that the steps between are
  // checked and not only the last.
  const walk = async (...keys: string[]) => {
    const all: unknown[] = [];
    for (const key of keys) {
      await keyboard.press(key);
      all.push(await seen());
    }
    return all;
  };
  // With everything selected, the first letter typed replaces the old text.
  await field.press('Control+a');
  await keyboard.type('One.\nTwo.');
  // Longer than between two letters.
  await page.waitForTimeout(800);
  await keyboard.type(' Three.');
  await keyboard.press('Control+Home');
  await page.waitForTimeout(800);
  await keyboard.type('- ');
  await keyboard.press('Control+End');
  // The first undo removes the dash and puts the caret at 0, where it was typed, although
  // Control+End had moved it since. The second removes " Three." and leaves 9, the length of
  // "One.\nTwo.". The third stops at 5, behind the line break, so a new line begins a new phrase
  // even without a pause.
  const steps = [
    ['One.\nTwo. Three.', 0],
    ['One.\nTwo.', 9],
    ['One.\n', 5],
  ];
  expect(await walk('Control+z', 'Control+z', 'Control+z')).toEqual(steps);
  // Both redo shortcuts walk the same steps forward. The caret ends behind what came back: 9, then
  // 9 + 7 = 16, then 2 after the dash.
  expect(await walk('Control+y', 'Control+Shift+z', 'Control+y')).toEqual([
    ['One.\nTwo.', 9],
    ['One.\nTwo. Three.', 16],
    ['- One.\nTwo. Three.', 2],
  ]);
  await page.close();
});

test('also among many cards, a text is written on the canvas with all its buttons in sight, until it is saved', async () => {
  const page = await browser.openCanvas('vevavi-tens');
  // Its parts are measured one after the other.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  await page.locator('[data-zooming]').waitFor({ state: 'detached' });
  const editor = page.getByRole('dialog');
  const texts = await page.locator('.react-flow__node').filter({ hasText: 'Keep the glaze' }).all();
  const conversation = (await page.locator('.agent-panel').boundingBox())!;
  // Without this the loop would pass on an empty list.
  expect(texts.length).toBeGreaterThan(4);
  for (const [index, card] of texts.entries()) {
    await card.dblclick();
    const field = editor.getByRole('textbox');
    await field.waitFor();
    const place = (await editor.boundingBox())!;
    // The index stands on both sides only so that a failure names the card.
    expect([index, overlaps(place, conversation), overlaps(place, (await card.boundingBox())!)]).toEqual([
      index,
      false,
      false,
    ]);
    await page.keyboard.press('Control+End');
    // Goes in as one input and not key by key, which keeps the loop short. The text is added at
    // the end, so the card still matches the filter by which the later ones are found.
    await page.keyboard.insertText('\nAnd more'.repeat(9));
    const [head, text, foot] = await Promise.all(
      [editor.locator('header'), field, editor.locator('footer')].map(async (part) => (await part.boundingBox())!),
    );
    expect(text!.height).toBeGreaterThan(66);
    // Header, field and footer must follow one another downwards without covering each other, or
    // buttons would be hidden.
    expect(text!.y).toBeGreaterThanOrEqual(head!.y + head!.height);
    expect(foot!.y).toBeGreaterThanOrEqual(text!.y + text!.height);
    await page.keyboard.press('Control+Enter');
    await editor.waitFor({ state: 'detached' });
    // Once saved, the focus is back on the card or on something in it.
    expect(await card.evaluate((element) => element.contains(document.activeElement))).toBe(true);
  }
  await page.close();
});

test('a long text is written in a narrower editor where a wide one would lie over the conversation', async () => {
  const page = await browser.openCanvas('vevavi-cards', { width: 1_340, height: 800 });
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  await page.locator('[data-zooming]').waitFor({ state: 'detached' });
  const conversation = (await page.locator('.agent-panel').boundingBox())!;
  const card = page.locator('.react-flow__node').filter({ hasText: 'Brief' }).first();
  await card.dblclick();
  const editor = page.getByRole('dialog');
  await page.keyboard.press('Control+End');
  await page.keyboard.type('\nAnd more'.repeat(30));
  // Saved and opened again, because the size is chosen on opening and then kept. Only the second
  // opening starts from the long text.
  await page.keyboard.press('Control+Enter');
  await editor.waitFor({ state: 'detached' });
  await card.dblclick();
  await editor.getByRole('textbox').waitFor();
  const place = (await editor.boundingBox())!;
  expect(overlaps(place, conversation)).toBe(false);
  await page.close();
});

test('a text goes along with its card while the canvas is moved, and leaves a card to be taken hold of', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  const cards = page.locator('.react-flow__node');
  const editor = page.getByRole('dialog');
  await cards.filter({ hasText: 'Brief' }).first().dblclick();
  await editor.getByRole('textbox').waitFor();
  // Longer than a double click takes.
  await page.waitForTimeout(600);
  const edges = (await editor.boundingBox())!;
  // Finds a card whose centre is really hit by the pointer, so that neither the editor nor another
  // card lies over it. The card being written is left out.
  const free = await cards.evaluateAll((all) => {
    const isFree = (card: Element) => {
      const { x, y, width, height } = card.getBoundingClientRect();
      return card.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    };
    return all.findIndex((card) => isFree(card) && !card.textContent?.includes('Brief'));
  });
  const middle = async () => {
    const { x, y, width, height } = (await cards.nth(free).boundingBox())!;
    return { x: x + width / 2, y: y + height / 2 };
  };
  const before = await middle();
  await page.mouse.move(before.x, before.y);
  await page.mouse.wheel(0, 30);
  await expect.poll(async () => (await middle()).y).toBeCloseTo(before.y - 30, 0);
  // The whole box is compared: only y may change, so the editor keeps its size and its distance
  // while the canvas moves.
  expect(await editor.boundingBox()).toEqual({ ...edges, y: edges.y - 30 });
  // Also where the text has come under the pointer.
  await page.mouse.move(edges.x + 20, edges.y);
  await page.mouse.wheel(0, 30);
  await expect.poll(async () => (await editor.boundingBox())!.y).toBeCloseTo(edges.y - 60, 0);

  // The second turn of the wheel has moved the cards again, so the earlier centre would miss.
  const { x, y } = await middle();
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 40, y + 20, { steps: 5 });
  await page.mouse.up();
  await editor.waitFor({ state: 'detached' });
  // The drag that closed the editor also moved the card by its full 40 pixels.
  expect((await middle()).x).toBeCloseTo(x + 40, 0);
  await page.close();
});
