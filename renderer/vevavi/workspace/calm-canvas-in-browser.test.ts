/*
 * Drives the canvas in a real browser and checks that the view and the cards stay calm while
 * someone clicks, drags, zooms, undoes or writes. One browser serves the whole run, and a test
 * opens its own page in it with `openWhole`, which starts from a view that shows all cards. From
 * there the tests send real mouse and key input, measure boxes on the screen, and compare the view
 * before and after. What arrives with delay is polled; what must not happen is checked after some
 * frames or a fixed wait, since a poll would be content too early.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { PreviewBrowser } from '../../testing/preview-browser.js';
import { overlaps } from '../rules/rectangles.js';

/**
 * Shared by all tests, so no test may close it. Starting it gets a minute of its own, apart from
 * the time of the tests.
 */
const browser = new PreviewBrowser();
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

/** Cards take a while on a busy machine. */
const inTime = { timeout: 20_000 };

/**
 * Taken from the computed transform, so it is what is really shown. In the matrix `a` is the scale
 * and `e` and `f` are the shift in screen pixels: a drag by 50 pixels adds 50 to `x` at any zoom.
 */
const readView = (page: Page) =>
  page.locator('.react-flow__viewport').evaluate((view) => {
    const { a: zoom, e: x, f: y } = new DOMMatrix(getComputedStyle(view).transform);
    return { zoom, x, y };
  });

/**
 * The first callback still runs before its frame is painted. Only the second one proves that a
 * whole frame has gone by with the latest changes.
 */
const drawn = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));

/** Until then titles may be cut off at their right, and arrows lie elsewhere. */
const rests = (page: Page) => page.locator('[data-zooming]').waitFor({ state: 'detached' });

/**
 * Two frames are enough after the click only because reduced motion is set before it. The caller
 * has to close the page.
 */
async function openWhole(scene: string): Promise<Page> {
  const page = await browser.openCanvas(scene);
  // The view goes there at once.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  await drawn(page);
  return page;
}

/** The cards whose middle lies under something else. */
const covered = (page: Page) =>
  page.locator('.react-flow__node:not(.vevavi-group-flow-node)').evaluateAll((cards) =>
    cards.flatMap((card) => {
      const { x, y, width, height } = card.getBoundingClientRect();
      const top = document.elementFromPoint(x + width / 2, y + height / 2);
      // Outside the window `elementFromPoint` finds null, which no card contains, so a card out of
      // sight counts as covered too. The texts are returned so that a failure names the cards.
      return card.contains(top) ? [] : [card.textContent];
    }),
  );

test('whichever card is selected, each other one can be clicked next, and the view stays where it is', async () => {
  const page = await openWhole('vevavi-tens');
  const before = await readView(page);
  expect(await covered(page)).toEqual([]);
  const cards = await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').all();
  // Guards the test against passing for nothing: if no bar ever came up, nothing could cover a
  // card.
  let bars = 0;
  for (const card of cards.slice(0, 12)) {
    await card.click();
    await expect.poll(() => card.getAttribute('class'), inTime).toContain('selected');
    await drawn(page);
    bars += await page.locator('.node-bar').count();
    expect(await covered(page)).toEqual([]);
  }
  expect(bars).toBeGreaterThan(0);
  // Compared exactly, after up to twelve selections, so even a small shift for a single card would
  // show here.
  expect(await readView(page)).toEqual(before);
  await page.close();
});

test('a card without room for its tools has one button for them, which lies on no card', async () => {
  const page = await openWhole('vevavi-tens');
  const button = page.locator('.node-bar.is-folded .node-tools button:visible');
  // Selects one card after the other until one has a folded bar, and leaves that one selected. If
  // none has, the click below finds no button and the test fails.
  for (const card of await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').all()) {
    await card.click();
    await drawn(page);
    if (await button.count()) break;
  }
  await button.click();
  await expect.poll(() => page.getByRole('menuitem').count(), inTime).toBe(7);
  await page.keyboard.press('Escape');
  const { x, y, width, height } = (await button.boundingBox())!;
  // Asks for the whole stack of elements at the middle of the button. `elementFromPoint` would
  // give only the topmost, the button itself, and hide a card beneath it.
  const under = await page.evaluate(
    ([x, y]) => document.elementsFromPoint(x!, y!).filter((element) => element.matches('.creative-node')).length,
    [x + width / 2, y + height / 2],
  );
  expect(under).toBe(0);
  await page.close();
});

