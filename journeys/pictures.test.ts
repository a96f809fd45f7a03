/*
 * Crops, splits and enlarges one generated picture, and kills the host process during the split
 * and during the enlargement. After each kill the application starts again and has to bring the
 * work to its end without losing or doubling a result. The checks compare the sizes of the files
 * in the output folder, then the cards and connections on the canvas, so later counts build on the
 * earlier steps.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { openApplication } from './open-application.js';
import { User } from './user.js';

/**
 * The odd width shows how a split treats the spare pixel: 1001 becomes 500 and 501, while 600
 * becomes twice 300.
 */
const size = { width: 1_001, height: 600 };
const arrives = { timeout: 60_000 };

test('a picture is cropped, split and enlarged at its card, also when the application dies meanwhile', async () => {
  const application = await openApplication();
  const user = new User(application);
  await user.press('auth.signIn');
  const folder = await user.createProject('Film');
  const boat = join(application.home, 'boat.png');
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  await sharp({ create: { ...size, channels: 3, background: '#000', noise } }).toFile(boat);
  application.willChoose(boat);
  await user.press('vevavi.importNode');

  // Reads the sizes from the files themselves and sorts them, so that the expectations depend
  // neither on file names nor on the order of the directory.
  const made = async () => {
    const names = readdirSync(join(folder, 'outputs', 'images'));
    const pictures = await Promise.all(names.map((name) => sharp(join(folder, 'outputs', 'images', name)).metadata()));
    return pictures.map(({ width, height }) => `${width} × ${height}`).sort();
  };
  await user.startImageTool('boat', 'imageTools.tab.crop');
  await user.page.getByLabel(user.reads('imageTools.cropWidth')).fill('333');
  await user.press('imageTools.submit');
  // With the focus still at the boat, the space bar would select that again instead of moving the view.
  await user.page.locator('.react-flow__node.selected:focus', { hasText: 'Crop' }).waitFor(arrives);
  await user.cards('Crop').locator('img').waitFor(arrives);
  expect(await made()).toEqual(['333 × 600']);

  await user.startImageTool('boat', 'imageTools.tab.split');
  await user.press('imageTools.submit');
  // The crop is already there, so more than one file means that the split has begun to write. The
  // short interval of 10 ms lets the kill follow closely.
  await expect.poll(async () => (await made()).length, { interval: 10, ...arrives }).toBeGreaterThan(1);
  await application.kill('host');
  await application.start();
  await user.openProject('Film');
  // One crop and exactly four pieces: a piece written before the kill must not appear twice.
  await expect.poll(made, arrives).toEqual(['333 × 600', '500 × 300', '500 × 300', '501 × 300', '501 × 300']);
  // One for the crop and one for each of the four pieces.
  await expect.poll(() => user.connections().count()).toBe(5);

  await user.startImageTool('boat', 'vevavi.nodeTools.upscale');
  await user.page.getByLabel(user.reads('imageTools.upscaleTargets')).selectOption('4096');
  await user.press('imageTools.submit');
  // The stop button shows that the run is under way; five files after the kill show that it had
  // not yet delivered.
  await user.button('agent.run.stop').waitFor();
  await application.kill('host');
  expect(await made()).toHaveLength(5);
  await application.start();
  await user.openProject('Film');
  await user.cards('resized').locator('img').waitFor(arrives);
  // The longer side becomes 4096, and 600 × 4096 / 1001 is about 2455.1, hence 2455.
  expect(await made()).toContain('4096 × 2455');

  // The card shows small copies of it, as sharp as the view needs them.
  const shown = user.cards('resized').locator('.asset-tile img');
  // naturalWidth tells the width of the loaded copy, whatever size the card has on the screen.
  const widths = () => shown.evaluateAll((all) => (all as HTMLImageElement[]).map(({ naturalWidth }) => naturalWidth));
  await user.showAll();
  await expect.poll(widths).toEqual([250]);
  await user.cards('resized').hover();
  await user.page.keyboard.down('Control');
  await user.page.mouse.wheel(0, -1_000);
  await user.page.keyboard.up('Control');
  // Zooming in adds a sharper copy beside the first one, which stays in the card.
  await expect.poll(widths).toEqual([250, 750]);
  // The boat, its crop, four pieces and the enlarged picture.
  expect(await user.cards().count()).toBe(7);
  expect(application.readTroubles()).toEqual([]);
});
