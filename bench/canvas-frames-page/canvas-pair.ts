import type { Page } from 'playwright-core';
import { BuiltPages } from '../built-pages/built-pages.js';

/** The gap between the two columns beside it makes the canvas of the window as large as the bare page. */
const columns = 200 + 390;
const stage = { width: 850, height: 900 };

/** How far a wheel turns in a millisecond, and for how long. */
export interface Turn extends Pick<WheelEventInit, 'deltaX' | 'deltaY' | 'ctrlKey'> {
  ms: number;
}

/** A canvas of the window beside the bare graph view, with as many cards in the same places. */
export class CanvasPair {
  private readonly pages = new BuiltPages();
  vevavi!: Page;
  bare!: Page;

  async open({ scene, cards, whole = false }: { scene: string; cards: number; whole?: boolean }): Promise<void> {
    await this.pages.build('renderer', 'testing/preview.html');
    await this.pages.build('bench/canvas-frames-page', 'bare.html');
    const page = `renderer/testing/preview.html?window=main&scene=${scene}`;
    const vevavi = await this.pages.open(page, { ...stage, width: stage.width + columns });
    await vevavi.click('.project__open');
    await vevavi.waitForSelector('.react-flow__node');
    await vevavi.waitForTimeout(1_000);
    if (whole) {
      await vevavi.getByRole('button', { name: 'Show the whole canvas' }).click();
      await vevavi.waitForTimeout(1_000);
    }
    const transform = await vevavi.evaluate(() => {
      const { e, f, a } = new DOMMatrix(getComputedStyle(document.querySelector('.react-flow__viewport')!).transform);
      return [e, f, a].join();
    });
    const bare = `bench/canvas-frames-page/bare.html?viewport=${transform}&cards=${cards}`;
    this.vevavi = vevavi;
    this.bare = await this.pages.open(bare, stage);
    await this.bare.waitForSelector('.react-flow__node');
    await this.bare.waitForTimeout(1_000);
  }

  close(): Promise<void> {
    return this.pages.close();
  }
}

/** Turns the wheel over the middle of the canvas, as with a touchpad. Answers how many frames were drawn meanwhile. */
export async function framesOfTurns(page: Page, turns: Turn[]): Promise<number> {
  await page.bringToFront();
  return page.evaluate(async (turns) => {
    const pane = document.querySelector('.react-flow__pane');
    if (!pane) throw new Error('There is no graph view on the page');
    const { left, top, width, height } = pane.getBoundingClientRect();
    const middle = { clientX: left + width / 2, clientY: top + height / 2 };
    const wheel = (move: WheelEventInit) =>
      pane.dispatchEvent(new WheelEvent('wheel', { bubbles: true, cancelable: true, ...middle, ...move }));
    let frames = 0;
    const phase = ({ ms, deltaX = 0, deltaY = 0, ctrlKey }: Turn) =>
      new Promise<void>((done) => {
        const start = performance.now();
        let last = start;
        const frame = (now: number) => {
          frames += 1;
          const elapsed = Math.min(50, now - last);
          last = now;
          wheel({ deltaX: deltaX * elapsed, deltaY: deltaY * elapsed, ctrlKey });
          if (now - start < ms) requestAnimationFrame(frame);
          else done();
        };
        requestAnimationFrame(frame);
      });
    for (const turn of turns) await phase(turn);
    return frames;
  }, turns);
}
