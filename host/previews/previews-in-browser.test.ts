/*
 * Loads previews into a page of the desktop shell and checks that the browser can really use them.
 * The shell passes requests for the asset scheme to the handler of a fake host, and the page gets
 * addresses under the origin that stands for this scheme. Picture, frame, film and sound are
 * checked in turn. The grants are ended last, because the addresses stop working then.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { quitAfterTests } from '../../packages/desktop-shell/testing/quit-after-tests.js';
import { shellFixture } from '../../packages/desktop-shell/testing/shell-fixture.js';
import { temporaryFolder } from '../../packages/desktop-shell/testing/temporary-folder.js';
import { composeTune } from '../../packages/local-services/media/compose-tune.js';
import { drawPicture } from '../../packages/local-services/media/illustrator/draw-picture.js';
import { makeVideo } from '../../packages/local-services/media/illustrator/make-video.js';
import { resourceOrigins } from '../../shared/contracts/resource-origins.js';
import { openPreviews } from './testing/fake-preview-host.js';

const folder = temporaryFolder();
const files = join(folder, 'files');
mkdirSync(files);
const previews = openPreviews(files);
const { shell, open } = shellFixture(folder);
quitAfterTests(shell.application);
const scheme = 'ambrel-asset';
shell.schemes.register([{ scheme, origin: resourceOrigins[scheme], fetchable: true }]);
shell.schemes.handle(scheme, (request) => previews.handler.handleAssetPreviewRequest(request));

async function addressOf(...file: Parameters<typeof previews.addPreview>) {
  return (await previews.addPreview(...file)).url.replace(`${scheme}:/`, resourceOrigins[scheme]);
}

/** Runs in the page: jumps near the end, and plays on from there. */
async function playFromNearTheEnd(kind: 'video' | 'audio', address: string) {
  // The page receives this function as text, so it can use its arguments and what browsers offer,
  // but nothing else from this module.
  const player = document.createElement(kind);
  const next = (event: string) =>
    new Promise((resolve, reject) => {
      player.addEventListener(event, resolve, { once: true });
      player.addEventListener('error', () => reject(new Error(player.error?.message)), { once: true });
    });
  // Browsers may refuse to start sound that no user asked for, but let muted players begin.
  player.muted = true;
  player.src = address;
  await next('loadedmetadata');
  const { duration } = player;
  player.currentTime = duration - 1;
  await next('seeked');
  const jumpedTo = player.currentTime;
  // Listening comes before playing, so that the end cannot be missed.
  await Promise.all([next('ended'), player.play()]);
  return { duration, jumpedTo, endedAt: player.currentTime };
}

test('pictures show, films and sounds play and seek, pages of the agent stand in their frame', async () => {
  const picture = await drawPicture('Waves', { width: 320, height: 200 });
  // Too large for the browser's pipe.
  const padding = Buffer.alloc(1_000_000, ' ');
  const addresses = {
    picture: await addressOf('a.jpg', 'image', Buffer.concat([picture, padding])),
    video: await addressOf('a.mp4', 'video', await makeVideo(picture, 10)),
    audio: await addressOf('a.wav', 'audio', composeTune(1, 120)), // of several parts
    page: await addressOf('a.html', 'html', `<!doctype html><body style="background: #0000ff">${padding}`),
  };
  await shell.application.whenReady();
  const { page } = await open(
    `<style>iframe { position: absolute; top: 0; left: 0 }</style><iframe src="${addresses.page}"></iframe><img src="${addresses.picture}">`,
  );
  expect(await page.run('document.querySelector("img").decode().then(() => document.images[0].naturalWidth)')).toBe(
    320,
  );
  // The frame may not be painted yet, so captures are repeated until its blue shows.
  await vi.waitFor(async () => {
    const frame = sharp(await page.capture()).extract({ left: 50, top: 50, width: 100, height: 50 });
    // Without alpha a pixel has three bytes, so these are the first pixel: 0, 0, 255 is #0000ff.
    expect((await frame.removeAlpha().raw().toBuffer()).subarray(0, 3)).toEqual(Buffer.from([0, 0, 255]));
  });

  for (const [kind, seconds] of [
    ['video', 10],
    ['audio', 120],
  ] as const) {
    const played = await page.run<Awaited<ReturnType<typeof playFromNearTheEnd>>>(
      `(${playFromNearTheEnd})('${kind}', '${addresses[kind]}')`,
    );
    // No decimals allow a difference below 0.5 seconds, one decimal below 0.05. For the sound, the
    // jump must land close to 119 of 120 seconds.
    expect(played.duration).toBeCloseTo(seconds, 0);
    expect(played.jumpedTo).toBeCloseTo(played.duration - 1, 1);
    expect(played.endedAt).toBeCloseTo(played.duration, 1);
  }

  // The addresses were granted for the session before, so the picture that has just been shown is
  // now refused.
  previews.grants.rotateAssetGrantGeneration('other');
  const status = await page.run(`fetch('${addresses.picture}').then(({ status }) => status)`);
  expect(status).toBe(403);
});