test('a card is taken hold of by the words of its title, not beside them', async () => {
  const page = await openWhole('vevavi');
  await rests(page);
  const hits = await page.locator('.creative-node__title').evaluateAll((titles) =>
    titles.flatMap((title) => {
      // Two points are probed at half height: 2 pixels inside the left end of the words, and 2
      // pixels inside the right end of the title. A title whose last child comes within 8 pixels
      // of that end has no empty part and is passed over.
      const { right, top, height } = title.getBoundingClientRect();
      const words = title.firstElementChild!.getBoundingClientRect();
      if (title.lastElementChild!.getBoundingClientRect().right > right - 8) return [];
      return [words.x + 2, right - 2].map((x) => title.contains(document.elementFromPoint(x, top + height / 2)));
    }),
  );
  // With no title left to probe, the comparison below would hold for an empty list.
  expect(hits.length).toBeGreaterThan(0);
  // The probes lie in pairs, so even places must hit the title and odd ones must miss it: two
  // titles give true, false, true, false.
  expect(hits).toEqual(hits.map((_, at) => at % 2 === 0));
  await page.close();
});

test('files land that are let go as soon as a card has come under them', async () => {
  const page = await openWhole('vevavi-cards');
  // The mouse of Playwright cannot bring files from outside the page, so the drag goes through the
  // DevTools protocol. The file carried is this test itself, which surely exists.
  const input = await page.context().newCDPSession(page);
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop', at: { x: number; y: number }) =>
    input.send('Input.dispatchDragEvent', {
      type,
      ...at,
      data: { items: [], files: [import.meta.filename], dragOperationsMask: 1 },
    });
  const { x, y, width, height } = (await page.locator('.react-flow__node:has(img)').first().boundingBox())!;
  // Not awaited here, as it settles only with the drop. The listener has to be there before the
  // drag begins.
  const drops = page.evaluate(
    () => new Promise((resolve) => addEventListener('drop', ({ target }) => resolve((target as Element).className))),
  );
  const pane = (await page.locator('.react-flow__pane').boundingBox())!;
  const free = { x: pane.x + pane.width - 20, y: pane.y + pane.height / 2 };
  await drag('dragEnter', free);
  await drag('dragOver', free);
  // No `dragOver` is sent at the card, so the drop itself is the first that the page hears of the
  // files being there.
  await drag('drop', { x: x + width / 2, y: y + height / 2 });
  // Without a drop the promise above would never settle. After three seconds this one wins the
  // race and the test fails with a clear answer.
  const nothing = new Promise((resolve) => setTimeout(() => resolve('nothing'), 3_000));
  expect(await Promise.race([drops, nothing])).not.toBe('nothing');
  await page.close();
});

test('a rubber band takes the cards that it touches, and a group only with its whole frame', async () => {
  const page = await openWhole('vevavi');
  const group = (await page.locator('.vevavi-group-flow-node').first().boundingBox())!;
  const member = (await page.locator('.react-flow__node.is-member').first().boundingBox())!;
  const selected = page.locator('.react-flow__node.selected');
  // Starts 6 pixels outside the upper left corner of the group, so that the press meets the ground
  // and draws a band instead of dragging the group.
  const drawTo = async (x: number, y: number) => {
    await page.mouse.move(group.x - 6, group.y - 6);
    await page.mouse.down();
    await page.mouse.move(x, y, { steps: 4 });
    await page.mouse.up();
  };
  // Ends 10 pixels inside the member: the band touches this card without enclosing it.
  await drawTo(member.x + 10, member.y + 10);
  await expect.poll(() => selected.count(), inTime).toBe(1);
  expect(await selected.getAttribute('class')).toContain('is-member');
  // Ends 4 pixels short of the right side of the frame. All members are touched, yet the frame is
  // not enclosed; the next band goes 4 pixels beyond it and takes the group.
  await drawTo(group.x + group.width - 4, group.y + group.height + 4);
  await expect.poll(() => page.locator('.is-member:not(.selected)').count(), inTime).toBe(0);
  expect(await page.locator('.vevavi-group-flow-node.selected').count()).toBe(0);
  await drawTo(group.x + group.width + 4, group.y + group.height + 4);
  await expect.poll(() => page.locator('.vevavi-group-flow-node.selected').count(), inTime).toBe(1);

  // A plain click brings the selection down to one card outside the group, so that the band with
  // Shift must add the member and make it two.
  await page.locator('.react-flow__node:not(.is-member, .vevavi-group-flow-node)').first().click();
  await expect.poll(() => selected.count(), inTime).toBe(1);
  await page.keyboard.down('Shift');
  await drawTo(member.x + 10, member.y + 10);
  await page.keyboard.up('Shift');
  await expect.poll(() => selected.count(), inTime).toBe(2);
  // The ground between them.
  await page.locator('.react-flow__nodesselection-rect').dispatchEvent('click');
  await expect.poll(() => selected.count(), inTime).toBe(0);
  await page.close();
});

