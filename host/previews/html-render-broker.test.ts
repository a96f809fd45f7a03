/*
 * Renders real pages in the desktop shell's offscreen browser and checks what the broker reports,
 * refuses and queues. A helper builds a valid page with its matching hash, and each test changes
 * only what it is about. All but one of the renders go through the same broker and therefore the
 * same queue. The last test needs no browser, because it hands made-up measurements straight to
 * the parser.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { beforeAll, expect, test, vi } from 'vitest';
import { quitAfterTests } from '../../packages/desktop-shell/testing/quit-after-tests.js';
import { shellFixture } from '../../packages/desktop-shell/testing/shell-fixture.js';
import { temporaryFolder } from '../../packages/desktop-shell/testing/temporary-folder.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { parseMetrics } from './html-layout.js';
import { HtmlRenderBroker, type HtmlRenderInput } from './html-render-broker.js';

const { shell } = shellFixture(temporaryFolder());
quitAfterTests(shell.application);
const { offscreen } = shell;
const broker = new HtmlRenderBroker({ offscreen, isReady: () => true });
const policy = `<meta http-equiv="Content-Security-Policy" content="img-src data:; style-src 'unsafe-inline'">`;
const pixel = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';
const incomplete = 'HTML browser rendering did not produce a complete visible page without external requests';

/**
 * The changes are spread last, so a test can break a single field. The hash belongs to the page
 * built here; whoever passes other html has to pass its hash, too.
 */
function inputOf(body: string, changes: Partial<HtmlRenderInput> = {}): HtmlRenderInput {
  const html = Buffer.from(`<!doctype html><html><head>${policy}</head><body style="margin: 0">${body}</body></html>`);
  return { verificationId: 'a'.repeat(64), contentHash: sha256Hex(html), html, ...changes };
}

const render = (...input: Parameters<typeof inputOf>) => broker.render(inputOf(...input));

beforeAll(() => shell.application.whenReady());

test('reports what a page looks like', async () => {
  // The run of spaces collapses to one and the hidden paragraph is left out, so "Two words" makes
  // 9 characters. The picture is a data URL and causes no request.
  const result = await render(`<p>Two   words</p><p hidden>unseen</p><img src="${pixel}">`);
  expect(result).toMatchObject({
    renderer: 'desktop.webengine',
    engineVersion: expect.stringMatching(/^\d+(\.\d+)+$/),
    viewport: { width: 1440, height: 1200 },
    screenshotHash: sha256Hex(result.screenshot),
    screenshotWidth: 1440,
    screenshotHeight: 1200,
    documentWidth: 1440,
    bodyTextCharacters: 9,
    imageCount: 1,
    incompleteImageCount: 0,
    blockedRequestCount: 0,
    consoleErrorCount: 0,
    rendererCrashed: false,
  });
});

test('shows long pages, too', async () => {
  // Half a million hidden characters make the document large, while only the 4 of "Text" count as
  // visible.
  const { bodyTextCharacters, blockedRequestCount } = await render(`<p hidden>${'long '.repeat(100_000)}</p>Text`);
  expect([bodyTextCharacters, blockedRequestCount]).toEqual([4, 0]);
});

// These pages pass the input checks and fail only after they were drawn. The viewport is 1440 wide
// and one pixel of overflow is tolerated, so 1442 is the first width that is too much.
test.each([
  ['no text and no image', '<div> </div>'],
  ['an image that it would have to fetch', '<p>Text<img src="logo.png">'],
  ['an image that is none', '<p>Text<img src="data:image/png;base64,AAAA">'],
  ['too much width', '<div style="width: 1442px">Text</div>'],
  ['too much height', '<div style="height: 50001px">Text</div>'],
])('refuses a page with %s', async (_, body) => {
  await expect(render(body)).rejects.toThrow(incomplete);
});

