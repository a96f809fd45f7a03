/*
 * Times an agent tool's `inspect` of a long catalog page against asking Playwright directly for
 * title, text, accessibility snapshot and the markup of some links. `prepare` opens the same
 * content in two browsers, one for the tool and one for the driver, and both pages stay open
 * through all rounds.
 */
import { type Browser, chromium, type Page } from 'playwright-core';
import { findBrowser } from '../packages/desktop-shell/browser/find-browser.js';
import { createBrowserAutomationTool } from '../runtime/agent/tools/browser-tool.js';
import { openSite } from '../runtime/browser/browser-fixture.js';
import type { Benchmark } from './benchmark.js';

/**
 * A list item and a link each: 2,500 entries make the 5,000 elements.
 */
const items = Array.from({ length: 2_500 }, (_, at) => `<li><a href="/item-${at}">Item ${at} of the catalog</a></li>`);

let site: Awaited<ReturnType<typeof openSite>>;
let readPage: () => Promise<unknown>;
let browser: Browser;
let page: Page;

/** The agent looks at a page that it has open. */
export default {
  name: 'an agent reads a page of 5,000 elements, beside asking the driver',
  target: 1.5,

  async prepare() {
    const content = `<title>Catalog</title><ul>${items.join('')}</ul>`;
    site = await openSite({ '/': content });
    const tool = createBrowserAutomationTool(site.browser);
    await tool.execute('open', { action: 'open', url: site.site });
    // Names no address, so it relies on the page opened just before.
    readPage = () => tool.execute('read', { action: 'inspect' });
    browser = await chromium.launch({ executablePath: findBrowser() });
    page = await browser.newPage({ viewport: { width: 1_440, height: 900 } });
    await page.setContent(content);
  },

  subject: () => readPage(),

  // The four questions are asked together, not in turn. The cut to 60 happens inside the page, so
  // the markup of the other links never travels to the driver.
  baseline: () =>
    Promise.all([
      page.title(),
      page.locator('body').innerText(),
      page.locator('body').ariaSnapshot({ depth: 8 }),
      page.locator('a,button').evaluateAll((elements) => elements.slice(0, 60).map((element) => element.outerHTML)),
    ]),

  async dispose() {
    await browser.close();
    await site.close();
  },
} satisfies Benchmark;
