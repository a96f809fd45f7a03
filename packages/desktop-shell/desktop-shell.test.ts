/*
 * Drives the whole shell with a real browser: the host side registers handlers, opens pages
 * through the fixture and runs script in them, then compares what both sides saw. One application
 * serves all tests, so channels, schemes, menu and clipboard are shared, and a handler set in one
 * test is still there in the next. Where a test needs real input or a fault, it speaks the
 * debugging protocol through the page's session.
 */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { PageFailure, type PageSender } from './page-channels.js';
import { quitAfterTests } from './testing/quit-after-tests.js';
import { shellFixture } from './testing/shell-fixture.js';
import { temporaryFolder } from './testing/temporary-folder.js';
import type { ApplicationPage } from './windows/application-page.js';

/**
 * 5,242,880 bytes, more than twice the 2 MiB that one ranged answer carries below, so the last
 * byte has the number 5,242,879.
 */
const FILM_SIZE = 5 * 1024 * 1024;

/**
 * Gives an address on which nothing listens. The system picks a free port, and closing the server
 * again makes a connection to it fail as refused. The port has to be read before that, as a closed
 * server has no address.
 */
async function closedServerAddress(): Promise<string> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return `http://127.0.0.1:${port}/`;
}

describe('pages in a real browser', () => {
  const folder = temporaryFolder();
  const fixture = shellFixture(folder);
  quitAfterTests(fixture.shell.application);

  beforeAll(async () => {
    const { application, schemes } = fixture.shell;
    // Registered before the wait for readiness; the tests themselves only set handlers.
    // `fetchable` makes the difference seen below: a script may fetch from `film`, while `print`
    // serves images and frames but no `fetch`.
    schemes.register([
      { scheme: 'film', origin: 'https://film.invalid', fetchable: true },
      { scheme: 'print', origin: 'https://print.invalid', fetchable: false },
    ]);
    await application.whenReady();
  });

  it('lets page and host call each other, and says who calls', async () => {
    const { channels } = fixture.shell;
    const senders: PageSender[] = [];
    channels.handle('add', (sender, ...args) => {
      senders.push(sender);
      return { args, count: args.length };
    });
    channels.handle('refuse', () => {
      throw new PageFailure('Not today', 'later');
    });
    // The handler stands before the page exists, so the message cannot come too early for it.
    const noted = new Promise((resolve) => channels.receive('note', (_, text) => resolve(text)));

    const { page } = await fixture.open('<p>Hello');
    // `undefined` arrives as `null`, as it does in a JSON array, and keeps its place, so the count
    // stays 3.
    expect(await page.run(`shell.call('add', 'ä', undefined, { deep: [1.5, -7, null, true] })`)).toEqual({
      args: ['ä', null, { deep: [1.5, -7, null, true] }],
      count: 3,
    });
    expect(senders).toEqual([{ page, frame: { main: true, url: page.url } }]);
    expect(await page.run(`shell.call('refuse').catch(({ message, code }) => [message, code])`)).toEqual([
      'Not today',
      'later',
    ]);
    // Nobody handles `later` yet. Until `complete` is called such a call waits for its handler;
    // afterwards an unknown name fails, as `nobody` shows.
    const early = page.run(`shell.call('later')`);
    await page.run(`shell.call('add')`); // the other call has come by then
    channels.handle('later', () => 'at last');
    channels.complete();
    expect(await early).toBe('at last');
    expect(await page.run(`shell.call('nobody').catch((error) => error.message)`)).toContain('nobody');
    await page.run(`shell.send('note', 'ping')`);
    expect(await noted).toBe('ping');
    // Characters that break easily on the way: `𝒳` takes two UTF-16 units, and U+2028 counts as a
    // line end in JavaScript source.
    page.push('news', { fresh: '中文 𝒳 \u2028' });
    expect(await page.run('shell.heard')).toEqual([{ fresh: '中文 𝒳 \u2028' }]);
  });

  it('greets no server on another machine, whatever a page asks for', async () => {
    const greeted: string[] = [];
    // A server that notes each connection and drops it at once. A mere `preconnect` is enough to
    // be noted, without any request.
    const greeting = async (host: string) => {
      const server = createServer((socket) => {
        greeted.push(host);
        // The other side may reset the dropped connection; without a listener that error would end
        // the test run.
        socket.on('error', () => undefined).destroy();
      }).listen(0, host);
      onTestFinished(() => void server.close());
      await once(server, 'listening');
      return `<link rel="preconnect" href="http://${host}:${(server.address() as AddressInfo).port}">`;
    };
    await fixture.open((await greeting('127.0.0.2')) + (await greeting('127.0.0.1')));
    await vi.waitFor(() => expect(greeted).toContain('127.0.0.1'));
    expect(greeted).not.toContain('127.0.0.2');
  });

  it('keeps the order of large and small messages', async () => {
    const { channels } = fixture.shell;
    channels.handle('read-film', ({ page }) => {
      // As soon as the answer is on its way.
      setImmediate(() => page.push('news', 'small'));
      return 'x'.repeat(FILM_SIZE);
    });
    const { page } = await fixture.open('');
    // Sent before the page asks for the film. The array lets the result below name the message by
    // its first entry instead of returning 5 MiB.
    page.push('news', ['large', 'y'.repeat(FILM_SIZE)]);
    // Callers await an answer through functions of their own, each of which takes a moment.
    const heard = await page.run(`
      (async () => {
        const passedOn = async (depth) => depth ? await passedOn(depth - 1) : await shell.call('read-film');
        const film = await passedOn(5);
        shell.heard.push('answer of ' + film.length);
        while (!shell.heard.includes('small')) await new Promise(requestAnimationFrame);
        return shell.heard.map((entry) => typeof entry === 'string' ? entry : entry[0]);
      })()`);
    // The answer passes through five nested `async` functions before the page notes it. `small`
    // must not overtake it meanwhile, although it is ready much sooner.
    expect(heard).toEqual(['large', `answer of ${FILM_SIZE}`, 'small']);
  });

  it('gives frames inside a page no way to the host', async () => {
    const { page } = await fixture.open('<iframe></iframe><iframe srcdoc="<p>Inside"></iframe>');
    // Both frames share the origin of the page, so the page can list the names in their windows.
    const names = await page.run(`
      [...document.querySelectorAll('iframe')].flatMap((frame) => Object.getOwnPropertyNames(frame.contentWindow))`);
    // Proves that the windows could be read; otherwise the empty list below would mean nothing.
    expect(names).toContain('document');
    expect((names as string[]).filter((name) => name.startsWith('shell'))).toEqual([]);
  });

  it('serves a scheme to players, scripts and frames, in ranges', async () => {
    const { schemes } = fixture.shell;
    const asked: string[] = [];
    schemes.handle('film', async (request) => {
      asked.push(`${request.method} ${request.url} ${request.headers.get('range')}`);
      // Matches only a range with both ends; anything else gets the whole film. `bytes=100-` would
      // not match, but the shell has given it an end before it arrives here.
      const [, first = 0, last = FILM_SIZE - 1] = /^bytes=(\d+)-(\d+)$/.exec(request.headers.get('range') ?? '') ?? [];
      // Both ends are included, so `bytes=5-9` is 9 - 5 + 1 = 5 bytes.
      const bytes = new Uint8Array(Number(last) - Number(first) + 1).fill(7);
      return new Response(bytes, {
        status: 206,
        headers: { 'Content-Range': `bytes ${first}-${last}/${FILM_SIZE}`, 'Content-Type': 'video/mp4' },
      });
    });
    // Allows the inline script of the framed document, and only the application's pages as its
    // parent.
    const policy = "default-src 'none'; script-src 'unsafe-inline'; frame-ancestors https://application.invalid";
    schemes.handle('print', async ({ url }) =>
      url.endsWith('.svg')
        ? new Response('<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>', {
            headers: { 'Content-Type': 'image/svg+xml' },
          })
        : new Response('<script>parent.postMessage("framed", "*")</script>', {
            headers: { 'Content-Type': 'text/html', 'Content-Security-Policy': policy },
          }),
    );
    const { page } = await fixture.open('<img src="https://print.invalid/a.svg">');
    // The listener is added before the frame, so its message cannot be missed.
    const framed = page.run(`new Promise((resolve) => {
      addEventListener('message', ({ data }) => resolve(data));
      document.body.append(Object.assign(document.createElement('iframe'), { src: 'https://print.invalid/a.html' }));
    })`);
    expect(await framed).toBe('framed');
    const size = (range: string) =>
      page.run(`
      fetch('https://film.invalid/reel/1?cut=2', { headers: { Range: '${range}' } }).then(async (response) => [
        response.status, response.headers.get('content-range'), (await response.arrayBuffer()).byteLength])`);
    // An open range is cut to 2 MiB: 100 + 2,097,152 - 1 = 2,097,251. `Content-Range` still gives
    // the full size, so a player knows to ask for the rest.
    expect(await size('bytes=100-')).toEqual([206, `bytes 100-2097251/${FILM_SIZE}`, 2 * 1024 * 1024]);
    expect(await size('bytes=5-9')).toEqual([206, `bytes 5-9/${FILM_SIZE}`, 5]);
    // The handler sees the address in its own scheme, with path and query kept, not the `https`
    // one that the page used.
    expect(asked).toEqual(['GET film://reel/1?cut=2 bytes=100-2097251', 'GET film://reel/1?cut=2 bytes=5-9']);
    expect(await page.run('document.images[0].naturalWidth')).toBe(30);
    // The same address has just loaded as an image; only fetching it from a script is refused.
    expect(await page.run(`fetch('https://print.invalid/a.svg').catch((error) => error.name)`)).toBe('TypeError');
  });

  it('shows nothing but what the application serves', async () => {
    const window = await fixture.open('<a href="/elsewhere">Link</a><img src="https://example.com/a.png">');
    const { page } = window;
    const home = page.url;
    const wished: string[] = [];
    // `push` returns the new length, which is at least 1, so the comparison is false: every wish
    // is noted and refused.
    page.allowNavigation((url) => wished.push(url) === 0);
    expect(home).toMatch(/^https:\/\/application\.invalid\/page-\d+\/index\.html$/);
    const { windows } = fixture.shell;
    // The way back: the path of the page's address, put below the folder, names the file that
    // leads to the same address.
    expect(windows.fileAddress(join(folder, new URL(home).pathname))).toBe(home);
    expect(() => windows.fileAddress('/etc/passwd')).toThrow('lies outside the application');

    await page.run(`document.links[0].click()`);
    await vi.waitFor(() => expect(wished).toEqual(['https://application.invalid/elsewhere']));
    // The page has stayed where it was, `open` gave no window, and the image from outside has no
    // size because it never loaded.
    expect(await page.run('[location.href, open("/x"), document.images[0].naturalWidth]')).toEqual([home, null, 0]);
    // A plain `..` would be resolved by the browser before the request. With `%2F` the slashes
    // stay hidden until the path is decoded, so the host has to notice the way out itself.
    for (const outside of ['/etc/passwd', '/page-1%2F..%2F..%2Fetc/passwd', '/bridge.js']) {
      expect(await page.run(`fetch('${outside}').then((response) => response.status)`), outside).toBe(404);
    }

    const failures: unknown[] = [];
    page.on('load-failed', (failure) => failures.push(failure));
    const missing = `${folder}/missing.html`;
    await expect(window.loadFile(missing)).rejects.toThrow('ERR_FILE_NOT_FOUND');
    // The failure is told twice, by the rejected promise and by this event, and the event comes
    // once.
    expect(failures).toEqual([
      {
        mainFrame: true,
        errorCode: -6,
        errorDescription: 'ERR_FILE_NOT_FOUND',
        url: 'https://application.invalid/missing.html',
      },
    ]);
    // The port was free a moment ago, so this is a refused connection and not a missing file.
    await expect(window.loadUrl(await closedServerAddress())).rejects.toThrow('ERR_CONNECTION_REFUSED');
  });

  it('hands the links over that the user wants in another window, and opens none', async () => {
    const { page } = await fixture.open(`
      <style>body { margin: 0 } a { display: block; height: 20px }</style>
      <a href="https://shop.example/blank" target="_blank">0</a>
      <a href="https://shop.example/here">1</a>
      <a href="https://shop.example/used" target="_blank">2</a>
      <a href="mailto:shop@shop.example" target="_blank">3</a>`);
    const session = await (page as ApplicationPage).session();
    // Real input through the protocol, because a click from a script does not count as the user's.
    // Each link is 20 pixels high, so `link * 20 + 10` is its middle: link 3 is hit at 70.
    const click = async (link: number, options: { button?: 'left' | 'middle'; modifiers?: number } = {}) => {
      for (const type of ['mousePressed', 'mouseReleased'] as const) {
        const place = { x: 5, y: link * 20 + 10, clickCount: 1 };
        // `options` is spread last and so replaces the left button and the missing modifiers.
        await session.send('Input.dispatchMouseEvent', { type, button: 'left', modifiers: 0, ...place, ...options });
      }
    };
    const wanted: string[] = [];
    const visited: string[] = [];
    page.on('window-wanted', (url) => wanted.push(url));
    page.allowNavigation((url) => visited.push(url) === 0);
    // A page that handles the click itself keeps it: link 2 must show up in neither list.
    await page.run(`document.links[2].onclick = (event) => event.preventDefault()`);

    const CONTROL = 2;
    const SHIFT = 8;
    await click(0);
    // Adds nothing to `wanted`: a single `blank` stands there before the entries of link 1.
    await page.run('document.links[0].click()');
    // Without a modifier link 1 is an ordinary navigation and goes to `visited`; with Control or
    // Shift, or the middle button, it goes to `wanted`.
    for (const modifiers of [0, CONTROL, SHIFT]) await click(1, { modifiers });
    await click(1, { button: 'middle' });
    await click(2);
    await click(3);
    // Comes last as a marker: once its `blank` has arrived, the prevented click and the `mailto`
    // link have had their chance to appear.
    await click(0, { modifiers: CONTROL });
    const here = 'https://shop.example/here';
    const blank = 'https://shop.example/blank';
    await vi.waitFor(() => expect(wanted).toEqual([blank, here, here, here, blank]));
    expect(visited).toEqual([here]);
  });

  it('reads the path of a dropped file, and none for a file that the page made', async () => {
    const { page } = await fixture.open('<input type="file">');
    const session = await (page as ApplicationPage).session();
    // Without `returnByValue` the element comes back as a handle, which is what setting its files
    // needs.
    const { result } = await session.send('Runtime.evaluate', { expression: 'document.querySelector("input")' });
    const file = fixture.writePage('');
    await session.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId ?? '' });
    // A file that came from the disk has a path; one built by a script, or a mere string, gives an
    // empty text instead of an error.
    expect(await page.run('shell.filePath(document.querySelector("input").files[0])')).toBe(file);
    expect(await page.run(`shell.filePath(new File(['text'], 'made.txt'))`)).toBe('');
    expect(await page.run(`shell.filePath('/etc/passwd')`)).toBe('');
  });

  it('reads and writes pictures and things of its own in the clipboard', async () => {
    const { page } = await fixture.open('<canvas width="30" height="20">');
    const { clipboard } = fixture.shell;
    // Relies on no earlier test having written to the clipboard.
    expect(await clipboard.isEmpty()).toBe(true);
    await page.run(`navigator.clipboard.writeText('words')`);
    expect(await clipboard.isEmpty()).toBe(false);
    // A format that is not there reads as no bytes and does not fail.
    expect(await clipboard.readImage()).toHaveLength(0);
    expect(Buffer.from(await clipboard.readBytes('text/plain')).toString()).toBe('words');
    await page.run(`new Promise((resolve) => document.querySelector('canvas').toBlob(resolve))
      .then((picture) => navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })]))`);
    const picture = await clipboard.readImage();
    // In a PNG the width stands at byte 16, after 8 bytes of signature and 8 of length and name of
    // the first chunk. It is the canvas width.
    expect(Buffer.from(picture).readUInt32BE(16)).toBe(30);

    // Both formats go in with one call and can be read back side by side.
    await clipboard.write({ 'com.example.cards': Buffer.from('茶'), 'image/png': picture });
    expect(Buffer.from(await clipboard.readBytes('com.example.cards')).toString()).toBe('茶');
    expect(await clipboard.readImage()).toHaveLength(picture.length);
    expect(await clipboard.readBytes('com.example.others')).toHaveLength(0);
    expect(await clipboard.readFiles()).toEqual([]); // the picture is no file
  });

  it('runs menu accelerators unless the page uses the key', async () => {
    const clicked: string[] = [];
    fixture.shell.windows.setMenu([
      {
        label: 'File',
        entries: [{ label: 'Settings', accelerator: 'CommandOrControl+,', click: () => clicked.push('settings') }],
      },
    ]);
    const { page } = await fixture.open('');
    // Tells whether somebody prevented the event. The 20 ms leave time for whatever the shell does
    // after the page's own listeners.
    const press = (key: string) =>
      page.run<boolean>(`
      new Promise((resolve) => {
        const event = new KeyboardEvent('keydown', { key: '${key}', ctrlKey: true, bubbles: true, cancelable: true });
        document.body.dispatchEvent(event);
        setTimeout(() => resolve(event.defaultPrevented), 20);
      })`);
    expect(await press(',')).toBe(false);
    // The page now uses the key itself, so the second press must not reach the menu.
    await page.run(`addEventListener('keydown', (event) => event.preventDefault())`);
    expect(await press(',')).toBe(true);
    // Two presses, one click: the first ran the entry, the second stayed with the page.
    expect(clicked).toEqual(['settings']);
  });

  it('keeps the keys of a browser from its window, except those that enlarge the page', async () => {
    // `dispatchEvent` returns `false` once a listener has prevented the event, hence `true` means
    // that the key is left to the browser.
    const { page } = await fixture.open('');
    // An event that nobody prevents is the browser's.
    const reachesBrowser = (key: string) =>
      page.run<boolean>(`document.body.dispatchEvent(
        new KeyboardEvent('keydown', { key: '${key}', ctrlKey: true, bubbles: true, cancelable: true }))`);
    for (const key of ['+', '=', '-', '0']) expect(await reachesBrowser(key)).toBe(true);
    for (const key of ['t', 'p', '1']) expect(await reachesBrowser(key)).toBe(false);
  });

  it('keeps the keys and the menu of a browser from frames, too, and hands Escape to the page', async () => {
    const { schemes } = fixture.shell;
    // The `sandbox` policy gives the frame an origin of its own, so the page cannot reach into it
    // to listen for keys.
    const headers = { 'Content-Type': 'text/html', 'Content-Security-Policy': 'sandbox' };
    schemes.handle('print', async () => new Response('<h1>Foreign</h1>', { headers }));
    const { page } = await fixture.open('<iframe sandbox src="https://print.invalid/a.html"></iframe>');
    await page.run(`heard = []; addEventListener('keydown', ({ key }) => heard.push(key))`);
    const session = await (page as ApplicationPage).session();
    // Lies inside the frame, which starts near the top left corner and is 300 by 150 pixels by
    // default.
    const mouse = { x: 60, y: 60, modifiers: 0, button: 'left', clickCount: 1 } as const;
    // The frame may still be loading, so click and key are repeated until both arrive. The click
    // has to come first, as the key goes to whatever has the focus.
    await vi.waitFor(async () => {
      for (const type of ['mousePressed', 'mouseReleased'] as const) {
        await session.send('Input.dispatchMouseEvent', { type, ...mouse });
      }
      expect(await page.run('document.activeElement.localName')).toBe('iframe');
      await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Escape' });
      expect(await page.run('heard.at(-1)')).toBe('Escape');
    });
  });

  it('remembers on which colour its pages draw', async () => {
    // Reads the file anew each time. While it does not exist yet, the error only makes `waitFor`
    // try again.
    const ground = () => JSON.parse(readFileSync(join(folder, 'profile', 'window-ground.json'), 'utf8'));
    const style = '<style>:root { background: #101418 } .light body { background: oklch(1 0 0) }</style>';
    const { page } = await fixture.open(`${style}<p>Dark`);
    // `#101418` in decimal: 10 is 16, 14 is 20, 18 is 24.
    await vi.waitFor(() => expect(ground()).toEqual([16, 20, 24]));
    // The root keeps its dark background and only `body` turns white, `oklch(1 0 0)`. What counts
    // is therefore the colour on top, and a change without a new load has to be noticed.
    await page.run("document.documentElement.className = 'light'");
    await vi.waitFor(() => expect(ground()).toEqual([255, 255, 255]), 5_000);
  });

  it('opens a window again that the user must not close', async () => {
    const window = await fixture.open('<p>Upgrading', { closable: false });
    const closed = vi.fn();
    window.on('closed', closed);
    // Listens before the page closes itself, so the second load cannot slip by.
    const loadedAgain = new Promise<void>((resolve) => window.page.on('loaded', resolve));
    // The timer lets `run` get its answer before the window goes.
    await window.page.run('setTimeout(close)');
    await loadedAgain;
    expect(await window.page.run('document.body.textContent')).toBe('Upgrading');
    expect(closed).not.toHaveBeenCalled();
    // `closable: false` binds the user and the page, not the host: `destroy` still closes the
    // window, and `closed` is told only now.
    window.destroy();
    await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce());
  });

  it('keeps a frozen and a crashed page from disturbing another', async () => {
    const healthy = await fixture.open('');
    const frozen = await fixture.open('');
    const crashed = await fixture.open('<p>Back');
    const gone = vi.fn();
    crashed.page.on('process-gone', gone);
    const loadedAgain = new Promise<void>((resolve) => crashed.page.on('loaded', resolve));

    // This call can never finish. The `catch` is attached at once, so its failure at the end of
    // the test becomes a text to compare and not an unhandled rejection.
    const stuck = frozen.page.run('while (true);').catch((error) => error.message);
    const session = await (crashed.page as ApplicationPage).session();
    session.send('Page.crash').catch(() => undefined); // it never answers
    // Asked while one page hangs and another is crashing, so an answer shows that neither holds up
    // the shared connection.
    expect(await healthy.page.run('1 + 1')).toBe(2);
    await loadedAgain;
    expect(gone).toHaveBeenCalledOnce();
    expect(await crashed.page.run('document.body.textContent')).toBe('Back');
    expect(await healthy.page.run('2 + 2')).toBe(4);

    const closed = new Promise<void>((resolve) => frozen.on('closed', resolve));
    // Has to work without the page's help, as its script never gives control back.
    frozen.destroy();
    await closed;
    // The call that was still open is rejected when its page goes, instead of leaving the caller
    // waiting for ever.
    expect(await stuck).toContain('gone');
  });
});
