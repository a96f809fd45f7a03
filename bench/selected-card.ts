/*
 * Measures how much a page works while a selected card shows its flowing connections, against the
 * figure for one whole processor. `prepare` waits five seconds after the connections appear, so
 * that the work of opening and selecting is over.
 */
import type { Benchmark } from './benchmark.js';
import { QuietPage } from './fixtures/quiet-page.js';

const quiet = new QuietPage();

export default {
  name: 'the work while a card with connections stays selected, of one processor',
  target: 0.03,

  prepare: () =>
    quiet.open('workspace', async (page) => {
      await page.locator('.react-flow__node[data-id=morning]').click();
      await page.locator('.vevavi-edge--flowing').first().waitFor({ state: 'attached' });
      await page.waitForTimeout(5_000);
    }),

  subject: () => quiet.work(),
  baseline: quiet.oneProcessor,
  dispose: () => quiet.close(),
} satisfies Benchmark;
