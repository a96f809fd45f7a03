/*
 * Runs persistGeneratedMedia as a whole, against a made-up network and a real temporary folder.
 * The network answers from a table of pages and notes every address that is requested, so a test
 * can show what was stored and also what was never asked for. All calls of one persist function
 * share a folder and an execution id, which is how a later call meets the files of an earlier one.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../../platform/temporary-folder.js';
import { type GeneratedMedium, isDownloadOutage, persistGeneratedMedia } from './persist-generated-media.js';

/**
 * Real pictures are needed, as the code recognises content by its bytes and reads the width and
 * height from the file.
 */
const png = await sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } })
  .png()
  .toBuffer();
/**
 * The same pixels without compression: other bytes and another length, so it can be told from the
 * first picture.
 */
const otherPng = await sharp(png).png({ compressionLevel: 0 }).toBuffer();
/**
 * Only the beginning of an MP4 file, which is enough to be recognised as a video.
 */
const video = Buffer.from('\0\0\0\x18ftypisom and so on');
const redirect = (location?: string) => new Response('', { status: 302, headers: location ? { location } : {} });

/** A network of made-up hosts; an error stands for a request that fails. */
function openNetwork(pages: Record<string, () => Response | Error>, addresses: Record<string, string[]> = {}) {
  const artifactRoot = join(temporaryFolder(), 'artifacts');
  const asked: string[] = [];
  const fetch = async (url: string | URL) => {
    asked.push(String(url));
    // An address without a page answers 404; the case "/gone" relies on that.
    const answer = pages[String(url)]?.() ?? new Response('', { status: 404 });
    if (answer instanceof Error) throw answer;
    return answer;
  };
  // A host that is not listed gets an address that has to count as public, or no download here
  // would start.
  const resolveHost = async (name: string) => addresses[name] ?? ['203.0.113.7'];
  // The short idle limit lets the silent server fail after 200 ms instead of two minutes.
  const persist = (...media: GeneratedMedium[]) =>
    persistGeneratedMedia({
      artifactRoot,
      sessionId: 'session',
      executionId: 'execution',
      media,
      network: { fetch, resolveHost },
      idleTimeoutMs: 200,
    });
  return { artifactRoot, asked, persist };
}

const image = (url: string): GeneratedMedium => ({ kind: 'image', url });

