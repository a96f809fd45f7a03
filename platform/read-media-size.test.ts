/*
 * Writes small generated pictures and films to temporary files and checks the size read back from
 * them. Sizes are expected as a viewer sees them, after any turning, and content that does not
 * tell its size must give undefined instead of an error.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { mp4Film, webmFilm } from './film-fixture.js';
import { readMediaSize } from './read-media-size.js';
import { temporaryFolder } from './temporary-folder.js';

/**
 * Each call makes a new sharp instance, since format and metadata settings stay on the instance
 * they are called on.
 */
const picture = () => sharp({ create: { width: 300, height: 200, channels: 3, background: 'red' } });

it.each([
  ['png', picture().png()],
  ['gif', picture().gif()],
  ['jpeg', picture().jpeg()],
  ['progressive jpeg', picture().jpeg({ progressive: true })],
  ['lossy webp', picture().webp()],
  ['lossless webp', picture().webp({ lossless: true })],
  ['avif', picture().avif()],
  ['webp with more than a picture', picture().withMetadata({ density: 300 }).webp()],
])('reads the size of a %s', async (name, image) => {
  // The name has no extension, so the format can only be told from the content.
  const file = join(temporaryFolder(), name);
  writeFileSync(file, await image.toBuffer());
  expect(readMediaSize('image', file)).toEqual({ width: 300, height: 200 });
});

// Orientation 6 asks for a quarter turn, so 300 by 200 stored pixels are seen as 200 by 300.
it.each(['jpeg', 'png', 'avif'] as const)('takes a photograph as people see it: %s', async (format) => {
  const file = join(temporaryFolder(), 'photograph');
  writeFileSync(file, await picture().withMetadata({ orientation: 6 }).toFormat(format).toBuffer());
  expect(readMediaSize('image', file)).toEqual({ width: 200, height: 300 });
});

it('knows nothing of other files, or of a picture that is cut short', async () => {
  const file = join(temporaryFolder(), 'file');
  const jpeg = await picture().jpeg().toBuffer();
  for (const content of ['', 'text', jpeg.subarray(0, 40)]) {
    writeFileSync(file, content);
    expect(readMediaSize('image', file)).toBeUndefined();
  }
});

// The turned film is stored as 200 by 300 and must come back with its sides swapped, like the
// others.
it.each([
  ['mp4', mp4Film({ width: 300, height: 200 })],
  ['mp4 from a phone that was held upright', mp4Film({ width: 200, height: 300, isTurned: true })],
  ['webm', webmFilm({ width: 300, height: 200 })],
  ['recorded webm', webmFilm({ width: 300, height: 200, state: 'live' })],
])('reads the size of a film: %s', (name, film) => {
  const file = join(temporaryFolder(), name);
  writeFileSync(file, film);
  expect(readMediaSize('video', file)).toEqual({ width: 300, height: 200 });
  // The 40 bytes cut a real film short; the 100 zeros have neither a WebM header nor a `moov` box.
  for (const content of ['', 'text', film.subarray(0, 40), Buffer.alloc(100)]) {
    writeFileSync(file, content);
    expect(readMediaSize('video', file)).toBeUndefined();
  }
});
