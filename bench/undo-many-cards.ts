import '../renderer/app/bridge/ambrel-desktop.js';
import type { Benchmark } from './benchmark.js';
import {
  addProjectWithCards,
  type CardPlace,
  type OpenApplication,
  openApplication,
} from './fixtures/open-application.js';

const cardCount = 5_000;
const movedCount = 500;
const columns = 100;

let application: OpenApplication<string>;

export default {
  name: 'undo a move of 500 among 5,000 cards until it is drawn, against the move until it is stored',
  target: 1.5,

  async prepare() {
    const places = Array.from({ length: cardCount }, (_, card) => placeOf(card, 0));
    application = await openApplication((services) => addProjectWithCards(services, 'Film', places));
    const { page } = application;
    await page.getByRole('button', { name: 'Film' }).first().click();
    await page.locator('.react-flow__node').first().waitFor();
  },

  /** Takes the time from the key to the frame that shows the first card back in its place. */
  subject: () =>
    application.page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          const place = () => document.querySelector<HTMLElement>('[data-id="card-0"]')?.style.transform;
          const moved = place();
          const begin = performance.now();
          const look = () =>
            requestAnimationFrame(() => {
              if (place() === moved) look();
              // The next frame begins once this one is drawn.
              else requestAnimationFrame(() => resolve(performance.now() - begin));
            });
          const key = { key: 'z', code: 'KeyZ', ctrlKey: true, bubbles: true, cancelable: true };
          document.body.dispatchEvent(new KeyboardEvent('keydown', key));
          look();
        }),
    ),

  /** What the page sends when the cards are let go of. */
  async baseline() {
    const { page, filled: sessionId } = application;
    const time = await page.evaluate(
      async ({ sessionId, positions }) => {
        const begin = performance.now();
        const answer = await window.ambrelDesktop!.invoke({ type: 'vevavi.nodes.move', sessionId, positions });
        if (!answer.ok) throw new Error(JSON.stringify(answer.failure));
        return performance.now() - begin;
      },
      { sessionId, positions: Array.from({ length: movedCount }, (_, card) => placeOf(card, 40)) },
    );
    await page.locator('[data-id="card-0"][style*="translate(40px, 40px)"]').waitFor();
    return time;
  },

  dispose: () => application.close(),
} satisfies Benchmark;

function placeOf(card: number, shift: number): CardPlace {
  return { nodeId: `card-${card}`, x: (card % columns) * 400 + shift, y: Math.floor(card / columns) * 300 + shift };
}
