/*
 * Decides from the measurements of a rendered HTML document whether it shows as a whole page. The
 * keys of the table of counts pick the layout fields out of `HtmlRenderResult`, and the test then
 * holds size, elements and images to stricter limits than the table does.
 */
import { HTML_RENDER_VIEWPORT } from './html-render-contract.js';
import type { HtmlRenderResult } from './runtime-messages.js';
import { wholeNumber } from './value-tests.js';

/** The highest counts that a page may report at all. */
export const htmlLayoutMaxCounts = {
  documentWidth: 100_000,
  documentHeight: 100_000,
  pageWidth: 100_000,
  pageHeight: 100_000,
  contentHeight: 100_000,
  bodyTextCharacters: 500_000,
  elementCount: 10_000,
  imageCount: 100,
  incompleteImageCount: 100,
};

export type HtmlLayout = Pick<HtmlRenderResult, keyof typeof htmlLayoutMaxCounts | 'horizontalOverflow'>;
export type HtmlTrouble = Pick<HtmlRenderResult, 'blockedRequestCount' | 'consoleErrorCount' | 'rendererCrashed'>;

/** Whether a person would see a whole page. */
export function isCompletePage(layout: HtmlLayout, trouble: HtmlTrouble): boolean {
  // A document 1441 wide still passes, one pixel over the viewport's 1440, and 1442 fails. A page
  // without text needs an image: 0 characters and 1 image add up to more than 0.
  const { documentWidth, documentHeight, elementCount, imageCount } = layout;
  return (
    wholeNumber(1, HTML_RENDER_VIEWPORT.width + 1)(documentWidth) &&
    wholeNumber(1, 50_000)(documentHeight) &&
    wholeNumber(3, 5_000)(elementCount) &&
    imageCount <= 12 &&
    layout.incompleteImageCount === 0 &&
    !layout.horizontalOverflow &&
    layout.bodyTextCharacters + imageCount > 0 &&
    trouble.blockedRequestCount + trouble.consoleErrorCount === 0 &&
    !trouble.rendererCrashed
  );
}