test('several selected cards of a group move alone, also when they are pulled between them', async () => {
  const page = await openWhole('vevavi');
  const [group, first, second] = [
    page.locator('.vevavi-group-flow-node').first(),
    page.locator('.react-flow__node.is-member').first(),
    page.locator('.react-flow__node.is-member').nth(1),
  ];
  await first.click();
  await second.click({ modifiers: ['Shift'] });
  await page.locator('.selection-frame').first().waitFor();
  const [from, to] = [(await first.boundingBox())!, (await second.boundingBox())!];
  // React Flow writes the place of a node into its inline style. The same text afterwards means
  // that the group has not gone along.
  const place = await group.getAttribute('style');
  // Halfway between the right side of the first card and the left side of the second, so the press
  // meets neither of them.
  await page.mouse.move((from.x + from.width + to.x) / 2, from.y + 10);
  await page.mouse.down();
  await page.mouse.move((from.x + from.width + to.x) / 2, from.y + 30, { steps: 4 });
  await page.mouse.up();
  await expect.poll(async () => (await first.boundingBox())!.y - from.y, inTime).toBeCloseTo(20, 0);
  // Needs no poll: the first card has arrived, and both must have moved together. Zero digits
  // allow a difference of less than half a pixel.
  expect((await second.boundingBox())!.y - to.y).toBeCloseTo(20, 0);
  expect(await group.getAttribute('style')).toBe(place);
  expect(await page.locator('.react-flow__node.selected').count()).toBe(2);
  await page.close();
});

test('nothing comes under a pointer that goes over the name of a group, however far away the canvas is', async () => {
  const page = await openWhole('vevavi');
  // The steps add up, so the same probes run at three zooms, each farther away than the one
  // before.
  for (const _step of [1, 2, 3]) {
    await page.getByRole('button', { name: 'Zoom out' }).click();
    await drawn(page);
    await rests(page);
    // Parks the pointer far from the group, so that nothing shown on hover is there while the head
    // is measured.
    await page.mouse.move(5, 5);
    const { x, y, width, height } = (await page.locator('.group-head').first().boundingBox())!;
    for (const share of [0.1, 0.3, 0.5, 0.7]) {
      const point = [x + share * width, y + height / 2] as const;
      const isOnButton = () =>
        page.evaluate(([x, y]) => document.elementFromPoint(x, y)?.closest('button') != null, point);
      // Only a change counts. A point that lies on a button from the start may stay on it, but
      // none may slip under the pointer because of the hover.
      const before = await isOnButton();
      await page.mouse.move(...point);
      await drawn(page);
      expect(await isOnButton()).toBe(before);
      await page.mouse.move(5, 5);
    }
  }
  await page.close();
});

test('fingers that double their distance on a touchpad double the zoom', async () => {
  const page = await openWhole('vevavi');
  const { zoom } = await readView(page);
  await page.mouse.move(600, 400);
  // A browser reports a pinch on a touchpad as wheel events with the Control key set, which is
  // imitated here.
  await page.keyboard.down('Control');
  // Ten steps add up to -100 · ln 2, about -69.3. With a zoom factor of e^(-delta / 100) that
  // gives exactly 2.
  for (let step = 0; step < 10; step += 1) await page.mouse.wheel(0, -10 * Math.LN2);
  await expect.poll(async () => (await readView(page)).zoom / zoom, inTime).toBeCloseTo(2, 1);
  await page.close();
});

