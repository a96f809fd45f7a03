/*
 * Draws two screenshots with sharp and wraps each in the same fixed measurements, so that the
 * shown page and the blank one differ only in their picture and its hash. The pictures are drawn
 * when the module is loaded.
 */
import sharp, { type Sharp } from 'sharp';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import type { HtmlRenderResult } from '../../../shared/contracts/runtime-messages.js';

/** For tests: what the host says of a page that may be published, and of one that shows nothing. */
export const shownPage = await pageOf(
  sharp({ create: canvas('white') }).composite([{ input: { create: canvas('red', 2) } }]),
);
export const blankPage = await pageOf(sharp({ create: canvas('white') }));

/**
 * `part` divides both sides: 2 gives a red area of 720 by 600, a quarter of the white canvas.
 */
function canvas(background: string, part = 1) {
  return { width: 1440 / part, height: 1200 / part, channels: 3 as const, background };
}

async function pageOf(picture: Sharp): Promise<HtmlRenderResult> {
  const screenshot = await picture.png().toBuffer();
  return {
    renderer: 'desktop.webengine',
    engineVersion: '140.0.1',
    viewport: { width: 1440, height: 1200 },
    screenshot,
    screenshotHash: sha256Hex(screenshot),
    screenshotWidth: 1440,
    screenshotHeight: 1200,
    documentWidth: 1441,
    documentHeight: 1200,
    pageWidth: 794,
    pageHeight: 1123,
    contentHeight: 700,
    bodyTextCharacters: 9,
    elementCount: 9,
    imageCount: 1,
    incompleteImageCount: 0,
    blockedRequestCount: 0,
    consoleErrorCount: 0,
    rendererCrashed: false,
    horizontalOverflow: false,
  };
}
