/*
 * Drives the panel in a real browser, with each page opened on a canvas that is prepared under a
 * name such as 'talk'. One browser serves the whole suite, while the tests open and close their
 * own pages, so drafts and scrolling do not carry over. Results are read back from the document:
 * `written` gives the composer's content and `view` the place of the scroller. `answer` lets a
 * reply grow by pushing events into the fake desktop that the page exposes as `preview`. What is
 * drawn later is awaited by frames, polling or conditions before it is measured.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { PreviewBrowser } from '../../testing/preview-browser.js';

// What only a real browser does: input methods, the clipboard, the caret beside a chip, and a view that scrolls.

const browser = new PreviewBrowser();
// Starting a browser can take longer than a hook is normally given, so this one has a minute.
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

/** What the composer holds, with each chip as its token in braces. */
const written = (page: Page) =>
  page.evaluate(() => {
    // Text nodes give their text and elements their token. An element without a token would appear
    // as '{undefined}' and make the comparison fail.
    const parts = [...(document.querySelector('.composer__editor')?.childNodes ?? [])].map((part) =>
      part instanceof HTMLElement ? `{${part.dataset.composerToken}}` : part.textContent,
    );
    // Zero-width spaces are invisible and no part of what the user wrote, so they are left out.
    return parts.join('').replaceAll('\u200b', '');
  });

test('chips, line breaks and words of an input method are written, deleted and undone', async () => {
  const page = await browser.openCanvas('talk');
  const { keyboard } = page;
  await page.click('.composer__editor');
  await keyboard.type('On @morn');
  await keyboard.press('Enter');
  await keyboard.type('now');
  await keyboard.press('Shift+Enter');
  // Enter took the suggestion instead of sending, and a space was put behind the chip: 'now' was
  // typed without one.
  expect(await written(page)).toBe('On {\u2063reference:morning\u2063} now\n');
  // Five presses take away the line break, the three letters of 'now' and the space, which leaves
  // the caret right behind the chip.
  for (let count = 0; count < 5; count += 1) await keyboard.press('Backspace');
  expect(await written(page)).toBe('On {\u2063reference:morning\u2063}');
  // The chip goes as a whole with one press, and undo brings it back as a whole.
  await keyboard.press('Backspace');
  expect(await written(page)).toBe('On ');
  await keyboard.press('Control+z');
  expect(await written(page)).toBe('On {\u2063reference:morning\u2063}');

  await keyboard.press('Control+a');
  await keyboard.press('Delete');
  // Playwright's keyboard cannot compose words, so the steps of an input method are sent over the
  // DevTools protocol.
  const input = await page.context().newCDPSession(page);
  // The caret stands at the end of the nine characters that are being composed.
  await input.send('Input.imeSetComposition', { text: 'qing chen', selectionStart: 9, selectionEnd: 9 });
  // Key code 229 marks a key that the input method handles itself. This Enter confirms the word
  // and must not send the message.
  await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
  await input.send('Input.insertText', { text: '清晨' });
  await keyboard.type('!');
  expect(await written(page)).toBe('清晨!');

  // Undo in another field means that one, although the browser asks here.
  await page.evaluate(() => document.body.appendChild(document.createElement('textarea')).focus());
  // The focus is in the new field, so the composer has to keep its text.
  await keyboard.press('Control+z');
  expect(await written(page)).toBe('清晨!');
  await page.close();
});

test('who answers a question by keys goes on in the composer; a click leaves the keys to the canvas', async () => {
  const isWriting = (page: Page) =>
    page.evaluate(async () => {
      // The focus may move only after the answer has been drawn, so a few frames pass before it is
      // read.
      for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame);
      return document.activeElement?.matches('.composer__editor');
    });
  const byKeys = await browser.openCanvas('talk-approval');
  // `press` focuses the button and uses the key, so it matches `:focus-visible`, by which the
  // workspace decides to move the focus on.
  await byKeys.getByRole('button', { name: 'Just this once' }).press('Enter');
  expect(await isWriting(byKeys)).toBe(true);
  await byKeys.close();

  const byMouse = await browser.openCanvas('talk-approval');
  await byMouse.getByRole('button', { name: 'Just this once' }).click();
  // A button that was clicked does not match `:focus-visible`, so the composer is not given the
  // focus.
  expect(await isWriting(byMouse)).toBe(false);
  await byMouse.close();
});

test('who drops a file on the conversation writes the message next', async () => {
  const page = await browser.openCanvas('talk');
  // The event carries a file and no 'text/plain', which is the case in which the panel turns to
  // the composer.
  const drop = (where: string) =>
    page.locator(where).evaluate((element) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(['a'], 'boat.jpg', { type: 'image/jpeg' }));
      element.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
    });
  await drop('.agent-panel__timeline');
  // Nothing was clicked before, so the words arrive only if the drop itself gave the composer the
  // focus.
  await page.keyboard.type('Paint that');
  expect(await written(page)).toBe('Paint that');
  // Puts the caret at the beginning. The second drop hits the composer while it has the focus and
  // must leave the caret there; 'Now ' lands in front only if it does.
  await page.keyboard.press('Home');
  await drop('.composer__editor');
  await page.keyboard.type('Now ');
  expect(await written(page)).toBe('Now Paint that');
  await page.close();
});

