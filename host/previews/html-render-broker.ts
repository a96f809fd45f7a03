/*
 * Draws an HTML page in an offscreen browser view and returns a screenshot with its measurements.
 * Calls to render form a queue; when its turn comes, a page is validated, gets a view with a
 * partition and address of its own, and is loaded, measured, judged and captured, in this order.
 * Counts of blocked requests, console errors and crashes gather in one object that the view's
 * callbacks change along the way. One abort signal runs through all the steps.
 */
import { randomUUID } from 'node:crypto';
import type { OffscreenView, OffscreenViews } from '../../packages/desktop-shell/index.js';
import { sha256Hex } from '../../platform/sha256-hex.js';
import { withinTimeLimit } from '../../platform/within-time-limit.js';
import { type HtmlTrouble, isCompletePage } from '../../shared/contracts/html-page-layout.js';
import {
  HTML_CARD_WIDTH,
  HTML_RENDER_MAX_SCREENSHOT_BYTES,
  HTML_RENDER_TIMEOUT_MS,
  HTML_RENDER_VIEWPORT,
  HTML_RENDERER_ID,
} from '../../shared/contracts/html-render-contract.js';
import { resourceOrigins } from '../../shared/contracts/resource-origins.js';
import type { HtmlRenderResult } from '../../shared/contracts/runtime-messages.js';
import { measureLayout, parseMetrics, waitUntilPainted } from './html-layout.js';
import { HtmlRenderError } from './html-render-error.js';
import { assertHtmlRenderInput, type HtmlRenderInput } from './html-render-input.js';

import { withoutLinks } from './without-links.js';

export type { HtmlRenderInput } from './html-render-input.js';

/**
 * Also the key into resourceOrigins, so both have to change together.
 */
export const HTML_RENDER_SCHEME = 'ambrel-html-verify';

/**
 * Sent as a header and enforced in addition to any policy that the page brings itself. Pages for
 * cards may bring none, so for them this is the only one.
 */
const HTML_RENDER_CSP = [
  "default-src 'none'",
  'img-src data:',
  'media-src data: blob:',
  'font-src data:',
  "style-src 'unsafe-inline'",
  "script-src 'none'",
  "connect-src 'none'",
  "frame-src 'none'",
  "object-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
].join('; ');

/** Shows the agent's pages to a real browser, one at a time, where they can reach nothing but themselves. */
export class HtmlRenderBroker {
  readonly #dependencies: { offscreen: OffscreenViews; isReady(): boolean };
  /**
   * The end of the queue. It settles when the latest page is done and never rejects.
   */
  #last: Promise<unknown> = Promise.resolve();

  constructor(dependencies: { offscreen: OffscreenViews; isReady(): boolean }) {
    this.#dependencies = dependencies;
  }

  /** The time limit includes waiting for earlier pages. */
  async render(input: HtmlRenderInput): Promise<HtmlRenderResult> {
    const limit = { ms: HTML_RENDER_TIMEOUT_MS, what: 'HTML browser rendering', signal: input.signal };
    return withinTimeLimit(limit, (signal) => {
      // Starts only after the page before it has settled. Without the catch below, one failed page
      // would fail all that come after it.
      const rendered = this.#last.then(() => this.#renderAlone(input, signal));
      // Whoever gives up is told at once, but the next page waits until nothing is left of this one.
      this.#last = rendered.catch(() => {});
      return abortable(rendered, signal);
    });
  }

