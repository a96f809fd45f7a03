import type { Page } from 'playwright-core';
import { type BrowserTarget, findElement } from './browser-actions.js';
import { askPageReader, type ElementReading, pageReaderName } from './page-reader.js';

/** The page and element about which the user is asked. */
export interface RememberedPage {
  page: Page;
  element: ElementReading;
  /** Finds the element only as long as it is what the user was asked about. */
  unchanged: string;
  /** Fails when the page has moved on, was loaded anew, or has put another button in the place of the first. */
  refuseIfChanged(): Promise<void>;
}

const timeout = 10_000;

export async function rememberPage(page: Page, id: number, target?: BrowserTarget): Promise<RememberedPage> {
  const look = async () => (target ? findElement(page, target) : page.locator(':focus, body').last());
  const element = await askPageReader<ElementReading>(await look(), `remember ${id}`, timeout);
  const unchanged = `${pageReaderName}=unchanged ${id}`;
  const isSame = async () => (await (await look()).locator(unchanged).count()) === 1;
  return {
    page,
    element,
    unchanged,
    async refuseIfChanged() {
      // A page that has gone, or another document in it, cannot be asked any more.
      if (page.isClosed() || !(await isSame().catch(() => false))) throw new BrowserPageChangedError();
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
