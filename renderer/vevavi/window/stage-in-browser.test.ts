/*
 * Drives the real interface in a browser through Playwright and checks what depends on layout,
 * painting and pointer input. The tests share one browser, but each opens a page of its own and
 * closes it, so no state of a canvas passes from one test to the next. Most start with `shown`,
 * because places measured before the first view would be worthless. Some tests then push a changed
 * snapshot through `window.preview` instead of working the controls. Results that come after an
 * animation or a new render are polled; a plain `expect` right after a step demands that the state
 * holds at that moment.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AgentRun } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { RuntimeEvent } from '../../../shared/contracts/runtime-messages.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { PreviewBrowser } from '../../testing/preview-browser.js';

// What only a real browser knows: where things lie once they have their sizes.

const browser = new PreviewBrowser();
// Starting a browser may take longer than the usual limit for a hook, so this one gets a minute.
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

/** Waits until the canvas has its first view. */
const shown = (page: Page) => page.waitForSelector('.vevavi-flow:not([data-unplaced]) .react-flow__node');

/** Titles and cards that the bars over the canvas lie on. */
const covered = (page: Page) =>
  page.evaluate(() => {
    // Runs inside the page, so it can use only what it finds there and must return plain values,
    // such as texts, instead of elements.
    const bars = [...document.querySelectorAll('.stage .bar')].map((bar) => bar.getBoundingClientRect());
    const parts = [...document.querySelectorAll('.react-flow__node, .creative-node__title')];
    return parts.flatMap((part) => {
      const { left, right, top, bottom } = part.getBoundingClientRect();
      // Two boxes overlap only if they do so in both directions. The comparisons are strict: a
      // card that ends at 300 beside a bar that begins at 300 is not covered.
      const lies = bars.some((bar) => left < bar.right && right > bar.left && top < bar.bottom && bottom > bar.top);
      return lies ? [part.textContent] : [];
    });
  });

test('a canvas opens with its cards clear of the tool bars, and is shown whole so', async () => {
  const page = await browser.openCanvas('vevavi', { width: 1280, height: 800 });
  await shown(page);
  // Names get other sizes and the dots become sharp where a view has been moving.
  expect(await page.locator('.vevavi-flow[data-moving]').count()).toBe(0);
  // Not polled: the cards must be clear of the bars in the very first view. After the button
  // below, the view may still be on its way, so there the check is repeated.
  expect(await covered(page)).toEqual([]);
  await page.setViewportSize({ width: 1440, height: 600 });
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  await expect.poll(() => covered(page)).toEqual([]);
  await page.close();
});

test('a canvas that is too large for the window opens with its newest cards, and cuts none of them', async () => {
  const page = await browser.openCanvas('vevavi-tens', { width: 1120, height: 720 });
  await shown(page);
  const stage = (await page.locator('.stage').boundingBox())!;
  const cards = await page.locator('.react-flow__node').all();
  // The last four nodes in document order stand for the newest cards.
  const places = await Promise.all(cards.slice(-4).map(async (card) => (await card.boundingBox())!));
  for (const { x, y, width, height } of places) {
    // The smaller of the left and top gaps is enough: if it is above zero, so is the other. The
    // next two lines do the same for the right and the bottom edge.
    expect(Math.min(x - stage.x, y - stage.y)).toBeGreaterThan(0);
    expect(stage.x + stage.width - x - width).toBeGreaterThan(0);
    expect(stage.y + stage.height - y - height).toBeGreaterThan(0);
  }
  await page.close();
});

test('relations are drawn to whatever they end at: also to a picture that was brought along, and to a folded group', async () => {
  const page = await browser.openCanvas('vevavi');
  const card = (title: string) => page.locator('.react-flow__node', { hasText: title }).last();
  const connect = async (from: string, to: string) => {
    await card(from).hover();
    // The handle is looked up within the hovered card, since every card may have a button of this
    // name. The drag then starts from wherever the pointer rests on the grip.
    await card(from).getByRole('button', { name: 'Create from this card' }).locator('.card-handle__grip').hover();
    await page.mouse.down();
    await card(to).hover();
    await page.mouse.up();
  };
  // A name given as text matches any part of the accessible name, so this finds the groups with an
  // arrow in their label. The count of five also shows that the relations are drawn before new
  // ones are added.
  const relations = page.getByRole('group', { name: ' → ' });
  await expect.poll(() => relations.count()).toBe(5);
  await connect('Brief', 'celadon-jar.png');
  await expect.poll(() => page.getByLabel('Brief → celadon-jar.png').count()).toBe(1);
  await connect('Brief', 'Let the steam rise');
  await page.getByRole('button', { name: 'Collapse the group Launch film' }).click();
  // The relation was drawn to a card inside the group. Once that is folded, the label must name
  // the group as its end.
  await expect.poll(() => page.getByLabel('Brief → Launch film').count()).toBe(1);
  await page.close();
});

