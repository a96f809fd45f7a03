import { HTML_RENDER_VIEWPORT } from '../../shared/contracts/html-render-contract.js';
import type { HtmlRenderResult } from '../../shared/contracts/runtime-messages.js';

/** The highest counts that a page may report at all. */
const maxCounts = {
  documentWidth: 100_000,
  documentHeight: 100_000,
  bodyTextCharacters: 500_000,
  elementCount: 10_000,
  imageCount: 100,
  incompleteImageCount: 100,
};

export type HtmlLayout = Pick<HtmlRenderResult, keyof typeof maxCounts | 'horizontalOverflow'>;
export type HtmlTrouble = Pick<HtmlRenderResult, 'blockedRequestCount' | 'consoleErrorCount' | 'rendererCrashed'>;

/** Runs in the page, where nothing of this module exists. */
export async function waitUntilPainted(): Promise<void> {
  await document.fonts?.ready;
  for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame);
}

/** Runs in the page, too. */
export function measureLayout(): HtmlLayout {
  const { documentElement: root, body, images } = document;
  const scrollWidth = Math.max(root?.scrollWidth ?? 0, body?.scrollWidth ?? 0);
  const scrollHeight = Math.max(root?.scrollHeight ?? 0, body?.scrollHeight ?? 0);
  return {
    documentWidth: Math.ceil(scrollWidth),
    documentHeight: Math.ceil(scrollHeight),
    // biome-ignore lint/performance/useDomNodeTextContent: only text that can be seen counts.
    bodyTextCharacters: (body?.innerText ?? '').replace(/\s+/g, ' ').trim().length,
    elementCount: document.querySelectorAll('*').length,
    imageCount: images.length,
    incompleteImageCount: [...images].filter((image) => !image.complete || image.naturalWidth < 1).length,
    horizontalOverflow: scrollWidth > innerWidth + 1,
  };
}

/** The page is the agent's, so it may answer anything. */
export function parseMetrics(value: unknown): HtmlLayout {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('HTML browser returned no structured layout evidence');
  }
  const metrics = value as Record<string, unknown>;
  const { horizontalOverflow } = metrics;
  if (typeof horizontalOverflow !== 'boolean') throw new Error('HTML browser overflow evidence is invalid');
  const counts = Object.entries(maxCounts).map(([name, max]) => {
    const count = metrics[name];
    if (!Number.isSafeInteger(count) || (count as number) < 0 || (count as number) > max) {
      throw new Error('HTML browser layout evidence is invalid');
    }
    return [name, count];
  });
  return { ...Object.fromEntries(counts), horizontalOverflow };
}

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
