/*
 * Runs transformLocalImages on small pictures that sharp draws in memory, then opens the files it
 * wrote and compares pixels, sizes and names. Most geometry is read off a numbered picture whose
 * pixels come back as digits, so a wrong order of steps shows up as a wrong string. The other
 * tests cover colour, transparency, large photos, refused batches and the queue that the batches
 * share. Each test starts from the same neutral options and changes only what it is about.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import {
  type LocalImageArtifact,
  type LocalImageTransformOptions,
  transformLocalImages,
} from './transform-local-images.js';

/** Four pixels by two: 0 1 2 3 over 4 5 6 7, told apart by how bright they are. */
const numbered = sharp(Buffer.from(Array.from({ length: 8 }, (_, index) => index * 30)), {
  raw: { width: 4, height: 2, channels: 1 },
});

/**
 * Divides each brightness by 30 and rounds it, which undoes the numbering: 60 becomes 2 and 210
 * becomes 7. Rows are joined with spaces, so the untouched picture reads "0123 4567".
 */
async function pixelsOf(path: string): Promise<string> {
  const { data, info } = await sharp(path).greyscale().raw().toBuffer({ resolveWithObject: true });
  // Slicing by width alone counts on one byte per pixel, which greyscale raw output gives.
  const rows = Array.from({ length: info.height }, (_, row) => data.subarray(row * info.width, (row + 1) * info.width));
  return rows.map((row) => [...row].map((brightness) => Math.round(brightness / 30)).join('')).join(' ');
}

/**
 * Options that leave a picture as it is. The nearest kernel copies pixels instead of blending
 * them; a blending one would yield brightnesses between the steps of 30 and blur the digits.
 */
const plain = (): LocalImageTransformOptions => ({
  sources: [],
  artifactRoot: join(temporaryFolder(), 'artifacts'),
  executionId: 'one',
  rotate: 0,
  flipHorizontal: false,
  flipVertical: false,
  fit: 'cover',
  withoutEnlargement: false,
  kernel: 'nearest',
  format: 'png',
  quality: 90,
});