test('a card that is in view is still there when all of them have got new places, and the view comes back with undo', async () => {
  const page = await browser.openCanvas('vevavi');
  await page.emulateMedia({ reducedMotion: 'reduce' });
  const card = page.locator('.react-flow__node', { hasText: 'Night, two cups' });
  const place = () => card.evaluate((element) => (element as HTMLElement).style.transform);
  await shown(page);
  // Looks only at left and right: the card must lie between the two sides of the stage with its
  // whole width.
  const isInView = async () => {
    const [stage, { x, width }] = [(await page.locator('.stage').boundingBox())!, (await card.boundingBox())!];
    return x > stage.x && x + width < stage.x + stage.width;
  };
  for (let step = 0; step < 4; step += 1) await page.getByRole('button', { name: 'Zoom in' }).click();
  await page.getByRole('button', { name: 'Open the card list' }).click();
  // The line break at the end is typed as Enter, which picks the card that the search has found.
  await page.keyboard.type('Night, two cups\n');
  await expect.poll(isInView).toBe(true);
  const view = () =>
    page.locator('.react-flow__viewport').evaluate((element) => (element as HTMLElement).style.transform);
  // Place and view are kept as transform strings, so the comparison after undo is exact and covers
  // both of them together.
  const before = [await place(), await view()];
  await page.getByRole('button', { name: 'Quick align' }).click();
  // Waits for the new place first. Otherwise the next check could pass on the old layout, where
  // the card was in view already.
  await expect.poll(place).not.toBe(before[0]);
  await expect.poll(isInView).toBe(true);
  await expect.poll(view).not.toBe(before[1]);
  await page.keyboard.press('Control+z');
  await expect.poll(async () => [await place(), await view()]).toEqual(before);
  await page.close();
});

test('the view does not glide for users who ask for less motion', async () => {
  const page = await browser.openCanvas('vevavi');
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await shown(page);
  // The whole measurement runs in the page, because a round trip to the test for each frame would
  // miss some of them.
  const places = await page.evaluate(async () => {
    const place = () => document.querySelector<HTMLElement>('.react-flow__viewport')?.style.transform;
    const seen = new Set([place()]);
    document.querySelector<HTMLElement>('[aria-label="Zoom in"]')?.click();
    for (let frame = 0; frame < 20; frame += 1) {
      await new Promise(requestAnimationFrame);
      seen.add(place());
    }
    return seen.size;
  });
  // One place before the click and one after it. A glide would add the places between them, and a
  // click without effect would leave the count at 1.
  expect(places).toBe(2);
  await page.close();
});

test('enlarged to twice its size, a window still shows every tool and the whole panel', async () => {
  // A window of 1480 by 940 that is enlarged to twice its size has 740 by 470 CSS pixels left for
  // the layout.
  const page = await browser.openCanvas('talk', { width: 740, height: 470 });
  const send = page.getByRole('button', { name: 'Send' });
  // Without a box the width is undefined, which fails the comparison, so the poll goes on until
  // the button has been laid out.
  await expect.poll(async () => (await send.boundingBox())?.width).toBeGreaterThan(0);
  const cut = await page.evaluate(() => {
    const stage = document.querySelector('.stage')!.getBoundingClientRect();
    // The upper edge is not compared; left, right and bottom decide whether something is cut off.
    const isIn = (element: Element, { left, right, bottom }: Pick<DOMRect, 'left' | 'right' | 'bottom'>) => {
      const place = element.getBoundingClientRect();
      return place.left >= left && place.right <= right && place.bottom <= bottom;
    };
    const tools = [...document.querySelectorAll('.stage .bar')].filter((bar) => !isIn(bar, stage));
    // Inside the evaluated function this name means the area of the window, not the Playwright
    // page outside. Tools are measured against the stage, the buttons of the panel against the
    // window.
    const page = { left: 0, right: innerWidth, bottom: innerHeight };
    return [...tools, ...[...document.querySelectorAll('.agent-panel button')].filter((button) => !isIn(button, page))]
      .length;
  });
  expect(cut).toBe(0);
  await page.close();
});

