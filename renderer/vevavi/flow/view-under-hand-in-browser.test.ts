/*
 * Drives the canvas in a real browser with mouse, wheel and keys, and checks where the view, the
 * cards and the group names end up. One browser serves all tests; each opens a page of its own and
 * closes it at the end. Places are read from the transform of the viewport element or from
 * bounding boxes, before and after the input. All but the test of the empty canvas start with
 * `openCanvas`, which asks for reduced motion, so the view jumps instead of gliding.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import type { FakeAmbrelDesktop } from '../../testing/fake-ambrel-desktop.js';
import { PreviewBrowser } from '../../testing/preview-browser.js';

const browser = new PreviewBrowser();
// Starting the browser may take up to a minute, more than a hook is given by default.
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

async function openCanvas() {
  const page = await browser.openCanvas('vevavi', { width: 1440, height: 900 });
  await page.emulateMedia({ reducedMotion: 'reduce' });
  // Boxes that are measured before the view has its place would be worthless, so this waits for a
  // visible card in a view without the `data-unplaced` mark.
  await page.waitForSelector('.vevavi-flow:not([data-unplaced]) .react-flow__node');
  return page;
}

test('a window of another size shows more or less of the canvas, and leaves all cards where they are', async () => {
  const page = await openCanvas();
  // The computed matrix holds both offset and zoom, so one comparison of strings covers them.
  const view = () => page.locator('.react-flow__viewport').evaluate((element) => getComputedStyle(element).transform);
  await page.getByRole('button', { name: 'Show the whole canvas' }).click();
  await page.waitForTimeout(100);
  const whole = await view();
  for (const size of [
    { width: 1120, height: 600 },
    { width: 1920, height: 1080 },
  ]) {
    await page.setViewportSize(size);
    // A view that adapts to the new size needs a moment to do so. Without the wait the comparison
    // could pass too early.
    await page.waitForTimeout(100);
    expect(await view()).toBe(whole);
  }
  await page.close();
});

test('the space bar selects no card by which the hand has moved the view before', async () => {
  const page = await openCanvas();
  const card = page.locator('.react-flow__node', { hasText: 'Night, two cups' });
  const { x, y } = (await card.boundingBox())!;
  // Both offsets count from where the card lay at first. The first drag takes it 20 pixels along,
  // so the second, which starts at 40, takes hold of it at the same spot, 20 pixels inside.
  const dragCard = async (from: number, to: number) => {
    await page.mouse.move(x + from, y + from);
    await page.mouse.down();
    await page.mouse.move(x + to, y + to, { steps: 5 });
    await page.mouse.up();
  };
  await page.keyboard.press('v');
  await dragCard(20, 40);
  await page.keyboard.press('v');
  await page.keyboard.down('Space');
  await dragCard(40, 60);
  await page.keyboard.up('Space');
  expect(await page.locator('.react-flow__node.selected').count()).toBe(0);
  const moved = (await card.boundingBox())!;
  // Two drags of 20 pixels each make 40 on both axes. Had one of them not moved the view, only 20
  // would be left.
  expect([Math.round(moved.x - x), Math.round(moved.y - y)]).toEqual([40, 40]);
  await page.close();
});

test('undo of a drag leaves the view where the wheel has moved it meanwhile', async () => {
  const page = await openCanvas();
  const view = () => page.locator('.react-flow__viewport').evaluate((element) => element.style.transform);
  const before = await view();
  const { x, y } = (await page.locator('.react-flow__node', { hasText: 'Night, two cups' }).boundingBox())!;
  await page.mouse.move(x + 20, y + 20);
  await page.mouse.down();
  await page.mouse.move(x + 60, y + 60, { steps: 5 });
  await page.mouse.wheel(0, 100);
  // The page handles the wheel in its own time. The drag goes on only once the view has really
  // moved, or else there would be nothing for undo to spoil.
  await expect.poll(view).not.toBe(before);
  await page.mouse.move(x + 80, y + 60, { steps: 5 });
  await page.mouse.up();
  await page.waitForTimeout(100);
  const moved = await view();
  await page.keyboard.press('Control+z');
  // Leaves undo the time to move the view wrongly; compared at once, the view would be the same in
  // any case.
  await page.waitForTimeout(400);
  expect(await view()).toBe(moved);
  await page.close();
});

test('the view glides to a card without going back on its way, and says its zoom while it changes', async () => {
  const page = await openCanvas();
  // Takes back what `openCanvas` has asked for: with reduced motion the duration becomes 0, and
  // there would be no way to watch.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  const zoom = () => page.locator('.react-flow__viewport').evaluate((view) => new DOMMatrix(view.style.transform).a);
  await page.mouse.move(700, 400);
  await page.keyboard.down('Control');
  for (let step = 0; step < 3; step += 1) {
    await page.mouse.wheel(0, -100);
    // Much less than the time after which the view counts as resting.
    await page.waitForTimeout(50);
    // The label is to follow each step and not only the end: a zoom of 1.234 has to read 123%.
    expect(await page.locator('.stage-views output').innerText()).toBe(`${Math.round((await zoom()) * 100)}%`);
  }
  await page.keyboard.up('Control');
  // Without Control the wheel moves the canvas instead of zooming, which takes the cards far away
  // and gives the glide some way to go.
  await page.mouse.wheel(0, 3_000);
  await page.waitForTimeout(300);
  await page.getByRole('button', { name: 'Open the card list' }).click();
  await page.keyboard.type('Night, two cups');
  // Click and measuring run in the page together, so no frame of the glide is lost on the way
  // between test and browser.
  const zooms = await page.evaluate(async () => {
    const seen: number[] = [];
    const view = document.querySelector<HTMLElement>('.react-flow__viewport')!;
    const { y } = view.getBoundingClientRect();
    document.querySelector<HTMLElement>('.navigator__entry')!.click();
    for (const start = performance.now(); performance.now() - start < 400; ) {
      await new Promise(requestAnimationFrame);
      seen.push(new DOMMatrix(view.style.transform).a);
    }
    // A view that has not moved would pass the check of the zooms below. The empty list makes the
    // check of the length fail instead.
    return view.getBoundingClientRect().y === y ? [] : seen;
  });
  expect(zooms.length).toBeGreaterThan(0);
  // The smallest zoom has to be at one end of the way. 1.5, 1.3, 1.0 passes; 1.5, 1.2, 1.5 went
  // back in between and fails.
  expect(Math.min(...zooms)).toBeCloseTo(Math.min(zooms[0]!, zooms.at(-1)!), 3);
  await page.close();
});

test('an empty canvas says its zoom as well', async () => {
  const page = await browser.openCanvas('vevavi-empty');
  await page.locator('.stage-views output', { hasText: '100%' }).waitFor();
  await page.close();
});

test('the outline of a selected card is as thin while the user zooms as at rest', async () => {
  const page = await openCanvas();
  const card = page.locator('.react-flow__node', { hasText: 'Night, two cups' });
  await card.click();
  const width = () => card.locator('.creative-node').evaluate((element) => getComputedStyle(element).outlineWidth);
  const before = await width();
  await page.keyboard.down('Control');
  for (let step = 0; step < 8; step += 1) {
    await page.mouse.wheel(0, 100);
    await page.waitForTimeout(60);
  }
  // Has to be read before the view comes to rest, so it stands ahead of the wait for
  // `data-zooming` to go.
  const moving = await width();
  await page.keyboard.up('Control');
  await page.locator('[data-zooming]').waitFor({ state: 'detached' });
  // The second part shows that the zoom has changed the width at all. Otherwise equal widths in
  // motion and at rest would prove nothing.
  expect([moving, moving === before]).toEqual([await width(), false]);
  await page.close();
});

test('the name of a group keeps its height above the cards, and the arrow its place beside it, while the user zooms', async () => {
  const page = await openCanvas();
  const name = page.locator('.group-head__title').first();
  const arrow = page.locator('.group-toggle').first();
  const zoomBy = async (deltaY: number, steps: number) => {
    await page.keyboard.down('Control');
    for (let step = 0; step < steps; step += 1) {
      await page.mouse.wheel(0, deltaY);
      await page.waitForTimeout(60);
    }
    await page.keyboard.up('Control');
  };
  const rests = () => page.locator('[data-zooming]').waitFor({ state: 'detached' });
  const { x, y } = (await name.boundingBox())!;
  // Zooming keeps the point under the pointer in place, so the name does not leave the window.
  await page.mouse.move(x, y);
  await rests();
  await zoomBy(100, 10);
  await rests();
  await zoomBy(-100, 9);
  // Measured right after the last step, while the view still counts as zooming; `resting` below is
  // the same name once that is over.
  const [title, beside] = [(await name.boundingBox())!, (await arrow.boundingBox())!];
  expect(beside.height).toBeLessThan(2 * title.height);
  // The gap between the right side of the arrow and the left side of the name: with the name at
  // 100 and an arrow of width 20 at 70, it is 10.
  expect(Math.abs(title.x - beside.x - beside.width)).toBeLessThan(12);
  await rests();
  const resting = (await name.boundingBox())!;
  expect(Math.abs(resting.y + resting.height / 2 - title.y - title.height / 2)).toBeLessThan(1);
  await page.close();
});

test('the name of a group gives way to the captions of cards close below it, without a jump', async () => {
  const page = await openCanvas();
  const card = page.locator('.is-member').first();
  const { x, y } = (await card.boundingBox())!;
  const zoom = await page.locator('.react-flow__viewport').evaluate((view) => new DOMMatrix(view.style.transform).a);
  await page.mouse.move(x + 20, y + 20);
  await page.mouse.down();
  // The mouse moves in pixels of the window, the card in units of the canvas. Times the zoom, the
  // card rises by 15 units: at 0.8 that takes 12 pixels.
  await page.mouse.move(x + 20, y + 20 - 15 * zoom, { steps: 5 });
  await page.mouse.up();
  const seen: { aboveCaption: number; aboveCard: number }[] = [];
  await page.keyboard.down('Control');
  for (let step = 0; step < 12; step += 1) {
    await page.mouse.wheel(0, 5);
    await page.waitForTimeout(60);
    const name = (await page.locator('.group-head__title').first().boundingBox())!;
    const caption = (await card.locator('.creative-node__title').boundingBox())!;
    const middle = name.y + name.height / 2;
    // From afar there are no captions.
    const aboveCaption = caption.height ? caption.y + caption.height / 2 - middle : Number.POSITIVE_INFINITY;
    seen.push({ aboveCaption, aboveCard: (await card.boundingBox())!.y - middle });
  }
  await page.keyboard.up('Control');
  // Steps without a caption count as infinitely far. Were there no others, the minimum below would
  // pass without having checked anything.
  expect(seen.filter(({ aboveCaption }) => Number.isFinite(aboveCaption)).length).toBeGreaterThan(2);
  expect(Math.min(...seen.map(({ aboveCaption }) => aboveCaption))).toBeGreaterThan(13);
  // `slice(1)` shifts the index by one, so `seen[index]` is the step before. Distances of 40, 38
  // and 33 give changes of 2 and 5, and the 5 would be a jump.
  const steps = seen.slice(1).map(({ aboveCard }, index) => Math.abs(aboveCard - seen[index]!.aboveCard));
  expect(Math.max(...steps)).toBeLessThan(4);
  await page.close();
});

test('a second press on the arrow of a group opens it again, however long its name is', async () => {
  const page = await openCanvas();
  await page.locator('.group-head__title').first().dblclick();
  await page.keyboard.insertText('Everything for the launch film in autumn');
  await page.keyboard.press('Enter');
  // Measured once for both presses: the arrow has to stay under a pointer that does not move,
  // whether the group is open or closed.
  const { x, y, width, height } = (await page.locator('.group-toggle').first().boundingBox())!;
  for (const isOpen of [false, true]) {
    await page.mouse.click(x + width / 2, y + height / 2);
    await page.locator(`.group-toggle[aria-expanded="${isOpen}"]`).waitFor({ timeout: 2_000 });
  }
  await page.close();
});

test('a click on the map leads there, and neither changes the zoom nor selects a card', async () => {
  const page = await openCanvas();
  const view = () =>
    page.locator('.react-flow__viewport').evaluate((element) => {
      // `a` is the zoom, `e` and `f` are the offset. Joined to a string, equal places count once
      // in the set below.
      const { a, e, f } = new DOMMatrix(getComputedStyle(element).transform);
      return { zoom: a, place: `${e} ${f}` };
    });
  await page.getByRole('button', { name: 'Open the canvas map' }).click();
  for (let step = 0; step < 6; step += 1) await page.getByRole('button', { name: 'Zoom in' }).click();
  const map = (await page.locator('.minimap canvas').boundingBox())!;
  const { zoom } = await view();
  const places = new Set<string>();
  // The group with the film lies there.
  for (const part of [0.5, 0.6, 0.7]) {
    await page.mouse.click(map.x + map.width * part, map.y + map.height * 0.78);
    await page.waitForTimeout(50);
    const now = await view();
    expect(now.zoom).toBe(zoom);
    places.add(now.place);
  }
  // If the second or third click led nowhere, its place would repeat the one before, and the set
  // would be smaller.
  expect(places.size).toBe(3);
  expect(await page.locator('.react-flow__node.selected').count()).toBe(0);
  await page.close();
});

/** Which pixels beside a straight relation hit it, where nothing else of the canvas lies as far to the right and below. */
const reach = (page: Page) =>
  page.evaluate(() => {
    const edge = document.querySelector('.react-flow__edge')!;
    const paths = edge.querySelectorAll('path');
    const { right, bottom } = document.querySelector('.vevavi-flow')!.getBoundingClientRect();
    const point = new DOMPoint(right - 40, bottom - 60);
    // Paths are drawn in units of the canvas, so the point in the window is taken back through the
    // transform of the edge.
    const { x, y } = point.matrixTransform(paths[0]!.getScreenCTM()!.inverse());
    for (const path of paths) path.setAttribute('d', `M${x},${y - 60} L${x},${y + 60}`);
    // From 20 pixels on the left to 20 on the right, in steps of one.
    const distances = Array.from({ length: 41 }, (_, at) => at - 20);
    const hits = distances.filter((distance) => edge.contains(document.elementFromPoint(point.x + distance, point.y)));
    return [hits[0], hits.at(-1)];
  });

