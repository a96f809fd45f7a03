/*
 * Paints a mask with real pointer input in a browser and checks both the pixels on the canvas and
 * the picture that is handed over for import. The helpers open the dialog, draw a stroke and read
 * one pixel, with places given as fractions so that they hold at any displayed size. The test is
 * one long sequence: each step builds on the strokes and the text left by those before it.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PreviewBrowser } from '../../testing/preview-browser.js';

// Only a real browser can paint.

const browser = new PreviewBrowser();
// Starting a browser can take longer than the usual limit of a hook.
beforeAll(() => browser.start(), 60_000);
afterAll(() => browser.close());

async function openMask(page: Page): Promise<void> {
  const card = page.locator('.react-flow__node', { hasText: 'Morning window' }).last();
  // The event is sent to the card itself, so nothing lying over it can catch the click. It has to
  // bubble to reach handlers further up.
  await card.evaluate((element) => {
    const event = { bubbles: true, cancelable: true, clientX: 400, clientY: 200 };
    element.dispatchEvent(new MouseEvent('contextmenu', event));
  });
  await page.getByRole('menuitem', { name: 'Mask editing' }).click();
}

/** Along these places, in fractions of the picture. */
async function paint(page: Page, ...places: [x: number, y: number][]): Promise<void> {
  // Asked anew for each stroke, since mouse positions count in window pixels.
  const { x, y, width, height } = (await page.getByLabel('Mask drawing area').boundingBox())!;
  const [first, ...others] = places.map(([right, down]) => [x + width * right, y + height * down] as const);
  await page.mouse.move(...first!);
  await page.mouse.down();
  // Moves in between make a line of several points. With a single place there is no move, and the
  // press alone leaves a dot.
  for (const place of others) await page.mouse.move(...place, { steps: 4 });
  await page.mouse.up();
}

/** How much of the picture lies under paint there: 0 or 255. */
const paintAt = (page: Page, ...place: [x: number, y: number]) =>
  page.getByLabel('Mask drawing area').evaluate((canvas, [x, y]) => {
    // The size of the drawing surface, not the displayed one, because `getImageData` counts in its
    // pixels.
    const { width, height } = canvas as HTMLCanvasElement;
    const surface = (canvas as HTMLCanvasElement).getContext('2d')!;
    // The fourth value is the opacity: the paint is opaque, and the eraser takes it away entirely.
    return surface.getImageData(x * width, y * height, 1, 1).data[3];
  }, place);

test('what was painted becomes a mask of the size of the picture: black may change, white must stay', async () => {
  const page = await browser.openCanvas('vevavi');
  await openMask(page);
  await page.evaluate(() => {
    // Keeps what would be imported on the window, where the test reads it later, and answers null
    // so that the import counts as failed.
    window.preview!.answer('importGeneratedImage', async (_session, name, mask) => {
      Object.assign(window, { imported: { name, mask } });
      return null;
    });
  });
  // The missing text is reported first, and the missing paint only once there is a text.
  await page.getByRole('button', { name: 'Start' }).click();
  await page.getByText('Describe what should change in the masked area.').waitFor();
  await page.getByLabel('What should change').fill('Put a cup here');
  await page.getByRole('button', { name: 'Start' }).click();
  const nothingPainted = page.getByText('First paint over the part of the picture that should change.');
  await nothingPainted.waitFor();

  await paint(page, [0.4, 0.5], [0.6, 0.5]);
  await nothingPainted.waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Eraser' }).click();
  // The same path again with the eraser: strokes exist now, but they leave nothing black, so the
  // dialog must still ask for paint.
  await paint(page, [0.4, 0.5], [0.6, 0.5]);
  await page.getByRole('button', { name: 'Start' }).click();
  await nothingPainted.waitFor();
  await page.getByRole('button', { name: 'Clear' }).click();
  await page.getByRole('button', { name: 'Brush' }).click();

  await paint(page, [0.2, 0.5], [0.8, 0.5]);
  await paint(page, [0.5, 0.9]);
  // Takes back the dot alone; the line before it stays.
  await page.keyboard.press('Control+z');
  expect(await paintAt(page, 0.5, 0.9)).toBe(0);
  expect(await paintAt(page, 0.3, 0.5)).toBe(255);
  await page.getByRole('button', { name: 'Redo the stroke' }).click();
  expect(await paintAt(page, 0.5, 0.9)).toBe(255);
  await page.getByRole('button', { name: 'Eraser' }).click();
  // A dot of the eraser in the middle of the line, which must turn white again in the mask.
  await paint(page, [0.5, 0.5]);
  expect(await paintAt(page, 0.5, 0.5)).toBe(0);

  await page.getByRole('button', { name: 'Start' }).click();
  await page.getByText('Importing the mask asset failed').waitFor();
  const mask = await page.evaluate(async () => {
    const { imported } = window as unknown as { imported: { name: string; mask: string } };
    const image = new Image();
    image.src = imported.mask;
    await image.decode();
    const { naturalWidth: width, naturalHeight: height } = image;
    const surface = new OffscreenCanvas(width, height).getContext('2d')!;
    surface.drawImage(image, 0, 0);
    const shade = (x: number, y: number) => [...surface.getImageData(x * width, y * height, 1, 1).data].join();
    // In this order: on the line, on the dot that was redone, where the eraser was, and where
    // nothing was ever painted.
    const shades = [shade(0.3, 0.5), shade(0.5, 0.9), shade(0.5, 0.5), shade(0.5, 0.2)];
    return { name: imported.name, width, height, shades };
  });
  const [black, white] = ['0,0,0,255', '255,255,255,255'];
  expect(mask).toEqual({ name: 'morning-mask.png', width: 1440, height: 960, shades: [black, black, white, white] });
  // The failure has cost nothing, and closing the dialog does not either.
  await page.keyboard.press('Escape');
  await openMask(page);
  // The strokes and the text are still there after the dialog was closed and opened again.
  expect(await paintAt(page, 0.3, 0.5)).toBe(255);
  expect(await page.getByLabel('What should change').inputValue()).toBe('Put a cup here');
  await page.close();
});
