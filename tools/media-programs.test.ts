/*
 * Runs the two picture programs as child processes, as a shell would, and judges them by the files
 * they write, their output and their exit codes. The pictures come from one computed wave pattern,
 * so no sample files are needed. Results are read back with sharp and compared with the source by
 * size, metadata or single pixels. The last test feeds in bad words and a cut-off file and checks
 * the wording of the refusals.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../platform/temporary-folder.js';

/**
 * Gives back what the program printed. A program that exits with anything but 0 makes
 * `execFileSync` throw, so a failure ends the test right here. The path is resolved from the
 * working directory, which therefore has to be the project's root.
 */
const run = (program: string, ...args: string[]) =>
  execFileSync(process.execPath, [resolve('tools/media-programs', `${program}.mjs`), ...args], { encoding: 'utf8' });

/**
 * The sine swings 120 around 128, so the bytes run from 8 to 248 and none has to be clipped. Pure
 * red, 255 0 0, cannot occur in it, which the merge test relies on to recognise changed pixels.
 */
const waves = Buffer.from(Array.from({ length: 300 * 200 * 3 }, (_, at) => Math.round(128 + 120 * Math.sin(at / 97))));
/**
 * A new sharp object for each call, since output options such as `png` or `withExif` stay on the
 * object that they are called on.
 */
const picture = () => sharp(waves, { raw: { width: 300, height: 200, channels: 3 } });

// Level 1 compresses the source weakly and leaves something to gain. The three cases take
// different ways through the program: three channels for each pixel, one palette index for each
// pixel, and an interlaced file, whose lines are not filtered anew but only compressed again.
it.each([
  ['colours', { compressionLevel: 1 }],
  ['a palette', { palette: true, compressionLevel: 1 }],
  ['lines in several passes', { progressive: true, compressionLevel: 1 }],
])('makes a PNG file smaller and changes no pixel: %s', async (_, format) => {
  const [source, target] = ['in.png', 'out.png'].map((name) => join(temporaryFolder(), name)) as [string, string];
  await picture()
    .withExif({ IFD0: { Artist: 'Ada' } })
    .png(format)
    .toFile(source);
  // `--out` leaves the source as it was, so that both files can be compared below.
  run('oxipng', '-o', '4', '--strip', 'safe', '--out', target, source);
  expect(statSync(target).size).toBeLessThan(statSync(source).size);
  // Both files are decoded to raw bytes: compressed data may differ, the pixels may not.
  const pixels = await Promise.all([source, target].map((path) => sharp(path).raw().toBuffer()));
  expect(pixels[0]!.equals(pixels[1]!)).toBe(true);
  // `safe` keeps a fixed set of chunk types and none of them carries EXIF, so the artist written
  // above has to be gone.
  expect((await sharp(target).metadata()).exif).toBeUndefined();
});

it('carries out the steps in their order', async () => {
  const folder = temporaryFolder();
  const [source, target] = [join(folder, 'in.png'), join(folder, 'out.jpg')];
  await picture().toFile(source);
  // 300x200 turned by 90 degrees is 200x300, the crop leaves 200x200, the resize 50x50, and 5
  // pixels on each side make 60x60. Padding before the resize would end at a width of 50, and a
  // resize before the crop would leave too little to cut from.
  run('image-tool', source, target, '--rotate', '90', '--crop', '200x200+0+0', '--resize', '50x', '--pad', '5');
  // `info` prints more facts than these three; `toMatchObject` passes over the others.
  expect(JSON.parse(run('image-tool', 'info', target))).toMatchObject({ format: 'jpeg', width: 60, height: 60 });
});

it('puts a changed picture only where the mask is black', async () => {
  const folder = temporaryFolder();
  const [source, changed, mask, target] = ['in.png', 'red.png', 'mask.png', 'out.png'].map((name) =>
    join(folder, name),
  ) as [string, string, string, string];
  await picture().toFile(source);
  // Twice as large as the original, so the merge has to scale it before it can lay it over.
  await sharp({ create: { width: 600, height: 400, channels: 3, background: '#ff0000' } }).toFile(changed);
  // The black part covers columns 100 to 199 and rows 50 to 109 of a white mask.
  const black = await sharp({ create: { width: 100, height: 60, channels: 3, background: '#000000' } })
    .png()
    .toBuffer();
  await sharp({ create: { width: 300, height: 200, channels: 3, background: '#ffffff' } })
    .composite([{ input: black, left: 100, top: 50 }])
    .toFile(mask);
  run('image-tool', 'merge', source, changed, mask, target);
  // The alpha channel is removed so that both buffers have three bytes for each pixel, as the
  // index arithmetic below expects.
  const [before, after] = await Promise.all([source, target].map((path) => sharp(path).removeAlpha().raw().toBuffer()));
  // Collects the index of each pixel, row * 300 + column, in which at least one of the three
  // channels has changed.
  const differing = Array.from({ length: 300 * 200 }, (_, at) => at).filter((at) =>
    [0, 1, 2].some((channel) => before![at * 3 + channel] !== after![at * 3 + channel]),
  );
  // The remainder by 300 is the column. Rows 50 to 109 are the indexes from 15000 up to, but not
  // including, 33000.
  const isInside = (at: number) => at % 300 >= 100 && at % 300 < 200 && at >= 50 * 300 && at < 110 * 300;
  // One changed pixel outside fails this, so the soft edge of the mask has to lie wholly on the
  // inside.
  expect(differing.every(isInside)).toBe(true);
  // Column 150 in row 80 is at least 30 pixels from each edge of the black part, far beyond the
  // blur, so the red must arrive there undiluted.
  expect([...after!.subarray((80 * 300 + 150) * 3).subarray(0, 3)]).toEqual([255, 0, 0]);
});

it('says in its own words what cannot be done', async () => {
  const folder = temporaryFolder();
  const [sound, cut] = [join(folder, 'in.png'), join(folder, 'cut.png')];
  await picture().toFile(sound);
  // The first 900 bytes still hold the header, so the file passes for a PNG until its pixels are
  // decoded.
  writeFileSync(cut, readFileSync(sound).subarray(0, 900));
  // Each row has the program, its words and the expected message. In the crop row 295 + 9 = 304
  // goes beyond the width of 300. The cut-off file tests the second look that image-tool takes at
  // its sources after a failure.
  for (const [program, words, reason] of [
    ['image-tool', [sound, join(folder, 'out.jpg'), '--bend', '3'], /^image-tool: --bend is unknown/],
    ['image-tool', [sound, join(folder, 'out.xyz')], /must end in \.png/],
    ['image-tool', [sound, join(folder, 'out.png'), '--crop', '9x9+295+0'], /beyond the picture, which is 300x200\n$/],
    ['image-tool', [cut, join(folder, 'out.png')], /cut\.png is damaged, or no picture\n$/],
    ['oxipng', [sound, '--bend'], /^oxipng: Unknown option '--bend'\nUsage: /],
  ] as const) {
    // `spawnSync` and not `run`: a failing exit code is the expected result here and must not
    // throw.
    const { status, stderr } = spawnSync(process.execPath, [
      resolve('tools/media-programs', `${program}.mjs`),
      ...words,
    ]);
    // oxipng answers wrong options with 2, while image-tool ends with 1 for whatever fails once
    // its work has begun.
    expect([status, stderr.toString()]).toEqual([program === 'oxipng' ? 2 : 1, expect.stringMatching(reason)]);
  }
});
