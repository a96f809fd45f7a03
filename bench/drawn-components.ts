/*
 * Adds one word to a running answer and counts the components that React draws for it. Subject and
 * baseline do the same thing in the same page and differ only in the count they return: all draws,
 * or those of components that show the text. The target thus allows one further draw for each that
 * is needed.
 */
import type { Page } from 'playwright-core';
import { countDraws } from '../renderer/testing/count-draws.js';
import type { FakeAmbrelDesktop } from '../renderer/testing/fake-ambrel-desktop.js';
import { PreviewBrowser } from '../renderer/testing/preview-browser.js';
import type { Benchmark } from './benchmark.js';

const browser = new PreviewBrowser();
let page: Page;

/** Runs in the page: the answer grows by one piece. Answers how many components that draws. */
async function drawPiece(): Promise<{ all: number; showingText: number }> {
  // The function is sent to the page as source text, so it can use nothing from this module, only
  // what the page itself has.
  const { preview } = window as unknown as { preview: FakeAmbrelDesktop };
  const timeline = () => document.querySelector('.timeline')?.textContent ?? '';
  // A timeline that ends in "drop drop " gives "drop drop drop ", so the text grows with each
  // call.
  const content = `${timeline().match(/(?:drop )+$/)?.[0] ?? ''}drop `;
  const createdAt = '2030-03-01T12:00:00.000Z';
  const activity = { id: 'answer', kind: 'assistant', status: 'running', content, createdAt } as const;
  // Forgets earlier draws, so that only those after this push are counted.
  window.drawn.length = 0;
  preview.push({
    type: 'agent.activity',
    sessionId: 'session-1',
    runId: 'run-1',
    activity: { ...activity, updatedAt: new Date().toISOString() },
  });
  for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame);
  if (!timeline().includes(content.trim())) throw new Error('The piece is not shown');
  return { all: window.drawn.length, showingText: window.drawn.filter(({ showsText }) => showsText).length };
}

export default {
  name: 'Components drawn for a piece of an answer against those that show it',
  target: 2,
  async prepare() {
    await browser.start();
    page = await browser.openCanvas('vevavi-tens', undefined, countDraws);
    // Otherwise the text appears word by word, with a drawing for each.
    await page.emulateMedia({ reducedMotion: 'reduce' });
    await page.waitForSelector('.react-flow__node');
    await page.waitForTimeout(1_000);
  },
  subject: async () => (await page.evaluate(drawPiece)).all,
  baseline: async () => (await page.evaluate(drawPiece)).showingText,
  dispose: () => browser.close(),
} satisfies Benchmark;