test.each(['card', 'bar', 'hand', 'tool', 'Split', 'Resize', 'message'])(
  'the held space bar moves the view, also from the bar of a card, and after a press on %s',
  async (pressed) => {
    const page = await openWhole('vevavi');
    const card = page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first();
    await card.click();
    const tools = page.getByRole('button', { name: 'More image tools' });
    if (pressed === 'hand') await page.keyboard.press('v');
    if (['Split', 'Resize'].includes(pressed)) await tools.click();
    // As the Tab key leads there.
    if (pressed === 'tool') await tools.focus();
    const field = page.locator('.tool-bar__fields :is(input, select)').first();
    const message = page.locator('.composer__editor');
    if (pressed === 'message') await message.click();
    // Names what should hold the focus in each case. Split and Resize have no entry and fall
    // through to the first field of their tool bar, which is opened just below from the menu.
    const focused = { card, bar: card, hand: card, tool: tools, message }[pressed] ?? field;
    if (focused === field) {
      await page.getByRole('menuitem', { name: pressed }).click();
      // It has the focus by itself.
      await page.locator('.tool-bar__fields :focus').waitFor();
    }
    const place = await card.getAttribute('style');
    const before = await readView(page);
    // Only for `bar` does the drag begin on the bar. In the other cases it begins on the card,
    // wherever the focus lies.
    const { x, y, width, height } = (await (pressed === 'bar' ? tools : card).boundingBox())!;
    await page.mouse.move(x + width / 2, y + height / 2);
    await page.keyboard.down(' ');
    // The press must wait for this. Before the pane is draggable it would take hold of the card
    // instead of the view.
    await page.locator('.react-flow__pane.draggable').waitFor();
    await page.mouse.down();
    await page.mouse.move(x + width / 2 + 50, y + height / 2 + 30, { steps: 4 });
    await page.mouse.up();
    await page.keyboard.up(' ');
    await expect.poll(() => readView(page), inTime).toEqual({ ...before, x: before.x + 50, y: before.y + 30 });
    // The view has moved and the card has not: its place on the canvas is unchanged, though it
    // lies elsewhere on the screen.
    expect(await card.getAttribute('style')).toBe(place);
    // Keys go on with it.
    expect(await focused.evaluate((element) => element === document.activeElement)).toBe(true);
    // A focused button is pressed by the space bar when the key is let go. A menu or dialog here
    // would mean that this still happened.
    expect(await page.getByRole('dialog').or(page.getByRole('menu')).count()).toBe(0);
    await page.close();
  },
);

test('the held space bar selects no card again that a click on the ground has left', async () => {
  const page = await openWhole('vevavi');
  await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first().click();
  const selected = page.locator('.react-flow__node.selected');
  const stage = (await page.locator('.stage').boundingBox())!;
  await page.mouse.move(stage.x + stage.width - 30, stage.y + stage.height / 2);
  await page.keyboard.down(' ');
  await page.locator('.react-flow__pane.draggable').waitFor();
  // Pressed and released on the spot, which is a click on the ground and clears the selection
  // although the space bar is held.
  await page.mouse.down();
  await page.mouse.up();
  await page.keyboard.up(' ');
  await expect.poll(() => selected.count(), inTime).toBe(0);
  // React Flow selects a focused node on the space key, so a card that had kept the focus would
  // come back here.
  await page.keyboard.press(' ');
  await drawn(page);
  expect(await selected.count()).toBe(0);
  await page.close();
});

test('the hand moves the view also where it takes hold of a card, and a click selects that', async () => {
  const page = await openWhole('vevavi');
  await page.getByRole('button', { name: 'Select nodes' }).click();
  const card = page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first();
  const [place, before] = [await card.getAttribute('style'), await readView(page)];
  const { x, y, width, height } = (await card.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + 50, y + height / 2 + 30, { steps: 4 });
  await page.mouse.up();
  await expect.poll(() => readView(page), inTime).toEqual({ ...before, x: before.x + 50, y: before.y + 30 });
  expect(await card.getAttribute('style')).toBe(place);
  await card.click();
  await expect.poll(() => card.getAttribute('class'), inTime).toContain('selected');

  // The arrow takes hold of cards again.
  await page.keyboard.press('v');
  // Measured anew, as the view has moved by 50 and 30 pixels since. Width and height still hold
  // because the zoom is the same.
  const now = (await card.boundingBox())!;
  await page.mouse.move(now.x + width / 2, now.y + height / 2);
  await page.mouse.down();
  await page.mouse.move(now.x + width / 2 + 50, now.y + height / 2 + 30, { steps: 4 });
  await page.mouse.up();
  await expect.poll(async () => (await card.boundingBox())!.x - now.x, inTime).toBeCloseTo(50, 0);
  await page.close();
});

