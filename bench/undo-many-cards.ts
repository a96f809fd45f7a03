import '../renderer/app/bridge/ambrel-desktop.js';
import type { Page } from 'playwright-core';
import type { Benchmark } from './benchmark.js';
import {
  addProjectWithCards,
  type CardPlace,
  type OpenApplication,
  openApplication,
} from './fixtures/open-application.js';

const apart = { x: 400, y: 300 };
const places = block(100, 50);
/** The cards that are moved lie in a corner of the others. */
const moved = { columns: 20, rows: 25 };
const before = block(moved.columns, moved.rows);
const shift = 40;
const after = before.map(({ nodeId, x, y }) => ({ nodeId, x: x + shift, y: y + shift }));
const zoom = { near: 0.8, far: 0.05 };

let application: OpenApplication<string>;

export default {
  name: 'undo a move of 500 among 5,000 cards until it is drawn, against the move until it is stored',
  target: 1.5,

  async prepare() {
    application = await openApplication((services) => addProjectWithCards(services, 'Film', places));
    const { page } = application;
    await page.getByRole('button', { name: 'Film' }).first().click();
    await page.locator('.react-flow__node').first().waitFor();
  },

  /** After a drag of the selection, takes the time from the key to the frame that shows it back in its place. */
  async subject() {
    const { page } = application;
    await selectCards(page);
    await storing(after, () => dragSelection(page));
    const { time, drawn } = await storing(before, () => undo(page));
    const transforms = new Map(places.map(({ nodeId, x, y }) => [nodeId, `translate(${x}px, ${y}px)`]));
    const away = drawn.filter(([nodeId = '', transform]) => transforms.get(nodeId) !== transform);
    if (away.length) throw new Error(`Undo shows cards elsewhere: ${JSON.stringify(away)}`);
    // The baseline is not to draw a selection as well.
    await page.keyboard.press('Escape');
    await selectedCards(page).waitFor({ state: 'hidden' });
    return time;
  },

  /** What the page sends when the cards are let go of. */
  async baseline() {
    const time = await moveCards(after);
    await moveCards(before);
    // The other side goes by where the window shows them.
    await application.page.locator('[data-id="card-0-0"][style*="translate(0px, 0px)"]').waitFor();
    return time;
  },

  dispose: () => application.close(),
} satisfies Benchmark;

function block(columns: number, rows: number): CardPlace[] {
  return Array.from({ length: columns * rows }, (_, card) => {
    const [column, row] = [card % columns, Math.floor(card / columns)];
    return { nodeId: `card-${column}-${row}`, x: column * apart.x, y: row * apart.y };
  });
}

/** A rubber band takes the cards from far away, where all of them are in view. Then the view goes back to where it was. */
async function selectCards(page: Page): Promise<void> {
  const { x, y } = await firstCard(page);
  const zoomTo = async (scale: number, wheel: number) => {
    await page.mouse.move(x, y);
    await page.mouse.wheel(0, wheel);
    await page.locator(`.react-flow__viewport[style*="scale(${scale})"]`).waitFor();
  };
  await page.keyboard.down('Control');
  await zoomTo(zoom.far, 2_000);
  // Until all cards are painted there, the rubber band would take only some of them.
  const painted = page.locator('.far-cards');
  await painted.waitFor();
  await page.mouse.move(x - 20, y - 20);
  await page.mouse.down();
  // It ends in the room behind the last column and row.
  const [width, height] = [moved.columns * apart.x - 20, moved.rows * apart.y - 20];
  await page.mouse.move(x + width * zoom.far, y + height * zoom.far, { steps: 5 });
  await page.mouse.up();
  await zoomTo(zoom.near, -2_000);
  await page.keyboard.up('Control');
  await painted.waitFor({ state: 'detached' });
  await selectedCards(page).waitFor();
}

const selectedCards = (page: Page) => page.getByRole('button', { name: `Create group ${before.length}` });

async function dragSelection(page: Page): Promise<void> {
  const { x, y } = await firstCard(page);
  await page.mouse.move(x + 20, y + 20);
  await page.mouse.down();
  // The cards follow from where the pointer proves to be no click.
  const start = { x: x + 24, y: y + 20 };
  await page.mouse.move(start.x, start.y);
  await page.mouse.move(start.x + shift * zoom.near, start.y + shift * zoom.near, { steps: 4 });
  await page.mouse.up();
}

/** Presses the key. Answers the time until the frame that shows the first card back, and where that frame has the others. */
function undo(page: Page): Promise<{ time: number; drawn: string[][] }> {
  return page.evaluate(async () => {
    const cards = () => [...document.querySelectorAll<HTMLElement>('.react-flow__node')];
    const place = () => cards().find(({ dataset }) => dataset.id === 'card-0-0')?.style.transform;
    const moved = place();
    const begin = performance.now();
    const key = { key: 'z', code: 'KeyZ', ctrlKey: true, bubbles: true, cancelable: true };
    document.body.dispatchEvent(new KeyboardEvent('keydown', key));
    do await new Promise(requestAnimationFrame);
    while (place() === moved);
    // The next frame begins once this one is drawn.
    await new Promise(requestAnimationFrame);
    const time = performance.now() - begin;
    return { time, drawn: cards().map(({ dataset, style }) => [dataset.id ?? '', style.transform]) };
  });
}

async function firstCard(page: Page): Promise<{ x: number; y: number }> {
  const box = await page.locator('[data-id="card-0-0"]').boundingBox();
  if (!box) throw new Error('The first card is out of sight');
  return box;
}

/** Answers how long it took until the runtime had stored it. */
function moveCards(positions: CardPlace[]): Promise<number> {
  const { page, filled: sessionId } = application;
  return page.evaluate(
    async ({ sessionId, positions }) => {
      const begin = performance.now();
      const answer = await window.ambrelDesktop!.invoke({ type: 'vevavi.nodes.move', sessionId, positions });
      if (!answer.ok) throw new Error(JSON.stringify(answer.failure));
      return performance.now() - begin;
    },
    { sessionId, positions },
  );
}

/** Does something to the canvas, and waits until the runtime has these cards there, whatever the window shows before. */
async function storing<Answer>(expected: CardPlace[], act: () => Promise<Answer>): Promise<Answer> {
  const waiting = await application.page.evaluateHandle((expected) => {
    const missing = new Map(expected.map(({ nodeId, x, y }) => [nodeId, `${x},${y}`]));
    const stored = new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error(`The runtime has ${missing.size} cards elsewhere`)), 10_000);
      const unsubscribe = window.ambrelDesktop!.subscribe((event) => {
        if (event.type !== 'snapshot.delta' || event.delta.domain !== 'vevavi.document') return;
        for (const change of event.delta.value.changes) {
          if ('nodeId' in change && missing.get(change.nodeId) === `${change.x},${change.y}`)
            missing.delete(change.nodeId);
        }
        if (missing.size) return;
        unsubscribe();
        clearTimeout(timer);
        resolve();
      });
    });
    return { stored };
  }, expected);
  const answer = await act();
  await waiting.evaluate(({ stored }) => stored);
  return answer;
}
