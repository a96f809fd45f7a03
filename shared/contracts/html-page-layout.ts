import { HTML_RENDER_VIEWPORT } from './html-render-contract.js';
import type { HtmlRenderResult } from './runtime-messages.js';

/** The highest counts that a page may report at all. */
export const htmlLayoutMaxCounts = {
  documentWidth: 100_000,
  documentHeight: 100_000,
  bodyTextCharacters: 500_000,
  elementCount: 10_000,
  imageCount: 100,
  incompleteImageCount: 100,
};

export type HtmlLayout = Pick<HtmlRenderResult, keyof typeof htmlLayoutMaxCounts | 'horizontalOverflow'>;
export type HtmlTrouble = Pick<HtmlRenderResult, 'blockedRequestCount' | 'consoleErrorCount' | 'rendererCrashed'>;

/** Whether a person would see a whole page. */
export function isCompletePage(layout: HtmlLayout, trouble: HtmlTrouble): boolean {
  const { documentWidth, documentHeight, elementCount, imageCount } = layout;
  return (
    isWithin(documentWidth, 1, HTML_RENDER_VIEWPORT.width + 1) &&
    isWithin(documentHeight, 1, 50_000) &&
    isWithin(elementCount, 3, 5_000) &&
    imageCount <= 12 &&
    layout.incompleteImageCount === 0 &&
    !layout.horizontalOverflow &&
    layout.bodyTextCharacters + imageCount > 0 &&
    trouble.blockedRequestCount + trouble.consoleErrorCount === 0 &&
    !trouble.rendererCrashed
  );
}

function isWithin(value: number, least: number, most: number): boolean {
  return least <= value && value <= most;
}
