/*
 * Measures the work of a page on which an agent is busy, as a share of one processor, once five
 * seconds have passed since it showed that.
 */
import type { Benchmark } from './benchmark.js';
import { QuietPage } from './fixtures/quiet-page.js';

const quiet = new QuietPage();

export default {
  name: 'the work while an agent works or waits for an answer, of one processor',
  target: 0.15,

  prepare: () =>
    quiet.open('talk-steps', async (page) => {
      await page.locator('.working').first().waitFor();
      await page.waitForTimeout(5_000);
    }),

  subject: () => quiet.work(),
  baseline: quiet.oneProcessor,
  dispose: () => quiet.close(),
} satisfies Benchmark;