describe('generated media', () => {
  it('are stored by what they are, and fetched once', async () => {
    // The picture comes by way of a relative redirect and is announced as HTML. That it is still
    // stored as ".png" shows that the bytes decide.
    const { asked, persist } = openNetwork({
      'https://media.one/a': () => redirect('/b'),
      'https://media.one/b': () => new Response(png, { headers: { 'content-type': 'text/html' } }),
      'https://media.one/v': () => new Response(video),
    });
    const media: GeneratedMedium[] = [image('https://media.one/a'), { kind: 'video', url: 'https://media.one/v' }];
    const items = await persist(...media);
    expect(items).toMatchObject([
      { name: 'ambrel-1.png', kind: 'image', width: 30, height: 20, size: png.length },
      { name: 'ambrel-2.mp4', kind: 'video', size: video.length },
    ]);
    expect(readFileSync(items[0]!.localPath!).equals(png)).toBe(true);
    expect(await persist(...media)).toEqual(items);
    // These are "/a", "/b" and "/v" of the first call; the second call has added none.
    expect(asked).toHaveLength(3);
    // With one file missing, holdsFiles fails and everything is fetched again, to the same paths.
    rmSync(items[0]!.localPath!);
    expect(await persist(...media)).toEqual(items);
    expect(existsSync(items[0]!.localPath!)).toBe(true);
  });

  it('are fetched anew when the service has named others before', async () => {
    const { persist } = openNetwork({
      'https://media.one/a': () => new Response(png),
      'https://media.one/b': () => new Response(otherPng),
      'https://media.one/v': () => new Response(video),
    });
    const [a, b] = [image('https://media.one/a'), image('https://media.one/b')];
    // Each list differs from the one stored just before: first in its length, and at last in the
    // kind of its first item while the length stays 2.
    for (const media of [[a, a], [a], [a, b], [{ kind: 'video' as const, url: 'https://media.one/v' }, b]]) {
      const items = await persist(...media);
      expect(items.map(({ kind }) => kind)).toEqual(media.map(({ kind }) => kind));
      for (const { localPath, size } of items) expect(readFileSync(localPath!)).toHaveLength(size!);
    }
  });

  // The cut file differs in size, but the overwritten one keeps its length, so only the hash can
  // tell. In the last case the picture stands in its place with no manifest to vouch for it.
  it.each<[name: string, damage: (paths: { picture: string; manifest: string }) => void]>([
    ['the file was cut off', ({ picture }) => writeFileSync(picture, png.subarray(1))],
    ['the file was overwritten', ({ picture }) => writeFileSync(picture, Buffer.alloc(png.length))],
    ['the manifest was damaged', ({ manifest }) => writeFileSync(manifest, '{')],
    ['a crash came before the manifest', ({ manifest }) => rmSync(manifest)],
  ])('are fetched again when %s, also when their server has made them anew', async (_, damage) => {
    let served = png;
    // The variable is read at each request, so the server can change its picture between two
    // calls.
    const { artifactRoot, persist } = openNetwork({ 'https://media.one/a': () => new Response(served) });
    const [first] = await persist(image('https://media.one/a'));
    const picture = first!.localPath!;
    const files = readdirSync(artifactRoot, { recursive: true, encoding: 'utf8' });
    damage({ picture, manifest: join(artifactRoot, files.find((name) => name.endsWith('.json'))!) });
    // The new bytes have to take the place of the old ones at the same path, which
    // replacesEarlierFiles allows.
    served = otherPng;
    // The damaged manifest is reported as a warning, which would only clutter the output.
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const again = await persist(image('https://media.one/a'));
    expect(again).toMatchObject([{ localPath: picture, size: otherPng.length }]);
    expect(readFileSync(picture).equals(otherPng)).toBe(true);
    // The server now offers the first picture again. Getting the other one proves that the last
    // call was served from the store.
    served = png;
    expect(await persist(image('https://media.one/a'))).toEqual(again);
  });

  const unsafe = 'Ambrel returned an unsafe Artifact URL';
  const local = 'points to a local or private-network host';
  it.each([
    ['http://media.one/a', unsafe],
    ['https://user@media.one/a', unsafe],
    ['https://media.one:8443/a', unsafe],
    ['https://localhost/a', local],
    ['https://printer.local./a', local],
    ['https://127.0.0.1/a', local],
    ['https://2130706433/a', local],
    ['https://[::1]/a', local],
    ['https://half.private/a', 'resolved to an unsafe network address'],
    ['https://nowhere/a', 'resolved to an unsafe network address'],
    ['https://media.one/inside', local],
    ['https://media.one/plain', unsafe],
    ['https://media.one/lost', 'missing a target URL'],
    ['https://media.one/circle', 'too many redirects'],
    ['https://media.one/page', 'not a supported image'],
    ['https://media.one/empty', 'not a supported image'],
    ['https://media.one/large', 'Artifact exceeds the 52428800-byte limit'],
    ['https://media.one/silent', 'its server sends nothing more'],
    ['https://media.one/gone', 'HTTP 404'],
  ])('are refused at %s', async (url, message) => {
    // "/large" declares 52,428,801 bytes, one more than an image may have. "/silent" sends 20
    // bytes, enough to be recognised as a picture, and then stalls until the idle limit ends it.
    // "half.private" has one public address and one private one.
    const { artifactRoot, asked, persist } = openNetwork(
      {
        'https://media.one/inside': () => redirect('https://192.168.0.1/admin'),
        'https://media.one/plain': () => redirect('http://media.one/a'),
        'https://media.one/lost': () => redirect(),
        'https://media.one/circle': () => redirect('/circle'),
        'https://media.one/page': () => new Response('<html>Not today</html>'),
        'https://media.one/empty': () => new Response(''),
        'https://media.one/large': () => new Response(png, { headers: { 'content-length': '52428801' } }),
        'https://media.one/silent': () =>
          new Response(new ReadableStream({ start: (controller) => controller.enqueue(png.subarray(0, 20)) })),
      },
      { 'half.private': ['203.0.113.7', '10.0.0.1'], nowhere: [] },
    );
    await expect(persist(image(url))).rejects.toThrow(message);
    // A refused address must not even be requested, whether it came first or from a redirect.
    expect(asked.every((address) => address.startsWith('https://media.one/'))).toBe(true);
    // An address that is not HTTPS is refused before the folder is made, so there may be none. An
    // empty staging folder may stay, but nothing inside it.
    const left = existsSync(artifactRoot) ? readdirSync(artifactRoot, { recursive: true }) : [];
    expect(left.filter((path) => path !== '.staging')).toEqual([]);
  });

  it('are asked for again when the network fails', async () => {
    // Two failures leave the third and last attempt to bring the picture; once the list is empty,
    // shift gives undefined and the page answers.
    const failures = [new TypeError('terminated'), new Error('read ECONNRESET')];
    const pages = { 'https://media.one/a': () => failures.shift() ?? new Response(png) };
    await expect(openNetwork(pages).persist(image('https://media.one/a'))).resolves.toHaveLength(1);
    const dead = openNetwork({ 'https://media.one/a': () => new TypeError('fetch failed') });
    await expect(dead.persist(image('https://media.one/a'))).rejects.toThrow('fetch failed');
    expect(dead.asked).toHaveLength(3);
  });

  it('may still come where the network leads every name to itself until the user has signed in', async () => {
    // The private address is refused before any request, so nothing is asked. The failure still
    // counts as an outage, since the same name may lead elsewhere later.
    const hotel = openNetwork({}, { 'media.one': ['10.0.0.1'] });
    const failure = await hotel.persist(image('https://media.one/a')).catch((error: unknown) => error);
    expect([isDownloadOutage(failure), hotel.asked]).toEqual([true, []]);
  });
});