test('a long command is allowed only by somebody who has had all of it in view', async () => {
  // The window is low, so that the command does not fit into the view at once.
  const page = await browser.openCanvas('talk-long-question', { width: 1_200, height: 600 });
  const yes = page.getByRole('button', { name: 'Just this once' });
  await yes.scrollIntoViewIfNeeded();
  expect(await yes.isDisabled()).toBe(true);
  // Refusing needs no reading, so this button works from the start.
  expect(await page.getByRole('button', { name: 'Not now' }).isEnabled()).toBe(true);
  const readOn = page.getByRole('button', { name: 'Read all of it' });
  await readOn.click();
  const command = page.locator('.decision > .code');
  // Nothing pulls the reader away from it.
  await expect.poll(() => command.evaluate((element) => element.getBoundingClientRect().top)).toBeGreaterThan(0);
  // Jumping to the end passes over the middle, and the yes must stay locked.
  await page.keyboard.press('End');
  await yes.scrollIntoViewIfNeeded();
  expect(await yes.isDisabled()).toBe(true);
  await readOn.click();
  // Pages through the command until the button to read on is gone. The limit of nine ends the loop
  // if that never happens.
  for (let count = 0; count < 9 && (await readOn.isVisible()); count += 1) {
    await page.waitForTimeout(300);
    await page.keyboard.press('PageDown');
  }
  // `click` waits until the button is enabled, so this line is the check that the yes has been
  // unlocked.
  await yes.click();
  await page.close();
});

test('who presses a chip writes on beside it', async () => {
  const page = await browser.openCanvas('talk');
  const { keyboard } = page;
  await page.click('.composer__editor');
  await keyboard.type('@morn');
  await keyboard.press('Enter');
  const chip = page.locator('.composer__editor [data-composer-token]');
  // The width is needed to hit the right end of the chip, since a click is placed from the top
  // left corner.
  const width = (await chip.boundingBox())?.width ?? 0;
  // Four pixels from the right edge sets the caret behind the chip, four from the left edge in
  // front of it.
  await chip.click({ position: { x: width - 4, y: 8 } });
  await keyboard.type('b');
  await chip.click({ position: { x: 4, y: 8 } });
  await keyboard.type('a');
  // The space at the end was added when the chip was chosen; 'b' stands between the two.
  expect(await written(page)).toBe('a{\u2063reference:morning\u2063}b ');
  // A double click selects the chip, so the next character replaces it and leaves its neighbours
  // alone.
  await chip.dblclick();
  await keyboard.type('-');
  expect(await written(page)).toBe('a-b ');
  await page.close();
});

