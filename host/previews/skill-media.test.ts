/*
 * Calls the handler for skill media directly, with covers in temporary folders and a stub in place
 * of fetch, so that no network is needed. The first test checks which source answers and which
 * addresses are refused. The second holds back a film to show that the time limit ends with the
 * answer, not with the body.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { handleSkillMediaRequest } from './skill-media.js';

afterEach(() => void vi.unstubAllGlobals());

test('covers come from the packages of skills, all else from the media host, and nothing from elsewhere', async () => {
  const [downloaded, carried] = [join(temporaryFolder(), 'covers'), join(temporaryFolder(), 'covers')];
  for (const folder of [downloaded, carried]) mkdirSync(folder);
  writeFileSync(join(downloaded, 'a.webp'), 'newer');
  writeFileSync(join(carried, 'c.webp_preview.webp'), 'small');
  // The last name lands beside the folder of covers, where a path that climbed out would find it.
  for (const name of ['a.webp', 'b.webp', 'c.webp', '../secret.webp']) writeFileSync(join(carried, name), 'carried');
  const fetched: string[] = [];
  vi.stubGlobal('fetch', async (address: string) => {
    fetched.push(address);
    if (address.includes('offline')) throw new TypeError('fetch failed');
    return new Response('fetched');
  });
  const places = { coverFolders: [downloaded, carried], mediaBaseUrl: 'https://media.example/desktop' };
  const get = async (path: string) => {
    const response = await handleSkillMediaRequest(places, new Request(`ambrel-asset://skill-media/${path}`));
    return response.ok ? response.text() : response.status;
  };
  expect(await get('coverImage/a.webp?packageVersion=1.0.0')).toBe('newer');
  // Four places are tried: the preview and then the full cover in the first folder, then both in
  // the second. Only the last exists.
  expect(await get('coverImage/b.webp_preview.webp')).toBe('carried');
  expect(await get('coverImage/c.webp_preview.webp')).toBe('small');
  expect(await get('coverVideo/b.mp4?v=1')).toBe('fetched');
  expect(await get('coverImage/offline.png')).toBe(404);
  // The first name has characters that the pattern excludes, the second an unknown folder; the
  // third fits the pattern but is neither image nor video.
  for (const path of ['coverImage/..%2Fsecret.webp', 'other/a.webp', 'coverImage/a.html']) {
    expect(await get(path)).toBe(404);
  }
  expect(fetched).toEqual([
    'https://media.example/desktop/coverVideo/b.mp4?v=1',
    'https://media.example/desktop/coverImage/offline.png',
  ]);
});

test('a film has time to arrive once the media host has answered', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const film = new TransformStream<Uint8Array, Uint8Array>();
  vi.stubGlobal('fetch', async (address: string, { signal }: { signal: AbortSignal }) => {
    // The signal stays tied to the body, as with a real fetch: a late abort would break the film.
    if (address.endsWith('film.mp4')) return new Response(film.readable.pipeThrough(new TransformStream(), { signal }));
    return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  });
  const get = (file: string) => {
    const places = { coverFolders: [], mediaBaseUrl: 'https://media.example' };
    return handleSkillMediaRequest(places, new Request(`ambrel-asset://skill-media/coverVideo/${file}`));
  };
  // The second request is not awaited here: it settles only when the clock moves past its limit of
  // 30 seconds.
  const [response, silent] = [await get('film.mp4'), get('silent.mp4')];
  await vi.advanceTimersByTimeAsync(60_000);
  expect((await silent).status).toBe(404);
  const writer = film.writable.getWriter();
  void writer.write(Buffer.from('the end')).then(() => writer.close());
  expect(await response.text()).toBe('the end');
});
