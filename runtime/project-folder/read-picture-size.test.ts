/*
 * Writes generated pictures to temporary files and checks which width and height readPictureSize
 * finds in them, or that it answers undefined.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { readPictureSize } from './read-picture-size.js';

/**
 * The sides differ, so a swapped width and height would fail. Each call starts a new pipeline,
 * since choosing a format changes the one it is called on.
 */
const picture = () => sharp({ create: { width: 300, height: 200, channels: 3, background: 'red' } });

it.each([
  ['png', picture().png()],
  ['gif', picture().gif()],
  ['jpeg', picture().jpeg()],
  ['progressive jpeg', picture().jpeg({ progressive: true })],
  ['lossy webp', picture().webp()],
  ['lossless webp', picture().webp({ lossless: true })],
  ['webp with more than a picture', picture().withMetadata({ density: 300 }).webp()],
])('reads the size of a %s', async (name, image) => {
  const file = join(temporaryFolder(), name);
  writeFileSync(file, await image.toBuffer());
  expect(readPictureSize(file)).toEqual({ width: 300, height: 200 });
});

it('takes a photograph as people see it', async () => {
  const file = join(temporaryFolder(), 'photograph.jpg');
  // Orientation 6 asks for a quarter turn, so the stored 300 by 200 is seen as 200 by 300.
  writeFileSync(file, await picture().withMetadata({ orientation: 6 }).jpeg().toBuffer());
  expect(readPictureSize(file)).toEqual({ width: 200, height: 300 });
});

it('knows nothing of other files, or of a picture that is cut short', async () => {
  const file = join(temporaryFolder(), 'file');
  const jpeg = await picture().jpeg().toBuffer();
  // The 40 bytes begin like a JPEG but end before the header with its size.
  for (const content of ['', 'text', jpeg.subarray(0, 40)]) {
    writeFileSync(file, content);
    expect(readPictureSize(file)).toBeUndefined();
  }
});
