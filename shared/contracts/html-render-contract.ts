/** Names the host's browser in the evidence of a verification. */
export const HTML_RENDERER_ID = 'desktop.webengine';

/** Limits of rendering an agent's HTML document off screen; the time includes waiting for an earlier render. */
export const HTML_RENDER_VIEWPORT: Readonly<{ width: 1440; height: 1200 }> = Object.freeze({
  width: 1440,
  height: 1200,
});

/** The width at which a card draws its page, whatever its own size. */
export const HTML_CARD_WIDTH = 1_000;

export const HTML_RENDER_MIN_BYTES = 80;
export const HTML_RENDER_MAX_BYTES = 48 * 1024 * 1024;
export const HTML_RENDER_MAX_SCREENSHOT_BYTES = 8 * 1024 * 1024;
export const HTML_RENDER_TIMEOUT_MS = 12_000;