test('the view never loses the cards: not when the agent removes all that it shows, nor when a canvas was left beside them', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  /** Cards that the user sees a part of. */
  const seen = () =>
    page.evaluate(() => {
      const stage = document.querySelector('.stage')!.getBoundingClientRect();
      const cards = [...document.querySelectorAll('.react-flow__node')].map((card) => card.getBoundingClientRect());
      return cards.filter(
        ({ left, right, top, bottom }) =>
          right > stage.left && left < stage.right && bottom > stage.top && top < stage.bottom,
      ).length;
    });
  // Pushes a snapshot built from the present one, with another canvas id, a given viewport and one
  // more card far to the left. The conversation moves to the same id, so that it and the canvas
  // still belong together.
  const tell = (change: { vevaviId: string; viewport?: VevaviViewport; running?: boolean; farAwayOnly?: boolean }) =>
    page.evaluate(({ vevaviId, viewport, running, farAwayOnly }) => {
      const { preview } = window as unknown as { preview: { snapshot: AppSnapshot; push(event: RuntimeEvent): void } };
      const { activeVevavi, activeSession, ...snapshot } = preview.snapshot;
      // The first node that is not a group serves as the pattern for the far card, which thus has
      // all the fields that a card needs.
      const [card] = activeVevavi!.nodes.filter(({ kind }) => kind !== 'group');
      const far = { ...card!, id: 'far', groupId: undefined, position: { x: -9_000, y: 0 } };
      const run = {
        id: 'run',
        sessionId: activeSession!.id,
        kernel: 'pi',
        status: 'running',
        steps: [],
        createdAt: '',
        updatedAt: '',
      };
      preview.push({
        type: 'snapshot.changed',
        snapshot: {
          ...snapshot,
          activeVevaviId: vevaviId,
          activeSession: { ...activeSession!, vevaviId, runs: (running ? [run] : []) as unknown as AgentRun[] },
          activeVevavi: {
            ...activeVevavi!,
            id: vevaviId,
            nodes: farAwayOnly ? [far] : [...activeVevavi!.nodes, far],
            edges: [],
            vevaviView: { background: 'dots', viewport },
          },
        },
      });
    }, change);

  // A point is shown at its position times zoom plus this offset. A card at 0 would lie 20,000
  // pixels left of the stage and the far one at -29,000, so none is seen unless the view is
  // corrected.
  const viewport = { x: -20_000, y: 0, zoom: 1 };
  await tell({ vevaviId: 'left-beside', viewport });
  await expect.poll(seen).toBeGreaterThan(0);

  // At half size the far card lies at -4,500, out of sight, while the others are near the origin.
  // The run tells the window that the agent is at work.
  await tell({ vevaviId: 'tidied', viewport: { x: 0, y: 0, zoom: 0.5 }, running: true });
  await expect.poll(seen).toBeGreaterThan(0);
  // Lets the view come to rest, so that the removal below meets a canvas that has been open for a
  // while.
  await page.waitForTimeout(500);
  // The id stays the same, so this is a change to the open canvas and not the opening of another.
  // Only the far card is left, and the unchanged viewport would not show it: the view has to go
  // there.
  await tell({ vevaviId: 'tidied', viewport: { x: 0, y: 0, zoom: 0.5 }, running: true, farAwayOnly: true });
  await expect.poll(seen).toBe(1);
  await page.close();
});

