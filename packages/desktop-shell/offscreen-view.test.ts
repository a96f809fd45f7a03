/*
 * Exercises off-screen views against a real browser: exact size and painting, refused requests,
 * separate storage, and removal at awkward moments. Most tests create their views through one
 * shared shell and override only the options they are about. The idle test builds its own
 * OffscreenBrowser, because it needs a different idle time.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { describe, expect, it } from 'vitest';
import { findBrowser } from './browser/find-browser.js';
import { OffscreenBrowser } from './offscreen/offscreen-browser.js';
import type { OffscreenOptions } from './offscreen-view.js';
import { quitAfterTests } from './testing/quit-after-tests.js';
import { shellFixture } from './testing/shell-fixture.js';
import { temporaryFolder } from './testing/temporary-folder.js';

const scheme = { scheme: 'proof', origin: 'https://proof.invalid', fetchable: false };
const document = 'proof://sheet/index.html';

describe('off-screen views', () => {
  const { shell } = shellFixture(temporaryFolder());
  quitAfterTests(shell.application);

  const options = {
    partition: 'proof',
    width: 1440,
    height: 1200,
    backgroundColor: '#ffffff',
    scheme,
    // Allows the document alone; a test that wants more has to replace this.
    allowRequest: ({ url }: { url: string }) => url === document,
  };

  function createView(html: string, changes: Partial<OffscreenOptions> = {}) {
    const respond = async () => new Response(html, { headers: { 'Content-Type': 'text/html' } });
    // The changes come last, so a test can replace even respond.
    return shell.offscreen.create({ ...options, respond, ...changes });
  }

  it('shows a document at its exact size and refuses whatever else it asks for', async () => {
    const refused: string[] = [];
    const complaints: string[] = [];
    const view = await createView(
      '<body style="background: #00f"><img src="logo.png"><iframe src="https://example.com/">',
      {
        // push returns the new length, which is at least 1, so the comparison is false: the
        // address is noted and refused in one expression.
        allowRequest: ({ url }) => url === document || refused.push(url) === 0,
      },
    );
    // Subscribed before the load, since the complaints arise while the document loads.
    view.on('console', ({ level, message }) => level === 'error' && complaints.push(message));
    await view.load(document);

    expect(await view.run('[innerWidth, innerHeight, document.visibilityState]')).toEqual([1440, 1200, 'visible']);
    // Animation frames do not run in a page that is never painted, so this would hang for a hidden
    // one.
    expect(await view.run('new Promise((resolve) => requestAnimationFrame(() => resolve(true)))')).toBe(true);
    // Sorted because the two requests may arrive in either order. The exact list also shows that
    // no icon request was put to allowRequest.
    expect(refused.sort()).toEqual(['https://example.com/', 'proof://sheet/logo.png']);
    expect(complaints.length).toBeGreaterThan(0);
    expect(await view.run(`navigator.permissions.query({ name: 'geolocation' }).then(({ state }) => state)`)).toBe(
      'denied',
    );

    const { png, width, height } = await view.capture();
    // The first byte of a PNG is not a letter; the three after it spell the name.
    expect([...png.subarray(1, 4)]).toEqual([...Buffer.from('PNG')]);
    expect([width, height]).toEqual([1440, 1200]);
    view.destroy();
  });

  it('keeps views apart and leaves no data', async () => {
    const [first, second] = await Promise.all([createView('<p>One'), createView('<p>Two')]);
    await Promise.all([first.load(document), second.load(document)]);
    await first.run(`localStorage.setItem('key', 'value')`);
    // Both views show the same address, so a shared profile would let the second one read 'value'
    // here.
    expect(await second.run(`[document.body.textContent, localStorage.getItem('key')]`)).toEqual(['Two', null]);
    await Promise.all([first.clearData(), second.clearData()]);
    await expect(first.run('1')).rejects.toThrow('gone');

    // A view created after the removal has the same origin again and would reveal storage left
    // behind.
    const third = await createView('<p>Three');
    await third.load(document);
    expect(await third.run(`localStorage.getItem('key')`)).toBe(null);
    await third.clearData();
  });

  it('opens while the idle browser of the one before is ending', async () => {
    const cacheFolder = temporaryFolder();
    const browser = new OffscreenBrowser({
      executable: findBrowser,
      cacheFolder: () => cacheFolder,
      engineVersion: () => undefined,
      idleMs: 0,
    });
    // The second round asks for a view about 5 ms after the first was cleared. With an idle time
    // of 0, the earlier browser may still be shutting down then.
    for (const content of ['One', 'Two']) {
      const view = await browser.create({ ...options, respond: async () => new Response(content) });
      await view.load(document);
      expect(await view.run('document.body.textContent')).toBe(content);
      await view.clearData();
      await pause(5);
    }
    await browser.close();
  });

  it('ends at once when it is destroyed while it loads', async () => {
    // The answer never arrives, so only the destruction can settle the load.
    const view = await createView('', { respond: () => new Promise(() => undefined) });
    // Not awaited yet, because the view has to be destroyed while this is pending.
    const load = view.load(document);
    view.destroy();
    await expect(load).rejects.toThrow('gone');
  });
});
