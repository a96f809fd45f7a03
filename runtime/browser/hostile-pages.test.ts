import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { openSite } from './browser-fixture.js';
import { hostilePages } from './hostile-pages.js';

let opened: Awaited<ReturnType<typeof openSite>>;
beforeAll(async () => {
  opened = await openSite(hostilePages);
});
afterAll(() => opened.close());

/** How long this process has answered nobody at worst while the work went on. */
async function longestSilence(work: () => Promise<void>): Promise<number> {
  let [longest, last] = [0, performance.now()];
  const timer = setInterval(() => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
  }, 10);
  await work().finally(() => clearInterval(timer));
  return longest;
}

it.each([
  ['/long-address', /"text":"Welcome"/],
  ['/own-functions', /"title":"Shop".*"text":"Welcome"/],
  ['/windows', /windows".*"text":"Welcome"/],
  ['/endless', /"text":"Welcome".*a script that did not end was stopped/],
  // The browser itself may be busy with these for longer than anybody waits.
  ['/alerts', /"text":"Welcome"|did not load in time|does not answer/],
  ['/noise', /"text":"Welcome"|did not load in time|does not answer/],
  // Where memory is short, it costs this page its own process.
  ['/long-text', /"text":"Welcome|did not load in time|does not answer|[Pp]age:? crashed/],
  // Other tests may take the processor for as long: a page that holds up others does so each time.
])('reads %s, and holds up nobody else', { timeout: 60_000, retry: 2 }, async (path, expected) => {
  const { browser, site } = opened;
  let answer = '';
  const silence = await longestSilence(async () => {
    try {
      await browser.run({ action: 'open', url: site + path, timeoutMs: 5_000 });
      await wait(600); // until then some of them behave
      answer = JSON.stringify(await browser.run({ action: 'inspect', timeoutMs: 250 }));
    } catch (failure) {
      answer = String(failure);
    }
  });
  expect(silence).toBeLessThan(500);
  expect(answer).toMatch(expected);
  expect(answer.length).toBeLessThan(40_000);
});

it('clicks nothing that has become something else, whatever the page says', async () => {
  const { browser, site } = opened;
  await browser.run({ action: 'open', url: `${site}/changing` });
  const target = { by: 'css', value: 'button' } as const;
  const page = await browser.rememberPage({ target });
  expect(page.element).toEqual({ role: 'button', name: 'Send' });
  await browser.run({ action: 'click', target: { by: 'text', value: 'Terms' } });
  expect((await browser.rememberPage({ target })).element.name).toBe('Pay 999');
  await expect(page.run({ action: 'click', target })).rejects.toThrow('The Browser page changed after approval');
});