test('names keep the quotation marks of their own language, whatever the interface speaks', async () => {
  /** How wide the mark is in the name, in widths of its first letter. */
  const markWidths = async (locale: string) => {
    const page = await browser.openCanvas(`vevavi&locale=${locale}`);
    const title = page.locator('.group-head__title').first();
    const widths: number[] = [];
    for (const [name, mark] of [
      ['Baker’s film', '’'],
      ['春茶，开场', '，'],
    ] as const) {
      // A double click opens the field, the old name is selected, and the new one takes its place.
      // `insertText` puts the characters in without key presses, so no keyboard layout matters.
      await title.dblclick();
      await page.keyboard.press('Control+a');
      await page.keyboard.insertText(name);
      await page.keyboard.press('Enter');
      // Waits until the title shows the new name, since the ranges below read its text node.
      await title.filter({ hasText: name }).waitFor();
      widths.push(
        await title.evaluate((element, place) => {
          // Measures a single character with a range from `start` to `start + 1`. This needs the
          // name to be the first child of the title, as one text node.
          const widthAt = (start: number) => {
            const range = document.createRange();
            range.setStart(element.firstChild!, start);
            range.setEnd(element.firstChild!, start + 1);
            return range.getBoundingClientRect().width;
          };
          // The ratio to the first letter does not depend on zoom or font size. A mark 4 wide
          // after a letter 10 wide gives 0.4; rounding to tenths hides tiny differences between
          // the two pages.
          return Math.round((widthAt(place) / widthAt(0)) * 10) / 10;
        }, name.indexOf(mark)),
      );
    }
    await page.close();
    return widths;
  };
  const [english, chinese] = [await markWidths('en-US'), await markWidths('zh-CN')];
  // Each list holds both names, so the English and the Chinese name must each look the same under
  // both interface languages.
  expect(chinese).toEqual(english);
  // The apostrophe in the English name is narrow. With the glyph of a Chinese font it would take
  // about the width of a whole character.
  expect(english[0]).toBeLessThan(0.6);
  // The Chinese comma fills a full square, just as the character that it is compared with.
  expect(english[1]).toBe(1);
});

test('a canvas goes with the fingers from the first moment that it is seen', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  const place = await page.evaluate(async () => {
    const { preview } = window as unknown as { preview: { snapshot: AppSnapshot; push(event: RuntimeEvent): void } };
    const { activeVevavi, ...snapshot } = preview.snapshot;
    const vevaviView = { background: 'dots', viewport: { x: 111, y: 50, zoom: 0.5 } } as const;
    const opened = { ...activeVevavi!, id: 'opened', vevaviView };
    preview.push({
      type: 'snapshot.changed',
      snapshot: { ...snapshot, activeVevaviId: 'opened', activeVevavi: opened },
    });
    const nextFrame = () => new Promise(requestAnimationFrame);
    // `e` is the horizontal shift in the matrix, in pixels.
    const left = () => new DOMMatrix(document.querySelector<HTMLElement>('.react-flow__viewport')?.style.transform).e;
    const isSeen = () => document.querySelector('.react-flow__node')?.checkVisibility({ visibilityProperty: true });
    // Waits for the new offset as well as for visible cards, because the node may be in the
    // document while it is still hidden.
    while (left() !== 111 || !isSeen()) await nextFrame();
    // Sent in the same turn in which the cards are found visible, so no further frame gives the
    // canvas time to get ready.
    document.querySelector('.react-flow__pane')!.dispatchEvent(new WheelEvent('wheel', { bubbles: true, deltaX: 10 }));
    for (let frame = 0; frame < 10; frame += 1) await nextFrame();
    return left();
  });
  // The wheel moves the view by 10 to the left: 111 - 10 = 101. A lost event would leave 111, and
  // a view that is set once more would return there.
  expect(place).toBe(101);
  await page.close();
});

test('the view stays where it is when a card is made, and when that is undone', async () => {
  const page = await browser.openCanvas('vevavi-tens', { width: 1120, height: 720 });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await shown(page);
  const view = () =>
    page.locator('.react-flow__viewport').evaluate((element) => (element as HTMLElement).style.transform);
  const count = () => page.locator('.react-flow__node').count();
  for (let step = 0; step < 8; step += 1) await page.getByRole('button', { name: 'Zoom in' }).click();
  const [before, countBefore] = [await view(), await count()];
  await page.getByRole('button', { name: 'New node' }).click();
  await page.getByRole('menuitem', { name: 'Image' }).click();
  // The focused field of the new card is the sign that making it has come to its end; only then
  // does comparing the view mean something.
  await page.locator('.generation-bar [contenteditable]:focus').waitFor();
  expect(await view()).toBe(before);
  await page.keyboard.press('Control+z');
  // The number of cards shows that undo has taken effect. Without this wait, the view could be
  // compared too early.
  await expect.poll(count).toBe(countBefore);
  expect(await view()).toBe(before);
  await page.close();
});

