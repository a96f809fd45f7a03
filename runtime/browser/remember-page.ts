import type { Locator, Page } from 'playwright-core';
import { type BrowserTarget, findElement } from './browser-actions.js';
import { askPageReader, type ElementReading, pageReaderName } from './page-reader.js';

/** The page and element about which the user is asked. */
export interface RememberedPage {
  page: Page;
  reading: ElementReading;
  /**
   * The element, which can be found only as long as it is what the user was asked about. Fails when the page has moved on,
   * was loaded anew, or has put another button in the place of the first.
   */
  unchangedElement(): Promise<Locator>;
}

const timeout = 10_000;

export async function rememberPage(page: Page, id: number, target?: BrowserTarget): Promise<RememberedPage> {
  const look = async () => (target ? findElement(page, target) : page.locator(':focus, body').last());
  const reading = await askPageReader<ElementReading>(await look(), `remember ${id}`, timeout);
  return {
    page,
    reading,
    async unchangedElement() {
      try {
        const element = (await look()).locator(`${pageReaderName}=unchanged ${id}`);
        if ((await element.count()) === 1) return element;
      } catch {
        // A page that has gone, or another document in it, cannot be asked any more.
      }
      throw new BrowserPageChangedError();
    },
  };
}

export class BrowserPageChangedError extends Error {
  override readonly name = 'BrowserPageChangedError';

  constructor() {
    super('The Browser page changed after approval, so the authorization is no longer valid');
  }
}

export class BrowserPageMissingError extends Error {
  override readonly name = 'BrowserPageMissingError';

  constructor() {
    super('Open and inspect a public web page before using Browser interactions');
  }
}
