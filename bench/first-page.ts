/*
 * Compares the time until the agent's browser session has opened a local page with launching a
 * browser directly and reading the same page. Both sides start a new browser each round and stop
 * the clock before closing it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { findBrowser } from '../packages/desktop-shell/browser/find-browser.js';
import { BrowserAutomationSession } from '../runtime/browser/browser-automation.js';
import { openSite } from '../runtime/browser/browser-fixture.js';
import type { Benchmark } from './benchmark.js';

let site: Awaited<ReturnType<typeof openSite>>;

export default {
  name: "the agent's first web page, over starting the bare browser with the same page",
  target: 1.2,

  async prepare() {
    // The host gives this to all processes of the application.
    process.env.NODE_COMPILE_CACHE = mkdtempSync(join(tmpdir(), 'ambrel-bench-'));
    // The cache folder must be set before this point, since processes take over the environment as
    // it is when they start.
    site = await openSite({ '/': '<title>Tea</title><h1>Tea</h1><p>Green and black' });
  },

  async subject() {
    const browser = new BrowserAutomationSession({ profileRoot: site.profileRoot, isEverythingLocal: true });
    const begunAt = performance.now();
    await browser.run({ action: 'open', url: site.site });
    const time = performance.now() - begunAt;
    await browser.close();
    return time;
  },

  async baseline() {
    const begunAt = performance.now();
    const browser = await chromium.launch({ executablePath: findBrowser() });
    const page = await browser.newPage();
    // Names under .example do not resolve publicly, so the bare browser gets the loopback address
    // with the same port and path.
    await page.goto(site.site.replace('shop.example', '127.0.0.1'));
    // Waits for the body and reads its text, so that the baseline does not end at bare navigation.
    await page.locator('body').innerText();
    const time = performance.now() - begunAt;
    await browser.close();
    return time;
  },

  async dispose() {
    await site.close();
    rmSync(process.env.NODE_COMPILE_CACHE!, { recursive: true, force: true });
  },
} satisfies Benchmark;