test('the name of a group that lies half out of sight is written where it can be seen', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  const stage = (await page.locator('.stage').boundingBox())!;
  const name = page.locator('.group-head__title').first();
  const { x, width } = (await name.boundingBox())!;
  const seen = 20;
  await page.mouse.move(stage.x + stage.width / 2, stage.y + stage.height - 100);
  // Scrolls until only the last 20 pixels of the name would be in the stage. If it ends 300 pixels
  // from the left edge, the wheel goes 280.
  await page.mouse.wheel(x + width - stage.x - seen, 0);
  // Uses the width from before the scroll, so it tells where the name would end at its full
  // length.
  const end = async () => (await name.boundingBox())!.x + width - stage.x;
  await expect.poll(end).toBeCloseTo(seen, 0);
  const { y, height } = (await name.boundingBox())!;
  // Ten pixels from the edge, in the middle of the strip that is still seen. The height is read
  // again after the scroll.
  await page.mouse.dblclick(stage.x + seen / 2, y + height / 2);
  const field = (await page.getByRole('textbox', { name: 'Group name' }).boundingBox())!;
  // The field must begin inside the stage, although the group itself begins to the left of it.
  expect(field.x).toBeGreaterThan(stage.x);
  await page.close();
});

test('no caption of its cards cuts into the field for the name of a group', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  // The card comes as close below the name as in a group that was made around it.
  await page.evaluate(() => {
    const { preview } = window as unknown as { preview: { snapshot: AppSnapshot; push(event: RuntimeEvent): void } };
    const { activeVevavi, ...snapshot } = preview.snapshot;
    const [group] = activeVevavi!.nodes.filter(({ kind }) => kind === 'group');
    const [first] = activeVevavi!.nodes.filter(({ groupId }) => groupId === group!.id);
    const { x, y } = group!.position;
    const moved = { ...first!, position: { x: x + 38, y: y + 54 } };
    // Only the moved card is replaced, and the order of the nodes stays as it was.
    const nodes = activeVevavi!.nodes.map((node) => (node === first ? moved : node));
    preview.push({ type: 'snapshot.changed', snapshot: { ...snapshot, activeVevavi: { ...activeVevavi!, nodes } } });
  });
  await page.waitForTimeout(400);
  await page.locator('.group-head__title').first().dblclick();
  const field = page.getByRole('textbox', { name: 'Group name' });
  const isWhole = () =>
    field.evaluate((element) => {
      const { left, bottom, width } = element.getBoundingClientRect();
      // Five points spread along the lower edge, one pixel inside the field, where a caption from
      // below would reach in first.
      const onEdge = [0.1, 0.3, 0.5, 0.7, 0.9].map((share) => [left + share * width, bottom - 1] as const);
      // `elementFromPoint` gives the topmost element, so anything painted over the field at one of
      // the points makes this false.
      return onEdge.every(([x, y]) => document.elementFromPoint(x, y) === element);
    });
  await expect.poll(isWhole).toBe(true);
  await page.close();
});

test('the name of a group is written above the cards that lie on it', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  const name = page.locator('.group-head__title').first();
  const { x, y } = (await name.boundingBox())!;
  const card = (await page.locator('.react-flow__node.is-member').first().boundingBox())!;
  // Takes the card 10 from its left and 40 from its top. Let go at 30 and 20 from the corner of
  // the name, it begins 20 to the right of that corner and 20 above it.
  await page.mouse.move(card.x + 10, card.y + 40);
  await page.mouse.down();
  await page.mouse.move(x + 30, y + 20, { steps: 4 });
  await page.mouse.up();
  // Five pixels in, this still meets the free start of the name, left of the card.
  await page.mouse.dblclick(x + 5, y + 8);
  const field = page.getByRole('textbox', { name: 'Group name' });
  // This point lies where the card is. Playwright clicks only if the field itself would receive
  // the click, so a card on top lets the time run out.
  await field.click({ position: { x: 100, y: 10 }, timeout: 5_000 });
  await page.close();
});