test('the held space bar moves the view also right after a line was drawn', async () => {
  const page = await openWhole('vevavi');
  const [source, target] = await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').all();
  await source!.click();
  await source!.hover();
  await page.locator('.over-cards > .source > .card-handle__grip').dragTo(target!);
  await page.keyboard.down(' ');
  // This wait is the check itself: it runs out if the space bar does not reach the view after the
  // line was drawn.
  await page.locator('.react-flow__pane.draggable').waitFor();
  // A menu of the line's start would have taken the focus.
  expect(await source!.evaluate((card) => card === document.activeElement)).toBe(true);
  await page.keyboard.up(' ');
  await page.close();
});

test.each([0, 3])(
  'the line between two neighbours can be clicked, zoomed out %i times, and takes no drag',
  async (steps) => {
    const page = await openWhole('vevavi-tens');
    for (let step = 0; step < steps; step += 1) await page.getByRole('button', { name: 'Zoom out' }).click();
    await drawn(page);
    const [source, target] = await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').all();
    const [from, to] = [(await source!.boundingBox())!, (await target!.boundingBox())!];
    await source!.hover();
    // Midway between the facing sides and between the middles of both cards. With sides at 300 and
    // 400 that is x = 350.
    const middle = [(from.x + from.width + to.x) / 2, (from.y + from.height / 2 + to.y + to.height / 2) / 2] as const;
    await page.mouse.click(...middle);
    await expect.poll(() => page.locator('.react-flow__edge.selected').count(), inTime).toBe(1);
    // Whoever wants to write beside it gets the menu of the canvas.
    await page.mouse.click(...middle, { button: 'right' });
    await page.getByRole('menuitem', { name: 'Export canvas' }).waitFor();
    await page.keyboard.press('Escape');
    // The pointer has not moved since the right click, so this press begins on the line. A band
    // must come of it, which ends just below the target and so touches it.
    await page.mouse.down();
    await page.mouse.move(to.x + to.width / 2, to.y + to.height + 4, { steps: 4 });
    await expect.poll(() => page.locator('.react-flow__selection').count(), inTime).toBe(1);
    await page.mouse.up();
    await expect.poll(() => target!.getAttribute('class'), inTime).toContain('selected');
    await page.close();
  },
);

test('a line back to the left leaves the presses on all cards to these', async () => {
  const page = await openWhole('vevavi-tens');
  const cards = await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').all();
  // The line is drawn from the third card to the first and so has to get past the one between
  // them.
  const [target, between, source] = cards.slice(0, 3);
  const lines = page.locator('.react-flow__edge');
  const before = await lines.count();
  await source!.click();
  await source!.hover();
  await page.locator('.over-cards > .source > .card-handle__grip').dragTo(target!);
  await expect.poll(() => lines.count(), inTime).toBe(before + 1);
  expect(await covered(page)).toEqual([]);
  const { x, y, width, height } = (await between!.boundingBox())!;
  const passes = await lines
    .locator('.react-flow__edge-interaction')
    .last()
    .evaluate(
      (line, middle) => {
        const path = line as SVGPathElement;
        // `isPointInStroke` expects coordinates of the path itself, so the point on the screen
        // goes back through the inverse of its screen matrix. The stroke counts with its full
        // width, which is the area that takes presses.
        return path.isPointInStroke(new DOMPoint(middle.x, middle.y).matrixTransform(path.getScreenCTM()!.inverse()));
      },
      { x: x + width / 2, y: y + height / 2 },
    );
  expect(passes).toBe(false);
  await page.close();
});

test('the view stays where it is when undo brings back the whole canvas', async () => {
  const page = await openWhole('vevavi-tens');
  // Leaves the view that shows everything. Otherwise a fit to the canvas after the undo would go
  // unnoticed.
  for (let step = 0; step < 4; step += 1) await page.getByRole('button', { name: 'Zoom in' }).click();
  await drawn(page);
  const cards = page.locator('.react-flow__node');
  const [before, count] = [await readView(page), await cards.count()];
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await expect.poll(() => cards.count(), inTime).toBe(0);
  await page.keyboard.press('Control+z');
  // A card with the focus shows that the undo has arrived and that focusing has had its chance to
  // scroll the view.
  await page.locator('.react-flow__node:focus').waitFor();
  await drawn(page);
  expect([await readView(page), await cards.count()]).toEqual([before, count]);
  await page.close();
});