test('the line that is written stays in sight', async () => {
  const page = await browser.openCanvas('talk');
  const editor = page.locator('.composer__editor');
  // Compares the caret with the visible box of the editor and allows a pixel for rounding. A caret
  // without height has no place that could be measured, and counts as not in sight.
  const isCaretInSight = () =>
    editor.evaluate((element) => {
      const caret = getSelection()!.getRangeAt(0).getBoundingClientRect();
      const view = element.getBoundingClientRect();
      return caret.height > 0 && caret.top >= view.top - 1 && caret.bottom <= view.bottom + 1;
    });
  await editor.click();
  await editor.evaluate((element) => {
    const clipboardData = new DataTransfer();
    // Sixty lines are far more than the composer shows, so it has to scroll to the caret.
    clipboardData.setData('text/plain', 'A line\n'.repeat(60));
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  expect(await isCaretInSight()).toBe(true);
  await page.keyboard.press('Shift+Enter');
  expect(await isCaretInSight()).toBe(true);
  // Moves the caret away from the end, so that the next break is made in the middle of the text.
  for (let line = 0; line < 30; line += 1) await page.keyboard.press('ArrowUp');
  const before = await editor.evaluate(({ scrollTop }) => scrollTop);
  await page.keyboard.press('Shift+Enter');
  expect(await isCaretInSight()).toBe(true);
  // The view may move by about a line but not leap, say to the end of the text.
  expect(await editor.evaluate(({ scrollTop }) => scrollTop)).toBeLessThan(before + 40);
  await page.close();
});

test('beside a model with a long name every word below the text can be read', async () => {
  const page = await browser.openCanvas('talk');
  const choose = (name: string) => page.getByRole('option', { name }).click();
  await page.getByRole('button', { name: 'Model:' }).click();
  // The choice has two steps, the model and then its thinking level; the name of the button below
  // joins both.
  await choose('DeepSeek V4 Flash');
  await choose('High');
  const model = page.getByRole('button', { name: 'Model: DeepSeek V4 Flash · High' });
  // Content wider than its box is cut off, so equal widths mean that the whole label can be read.
  const isWhole = (label: HTMLElement) => label.scrollWidth <= label.clientWidth;
  expect(await model.locator('.cut').evaluate(isWhole)).toBe(true);
  expect(await page.getByRole('button', { name: 'Agent execution mode' }).locator('.cut').evaluate(isWhole)).toBe(true);
  await page.close();
});

test('a copied message is pasted with its cards, and a page without its markup', async () => {
  const page = await browser.openCanvas('talk-chinese');
  // Selects the whole text of the message, with the chip in it, as a user would before copying.
  await page.locator('.turn--user .turn__text').evaluate((message) => getSelection()?.selectAllChildren(message));
  await page.keyboard.press('Control+c');
  await page.click('.composer__editor');
  await page.keyboard.press('Control+v');
  // Only the beginning is compared: it shows that the card was pasted as a chip and not as its
  // title.
  expect(await written(page)).toMatch(/^把\{\u2063reference:jar\u2063\}放进三个春季上新的场景/);

  await page.keyboard.press('Control+a');
  await page.locator('.composer__editor').evaluate((editor) => {
    const clipboardData = new DataTransfer();
    // If the picture were put into the page as markup, its handler would set the title to '1'. The
    // title 'Preview' below shows that it did not run.
    clipboardData.setData('text/html', '<h1>Tea</h1><img src=x onerror="document.title=1"><p>for <b>two</b></p>');
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  // The heading and the paragraph become lines of their own, and the bold word stays within its
  // line.
  expect([await written(page), await page.title()]).toEqual(['Tea\nfor two', 'Preview']);
  await page.close();
});

test('the conversation stays where it is while cards are marked, whatever is written', async () => {
  const page = await browser.openCanvas('talk', { width: 1_000, height: 800 });
  const { keyboard } = page;
  // The upper edges of the user's messages and of the composer: if the list of cards took up room,
  // one of them would move.
  const places = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('.turn--user, .composer')].map((element) => element.getBoundingClientRect().top),
    );
  const mark = async (areAll: boolean) => {
    // A click on the empty canvas clears the selection, so each measurement starts without cards.
    await page.locator('.react-flow__pane').click({ position: { x: 4, y: 300 } });
    if (areAll) await keyboard.press('Control+a');
    // Waits until the list of cards has come or gone, so that no state in between is measured.
    await page.waitForSelector('.composer__references', { state: areAll ? 'visible' : 'detached' });
    return places();
  };
  // From an empty composer to one with more lines than it can show, since its height may react
  // differently in each case.
  for (const text of ['', 'One line', 'Two\nlines', 'Four\nlines\nof\ntext', 'More\n'.repeat(20)]) {
    await page.click('.composer__editor');
    await keyboard.press('Control+a');
    await keyboard.press('Delete');
    await keyboard.insertText(text);
    const before = await mark(false);
    // The text is part of the comparison only so that a failure names its case.
    expect([text, await mark(true)]).toEqual([text, before]);
  }
  await page.close();
});

/** How far the conversation is scrolled from its beginning and from its end. */
const view = (page: Page) =>
  page.locator('.agent-panel__timeline').evaluate((element) => ({
    top: Math.round(element.scrollTop),
    toEnd: Math.round(element.scrollHeight - element.scrollTop - element.clientHeight),
  }));

/** An answer of so many lines, word by word, until it stands there. */
const answer = (page: Page, id: string, lines: number) =>
  page.evaluate(
    async ([id, lines]) => {
      const { preview } = window as unknown as { preview: FakeAmbrelDesktop };
      const createdAt = new Date().toISOString();
      // Each event holds the whole answer so far, not just the new line. With `lines` at 3, one,
      // two and three lines are pushed, and only the last is 'completed'.
      for (let line = 1; line <= lines; line += 1) {
        // The id stays the same, so one entry grows instead of several being added.
        const activity = { id, kind: 'assistant', status: line < lines ? 'running' : 'completed' } as const;
        const content = Array.from({ length: line }, (_, index) => `Line ${index}`).join('\n\n');
        preview.push({
          type: 'agent.activity',
          sessionId: 'session-1',
          runId: 'run-1',
          activity: { ...activity, content, createdAt, updatedAt: new Date().toISOString() },
        });
        // Lets the page draw between two events, as it would with a real answer.
        await new Promise(requestAnimationFrame);
      }
      for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame);
    },
    [id, lines] as const,
  );

test('the view follows an answer until the user scrolls up, and older entries come without a jump', async () => {
  const page = await browser.openCanvas('talk-thousands');
  await page.waitForSelector('.timeline');
  await answer(page, 'first', 40);
  expect((await view(page)).toEnd).toBe(0);
  // As the browser does by itself, where what is drawn anew is short for a moment, such as a question that is answered.
  await page.click('.agent-panel__timeline');
  // Moves the view by script, without wheel or key. That must not count as the user leaving, so
  // the next answer brings it back to the end.
  await page.locator('.agent-panel__timeline').evaluate((timeline) => {
    timeline.scrollTop -= 400;
  });
  await answer(page, 'next', 2);
  expect((await view(page)).toEnd).toBe(0);

  // The wheel acts on what lies under the mouse.
  await page.hover('.agent-panel__timeline');
  // On a touchpad, in small steps and while the answer grows.
  const growing = answer(page, 'growing', 60);
  // Twelve steps of 12 pixels are 144 in all. The distance must come out larger, because the
  // answer grows on below while the view stays.
  for (let step = 0; step < 12; step += 1) await page.mouse.wheel(0, -12);
  await growing;
  expect((await view(page)).toEnd).toBeGreaterThan(144);
  // Far more than there is to scroll, so it stops at the end.
  await page.mouse.wheel(0, 10_000);
  await page.waitForFunction(() => {
    const timeline = document.querySelector('.agent-panel__timeline')!;
    return timeline.scrollHeight - timeline.scrollTop - timeline.clientHeight < 1;
  });

  await page.mouse.wheel(0, -500);
  // Waits for the exact distance, so that `before` is not read while the view still moves.
  await page.waitForFunction(() => {
    const timeline = document.querySelector('.agent-panel__timeline')!;
    return timeline.scrollHeight - timeline.scrollTop - timeline.clientHeight === 500;
  });
  const before = await view(page);
  await answer(page, 'second', 40);
  const after = await view(page);
  // The upper edge has not moved, and all that came was added below: the distance to the end grew
  // by more than 500 pixels.
  expect([after.top, after.toEnd > before.toEnd + 500]).toEqual([before.top, true]);

  const places = await page.evaluate(async () => {
    const timeline = document.querySelector('.agent-panel__timeline')!;
    // The first entry with content serves as the mark by which a jump would show.
    const first = document.querySelector('.timeline > li:not(:empty)')!;
    const drawn = () => document.querySelectorAll('.timeline > li').length;
    const place = () => Math.round(first.getBoundingClientRect().top);
    const few = drawn();
    timeline.scrollTop = 0;
    // Measured after scrolling to the top but before the older entries are there, so only their
    // arrival can make a difference.
    const before = place();
    while (drawn() === few) await new Promise(requestAnimationFrame);
    for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame);
    return { few, before, after: place() };
  });
  // Shows that only a part was drawn at first; otherwise there would be no older entries to wait
  // for.
  expect(places.few).toBeLessThan(100);
  expect(places.after).toBe(places.before);
  await page.close();
});

