/*
 * Turns a browser's report on a page into evidence for the verification record, or throws when the
 * report or the page falls short. `htmlRenderEvidence` goes from cheap to costly: first the
 * identity of the report, then the range of its numbers, then the completeness of the page, and
 * last the pixels of the screenshot. Later steps rely on the earlier ones, since the counts have
 * to be valid numbers before completeness is judged by them.
 */
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { htmlLayoutMaxCounts, isCompletePage } from '../../../shared/contracts/html-page-layout.js';
import {
  HTML_RENDER_MAX_SCREENSHOT_BYTES,
  HTML_RENDER_VIEWPORT,
  HTML_RENDERER_ID,
} from '../../../shared/contracts/html-render-contract.js';
import { imageTransformLimits } from '../../../shared/contracts/image-transform.js';
import type { HtmlRenderResult } from '../../../shared/contracts/runtime-messages.js';
import { wholeNumber } from '../../../shared/contracts/value-tests.js';

/** The page was shown, and is not one that may be published. Every other failure says nothing of the page. */
export class HtmlRenderEvidenceError extends Error {
  override name = 'HtmlRenderEvidenceError';
}

/**
 * In bytes. Anything shorter is refused before it is hashed or decoded.
 */
const smallestScreenshot = 100;
/** The most pixels that a screen has for one point of a page, in one direction. */
const maxDensity = 3;
/** A channel that varies less holds nothing that could be seen. */
const faintestDeviation = 0.5;

/** The highest that each count may be, and its name in messages. */
const counts: readonly (readonly [member: keyof HtmlRenderResult, max: number, label: string])[] = [
  ['screenshotWidth', 10_000, 'screenshot width'],
  ['screenshotHeight', 10_000, 'screenshot height'],
  ['documentWidth', htmlLayoutMaxCounts.documentWidth, 'document width'],
  ['documentHeight', htmlLayoutMaxCounts.documentHeight, 'document height'],
  ['pageWidth', htmlLayoutMaxCounts.pageWidth, 'page width'],
  ['pageHeight', htmlLayoutMaxCounts.pageHeight, 'page height'],
  ['contentHeight', htmlLayoutMaxCounts.contentHeight, 'content height'],
  ['bodyTextCharacters', htmlLayoutMaxCounts.bodyTextCharacters, 'body text length'],
  ['elementCount', htmlLayoutMaxCounts.elementCount, 'element count'],
  ['imageCount', htmlLayoutMaxCounts.imageCount, 'image count'],
  ['incompleteImageCount', htmlLayoutMaxCounts.incompleteImageCount, 'incomplete image count'],
  ['blockedRequestCount', 10_000, 'blocked request count'],
  ['consoleErrorCount', 10_000, 'Console error count'],
];

/** What the browser saw, once it is certain that it saw a whole page. The picture itself is not kept. */
export async function htmlRenderEvidence(result: HtmlRenderResult): Promise<Record<string, unknown>> {
  assertIdentity(result);
  for (const [member, max, label] of counts) {
    // `wholeNumber` returns a test for the given range. Zero is allowed, as for a page without
    // pictures.
    if (!wholeNumber(0, max)(result[member])) {
      throw new HtmlRenderEvidenceError(`HTML browser rendering ${label} is invalid`);
    }
  }
  // Only the types are tested at this point; a value of `true` does not fail here.
  if (typeof result.horizontalOverflow !== 'boolean' || typeof result.rendererCrashed !== 'boolean') {
    throw new HtmlRenderEvidenceError('HTML browser rendering horizontal-overflow evidence is invalid');
  }
  // The report is passed for both arguments of `isCompletePage`. The screenshot is decoded only if
  // the numbers already describe a complete page.
  if (!isCompletePage(result, result) || !(await showsSomething(result))) {
    throw new HtmlRenderEvidenceError(
      'HTML did not produce a complete, visible page without external requests in the fixed browser viewport',
    );
  }
  const { screenshot, ...seen } = result;
  // `visuallyNonBlank` can be a constant, because `showsSomething` has returned true by now.
  return { ...seen, screenshotBytes: screenshot.length, visuallyNonBlank: true };
}

function assertIdentity({ renderer, engineVersion, viewport, screenshot, screenshotHash }: HtmlRenderResult): void {
  const isIdentified =
    renderer === HTML_RENDERER_ID &&
    /^\d+(?:\.\d+){1,3}$/.test(engineVersion) &&
    viewport.width === HTML_RENDER_VIEWPORT.width &&
    viewport.height === HTML_RENDER_VIEWPORT.height &&
    screenshot.length >= smallestScreenshot &&
    screenshot.length <= HTML_RENDER_MAX_SCREENSHOT_BYTES &&
    sha256Hex(screenshot) === screenshotHash;
  if (!isIdentified) throw new HtmlRenderEvidenceError('HTML browser rendering Receipt identity is invalid');
}

async function showsSomething({ screenshot, screenshotWidth, screenshotHeight }: HtmlRenderResult): Promise<boolean> {
  const { default: sharp } = await import('sharp');
  const picture = sharp(screenshot, { failOn: 'error', limitInputPixels: imageTransformLimits.maxPixels });
  const [{ format, width, height }, { channels }] = await Promise.all([picture.metadata(), picture.stats()]);
  const viewport = HTML_RENDER_VIEWPORT;
  // The real size of the PNG must equal the reported one and be the viewport at a density of 1 to
  // 3. For 1440 by 1200 that allows up to 4320 by 3600, with a ratio within 0.01 of 1.2. One
  // varying channel is enough: red on white leaves the red channel flat at 255, while green and
  // blue change.
  return (
    format === 'png' &&
    width === screenshotWidth &&
    height === screenshotHeight &&
    wholeNumber(viewport.width, viewport.width * maxDensity)(width) &&
    wholeNumber(viewport.height, viewport.height * maxDensity)(height) &&
    Math.abs(width / height - viewport.width / viewport.height) <= 0.01 &&
    channels.some(({ stdev }) => stdev > faintestDeviation)
  );
}