test('a group takes a new name also where a line passes over the old one', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  const { x, y } = (await page.locator('.group-head__title').first().boundingBox())!;
  const doubleClick = { bubbles: true, clientX: x + 5, clientY: y + 8 };
  // The event goes straight to the line, whatever lies on top, but carries a point on the name.
  // The group must therefore be found by the coordinates and not by the target.
  await page.locator('.react-flow__edge-interaction').first().dispatchEvent('dblclick', doubleClick);
  await page.getByRole('textbox', { name: 'Group name' }).waitFor();
  await page.close();
});

test('a picture that may be transparent has no ground of its own once it is there', async () => {
  const page = await browser.openCanvas('vevavi-cards');
  await shown(page);
  const grounds = () =>
    page.locator('.asset-tile:has(> img)').evaluateAll((tiles) =>
      tiles.map((tile) => ({
        name: tile.querySelector('img')!.alt,
        isBare: getComputedStyle(tile).backgroundColor === 'rgba(0, 0, 0, 0)',
      })),
    );
  // Waits for the first picture without a ground, so that the check below cannot pass on an empty
  // list before the tiles are there.
  await expect.poll(async () => (await grounds()).some(({ isBare }) => isBare)).toBe(true);
  // Collects the tiles that break the rule: a `.jpg` without a ground, or another picture that
  // still has one. A bare `.png` is right and is left out.
  const others = async () => (await grounds()).filter(({ name, isBare }) => isBare === name.endsWith('.jpg'));
  await expect.poll(others).toEqual([]);
  await page.close();
});

test('a rubber band is drawn inside a group with Shift', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  const group = page.locator('.vevavi-group-flow-node').first();
  const place = () => group.evaluate((element) => (element as HTMLElement).style.transform);
  const before = await place();
  const { x, y, width, height } = (await group.boundingBox())!;
  await page.keyboard.down('Shift');
  // Begins 4 pixels inside the lower left corner, on the ground of the group, where a drag could
  // also take hold of the group itself.
  await page.mouse.move(x + 4, y + height - 4);
  await page.mouse.down();
  await page.mouse.move(x + width / 3, y + height / 2, { steps: 4 });
  await page.mouse.up();
  await page.keyboard.up('Shift');
  await expect.poll(() => page.locator('.react-flow__node.selected').count()).toBeGreaterThan(0);
  // The drag has selected something, but the group has neither moved nor been selected.
  expect([await place(), await page.locator('.vevavi-group-flow-node.selected').count()]).toEqual([before, 0]);
  await page.close();
});

test('the canvas moves under a card that is held at its edge, and not while that is held over the conversation', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  const view = () =>
    page.locator('.react-flow__viewport').evaluate((element) => (element as HTMLElement).style.transform);
  const { x, y, width, height } = (await page.locator('.stage').boundingBox())!;
  const middle = y + height / 2;
  await page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first().hover();
  await page.mouse.down();
  const before = await view();
  // No hand holds quite still.
  let [step, viewThen] = [0, before];
  while (viewThen === before && step < 200) {
    // Goes to and fro between 10 and 11 pixels from the right edge, until the view moves or 200
    // steps are done.
    await page.mouse.move(x + width - 10 - (step++ % 2), middle, { steps: 4 });
    viewThen = await view();
  }
  expect(viewThen).not.toBe(before);
  await page.mouse.move(x + width + 120, middle, { steps: 4 });
  const frames = () => page.evaluate(() => new Promise((done) => setTimeout(done, 200)));
  // The first pause lets a movement that has begun run out. Only what happens in the second one
  // counts.
  await frames();
  const left = await view();
  await frames();
  expect(await view()).toBe(left);
  await page.mouse.up();
  // Letting go over the conversation takes the view back to where it was before the drag.
  await expect.poll(view).toBe(before);
  await page.close();
});