test('measures a page as its card draws it, also one that could not be published', async () => {
  // On a card the viewport is 1000 wide, so 50vw gives the expected 500.
  const style = 'width: 50vw; height: 1414px; margin: 0 auto; font: 20px/40px sans-serif';
  const html = Buffer.from(
    `<!doctype html><body style="margin: 0"><main style="${style}">Open<br>at seven`.padEnd(100),
  );
  // The page carries no policy, which would be refused without asOnCard.
  const measured = await render('', { html, contentHash: sha256Hex(html), asOnCard: true });
  expect(measured).toMatchObject({ pageWidth: 500, pageHeight: 1_414, contentHeight: expect.any(Number) });
  // Two lines of 40px end near 80. The slack is there because the box around text depends on the
  // font and not only on the line height.
  expect(Math.abs(measured.contentHeight - 80)).toBeLessThan(20);
});

test('refuses what is not the page that was announced', async () => {
  const small = Buffer.alloc(79, 'a');
  // The capital letters are refused as an identity, while the 64 letters b are well formed and
  // fail only in the comparison with the page.
  const cases: [string, Partial<HtmlRenderInput>][] = [
    ['HTML browser rendering identity is invalid', { verificationId: 'A'.repeat(64) }],
    ['HTML browser rendering content hash mismatch', { contentHash: 'b'.repeat(64) }],
    ['HTML browser rendering input size is invalid', { html: small, contentHash: sha256Hex(small) }],
  ];
  for (const [message, changes] of cases) await expect(render('<p>Text', changes)).rejects.toThrow(message);
  await expect(render('a\0b')).rejects.toThrow('HTML browser rendering input contains a NUL byte');
  // This page does have a policy, so the script alone is what gets it refused.
  await expect(render('<script>')).rejects.toThrow('HTML contains disallowed script');
  // Padded to 100 bytes to get past the size check and reach the one for the policy.
  const html = Buffer.from('<!doctype html><html><body>'.padEnd(100, 'a'));
  await expect(render('', { html, contentHash: sha256Hex(html) })).rejects.toThrow('is missing a CSP');
  const early = new HtmlRenderBroker({ offscreen, isReady: () => false });
  await expect(early.render(inputOf('<p>Text'))).rejects.toThrow('HTML browser rendering service is not ready');
});

test('shows one page at a time, and none that nobody waits for any more', async () => {
  // The spy still calls the real method; it only counts the views that are opened.
  const create = vi.spyOn(offscreen, 'create');
  const [running, waiting] = [new AbortController(), new AbortController()];
  const first = render('<p>One', { signal: running.signal });
  const second = render('<p>Two', { signal: waiting.signal });
  const third = render('<p>Three');
  // A reason that is not an Error is replaced by the general message, whereas the Error given to
  // the first page below comes through unchanged.
  waiting.abort('no reason');
  await expect(second).rejects.toThrow('HTML browser rendering was cancelled');
  await vi.waitFor(() => expect(create).toHaveBeenCalledOnce());
  // Gives a page that wrongly starts early the time to show up in the count.
  await wait(20);
  expect(create).toHaveBeenCalledOnce();

  running.abort(new Error('The run was stopped'));
  await expect(first).rejects.toThrow('The run was stopped');
  expect((await third).bodyTextCharacters).toBe(5);
  // One view for the first page and one for the third: the second was cancelled while it waited
  // and never got any.
  expect(create).toHaveBeenCalledTimes(2);
  const cancelled = AbortSignal.abort(new Error('Too late'));
  await expect(render('<p>Four', { signal: cancelled })).rejects.toThrow('Too late');
});

test('believes no page that reports nonsense', () => {
  const layout = {
    documentWidth: 1,
    documentHeight: 1,
    pageWidth: 1,
    pageHeight: 1,
    contentHeight: 1,
    bodyTextCharacters: 0,
    elementCount: 3,
    imageCount: 0,
    incompleteImageCount: 0,
    horizontalOverflow: false,
  };
  // Unknown fields are dropped, not refused.
  expect(parseMetrics({ ...layout, more: 1 })).toEqual(layout);
  expect(() => parseMetrics([layout])).toThrow('HTML browser returned no structured layout evidence');
  expect(() => parseMetrics({ ...layout, horizontalOverflow: 0 })).toThrow('HTML browser overflow evidence is invalid');
  // One above the maximum, a negative number, a fraction, a string and a missing value.
  for (const imageCount of [101, -1, 0.5, '1', undefined]) {
    expect(() => parseMetrics({ ...layout, imageCount })).toThrow('HTML browser layout evidence is invalid');
  }
});