test('undo and redo leave the view alone, and lead to a card that is out of sight', async () => {
  const page = await openWhole('vevavi-tens');
  for (let step = 0; step < 8; step += 1) await page.getByRole('button', { name: 'Zoom in' }).click();
  await drawn(page);
  const stage = (await page.locator('.stage').boundingBox())!;
  // Holds on to the card by its id. While it is deleted, `first()` would quietly find another one.
  const id = await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first().getAttribute('data-id');
  const card = page.locator(`.react-flow__node[data-id="${id}"]`);
  const pan = async (x: number, y: number) => {
    await page.mouse.move(stage.x + stage.width / 2, stage.y + stage.height / 2);
    await page.mouse.wheel(x, y);
    await drawn(page);
  };
  const { x, y, width } = (await card.boundingBox())!;
  // Leaves a strip of 20 pixels of the card at the left side of the stage, with its top a third of
  // the way down. The drag takes hold 10 pixels inside that strip and pulls the card 300 to the
  // right.
  await pan(x + width - stage.x - 20, y - stage.y - stage.height / 3);
  const [left, top] = [stage.x + 10, stage.y + stage.height / 3 + 40];
  await page.mouse.move(left, top);
  await page.mouse.down();
  await page.mouse.move(left + 300, top, { steps: 4 });
  await page.mouse.up();
  const view = await readView(page);
  const press = async (keys: string, isStrip: boolean) => {
    await page.keyboard.press(keys);
    // True while the card is there and begins left of the stage. Once it is deleted the list is
    // empty and `some` gives false, so the same question covers the move and the removal.
    const isCut = () =>
      card.evaluateAll((found, edge) => found.some((one) => one.getBoundingClientRect().x < edge), stage.x);
    await expect.poll(isCut, inTime).toBe(isStrip);
    // Gives a wrong movement of the view time to begin, which an immediate comparison would miss.
    await page.waitForTimeout(400);
    expect(await readView(page)).toEqual(view);
  };
  await press('Control+z', true);
  await press('Control+Shift+z', false);
  await press('Control+z', true);
  await press('Delete', false);
  await press('Control+z', true);
  await pan(2 * stage.width, 0);
  const away = await readView(page);
  const notice = page.locator('.stage__notice');
  // The last undo took back the deletion, so this redo deletes the card again, now two stage
  // widths out of sight. That calls the notice, and panning back ends it.
  await page.keyboard.press('Control+Shift+z');
  await notice.waitFor();
  await pan(-2 * stage.width, 0);
  await notice.waitFor({ state: 'detached' });
  await pan(2 * stage.width, 0);
  // Undo and redo in quick turn, ending with undo: the card is there again, the view has not
  // moved, and a single notice remains.
  for (const key of ['z', 'Shift+z', 'z', 'Shift+z', 'z']) await page.keyboard.press(`Control+${key}`);
  await page.waitForTimeout(400);
  expect([await readView(page), await notice.count()]).toEqual([away, 1]);
  await notice.getByRole('button', { name: 'Show on the canvas' }).click();
  await expect.poll(async () => (await card.boundingBox())?.x, inTime).toBeGreaterThan(stage.x);
  const there = await readView(page);
  // Deletes the card once more, this time in sight, so neither a notice nor a movement may follow.
  await page.keyboard.press('Control+Shift+z');
  await page.waitForTimeout(400);
  expect([await readView(page), await notice.count()]).toEqual([there, 0]);
  await page.close();
});