describe('a picture', () => {
  // The combined cases pin down the order: crop, turn, mirror, resize. Cropping to "012" and
  // turning by 90 gives a column with 0 on top, and flipping that gives "2 1 0"; flipping before
  // the turn would leave 0 on top. Likewise the crop "12" turned by 270 is 2 over 1, and only then
  // does each pixel grow to two by two. The fitted case covers a square, so it loses the outer
  // columns.
  it.each<[string, Partial<LocalImageTransformOptions>, string]>([
    ['stays', {}, '0123 4567'],
    ['cropped', { crop: { left: 1, top: 0, width: 2, height: 2 } }, '12 56'],
    ['turned', { rotate: 90 }, '40 51 62 73'],
    ['mirrored', { flipHorizontal: true }, '3210 7654'],
    ['upside down', { flipVertical: true }, '4567 0123'],
    [
      'cropped, turned and mirrored',
      { crop: { left: 0, top: 0, width: 3, height: 1 }, rotate: 90, flipVertical: true },
      '2 1 0',
    ],
    [
      'cropped, turned and resized',
      { crop: { left: 1, top: 0, width: 2, height: 1 }, rotate: 270, width: 2, height: 4 },
      '22 22 11 11',
    ],
    ['fitted', { width: 2, height: 2 }, '12 56'],
    ['not enlarged', { width: 8, height: 8, fit: 'inside', withoutEnlargement: true }, '0123 4567'],
  ])('is %s', async (_case, transform, pixels) => {
    // Only the last ending is replaced, whatever its case, so "photo.final" survives in the
    // expected name.
    const sources = [{ id: 'a', name: 'photo.final.PNG', bytes: await numbered.clone().png().toBuffer() }];
    const [image] = await transformLocalImages({ ...plain(), ...transform, sources });
    expect(await pixelsOf(image!.localPath)).toBe(pixels);
    expect(image).toMatchObject({ name: 'photo.final-processed.png', size: readFileSync(image!.localPath).length });
  });

  it('is set upright before anything else', async () => {
    // Orientation 6 asks viewers to turn the stored pixels by 90 degrees clockwise. Upright, the
    // picture is two wide and four high, "40 51 62 73", so the crop takes its top half. On the
    // stored pixels the same crop would give "01 45".
    const bytes = await numbered.clone().png().withMetadata({ orientation: 6 }).toBuffer();
    const crop = { left: 0, top: 0, width: 2, height: 2 };
    const [image] = await transformLocalImages({ ...plain(), crop, sources: [{ id: 'a', name: 'a', bytes }] });
    expect(await pixelsOf(image!.localPath)).toBe('40 51');
  });

  it('with transparent parts stands on white as a JPEG', async () => {
    // The hidden colour is black, so merely dropping the alpha channel would give a black JPEG. A
    // minimum of 255 in all three channels proves that each pixel is white.
    const create = { width: 8, height: 8, channels: 4, background: { r: 0, g: 0, b: 0, alpha: 0 } } as const;
    const bytes = await sharp({ create }).png().toBuffer();
    const sources = [{ id: 'a', name: 'a', bytes }];
    const [image] = await transformLocalImages({ ...plain(), format: 'jpeg', sources });
    const { channels } = await sharp(image!.localPath).stats();
    expect(channels.map(({ min }) => min)).toEqual([255, 255, 255]);
  });

  it('fills the frame that it is put into, on nothing, or on white where there is no nothing', async () => {
    const dot = { create: { width: 4, height: 2, channels: 3, background: '#0000ff' } } as const;
    const sources = [{ id: 'a', name: 'a', bytes: await sharp(dot).png().toBuffer() }];
    // The dot is 4 by 2 and grows to 8 by 4 in spite of withoutEnlargement, which leaves two empty
    // rows above it and two below.
    const frame = { width: 8, height: 8, fit: 'contain', withoutEnlargement: true } as const;
    const corners = async (format: 'png' | 'jpeg') => {
      const [image] = await transformLocalImages({ ...plain(), ...frame, format, executionId: format, sources });
      // With alpha ensured, a JPEG also has four bytes per pixel, so the offsets below hold for
      // both formats. They pick the first pixel of row 0, in the empty band, and the first of row
      // 4, which is blue only if the dot spans the whole width.
      const { data } = await sharp(image!.localPath).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
      return [[...data.subarray(0, 4)], [...data.subarray(4 * 8 * 4).subarray(0, 4)]];
    };
    expect(await corners('png')).toEqual([
      [0, 0, 0, 0],
      [0, 0, 255, 255],
    ]);
    expect((await corners('jpeg'))[0]).toEqual([255, 255, 255, 255]);
  });

  it('in colours for print that nobody has described keeps those that browsers show', async () => {
    const paper = { create: { width: 8, height: 8, channels: 3, background: '#c85028' } } as const;
    // Without a request for metadata, sharp writes no colour profile into the file, so a reader
    // has to assume how the inks look. That is why the expected colour is not the 200, 80, 40 that
    // the sheet began with.
    const bytes = await sharp(paper).toColourspace('cmyk').jpeg({ quality: 100 }).toBuffer();
    const [image] = await transformLocalImages({ ...plain(), sources: [{ id: 'a', name: 'a', bytes }] });
    const shown = await sharp(image!.localPath).raw().toBuffer();
    // As Chromium shows the same file.
    expect([...shown.subarray(0, 3)]).toEqual([211, 53, 2]);
  });

  it('of a telephone, with more pixels than a result may have, is cropped and made smaller, upright', async () => {
    const photo = { create: { width: 8_064, height: 6_048, channels: 3, background: '#808080' } } as const;
    const bytes = await sharp(photo).jpeg().withMetadata({ orientation: 6 }).toBuffer();
    const sources = [{ id: 'a', name: 'IMG_0001.JPG', bytes }];
    const size = async (changes: Partial<LocalImageTransformOptions>) => {
      // The changes serve as the execution id, so the two calls do not share one.
      const options = { ...plain(), format: 'jpeg', sources, executionId: JSON.stringify(changes) } as const;
      const [{ width, height }] = (await transformLocalImages({ ...options, ...changes })) as [LocalImageArtifact];
      return [width, height];
    };
    // Upright, the photo is 6048 by 8064. Its height decides the scale, 1000 / 8064, and the width
    // becomes 750.
    expect(await size({ width: 1_000, height: 1_000, fit: 'inside' })).toEqual([750, 1_000]);
    // This crop ends exactly at the lower right corner of the upright photo: 6000 + 48 = 6048 and
    // 8000 + 64 = 8064. In the stored pixels, which are only 6048 high, it would lie outside.
    expect(await size({ crop: { left: 6_000, top: 8_000, width: 48, height: 64 } })).toEqual([48, 64]);
  });

  it('that is damaged takes the others of its batch with it', async () => {
    const sound = await sharp({ create: { width: 400, height: 300, channels: 3, background: 'red' } })
      .jpeg()
      .toBuffer();
    const options = { ...plain(), format: 'webp' as const, width: 200, height: 200 };
    const source = (bytes: Buffer) => ({ id: 'a', name: '', bytes });
    // The sound image comes first, so it has been processed by the time the second one, cut off
    // after 900 bytes, fails the whole call.
    const damaged = [source(sound), source(sound.subarray(0, 900))];
    const reason = { code: 'image_unreadable' };
    await expect(transformLocalImages({ ...options, sources: damaged })).rejects.toMatchObject(reason);
    // Uses the same folder and execution id as the failed batch, which must not stand in the way
    // of a new attempt. The empty name falls back to "image".
    const images = await transformLocalImages({ ...options, sources: [source(sound)] });
    expect(images).toMatchObject([{ name: 'image-processed.webp', width: 200, height: 200 }]);
    await expect(transformLocalImages({ ...options, sources: [] })).rejects.toThrow('No local images');
    // One more than the limit. The count is checked before the batch queues, so no image is
    // decoded.
    const tooMany = Array.from({ length: 21 }, () => source(sound));
    await expect(transformLocalImages({ ...options, sources: tooMany })).rejects.toThrow('At most 20 images');
  });

  it('waits for its turn, and leaves when its user does', async () => {
    const bytes = await numbered.clone().png().toBuffer();
    const done: string[] = [];
    const transform = async (name: string, signal?: AbortSignal) => {
      await transformLocalImages({ ...plain(), signal, sources: [{ id: name, name, bytes }] });
      done.push(name);
    };
    const cancellation = new AbortController();
    // Each call takes its place in the queue before its first await, so the order of these three
    // lines is the order of the turns.
    const first = transform('first');
    const second = transform('second', cancellation.signal);
    const third = transform('third');
    cancellation.abort(new Error('Cancelled'));
    await expect(second).rejects.toThrow('Cancelled');
    // The second caller was let go while the first batch was still in hand; otherwise "first"
    // would be listed here.
    expect(done).toEqual([]);
    await Promise.all([first, third]);
    // The third batch still gets its turn, because the queue swallows the rejection of the one
    // before it.
    expect(done).toEqual(['first', 'third']);
  });
});
