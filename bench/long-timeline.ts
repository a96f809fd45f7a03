/*
 * Counts the animation frames that a page gets in 2.5 seconds while an answer grows and letters
 * are typed, in a very long conversation and in a short one. Both stay open in one browser, and
 * framesOfTalk brings the page in question to the front before running writeDuringAnswer inside
 * it. The results are frames and not times, so more is better.
 */
import type { Page } from 'playwright-core';
import type { FakeAmbrelDesktop } from '../renderer/testing/fake-ambrel-desktop.js';
import { PreviewBrowser } from '../renderer/testing/preview-browser.js';
import type { Benchmark } from './benchmark.js';

const browser = new PreviewBrowser();
let long: Page;
let short: Page;

async function openConversation(scene: string): Promise<Page> {
  const page = await browser.openCanvas(scene);
  await page.waitForSelector('.timeline');
  await page.waitForTimeout(1_000);
  return page;
}

/** Runs in the page: the user writes while an answer grows, as fast as the runtime tells of it. */
async function writeDuringAnswer(): Promise<{ frames: number; told: number; written: number }> {
  // The browser receives this function as source text, so it can use only its own variables and
  // what the page provides, nothing from this module.
  const { preview } = window as unknown as { preview: FakeAmbrelDesktop };
  const paragraph = `${'The glaze is a **grey-green** that pools darker under the shoulder of the jar. '.repeat(5)}\n\n`;
  const id = `assistant:${performance.now()}`;
  const createdAt = new Date().toISOString();
  let length = 0;
  const tell = (status: 'running' | 'completed') => {
    // About 75 ticks of 9 letters fit into the time, some 680 letters, far fewer than the nearly
    // 4,000 of ten paragraphs, so the text grows until the end.
    const content = paragraph.repeat(10).slice(0, length);
    const activity = {
      id,
      kind: 'assistant',
      status,
      content,
      createdAt,
      updatedAt: new Date().toISOString(),
    } as const;
    preview.push({ type: 'agent.activity', sessionId: 'session-1', runId: 'run-1', activity });
  };
  const answer = setInterval(() => {
    length += 9;
    tell('running');
  }, 33);
  const typing = setInterval(() => document.execCommand('insertText', false, 'a'), 50);
  let frames = 0;
  const start = performance.now();
  while (performance.now() - start < 2_500) {
    await new Promise(requestAnimationFrame);
    frames += 1;
  }
  clearInterval(answer);
  clearInterval(typing);
  tell('completed');
  const lengthOf = (selector: string) => document.querySelector(selector)?.textContent?.length ?? 0;
  // Both lengths are read before the editor is emptied below, which lets the next run start
  // without the letters of this one.
  const done = { frames, told: lengthOf('.timeline > li:last-child'), written: lengthOf('.composer__editor') };
  document.execCommand('selectAll');
  document.execCommand('delete');
  return done;
}

async function framesOfTalk(page: Page): Promise<number> {
  // Browsers hold back the animation frames of pages in the background. The click then puts the
  // cursor in the editor, where insertText writes.
  await page.bringToFront();
  await page.click('.composer__editor');
  const { frames, told, written } = await page.evaluate(writeDuringAnswer);
  // A busy machine is slower on both pages, but it must be at work on them.
  if (told < 100 || written < 10) throw new Error(`Only ${told} letters came and ${written} were written`);
  return frames;
}

export default {
  name: 'Frames of a conversation with 2,000 entries against one with ten',
  target: 0.9,
  atLeast: true,
  async prepare() {
    await browser.start();
    long = await openConversation('talk-thousands');
    short = await openConversation('talk-ten');
  },
  subject: () => framesOfTalk(long),
  baseline: () => framesOfTalk(short),
  dispose: () => browser.close(),
} satisfies Benchmark;
