/*
 * Measures a rendered page and checks the answer. The first two functions are sent into the page
 * as source text, so they may use only what a browser offers and nothing imported here. The third
 * runs in the host and turns the page's untrusted answer into a layout, or throws.
 */
import { type HtmlLayout, htmlLayoutMaxCounts } from '../../shared/contracts/html-page-layout.js';
import { wholeNumber } from '../../shared/contracts/value-tests.js';
import { isRecord } from '../../shared/values/is-record.js';
import { HtmlRenderError } from './html-render-error.js';

/** Runs in the page, where nothing of this module exists. */
export async function waitUntilPainted(): Promise<void> {
  await document.fonts?.ready;
  // The first callback comes before its frame is painted; the second shows that this frame is
  // over.
  for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame);
}

/** Runs in the page, too. */
export function measureLayout(): HtmlLayout {
  const { documentElement: root, body, images } = document;
  const scrollWidth = Math.max(root?.scrollWidth ?? 0, body?.scrollWidth ?? 0);
  const scrollHeight = Math.max(root?.scrollHeight ?? 0, body?.scrollHeight ?? 0);
  const range = document.createRange();
  if (body) range.selectNodeContents(body);
  const page = range.getBoundingClientRect();
  const content: Node[] = [...document.querySelectorAll('img, svg, video, canvas')];
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  // Text that is only white space does not count as content.
  while (texts.nextNode()) if (texts.currentNode.nodeValue?.trim()) content.push(texts.currentNode);
  const lastContent = content.reduce((last, node) => {
    // A range can measure text nodes, which have no box method of their own. Hidden nodes yield an
    // empty box at 0 and so never raise the maximum.
    range.selectNode(node);
    return Math.max(last, range.getBoundingClientRect().bottom);
  }, 0);
  // A broken image also reports complete, so its natural width is checked as well. One pixel of
  // overflow is tolerated: in a window of 1440, a width of 1441 passes and 1442 does not.
  return {
    documentWidth: Math.ceil(scrollWidth),
    documentHeight: Math.ceil(scrollHeight),
    pageWidth: Math.ceil(page.width),
    pageHeight: Math.ceil(Math.max(0, page.bottom)),
    contentHeight: Math.ceil(lastContent),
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
  if (!isRecord(value)) throw new HtmlRenderError('HTML browser returned no structured layout evidence');
  const { horizontalOverflow } = value;
  if (typeof horizontalOverflow !== 'boolean') throw new HtmlRenderError('HTML browser overflow evidence is invalid');
  // Walks the known names, not those of the answer, so extra fields are dropped and a missing one
  // is refused.
  const counts = Object.entries(htmlLayoutMaxCounts).map(([name, max]) => {
    const count = value[name];
    if (!wholeNumber(0, max)(count)) throw new HtmlRenderError('HTML browser layout evidence is invalid');
    return [name, count];
  });
  return { ...Object.fromEntries(counts), horizontalOverflow };
}
