/*
 * Runs the agent's browser against a small local site and checks what comes back from pages, what
 * is refused, and which processes and profile folders remain. One site, one browser and one
 * profile folder are opened for the whole run and shared through `opened`, so the tests depend on
 * their order. Most steps open the page they need, but a page left open carries over. Checks that
 * count folders or processes hold only because earlier tests have closed the browsers they
 * started.
 */
import { execFileSync, spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { openSite } from './browser-fixture.js';
import { keepBrowser, takeBrowser } from './kept-browser.js';
import { clearAbandonedBrowsers, missingBrowserReason } from './start-agent-browser.js';

/**
 * Two buttons make the role alone ambiguous, and only "Send" submits. The password and the hidden
 * paragraph are there to be absent from what is read. The password field has no `name`, so a sent
 * form does not carry it either.
 */
const form = `<!doctype html><title>Order</title><h1>Order</h1>
  <form action="/sent"><label>Name <input name="name"></label>
  <input type="password" aria-label="Secret" value="hunter2">
  <select aria-label="Size" name="size"><option>S</option><option>L</option></select>
  <button>Send</button><button type="button">Other</button></form>
  <a href="/popup" target="_blank">Help</a><p style="display:none">hidden</p>`;

/**
 * Set in `beforeAll`, so it can be read inside tests and helpers but not while `describe` bodies
 * are being collected.
 */
let opened: Awaited<ReturnType<typeof openSite>>;
// `/slow` never answers, which keeps a navigation pending until it is stopped. `/call` takes the
// port of its STUN server from the query. `/noise` is written with `\\n` so that the page's script
// gets the escape `\n` and logs two lines.
beforeAll(async () => {
  opened = await openSite({
    '/form': form,
    '/sent': (request, response) => response.end(`sent ${request.url}`),
    '/popup': '<title>Help</title>Help is here',
    '/language': (request, response) => response.end(request.headers['accept-language']),
    '/slow': () => {},
    '/call': `<script>
      const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:' + location.search.slice(1) }] });
      call.onicecandidate = ({ candidate }) => document.body.append(candidate?.candidate ?? 'No way out');
      call.createDataChannel('data');
      call.createOffer().then((offer) => call.setLocalDescription(offer));
    </script><body>`,
    '/inside': (_request, response) => response.writeHead(302, { location: 'http://shop.example:65001/' }).end(),
    '/noise': `<script>alert('hi'); console.error('broken\\nscript'); fetch('http://shop.example:1/?token=abc')</script>`,
    '/draft': '<script>onbeforeunload = (event) => event.preventDefault()</script><input aria-label="Text">',
    '/letter': '<a href="mailto:shop@shop.example">Write to us</a>',
    '/article': '<nav><a href="/a">Menu</a></nav><div><main>Bread takes <b>time</b></main><p>Imprint</p></div>',
    '/': '<title>Start</title>Welcome',
  });
});
afterAll(() => opened.close());

/** What runs with a profile of this test, each with its number first. */
const processes = () =>
  execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.includes(opened.profileRoot));

// A browser is kept only if it was used, and asking for another conversation's browser does not
// take it away.
it('stays as it is for the next message of its conversation, and for no other', async () => {
  const { profileRoot, site } = opened;
  const options = { profileRoot, isEverythingLocal: true };
  const first = takeBrowser('talk', options);
  await keepBrowser('talk', first, options); // it was never used
  const used = takeBrowser('talk', options);
  expect(used).not.toBe(first);
  await used.run({ action: 'open', url: `${site}/` });
  await keepBrowser('talk', used, options);
  expect(takeBrowser('another', options)).not.toBe(used);
  const again = takeBrowser('talk', options);
  expect(again).toBe(used);
  expect((await again.run({ action: 'inspect' })).page?.text).toContain('Welcome');

  await keepBrowser('talk', again, options);
  const other = takeBrowser('another', options);
  await other.run({ action: 'open', url: `${site}/` });
  await keepBrowser('another', other, options);
  // Keeping the browser of a second conversation has ended the first one's, so it has no page and
  // no origin any more.
  expect(again.currentOrigin()).toBeUndefined();
  // Takes the kept browser out again to close it; otherwise its profile and processes would spoil
  // later counts in the shared folder.
  await takeBrowser('another', options).close();
});

it('leaves nothing behind when it is closed as soon as it was to start', async () => {
  // A folder of its own, because the shared one may hold the profiles of other tests.
  const profileRoot = temporaryFolder();
  const browser = takeBrowser('talk', { profileRoot });
  // Not awaited, so that `close` meets a start that is still going on. Once `close` resolves, the
  // folder must already be empty.
  browser.prepare();
  await browser.close();
  expect(readdirSync(profileRoot)).toEqual([]);
});

