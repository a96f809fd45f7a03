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

it.each([
  ['work', 1_000, 2_000],
  ['web', 800, 1_600],
] as const)(
  'holds for %s what people see of a photo, and nothing that the phone has noted',
  async (purpose, width, height) => {
    const original = await photo().jpeg().toBuffer();
    expect(original.includes(owner)).toBe(true);
    // Some phones hang a short film on their photos.
    const withFilm = Buffer.concat([original, Buffer.from('ftypmp42 what was said')]);
    const copy = (await copyPictureForOthers(withFilm, { name: 'sea.jpg', purpose }))!;
    const { exif, icc, orientation, ...seen } = await sharp(copy.bytes).metadata();
    expect(seen).toMatchObject({ format: 'jpeg', width, height });
    expect([exif, icc, orientation]).toEqual([undefined, undefined, undefined]);
    expect(Buffer.from(copy.bytes).includes('ftyp')).toBe(false);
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

it('says which picture is damaged, and leaves other files to others', async () => {
  const half = (await photo().png().toBuffer()).subarray(0, 3_000);
  await expect(copyPictureForOthers(half, { name: 'half.png', purpose: 'web' })).rejects.toThrow('half.png is damaged');
  expect(await copyPictureForOthers(Buffer.from('a boat'), { name: 'a.txt', purpose: 'web' })).toBeUndefined();
});
