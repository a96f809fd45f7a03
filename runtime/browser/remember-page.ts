import type { Page } from 'playwright-core';
import { type BrowserTarget, findElement } from './browser-actions.js';

/**
 * Notes what the user is asked about: the page, the element, and what stands around it. Gives a check that fails when any
 * of it is no longer so, because the page has moved on, was loaded anew or has put another button in the place of the first.
 */
export async function rememberPage(page: Page, target?: BrowserTarget): Promise<() => Promise<void>> {
  const look = async (): Promise<string> => {
    const element = target ? await findElement(page, target) : page.locator(':focus, body').last();
    return element.evaluate(describeSurroundings);
  };
  const document = await page.evaluateHandle(() => window.document);
  const before = await look();
  const isSame = async () =>
    (await document.evaluate((known) => known === window.document)) && (await look()) === before;
  return async () => {
    // A page that has gone, or another document in it, cannot be asked any more.
    if (page.isClosed() || !(await isSame().catch(() => false))) throw new BrowserPageChangedError();
  };
}

export class BrowserPageChangedError extends Error {
  override readonly name = 'BrowserPageChangedError';

  constructor() {
    super('The Browser page changed after approval, so the authorization is no longer valid');
  }
}

/** Runs inside the page. Clocks and banners elsewhere on it may change, but not what the element belongs to. */
function describeSurroundings(element: Element): string {
  const enoughText = 300;
  // biome-ignore lint/performance/useDomNodeTextContent: only what can be seen counts.
  const textOf = (node: Element) => (node as HTMLElement).innerText ?? node.textContent ?? '';
  let around = element.closest('form, dialog, [role="dialog"], [role="alertdialog"]') ?? element;
  while (around.parentElement && textOf(around).length < enoughText) around = around.parentElement;
  const fields = Array.from(around.querySelectorAll('input, select, textarea'), (field) => {
    const { name, value, checked } = field as HTMLInputElement;
    return [name, value, checked];
  });
  const attributes = (node: Element | null) =>
    ['href', 'action', 'formaction', 'method', 'type', 'aria-label', 'title', 'alt'].map((name) =>
      node?.getAttribute(name),
    );
  const own = [element.tagName, textOf(element), attributes(element), attributes(element.closest('form, a'))];
  return JSON.stringify([location.href, own, textOf(around), fields]);
}