it('ends when no message has followed for long', async () => {
  // Must come before `keepBrowser`, or the timer for the end would be a real one.
  vi.useFakeTimers();
  const options = { profileRoot: opened.profileRoot };
  const browser = takeBrowser('talk', options);
  // An origin makes the browser count as used without starting it; an unused one would not be
  // kept.
  vi.spyOn(browser, 'currentOrigin').mockReturnValue('https://shop.example');
  const close = vi.spyOn(browser, 'close');
  await keepBrowser('talk', browser, options);
  vi.advanceTimersByTime(4 * 60_000);
  expect(close).not.toHaveBeenCalled();
  // Four minutes and one more: the end comes at five minutes, and just once.
  vi.advanceTimersByTime(60_000);
  expect(close).toHaveBeenCalledOnce();
  expect(takeBrowser('talk', options)).not.toBe(browser);
  vi.useRealTimers();
});

it('opens an address without a scheme, also where the site knows no encryption', async () => {
  const { browser, site } = opened;
  const { page } = await browser.run({ action: 'open', url: `${site}/form`.replace('http://', '') });
  expect(page).toMatchObject({ url: `${site}/form`, title: 'Order' });
});

it('reads a page, and acts on it as the model describes its elements', async () => {
  const { browser, site } = opened;
  const { page } = await browser.run({ action: 'open', url: `${site}/form?session_id=12&x=1#part` });
  // The value of `session_id` is replaced by `[REDACTED]`, here percent-encoded, while `x=1` stays
  // and the fragment `#part` is dropped.
  expect(page).toMatchObject({
    url: `${site}/form?session_id=%5BREDACTED%5D&x=1`,
    title: 'Order',
    outputTruncated: false,
  });
  expect(page?.text).toContain('Name');
  expect(page?.text).not.toContain('hidden');
  // The `s` flag lets the dot cross lines, so this fixes both ends of the text: the heading comes
  // first and the link last, with its address as the page wrote it.
  expect(page?.text).toMatch(/^# Order\n.*\[Help\]\(\/popup\)$/s);
  // Searches the whole answer, so the password may appear neither in the text nor among the
  // elements.
  expect(JSON.stringify(page)).not.toContain('hunter2');
  // `Name` has no value because it is empty, `Secret` because its value is held back. `Size` shows
  // `S`, which a select without a chosen option starts with.
  expect(page?.interactiveElements.map(({ role, name, value }) => `${role} ${name} ${value}`)).toEqual([
    'textbox Name undefined',
    'textbox Secret undefined',
    'combobox Size S',
    'button Send undefined',
    'button Other undefined',
  ]);
  expect(browser.currentOrigin()).toBe(site);

  await browser.run({ action: 'fill', target: { by: 'label', value: 'Name' }, value: 'Ada' });
  // An empty `values` counts as none given, so `value` is used.
  await browser.run({ action: 'select', target: { by: 'label', value: 'Size' }, values: [], value: 'L' });
  // "Send" and "Other" both fit, and without an index nothing is clicked on a guess.
  await expect(browser.run({ action: 'click', target: { by: 'role', value: 'button' } })).rejects.toThrow(
    'Browser target matched 2 elements; provide a name or index',
  );
  await expect(browser.run({ action: 'click', target: { by: 'css', value: '#no' } })).rejects.toThrow('no elements');
  await expect(browser.run({ action: 'click' })).rejects.toThrow('Browser click requires a target');
  // With an index the matches are not counted; number 0 is "Send", which submits the fields filled
  // above.
  const sent = await browser.run({ action: 'click', target: { by: 'role', value: 'button', index: 0 } });
  expect(sent.page?.text).toBe('sent /sent?name=Ada&size=L');
  expect((await browser.run({ action: 'back' })).page?.title).toBe('Order');
});

it('reads first what a page is about, and then its menus', async () => {
  const { page } = await opened.browser.run({ action: 'open', url: `${opened.site}/article` });
  // `main` comes first although the menu stands before it in the document; the rest follows in its
  // own order.
  expect(page?.text).toBe('Bread takes time\n[Menu](/a)\nImprint');
});

it('goes on with the page that a link has opened', async () => {
  const { browser, site } = opened;
  await browser.run({ action: 'open', url: `${site}/form` });
  await browser.run({ action: 'click', target: { by: 'text', value: 'Help' } });
  // The click may return before the new page is there, so this asks again until the browser has
  // moved on to it.
  await vi.waitFor(async () => expect((await browser.run({ action: 'inspect' })).page?.title).toBe('Help'), 5_000);
  const { screenshot } = await browser.run({ action: 'screenshot' });
  // JPEG data starts with these two bytes.
  expect(Buffer.from(screenshot!.data, 'base64').subarray(0, 2)).toEqual(Buffer.from([0xff, 0xd8]));
});

it('tells what goes wrong on a page, without secrets', async () => {
  const { browser, site } = opened;
  await browser.run({ action: 'open', url: `${site}/noise` });
  // Without a target this only lets time pass, so that the script and its failing request can be
  // noted.
  const { page } = await browser.run({ action: 'wait', timeoutMs: 500 });
  const errors = page?.recentErrors.join('\n');
  expect(errors).toContain('dialog dismissed: alert');
  // The script logs after its `alert`, so this also shows that the dialog did not hold it up. The
  // line break has become a blank, which keeps each error on one line.
  expect(errors).toContain('console: broken script');
  // `abc` is the token in the address of the request that fails.
  expect(errors).not.toContain('abc');
});

it('sends nothing past its proxy', async () => {
  const { browser, site } = opened;
  // Plays the STUN server: a browser that used UDP directly would send its request here.
  const outside = createSocket('udp4').bind(0, '127.0.0.1');
  await once(outside, 'listening');
  const heard = vi.fn();
  outside.on('message', heard);
  await browser.run({ action: 'open', url: `${site}/call?${outside.address().port}` });
  // The page writes "No way out" when the search for candidates has ended, so the checks below do
  // not come too early. Each candidate found would have added text starting with "candidate".
  const { page } = await browser.run({ action: 'wait', target: { by: 'text', value: 'No way out' } });
  expect(page?.text).not.toContain('candidate');
  expect(heard).not.toHaveBeenCalled();
  outside.close();
});

it('lets no page open the mail program of the user', async () => {
  const { browser, site } = opened;
  await browser.run({ action: 'open', url: `${site}/letter` });
  const { page } = await browser.run({ action: 'click', target: { by: 'text', value: 'Write to us' } });
  // The browser shows what it has refused, and would have stayed where it was.
  expect(page?.title).toBe('mailto:shop@shop.example');
  expect((await browser.run({ action: 'back' })).page?.text).toContain('Write to us');
});

it('goes on after pages that could not be opened, one after the other', async () => {
  const { browser, site } = opened;
  // The second failure follows the first directly: the error page of one navigation must not cut
  // off the next.
  for (const path of ['/gone', '/inside']) {
    await expect(browser.run({ action: 'open', url: `${site}${path}` })).rejects.toThrow('cannot be reached or is not');
  }
  expect((await browser.run({ action: 'open', url: `${site}/` })).page?.title).toBe('Start');
});

it('asks sites for pages in the language of the user', async () => {
  const { browser, site } = opened;
  // Gives the relative address below a page to be resolved against.
  await browser.run({ action: 'open', url: site });
  const { page } = await browser.run({ action: 'open', url: '/language' }); // as the text of a page names it
  expect(page?.text).toMatch(/^zh-CN/);
});

it('leaves a page that asks whether to', async () => {
  const { browser, site } = opened;
  await browser.run({ action: 'open', url: `${site}/draft` });
  // Only pages that were used may ask.
  await browser.run({ action: 'click', target: { by: 'label', value: 'Text' } });
  // Were the page's question left open, this navigation would not get through.
  expect((await browser.run({ action: 'open', url: `${site}/` })).page?.title).toBe('Start');
});

it('refuses addresses before a browser starts, and tells nothing of a page in its failures', async () => {
  const { browser } = opened;
  await expect(browser.run({ action: 'open' })).rejects.toThrow('Browser open URL cannot be empty');
  await expect(browser.run({ action: 'open', url: 'file:///etc/passwd' })).rejects.toThrow('only http/https');
  const missing = { by: 'css', value: '#no' } as const;
  const waiting = browser.run({ action: 'wait', target: missing, timeoutMs: 250 });
  // Anchored at both ends, so neither the selector nor the driver's own log can be part of the
  // message.
  await expect(waiting).rejects.toThrow(/^The element was not visible for 250 ms$/);
});

describe('an interaction that waits for the user', () => {
  const target = { by: 'role', value: 'button', name: 'Send' } as const;
  // Loads the form afresh each time, so that no case sees what another one did to the page.
  const remember = async () => {
    await opened.browser.run({ action: 'open', url: `${opened.site}/form` });
    return opened.browser.rememberPage({ target });
  };
  const changed = 'The Browser page changed after approval, so the authorization is no longer valid';

  it('happens on the page as it was', async () => {
    const page = await remember();
    expect(page.origin).toBe(opened.site);
    expect((await page.run({ action: 'click', target })).page?.text).toContain('sent');
  });

  // A reload brings the same content but another document, and `fill` changes nothing but a
  // field's value; either is enough to end the approval.
  it.each([
    ['was loaded anew', { action: 'reload' }],
    ['has another content', { action: 'fill', target: { by: 'label', value: 'Name' }, value: 'Eve' }],
    ['has closed', { action: 'close' }],
  ] as const)('does not happen on a page that %s', async (_change, action) => {
    const page = await remember();
    await opened.browser.run(action);
    await expect(page.run({ action: 'click', target })).rejects.toThrow(changed);
  });
});

it('leaves neither a browser nor a profile behind when it is stopped, and starts again', async () => {
  const { browser, site, profileRoot } = opened;
  const stop = new AbortController();
  // Not awaited: it has to be still running when the next call is refused and when the signal
  // aborts.
  const loading = browser.run({ action: 'open', url: `${site}/slow` }, stop.signal);
  await expect(browser.run({ action: 'inspect' })).rejects.toThrow('A Browser operation is already running');
  // Stops only once processes are really there; otherwise the checks for leftovers would prove
  // nothing.
  await vi.waitFor(() => expect(processes().length).toBeGreaterThan(1), { timeout: 20_000, interval: 200 });
  stop.abort();
  await expect(loading).rejects.toThrow('Browser operation was cancelled');
  // Read at once, without waiting: the cleanup must be finished before the cancelled operation
  // rejects.
  expect(readdirSync(profileRoot)).toEqual([]);
  expect(processes()).toEqual([]);
  expect((await browser.run({ action: 'open', url: site })).page?.title).toBe('Start');
  expect(await browser.run({ action: 'close' })).toEqual({ action: 'close', status: 'closed' });
});

it('starts anew when the process that works with its pages has died', async () => {
  const { browser, site, profileRoot } = opened;
  await browser.run({ action: 'open', url: site });
  // Keeps the worker busy, so that its death hits an operation under way.
  const reading = browser.run({ action: 'wait', timeoutMs: 10_000 });
  // The worker is told from the browser's own processes by the option name among its arguments.
  const worker = processes().find((line) => line.includes('isEverythingLocal'))!;
  // `parseInt` skips leading blanks and stops behind the number, which leaves the process ID from
  // the line.
  process.kill(Number.parseInt(worker, 10), 'SIGKILL');
  await expect(reading).rejects.toThrow('The browser has ended unexpectedly');
  expect((await browser.run({ action: 'open', url: site })).page?.title).toBe('Start');
  // Only the new browser's profile is there; that of the dead run is gone.
  expect(readdirSync(profileRoot)).toHaveLength(1);
  // The next test waits for an empty profile folder, which a browser left open would prevent.
  await browser.close();
});

it('ends with the process that uses it, however that ends', async () => {
  const { profileRoot } = opened;
  // The user of the browser is a process of its own, so that it can be killed without ending the
  // tests.
  const entry = new URL('./browser-crash-process.ts', import.meta.url);
  const user = spawn(process.execPath, [entry.pathname, profileRoot], { stdio: ['ignore', 'pipe', 'inherit'] });
  // Its first output is taken as the sign that the browser is running.
  await new Promise((resolve) => user.stdout.once('data', resolve));
  expect(processes().length).toBeGreaterThan(1);
  user.kill('SIGKILL');
  // A killed process cleans up nothing itself and nobody can await the rest, so this polls until
  // processes and folders are gone.
  await vi.waitFor(() => expect([...processes(), ...readdirSync(profileRoot)]).toEqual([]), {
    timeout: 20_000,
    interval: 200,
  });
});

it('removes at the next start what a kill of everything has left', async () => {
  // Looks like the folder of a browser whose processes have all died.
  const left = join(opened.profileRoot, 'browser-left');
  mkdirSync(join(left, 'profile'), { recursive: true });
  // Starts the shared browser, so that a folder in use lies beside the abandoned one and must
  // survive.
  await opened.browser.run({ action: 'inspect' });
  await clearAbandonedBrowsers(opened.profileRoot);
  expect(existsSync(left)).toBe(false);
  expect(readdirSync(opened.profileRoot)).toHaveLength(1);
  // A profile folder that does not exist yet must not make the cleanup fail.
  await clearAbandonedBrowsers(join(opened.profileRoot, 'none'));
});

it('says what to install where there is no browser', () => {
  // Holds only on a machine with a browser installed, which the tests above need as well.
  expect(missingBrowserReason()).toBeUndefined();
  // With no usable `PATH` no browser is found, and the answer turns from `undefined` into advice.
  vi.stubEnv('PATH', '/nowhere');
  expect(missingBrowserReason()).toContain('install Chrome or Edge');
  vi.unstubAllEnvs();
});
