/*
 * Makes pictures in memory, hands them to `copyPictureForOthers` and opens the copies with sharp
 * again to compare their sides, metadata and pixels. Since each source is drawn here, the tests
 * know which colours, frames and notes went in. The last test turns to other input: a picture cut
 * short rejects, and a file that is no picture gives undefined.
 */
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { copyPictureForOthers } from './copy-for-others.js';

const owner = 'Mei Lin';
/** Left half red, right half blue, as a phone stores it that was held upright. */
const photo = () =>
  sharp({ create: { width: 2_000, height: 1_000, channels: 3, background: '#d01010' } })
    .composite([
      {
        input: { create: { width: 1_000, height: 1_000, channels: 3, background: '#1010d0' } },
        left: 1_000,
        top: 0,
      },
    ])
    .withIccProfile('p3')
    .withExif({
      IFD0: { Artist: owner },
      IFD3: { GPSLatitudeRef: 'N', GPSLatitude: '52/1 31/1 12/1' },
    })
    .withMetadata({ orientation: 6 });

// Orientation 6 turns the stored 2,000 by 1,000 pixels upright, to 1,000 by 2,000. For a page the
// longer side shrinks to 1,600, a scale of 0.8, which leaves 800 across.
it.each([
  ['work', 1_000, 2_000],
  ['web', 800, 1_600],
] as const)(
  'holds for %s what people see of a photo, and nothing that the phone has noted',
  async (purpose, width, height) => {
    const original = await photo().jpeg().toBuffer();
    // Without this, a photo that never got its Exif would pass the checks below.
    expect(original.includes(owner)).toBe(true);
    // Some phones hang a short film on their photos.
    const withFilm = Buffer.concat([original, Buffer.from('ftypmp42 what was said')]);
    const copy = (await copyPictureForOthers(withFilm, { name: 'sea.jpg', purpose }))!;
    const { exif, icc, orientation, ...seen } = await sharp(copy.bytes).metadata();
    expect(seen).toMatchObject({ format: 'jpeg', width, height });
    expect([exif, icc, orientation]).toEqual([undefined, undefined, undefined]);
    expect(Buffer.from(copy.bytes).includes('ftyp')).toBe(false);
    // One pixel of each half is left: bytes 0 to 2 are the upper one, 3 to 5 the lower. Turned
    // upright, the red left half lies on top.
    const { data } = await sharp(copy.bytes)
      .resize(1, 2, { kernel: 'nearest' })
      .raw()
      .toBuffer({ resolveWithObject: true });
    expect([data[0]! > 200, data[2]! < 60, data[3]! < 60, data[5]! > 200]).toEqual([true, true, true, true]);
  },
);

it('keeps what moves moving, and what is transparent transparent', async () => {
  const frames = await sharp({
    create: { width: 20, height: 40, channels: 4, background: '#00000000', pageHeight: 20 },
  })
    .composite([{ input: { create: { width: 20, height: 20, channels: 4, background: 'red' } }, top: 20, left: 0 }])
    .gif()
    .toBuffer();
  // The XMP also keeps `isWebCopy` from giving this small drawing back as it is, so that it is
  // encoded anew for both purposes.
  const drawing = await sharp({ create: { width: 20, height: 40, channels: 4, background: '#ff000080' } })
    .withXmp(`<x>${owner}</x>`)
    .png()
    .toBuffer();
  for (const purpose of ['work', 'web'] as const) {
    const moving = (await copyPictureForOthers(frames, { name: 'a.gif', purpose }))!;
    expect(await sharp(moving.bytes, { animated: true }).metadata()).toMatchObject({ pages: 2, pageHeight: 20 });
    const clear = (await copyPictureForOthers(drawing, { name: 'a.png', purpose }))!;
    expect(await sharp(clear.bytes).metadata()).toMatchObject({ hasAlpha: true, width: 20, height: 40 });
    expect(Buffer.from(clear.bytes).includes(owner)).toBe(false);
  }
});

it('lets people read a long screenshot in a page, and shows the colours of print as browsers do', async () => {
  const create = { width: 1_000, height: 12_000, channels: 3, background: 'white' } as const;
  // A longer side of 1,600 would leave 133 pixels across, and 800 across would need 9,600 along,
  // beyond the 6,000 allowed. So the scale is 6,000 / 12,000.
  const long = (await copyPictureForOthers(await sharp({ create }).png().toBuffer(), { name: 'a', purpose: 'web' }))!;
  expect(await sharp(long.bytes).metadata()).toMatchObject({ width: 500, height: 6_000 });

  const inks = sharp({ create: { ...create, height: 9, background: '#00a0e0' } }).toColourspace('cmyk');
  const print = await inks.jpeg({ quality: 100 }).toBuffer();
  const [cyan = 0, magenta = 0, , black = 0] = await sharp(print)
    .pipelineColourspace('cmyk')
    .toColourspace('cmyk')
    .raw()
    .toBuffer();
  const screen = (await copyPictureForOthers(print, { name: 'a', purpose: 'work' }))!;
  const [red = 0, green = 0] = await sharp(screen.bytes).raw().toBuffer();
  // Ink and black each take away their share of the light: ink 51 without black leaves 204. Cyan
  // dims red, and magenta dims green.
  const shown = (ink: number) => ((255 - ink) * (255 - black)) / 255;
  expect([Math.abs(red - shown(cyan)) < 4, Math.abs(green - shown(magenta)) < 4]).toEqual([true, true]);
});

it('says which picture is damaged, and leaves other files to others', async () => {
  const half = (await photo().png().toBuffer()).subarray(0, 3_000);
  await expect(copyPictureForOthers(half, { name: 'half.png', purpose: 'web' })).rejects.toThrow('half.png is damaged');
  const marred = await photo().jpeg().toBuffer();
  // These bytes lie in the compressed pixels near the end, a fault that `failOn: 'error'` lets
  // pass.
  marred.fill(0x55, marred.length - 60, marred.length - 40);
  expect(await copyPictureForOthers(marred, { name: 'as cameras do.jpg', purpose: 'work' })).toBeDefined();
  expect(await copyPictureForOthers(Buffer.from('a boat'), { name: 'a.txt', purpose: 'web' })).toBeUndefined();
});