test('the canvas moves under a rubber band that rests at its edge, and not while that begins or comes there', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  const view = () =>
    page.locator('.react-flow__viewport').evaluate((element) => (element as HTMLElement).style.transform);
  const wait = (ms: number) => page.evaluate((ms) => new Promise((done) => setTimeout(done, ms)), ms);
  const { x, y, height } = (await page.locator('.stage').boundingBox())!;
  const middle = y + height / 2;
  const before = await view();
  // Both distances count from the left edge of the stage. The button stays down, so that the
  // caller can wait with the band still open.
  const draw = async (from: number, to: number) => {
    await page.mouse.move(x + from, middle);
    await page.mouse.down();
    await page.mouse.move(x + to, middle + 10, { steps: 4 });
    await page.locator('.react-flow__selection').waitFor();
  };
  // Begins 20 pixels from the edge and goes inwards to 26. Even after 600 ms the view must not
  // have moved.
  await draw(20, 26);
  await wait(600);
  expect(await view()).toBe(before);
  await page.mouse.up();
  // Now the band comes from 100 to within 10 of the edge. It must first rest there: after 100 ms
  // the view still stands, and some time later it moves.
  await draw(100, 10);
  await wait(100);
  expect(await view()).toBe(before);
  await expect.poll(view).not.toBe(before);
  await page.mouse.up();
  const after = await view();
  await wait(100);
  // Once the button is up, the canvas must stop at once, though the pointer is still at the edge.
  expect(await view()).toBe(after);
  await page.close();
});

test.each(['left', 'right'])(
  'a card that is let go a little beside the canvas stays in sight at its %s',
  async (side) => {
    const page = await browser.openCanvas('vevavi');
    await shown(page);
    const stage = (await page.locator('.stage').boundingBox())!;
    // `outwards` is the direction that leads out of the stage, so that one calculation serves both
    // sides.
    const [edge, outwards] = side === 'left' ? [stage.x, -1] : [stage.x + stage.width, 1];
    const card = page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first();
    const { x, y, width, height } = (await card.boundingBox())!;
    // Takes the card a quarter of its width from the side that stays towards the canvas.
    await page.mouse.move(x + width / 2 - outwards * (width / 4), y + height / 2);
    await page.mouse.down();
    await page.mouse.move(edge + outwards * 60, y + height / 2, { steps: 4 });
    await page.mouse.up();
    const inSight = async () => {
      const now = (await card.boundingBox())!;
      // The width of the strip that is still inside. On the right it runs from the card's left
      // side to the edge, on the left from the edge to the card's right side.
      return outwards * (edge - now.x - (side === 'left' ? width : 0));
    };
    // As if the hand had let go 32 pixels inside the edge, with a quarter of the card further in.
    // A card 240 wide shows 32 + 60 = 92; the precision of -1 accepts less than 5 either way.
    await expect.poll(inSight).toBeCloseTo(32 + width / 4, -1);
    await page.close();
  },
);

test('the canvas stays under a card that is taken hold of at its edge, until the hand goes out and rests', async () => {
  const page = await browser.openCanvas('vevavi');
  await shown(page);
  const view = () =>
    page.locator('.react-flow__viewport').evaluate((element) => (element as HTMLElement).style.transform);
  const stage = (await page.locator('.stage').boundingBox())!;
  const card = page.locator('.react-flow__node:not(.vevavi-group-flow-node)').first();
  const { x, y, width, height } = (await card.boundingBox())!;
  const [right, middle] = [stage.x + stage.width, y + height / 2];
  await page.mouse.move(stage.x + stage.width / 2, stage.y + stage.height - 100);
  // Brings the middle of the card to 20 pixels from the right edge. With the edge at 1000 and a
  // card 200 wide at 400, the wheel goes -480 and the card comes to 880.
  await page.mouse.wheel(x + width / 2 - right + 20, 0);
  await expect.poll(async () => (await card.boundingBox())!.x).toBeCloseTo(right - 20 - width / 2, 0);
  await page.mouse.move(right - 20, middle);
  const before = await view();
  await page.mouse.down();
  // Moves only up and down, so the hand stays as far from the edge as where it took hold.
  for (let step = 1; step <= 10; step += 1) await page.mouse.move(right - 20, middle + 4 * step);
  await page.waitForTimeout(200);
  expect(await view()).toBe(before);
  // Now the hand goes outwards, from 20 to 4 pixels from the edge, and rests there: this must set
  // the canvas moving.
  await page.mouse.move(right - 4, middle + 44, { steps: 16 });
  await expect.poll(view).not.toBe(before);
  await page.mouse.up();
  await page.close();
});
