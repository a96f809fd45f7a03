/*
 * Times the way from a click on a project to its first drawn cards, for two sizes of canvas in one
 * running application. Both projects are added in prepare, and each run ends by going back, so the
 * next one finds the project buttons again.
 */
import type { Benchmark } from './benchmark.js';
import { addProjectWithCards, type OpenApplication, openApplication } from './fixtures/open-application.js';

let application: OpenApplication<void>;

export default {
  name: 'opening a canvas of 3,000 cards until the first are drawn, against one of 5,000',
  target: 1,

  async prepare() {
    application = await openApplication((services) => {
      for (const cardCount of [3_000, 5_000]) addProjectWithCards(services, projectOf(cardCount), placesOf(cardCount));
    });
  },

  subject: () => openCanvas(3_000),
  baseline: () => openCanvas(5_000),
  dispose: () => application.close(),
} satisfies Benchmark;

const projectOf = (cardCount: number) => `Film of ${cardCount}`;

function placesOf(cardCount: number) {
  // A grid of 100 cards to a row: card 250 lies at x 20,000 and y 600.
  return Array.from({ length: cardCount }, (_, card) => ({
    nodeId: `card-${cardCount}-${card}`,
    x: (card % 100) * 400,
    y: Math.floor(card / 100) * 300,
  }));
}

/** Takes the time from the click to the frame that shows the first cards. */
async function openCanvas(cardCount: number): Promise<number> {
  const { page } = application;
  const project = page.getByRole('button', { name: projectOf(cardCount) }).first();
  await project.waitFor();
  // The clock runs inside the page, so messages between this process and the browser are not
  // counted.
  const time = await project.evaluate(
    (button: HTMLElement) =>
      new Promise<number>((resolve) => {
        const begin = performance.now();
        // Looks once in each frame until a card exists, then waits for one more frame before
        // taking the time.
        const look = () =>
          requestAnimationFrame(() => {
            if (!document.querySelector('.react-flow__node')) look();
            // The next frame begins once this one is drawn.
            else requestAnimationFrame(() => resolve(performance.now() - begin));
          });
        button.click();
        look();
      }),
  );
  await page
    .getByRole('button', { name: /^Back to/ })
    .first()
    .click();
  return time;
}