test('undo of a drag that took the view along shows all as it was before, unless the view was moved since', async () => {
  const page = await openWhole('vevavi-tens');
  const stage = (await page.locator('.stage').boundingBox())!;
  const card = (await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first().boundingBox())!;
  const before = await readView(page);
  // Holds the card 4 pixels from the right side until the view moves by itself, then goes to the
  // middle before letting go. The second call reuses `card` and `before`, which fit only because
  // the undo has restored both.
  const dragAlongEdge = async () => {
    await page.mouse.move(card.x + card.width / 2, card.y + card.height / 2);
    await page.mouse.down();
    await page.mouse.move(stage.x + stage.width - 4, stage.y + stage.height / 2, { steps: 5 });
    await expect.poll(() => readView(page), inTime).not.toEqual(before);
    await page.mouse.move(stage.x + stage.width / 2, stage.y + stage.height / 2, { steps: 5 });
    await page.mouse.up();
    await drawn(page);
  };
  await dragAlongEdge();
  await page.keyboard.press('Control+z');
  await expect.poll(() => readView(page), inTime).toEqual(before);
  await dragAlongEdge();
  // A small movement by hand after the drag. From then on undo must leave the view where the user
  // has put it.
  await page.mouse.wheel(10, 0);
  await drawn(page);
  const moved = await readView(page);
  await page.keyboard.press('Control+z');
  await page.waitForTimeout(400);
  expect(await readView(page)).toEqual(moved);
  await page.close();
});

test('the bar of a card stands still or goes along while the view moves', async () => {
  const page = await openWhole('vevavi-tens');
  await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').nth(5).click();
  await page.locator('.node-bar').first().waitFor();
  const step = 8;
  // Runs inside the page, since calls from the test would let an unknown number of frames pass
  // between two measurements.
  const steps = await page.evaluate(async (deltaY) => {
    const pane = document.querySelector('.react-flow__pane')!;
    const bar = document.querySelector('.node-bar > div')!;
    const found: number[] = [];
    let last = bar.getBoundingClientRect();
    for (let frame = 0; frame < 20; frame += 1) {
      pane.dispatchEvent(new WheelEvent('wheel', { deltaY, bubbles: true, cancelable: true }));
      // The timeout set within the frame callback runs after that frame is done, so the box is
      // read as it was shown.
      await new Promise((next) => requestAnimationFrame(() => setTimeout(next)));
      const now = bar.getBoundingClientRect();
      found.push(Math.hypot(now.x - last.x, now.y - last.y));
      last = now;
    }
    return found;
  }, step);
  // Standing still gives 0 and going along gives about 8 for a frame. 40 or more would be a jump.
  expect(Math.max(...steps)).toBeLessThan(5 * step);
  await page.close();
});

test('the wheel moves the view also over the bar of a card', async () => {
  const page = await openWhole('vevavi-tens');
  await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first().click();
  await page.locator('.node-bar button:visible').first().hover();
  const before = await readView(page);
  await page.mouse.wheel(0, 40);
  await expect.poll(() => readView(page), inTime).toEqual({ ...before, y: before.y - 40 });
  await page.close();
});

test('a prompt that opens leaves the text in sight that it is about', async () => {
  const page = await openWhole('vevavi');
  const note = page.locator('.react-flow__node', { hasText: 'Brief' }).first();
  const { y, height } = (await note.boundingBox())!;
  await page.mouse.move(700, 450);
  // Brings the lower side of the note to y = 740, whatever its place was, so the prompt has to
  // open with little room below it.
  await page.mouse.wheel(0, y + height - 740);
  await note.click();
  await page.locator('.folded-prompt').click();
  await page.locator('.generation-bar').waitFor();
  await drawn(page);
  expect(await covered(page)).not.toContain(await note.textContent());
  await page.close();
});

test('what the window says gives way to the prompt that opens under it', async () => {
  const page = await openWhole('vevavi');
  await page.evaluate(() => {
    const { preview } = window as unknown as { preview: FakeAmbrelDesktop };
    preview.pushAppUpdate({ state: 'ready', currentVersion: '1.3.0' });
  });
  const notice = page.locator('.update-notice');
  const said = (await notice.boundingBox())!;
  const note = page.locator('.react-flow__node', { hasText: 'Brief' }).first();
  const { x, y, width, height } = (await note.boundingBox())!;
  await page.mouse.move(700, 450);
  // Puts the note right above the notice: their middles share one x, and the note ends where the
  // notice begins.
  await page.mouse.wheel(x + width / 2 - said.x - said.width / 2, y + height - said.y);
  await note.click();
  await page.locator('.folded-prompt').click();
  const prompt = (await page.locator('.generation-bar').boundingBox())!;
  // Compares with the old place of the notice. If the prompt did not reach there, the check below
  // would hold without anything giving way.
  expect(overlaps(said, prompt)).toBe(true);
  await expect.poll(async () => overlaps((await notice.boundingBox())!, prompt), inTime).toBe(false);
  await page.close();
});
