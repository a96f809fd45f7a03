/*
 * Asks a preview handler for photos in temporary folders and checks the answers, or what is left
 * on the disk. Both tests share one helper that adds photos and measures answers. Each measurement
 * has new handler and copies objects over the same folder, so that only files carry over to the
 * next. The second test ages and swells such files by hand before it tidies.
 */
import { existsSync, readdirSync, rmSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { type PictureCopySide, pictureCopyAddress } from '../../shared/files/picture-copy.js';
import { AssetPreviewHandler } from './asset-preview-handler.js';
import { PictureCopies } from './picture-copies.js';
import { openPreviews } from './testing/fake-preview-host.js';

function openCopies() {
  const previews = openPreviews(temporaryFolder(), { maxBytesInFlight: 10_000_000 });
  const folder = join(temporaryFolder(), 'copies');
  /** How large the answer is, as an application gives it that has just started. */
  const sizeOf = async (address: string) => {
    const handler = new AssetPreviewHandler({ ...previews, pictureCopies: new PictureCopies(folder) });
    const ask = () => handler.handleAssetPreviewRequest(new Request(address));
    // Two requests at once share one job, found by the photo's hash; two jobs would write the same
    // .part file.
    const [answer] = await Promise.all([ask(), ask()]);
    if (answer.status !== 200) return answer.status;
    const { width, height, orientation = 1 } = await sharp(await answer.arrayBuffer()).metadata();
    return [width, height, orientation];
  };
  const addPhoto = async (name: string, width: number, height: number) => {
    // Orientation 6 means stored on its side: 2400 by 1600 pixels are shown as 1600 by 2400.
    const photo = sharp({ create: { width, height, channels: 3, background: 'teal' } }).withMetadata({
      orientation: 6,
    });
    const { url: previewUrl, ...file } = await previews.addPreview(name, 'image', await photo.jpeg().toBuffer());
    const copyOf = (side: PictureCopySide) => pictureCopyAddress({ previewUrl }, side)!;
    return { ...file, previewUrl, copyOf };
  };
  return { folder, sizeOf, addPhoto };
}

test('where a large photo is drawn small, the page gets an upright copy, and the viewer the photo', async () => {
  const { folder, sizeOf, addPhoto } = openCopies();
  const large = await addPhoto('large.jpg', 2_400, 1_600);
  for (const _ of ['made', 'kept']) {
    // Upright, the height becomes 250 and the width 1600 * 250 / 2400, rounded to 167.
    expect(await sizeOf(large.copyOf(250))).toEqual([167, 250, 1]);
    expect(await sizeOf(large.copyOf(750))).toEqual([500, 750, 1]);
    expect(await sizeOf(large.previewUrl)).toEqual([2_400, 1_600, 6]);
  }
  const [copies = ''] = readdirSync(folder);
  // An empty file has no picture format, so the copy counts as absent and is made anew.
  writeFileSync(join(folder, copies, '250'), '');
  expect(await sizeOf(large.copyOf(250)), 'after a power cut').toEqual([167, 250, 1]);

  const middling = await addPhoto('middling.jpg', 1_500, 1_000);
  expect(await sizeOf(middling.copyOf(250))).toEqual([167, 250, 1]);
  expect(await sizeOf(middling.copyOf(750))).toEqual([1_500, 1_000, 6]);
  const panorama = await addPhoto('panorama.jpg', 12_000, 800);
  expect(await sizeOf(panorama.copyOf(250)), 'of which cards show the middle').toEqual([140, 2_100, 1]);
  const small = await addPhoto('small.jpg', 600, 400);
  expect(await sizeOf(small.copyOf(250))).toEqual([600, 400, 6]);

  // The copies still lie in their folder, but the original is opened before a copy is read.
  rmSync(large.localPath);
  expect(await sizeOf(large.copyOf(250)), 'a copy does not hide that the photo is gone').toBe(403);
});

test('copies go with their photo, when nobody has looked at them for long, and when they take too much room', async () => {
  const { folder, sizeOf, addPhoto } = openCopies();
  const copies = new Map<string, string>();
  const addCopies = async (name: string) => {
    // One pixel more each time gives each photo its own hash, and so its own folder.
    const { copyOf, localPath } = await addPhoto(`${name}.jpg`, 1_400 + copies.size, 1_000);
    await sizeOf(copyOf(250));
    const made = readdirSync(folder).map((found) => join(folder, found));
    const path = made.find((found) => ![...copies.values()].includes(found))!;
    copies.set(name, path);
    return { localPath, path, note: join(path, 'original') };
  };
  const daysAgo = (days: number) => new Date(Date.now() - days * 24 * 60 * 60_000);
  await addCopies('in use');
  rmSync((await addCopies('of a deleted photo')).localPath);
  utimesSync((await addCopies('forgotten')).note, daysAgo(61), daysAgo(61));
  const unseen = await addCopies('never seen');
  rmSync(unseen.note);
  // Removing the note changes the folder's own time, so this comes after it. Without a note the
  // limit is one day, not sixty.
  utimesSync(unseen.path, daysAgo(2), daysAgo(2));
  const large = await addCopies('too much');
  // This file alone now fills the 1 GiB allowed, so anything counted with it exceeds the limit.
  truncateSync(join(large.path, '250'), 1024 ** 3);
  // Older than the photo in use, which is therefore counted first and stays, but well within sixty
  // days: size alone decides.
  utimesSync(large.note, daysAgo(1), daysAgo(1));

  await new PictureCopies(folder).tidy();
  expect([...copies].filter(([, path]) => existsSync(path)).map(([name]) => name)).toEqual(['in use']);
});
