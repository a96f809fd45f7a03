/*
 * Sends real requests through the preview handler on a fake host and looks at status, headers and
 * bodies. Pictures are expected to come from memory after one read, films in parts from the file.
 * Other tests cover the budget for concurrent reads, the number of uses of a grant, and the single
 * answer for every kind of refusal. Each test opens its own host with its own folder, so no cache
 * or grant carries over.
 */
import { writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { decodeAssetToken } from '../asset-access/asset-preview-address.js';
import { openPreviews, ourPageUrl } from './testing/fake-preview-host.js';

/**
 * Eight bytes of PNG signature and ten digits make 18 bytes, so byte 8 is the digit 0. The
 * encoding latin1 keeps \x89 as a single byte.
 */
const picture = Buffer.from('\x89PNG\r\n\x1a\n0123456789', 'latin1');

/**
 * Twelve bytes of header and 600,000 of filling: 600,012 in all, the last one at 600,011.
 */
const film = Buffer.concat([Buffer.from('\0\0\0\x14ftypisom', 'latin1'), Buffer.alloc(600_000, 'film')]);

const content = { image: picture, video: film };

type Host = ReturnType<typeof openHandler>;

function openHandler(options?: Parameters<typeof openPreviews>[1]) {
  // Handed back to the test, which can change the page's address after a preview was granted.
  const mainWindow = { page: { id: 1, url: ourPageUrl } };
  const previews = openPreviews(temporaryFolder(), { mainWindow, ...options });
  const ask = (url: string, { method = 'GET', range }: { method?: string; range?: string } = {}) =>
    previews.handler.handleAssetPreviewRequest(new Request(url, { method, headers: range ? { range } : {} }));
  return { ...previews, mainWindow, ask };
}

test('a picture is read and checked once, for every request of its page', async () => {
  const { ask, addPreview, cache } = openHandler();
  const { url, localPath } = await addPreview('a.png', 'image', picture);
  // A HEAD request reads the file as well, which is why the cache is already filled before the
  // first GET.
  const head = await ask(url, { method: 'HEAD' });
  expect([head.status, head.headers.get('content-length'), await head.text()]).toEqual([200, '18', '']);
  expect([cache.size, cache.byteLength]).toEqual([1, 18]);

  // The file no longer holds a picture, so the right answers below can only come from memory.
  writeFileSync(localPath, 'something else');
  const [whole, part] = await Promise.all([ask(url), ask(url, { range: 'bytes=8-9' })]);
  expect(Buffer.from(await whole.arrayBuffer())).toEqual(picture);
  expect([part.status, await part.text()]).toEqual([206, '01']);
  // Positions count from zero: the last byte is 17, and a range from 18 on has nothing to give.
  const beyond = await ask(url, { range: 'bytes=18-' });
  expect([beyond.status, beyond.headers.get('content-range')]).toEqual([416, 'bytes */18']);
});

test('a film is sent in the parts that its player asks for', async () => {
  const { ask, addPreview, cache } = openHandler();
  const { url, localPath } = await addPreview('a.mp4', 'video', film);
  const whole = await ask(url);
  expect([whole.status, whole.headers.get('content-type'), whole.headers.get('content-length')]).toEqual([
    200,
    'video/mp4',
    String(film.length),
  ]);
  expect(Buffer.from(await whole.arrayBuffer()).equals(film)).toBe(true);
  const part = await ask(url, { range: 'bytes=300000-' });
  expect([part.status, part.headers.get('content-range')]).toEqual([206, `bytes 300000-600011/${film.length}`]);
  expect(Buffer.from(await part.arrayBuffer()).equals(film.subarray(300_000))).toBe(true);
  expect((await ask(url, { range: 'bytes=600012-' })).status).toBe(416);
  // Streamed parts do not go through the cache.
  expect(cache.size).toBe(0);

  // The length stays the same, so the refusal must come from the content, even though just ten
  // bytes are asked for.
  writeFileSync(localPath, Buffer.alloc(film.length, 'other'));
  expect((await ask(url, { range: 'bytes=0-9' })).status).toBe(403);
});

test('large pictures wait for each other', async () => {
  // One picture of 18 bytes fits into 20, two do not. The three requests can therefore only
  // succeed one after the other.
  const { ask, addPreview, previewBytes, registry, grants, resolver } = openHandler({ maxBytesInFlight: 20 });
  const urls = await Promise.all(['a', 'b', 'c'].map(async (name) => (await addPreview(name, 'image', picture)).url));
  const responses = await Promise.all(urls.map((url) => ask(url)));
  expect(responses.map(({ status }) => status)).toEqual([200, 200, 200]);

  const open = async () => {
    const token = decodeAssetToken((await addPreview('d', 'image', picture)).url)!;
    const claim = registry.claim({ ...grants.activeGrantAudience(), purpose: 'preview', token });
    return [claim, await resolver.resolveClaimDescriptor(claim)] as const;
  };
  // Both claims are complete before the first read begins, so the three calls below meet while
  // that read is still running.
  const [first, second] = [await open(), await open()];
  const reads = [first, first, second].map((preview) => previewBytes.previewBytesForClaim(...preview));
  // The first two share one read of the same grant. The third has another grant, finds no room,
  // and fails because this entry point does not wait.
  const [one, same, refused] = await Promise.allSettled(reads);
  expect(one).toMatchObject({ status: 'fulfilled', value: { cacheMiss: true } });
  expect(same).toEqual(one);
  expect(refused).toMatchObject({ reason: new Error('Concurrent Asset preview reads exceed the global byte budget') });
});

test('only reading is allowed, and costs a use', async () => {
  const { ask, addPreview } = openHandler();
  const { url } = await addPreview('a.png', 'image', picture);
  const refused = await ask(url, { method: 'POST' });
  expect([refused.status, refused.headers.get('allow')]).toEqual([405, 'GET, HEAD']);
  // The refused POST above has cost nothing, as all 512 uses are still there. HEAD requests count
  // like any other.
  for (let use = 1; use <= 512; use += 1) expect((await ask(url, { method: 'HEAD' })).status).toBe(200);
  expect((await ask(url)).status).toBe(403);
});

test('a film of any length can be played to its end, but not begun again and again', async () => {
  const { ask, addPreview } = openHandler();
  const { url } = await addPreview('a.mp4', 'video', film);
  // Each request begins where the last one ended, so the 600 of them cost one use, that of the
  // first.
  for (let byte = 0; byte < 600; byte += 1) {
    expect((await ask(url, { method: 'HEAD', range: `bytes=${byte}-${byte}` })).status).toBe(206);
  }
  // Going back to byte 0 costs a use each time. These 511 requests and the one use from above make
  // 512, and the next is refused.
  for (let use = 2; use <= 512; use += 1) await ask(url, { method: 'HEAD', range: 'bytes=0-9' });
  expect((await ask(url, { method: 'HEAD', range: 'bytes=0-9' })).status).toBe(403);
  // The last answered part ended at byte 9, so this request plays on and is served although no
  // uses are left. The refused request in between did not move that position.
  expect((await ask(url, { method: 'HEAD', range: 'bytes=10-' })).status).toBe(206);
});

const onStrangePage = async ({ addPreview, mainWindow }: Host, kind: 'image' | 'video') => {
  const { url } = await addPreview('a', kind, content[kind]);
  // The address was granted while the page was still ours; just the page changes afterwards.
  mainWindow.page.url = 'https://elsewhere.test/';
  return url;
};
const revokedMeanwhile = async ({ addPreview, hooks, registry }: Host, kind: 'image' | 'video') => {
  const { url } = await addPreview('a', kind, content[kind]);
  // Set after the preview was added, so that the grant exists first and is withdrawn in the middle
  // of the request.
  hooks.beforeAnswer = async () => void registry.revokeAll();
  return url;
};

test.each<[string, (host: Host) => Promise<string>]>([
  ['without a token', async () => 'ambrel-asset://preview/'],
  ['with an unknown token', async () => 'ambrel-asset://preview/unknown'],
  ['of a page that is a picture', async ({ addPreview }) => (await addPreview('a', 'html', picture)).url],
  ['of a picture to a strange page', (host) => onStrangePage(host, 'image')],
  ['of a film to a strange page', (host) => onStrangePage(host, 'video')],
  ['of a picture that is revoked while it is read', (host) => revokedMeanwhile(host, 'image')],
  ['of a film that is revoked while it is read', (host) => revokedMeanwhile(host, 'video')],
  [
    'of a changed file',
    async ({ addPreview }) => {
      const { url, localPath } = await addPreview('a', 'image', picture);
      // The same bytes in reverse order keep the size, so comparing lengths would not notice the
      // change.
      writeFileSync(localPath, picture.toReversed());
      return url;
    },
  ],
  [
    'of a file that the runtime does not give any more',
    async ({ addPreview, files }) => {
      const { url, item } = await addPreview('a', 'image', picture);
      files.delete(item.id);
      return url;
    },
  ],
  [
    'to another session',
    async ({ addPreview, grants }) => {
      const { url } = await addPreview('a', 'image', picture);
      // The token stays as it was, but the active audience is now that of another session.
      grants.rotateAssetGrantGeneration('other');
      return url;
    },
  ],
])('refuses a preview %s and does not say why', async (_, prepare) => {
  const host = openHandler();
  const response = await host.ask(await prepare(host));
  // One expectation for all rows: a page must not learn from status, text or headers which of the
  // reasons applied.
  expect([response.status, await response.text(), response.headers.get('cache-control')]).toEqual([
    403,
    'Forbidden',
    'no-store',
  ]);
});