  async #renderAlone(input: HtmlRenderInput, signal: AbortSignal): Promise<HtmlRenderResult> {
    // A page given up while it waited ends here, before a view is opened for it.
    if (signal.aborted) throw abortError(signal);
    if (!this.#dependencies.isReady()) throw new HtmlRenderError('HTML browser rendering service is not ready');
    assertHtmlRenderInput(input);

    // Shared with the callbacks below, which go on counting until the result is put together.
    const trouble: HtmlTrouble = { blockedRequestCount: 0, consoleErrorCount: 0, rendererCrashed: false };
    // A fresh host name and partition for each page, so no two pages share an address or storage.
    const token = randomUUID();
    const documentUrl = `${HTML_RENDER_SCHEME}://${token}/index.html`;
    // A card changes only the width; the height stays that of the normal viewport.
    const viewport = { ...HTML_RENDER_VIEWPORT, ...(input.asOnCard && { width: HTML_CARD_WIDTH }) };
    const view = await this.#dependencies.offscreen.create({
      partition: `ambrel-html-verifier-${token}`,
      ...viewport,
      backgroundColor: '#ffffff',
      scheme: { scheme: HTML_RENDER_SCHEME, origin: resourceOrigins[HTML_RENDER_SCHEME], fetchable: false },
      // Only a GET for exactly the page's own address passes. Everything else is refused and
      // counted, and the count later helps decide whether the page is complete.
      allowRequest({ method, url }) {
        const isDocument = method === 'GET' && url === documentUrl;
        if (!isDocument) trouble.blockedRequestCount += 1;
        return isDocument;
      },
      // Need not look at the request, since only the one for the document gets through.
      respond: async () => documentResponse(input.html),
    });
    const destroy = () => view.destroy();
    // Giving up destroys the view at once instead of letting the page run on.
    signal.addEventListener('abort', destroy);
    try {
      const seen = await this.#inspect(view, documentUrl, { trouble, mayBeIncomplete: input.asOnCard }, signal);
      return { ...seen, viewport };
    } finally {
      signal.removeEventListener('abort', destroy);
      // Its storage was private and never on disk; a failure here must not hide the result.
      await view.clearData().catch(() => {});
    }
  }

  async #inspect(
    view: OffscreenView,
    documentUrl: string,
    { trouble, mayBeIncomplete }: { trouble: HtmlTrouble; mayBeIncomplete?: boolean },
    signal: AbortSignal,
  ): Promise<Omit<HtmlRenderResult, 'viewport'>> {
    // Both listeners must be in place before the page loads, or early errors would be missed.
    view.on('console', ({ level }) => {
      if (level === 'error') trouble.consoleErrorCount += 1;
    });
    view.on('process-gone', () => {
      trouble.rendererCrashed = true;
    });
    await abortable(view.load(documentUrl), signal);
    // The function is turned into its source text and called inside the page, so it cannot see
    // anything of this module.
    await abortable(view.run(`(${waitUntilPainted})()`), signal);
    const layout = parseMetrics(await abortable(view.run(`(${measureLayout})()`), signal));
    // A page for a card may be incomplete, but its measurements and its screenshot are still
    // checked.
    if (!mayBeIncomplete && !isCompletePage(layout, trouble)) {
      throw new HtmlRenderError(
        'HTML browser rendering did not produce a complete visible page without external requests',
      );
    }
    const { png, width, height } = await abortable(view.capture(), signal);
    if (png.length === 0 || png.length > HTML_RENDER_MAX_SCREENSHOT_BYTES) {
      throw new HtmlRenderError('HTML browser screenshot size is invalid');
    }
    // The counts are copied only now, so trouble during the capture is included.
    return {
      renderer: HTML_RENDERER_ID,
      engineVersion: this.#dependencies.offscreen.engineVersion ?? 'unknown',
      screenshot: png,
      screenshotHash: sha256Hex(png),
      screenshotWidth: width,
      screenshotHeight: height,
      ...layout,
      ...trouble,
    };
  }
}

function documentResponse(html: Uint8Array): Response {
  // The length header is taken from the original page, so withoutLinks must not change the number
  // of bytes.
  return new Response(withoutLinks(html).slice(), {
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      // Lets the shell hand a page with many pictures over in one piece.
      'Content-Length': String(html.length),
      'Content-Security-Policy': HTML_RENDER_CSP,
      'Cache-Control': 'private, no-store',
      'Cross-Origin-Resource-Policy': 'same-origin',
      'X-Content-Type-Options': 'nosniff',
    },
  });
}

/** The result, unless the signal aborts first. The work itself goes on; whoever began it has to end it. */
async function abortable<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  let onAbort = () => {};
  const aborted = new Promise<never>((_, reject) => {
    onAbort = () => reject(abortError(signal));
    signal.addEventListener('abort', onAbort);
    // A signal that has already aborted fires no further event, so the rejection has to be made by
    // hand.
    if (signal.aborted) onAbort();
  });
  try {
    // With both already settled, the first in the list wins, so an abort goes before a result. The
    // race also handles a later failure of the work, which would otherwise be reported as
    // unhandled.
    return await Promise.race([aborted, work]);
  } finally {
    // The same signal serves several steps in turn, and without this their listeners would pile up
    // on it.
    signal.removeEventListener('abort', onAbort);
  }
}

function abortError({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new HtmlRenderError('HTML browser rendering was cancelled');
}
