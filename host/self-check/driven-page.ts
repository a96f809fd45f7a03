import { setTimeout as pause } from 'node:timers/promises';
import type { PageInput, ShellWindow } from '../../packages/desktop-shell/index.js';
import type { Point } from '../../shared/contracts/foundation.js';

type Click = 'clicked' | 'missing' | 'disabled';

export const menuEntry = (id: string) => `.vevavi-node-context-menu [data-action-id="${id}"]`;

const patienceMs = 10_000;
const lookMs = 100;

/** The main window in the hands of the self-check, which points, clicks and looks as a user does. */
export class DrivenPage {
  readonly #window: ShellWindow;

  constructor(window: ShellWindow) {
    this.#window = window;
  }

  /** The function runs in the page, where nothing of its module exists. */
  run<Result, Input = undefined>(script: (input: Input) => Result, input?: Input): Promise<Result> {
    return this.#window.page.run(`(${script})(${JSON.stringify(input)})`);
  }

  /** Does not move the mouse, so that the button may lie anywhere. */
  click(selector: string, index = 0): Promise<Click> {
    return this.run(
      (wanted) => {
        const button = document.querySelectorAll<HTMLButtonElement>(wanted.selector)[wanted.index];
        if (!button) return 'missing';
        if (button.disabled) return 'disabled';
        button.click();
        return 'clicked';
      },
      { selector, index },
    );
  }

  count(selector: string): Promise<number> {
    return this.run((wanted) => document.querySelectorAll(wanted).length, selector);
  }

  async has(selector: string): Promise<boolean> {
    return (await this.count(selector)) > 0;
  }

  /** Opens the menu of an element, near its top. Answers whether there is such an element. */
  openMenu(selector: string, index = 0): Promise<boolean> {
    return this.run(
      (wanted) => {
        const element = document.querySelectorAll(wanted.selector)[wanted.index];
        if (!element) return false;
        const { left, top, width } = element.getBoundingClientRect();
        const place = { clientX: left + width / 2, clientY: top + 24 };
        element.dispatchEvent(new MouseEvent('contextmenu', { ...place, bubbles: true, cancelable: true }));
        return true;
      },
      { selector, index },
    );
  }

  /** What the window tells its user of a failure. */
  readErrorNotice(): Promise<string | undefined> {
    return this.run(() => document.querySelector('.error-toast p')?.textContent?.trim());
  }

  /** Clicks with the mouse, while the key is held. */
  async clickAt(point: Point, heldKey?: 'Meta'): Promise<void> {
    const { page } = this.#window;
    const mouse = (action: 'move' | 'down' | 'up'): PageInput => ({
      kind: 'mouse',
      action,
      ...point,
      modifiers: heldKey && ['meta'],
    });
    if (heldKey) await page.sendInput({ kind: 'key', action: 'down', key: heldKey });
    if (heldKey) await pause(80);
    for (const action of ['move', 'down', 'up'] as const) await page.sendInput(mouse(action));
    if (heldKey) await page.sendInput({ kind: 'key', action: 'up', key: heldKey });
    await pause(120);
  }

  focus(): void {
    this.#window.focus();
  }

  /** Waits for the page's pictures and films. One that never arrives is left out, for all to see. */
  async capture(): Promise<Uint8Array> {
    await patiently(async () => {
      const isLoading = await this.run(
        () =>
          [...document.images].some(({ complete }) => !complete) ||
          [...document.querySelectorAll('video')].some(({ readyState, error }) => !error && readyState < 2),
      );
      if (isLoading) throw new Error('Some pictures have not arrived');
    }).catch((error) => console.warn(`[Diagnostics] ${error.message}`));
    return this.#window.page.capture();
  }

  push(channel: string, payload: unknown): void {
    this.#window.page.push(channel, payload);
  }
}

/**
 * Tries for some seconds before the failure counts. The pauses between the steps suit an idle machine, and a busy one must not
 * look like a broken application.
 */
export async function patiently<Result>(attempt: () => Promise<Result>, limitMs = patienceMs): Promise<Result> {
  const end = Date.now() + limitMs;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (Date.now() > end) throw error;
      await pause(lookMs);
    }
  }
}
