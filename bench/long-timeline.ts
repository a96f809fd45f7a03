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

/** The user writes while an answer grows, as fast as the runtime tells of it. Answers how many frames were drawn. */
async function framesOfTalk(page: Page): Promise<number> {
  await page.bringToFront();
  await page.click('.composer__editor');
  const { drawn, told, written } = await page.evaluate(async () => {
    const { preview } = window as unknown as { preview: FakeAmbrelDesktop };
    const words = 'The glaze is a **grey-green** that pools darker under the shoulder of the jar. ';
    const id = `assistant:${performance.now()}`;
    const now = new Date().toISOString();
    const tell = (content: string, status: 'running' | 'completed') =>
      preview.push({
        type: 'agent.activity',
        sessionId: 'session-1',
        runId: 'run-1',
        activity: { id, kind: 'assistant', status, content, createdAt: now, updatedAt: new Date().toISOString() },
      });
    let content = '';
    const answer = setInterval(() => {
      content += words.slice(content.length % words.length, (content.length % words.length) + 9);
      if (content.length % 400 < 9) content += '\n\n';
      tell(content, 'running');
    }, 33);
    const typing = setInterval(() => document.execCommand('insertText', false, 'a'), 50);
    const drawn = await new Promise<number>((done) => {
      const start = performance.now();
      let frames = 0;
      const frame = (time: number) => {
        frames += 1;
        if (time - start < 2_500) requestAnimationFrame(frame);
        else done(frames);
      };
      requestAnimationFrame(frame);
    });
    clearInterval(answer);
    clearInterval(typing);
    const timeline = document.querySelector('.timeline > li:last-child')?.textContent ?? '';
    const written = document.querySelector('.composer__editor')?.textContent ?? '';
    document.execCommand('selectAll');
    document.execCommand('delete');
    return { drawn, told: timeline.length, written: written.length };
  });
  if (told < 300 || written < 20) throw new Error(`Only ${told} letters came and ${written} were written`);
  return drawn;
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