test('what has been sent is in sight, whatever was dragged or scrolled before', async () => {
  const page = await browser.openCanvas('talk-thousands');
  await page.waitForSelector('.timeline');
  const { mouse, keyboard } = page;
  const card = (await page.locator('.react-flow__node').first().boundingBox())!;
  // Drags a card over the conversation and back to where it was.
  const carryCard = async () => {
    await mouse.move(card.x + 20, card.y + 40);
    await mouse.down();
    await mouse.move(1_300, 300, { steps: 4 });
    await mouse.move(card.x + 20, card.y + 40, { steps: 4 });
    await mouse.up();
  };
  // Begins in the conversation and lets go over the canvas, so the button is released outside the
  // scroller.
  const selectText = async () => {
    await mouse.move(1_300, 300);
    await mouse.down();
    await mouse.move(card.x + 20, card.y + 40, { steps: 4 });
    await mouse.up();
  };
  const scroll = async () => {
    await mouse.move(1_300, 300);
    await mouse.wheel(0, -500);
  };
  // The name of each case is also the id of its answer, so a new entry begins each time, and a
  // failure tells which case it was.
  for (const [name, before] of Object.entries({ carryCard, selectText, scroll })) {
    await page.click('.composer__editor');
    // The composer becomes lower when its four lines go, and the view of the conversation taller.
    for (let line = 0; line < 4; line += 1) {
      await keyboard.type('A text for the menu');
      await keyboard.press('Shift+Enter');
    }
    // Happens between writing and sending, so the view may have left the end by the time the
    // message goes.
    await before();
    // Pressing on the locator focuses the composer first, since dragging may have taken the focus
    // away.
    await page.locator('.composer__editor').press('Enter');
    await answer(page, name, 12);
    // A busy machine draws the last line a little later.
    await expect.poll(async () => [name, (await view(page)).toEnd]).toEqual([name, 0]);
  }
  await page.close();
});
