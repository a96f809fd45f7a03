import { execFileSync, spawnSync } from 'node:child_process';
import { statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { temporaryFolder } from '../platform/temporary-folder.js';

const run = (program: string, ...args: string[]) =>
  execFileSync(process.execPath, [resolve('tools/media-programs', `${program}.mjs`), ...args], { encoding: 'utf8' });

const waves = Buffer.from(Array.from({ length: 300 * 200 * 3 }, (_, at) => Math.round(128 + 120 * Math.sin(at / 97))));
const picture = () => sharp(waves, { raw: { width: 300, height: 200, channels: 3 } });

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
  run('oxipng', '-o', '4', '--strip', 'safe', '--out', target, source);
  expect(statSync(target).size).toBeLessThan(statSync(source).size);
  const pixels = await Promise.all([source, target].map((path) => sharp(path).raw().toBuffer()));
  expect(pixels[0]!.equals(pixels[1]!)).toBe(true);
  expect((await sharp(target).metadata()).exif).toBeUndefined();
});

it('carries out the steps in their order', async () => {
  const folder = temporaryFolder();
  const [source, target] = [join(folder, 'in.png'), join(folder, 'out.jpg')];
  await picture().toFile(source);
  run('image-tool', source, target, '--rotate', '90', '--crop', '200x200+0+0', '--resize', '50x', '--pad', '5');
  expect(JSON.parse(run('image-tool', 'info', target))).toMatchObject({ format: 'jpeg', width: 60, height: 60 });
  const failed = spawnSync(process.execPath, ['tools/media-programs/image-tool.mjs', source, target, '--bend', '3']);
  expect([failed.status, failed.stderr.toString()]).toEqual([1, expect.stringContaining('--bend is unknown')]);
});