test('a relation is hit as well on its one side as on the other, also from afar', async () => {
  const page = await openCanvas();
  for (const steps of [0, 4]) {
    for (let step = 0; step < steps; step += 1) await page.getByRole('button', { name: 'Zoom out' }).click();
    await page.waitForTimeout(400);
    // Without a hit both are undefined and become 0, which fails the check for at least 6 pixels.
    const [left = 0, right = 0] = await reach(page);
    expect(Math.min(-left, right)).toBeGreaterThanOrEqual(6);
    // Hits from -8 to 7 differ by 1 and pass; from -10 to 6 they differ by 4 and fail, though both
    // sides reach far enough.
    expect(Math.abs(left + right)).toBeLessThanOrEqual(1);
  }
  await page.close();
});

type Preview = Pick<FakeAmbrelDesktop, 'push' | 'answer'> & { snapshot: AppSnapshot };

test('what was seen of a canvas is stored, also where no hand has moved the view', async () => {
  const page = await openCanvas();
  const views = await page.evaluate(async () => {
    const { preview } = window as unknown as { preview: Preview };
    const { activeVevavi, activeSession, ...snapshot } = preview.snapshot;
    let stored: VevaviViewport | undefined;
    // Takes the place of storing: the viewport that the page hands over is kept here for
    // comparison.
    preview.answer('persistVevaviViewport', async (_sessionId, viewport) => {
      stored = viewport;
    });
    /** Answers what is seen then, and what is stored of it, in hundredths. */
    const show = async (id: string, parts: Partial<AppSnapshot['activeVevavi']> = {}) => {
      // Forgets the canvas before, so that a viewport found later was stored for this one.
      stored = undefined;
      preview.push({
        type: 'snapshot.changed',
        snapshot: {
          ...snapshot,
          activeVevaviId: id,
          activeSession: { ...activeSession!, vevaviId: id },
          activeVevavi: { ...activeVevavi!, id, vevaviView: { background: 'dots' }, ...parts },
        },
      });
      await new Promise((done) => setTimeout(done, 500));
      const place = document.querySelector<HTMLElement>('.react-flow__viewport')?.style.transform;
      const { a: zoom, e: x, f: y } = new DOMMatrix(place);
      const rounded = (view?: VevaviViewport) => view && [view.x, view.y, view.zoom].map((part) => part.toFixed(2));
      return { seen: rounded({ x, y, zoom }), stored: rounded(stored) };
    };
    // The order matters: `new` is shown empty first and then with cards under the same id, so the
    // second time continues the first.
    return {
      fitted: await show('never opened'),
      empty: await show('new', { nodes: [], edges: [] }),
      filled: await show('new'),
    };
  });
  expect(views.fitted.stored).toEqual(views.fitted.seen);
  expect(views.empty.stored).toBeUndefined();
  // Cards that arrive do not move the view: it stays as it was seen empty, and only now is it
  // stored.
  expect(views.filled).toEqual({ seen: views.empty.seen, stored: views.empty.seen });
  await page.close();
});
