/*
 * Sends a small fixed page through the HTML render broker and logs the facts of the result. The
 * same bytes are hashed and rendered, and the picture is written only if a capture path is given.
 * The check fails by rejection, when the rendering or the writing does.
 */
import { sha256Hex } from '../../platform/sha256-hex.js';
import type { HtmlRenderBroker } from '../previews/html-render-broker.js';
import { writePicture } from './write-picture.js';

/**
 * Derived from a constant text, so each run uses the same id.
 */
const verificationId = sha256Hex('ambrel.self-check.html-render.v1');

/**
 * The page carries its styles inline and its policy forbids all other sources, so drawing it needs
 * no network.
 */
const html = Buffer.from(`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
    <title>Ambrel HTML Render Verification</title>
    <style>
      body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #f5f3ee; font: 600 40px sans-serif; }
      p { padding: 64px 80px; border-radius: 24px; background: #3b5bdb; color: #fff; }
    </style>
  </head>
  <body><p>Ambrel HTML Render Verification</p></body>
</html>
`);

/** Has a page drawn as the agent's pages are. Its picture lies beside that of the window. */
export async function checkHtmlRender(broker: HtmlRenderBroker, capturePath?: string): Promise<void> {
  const result = await broker.render({ verificationId, contentHash: sha256Hex(html), html });
  // Without a path the page is still rendered, and a rejection still counts.
  if (capturePath) {
    const path = `${capturePath}.html-render.png`;
    await writePicture(path, result.screenshot);
    console.log(`[Diagnostics] HTML render captured ${path}`);
  }
  // Picked one by one so that the bytes of the screenshot stay out of the log line.
  const { renderer, engineVersion, viewport, screenshotHash, screenshotWidth, screenshotHeight } = result;
  const { documentWidth, documentHeight, bodyTextCharacters, blockedRequestCount, consoleErrorCount } = result;
  const { rendererCrashed, horizontalOverflow } = result;
  const facts = {
    renderer,
    engineVersion,
    viewport,
    screenshotHash,
    screenshotWidth,
    screenshotHeight,
    documentWidth,
    documentHeight,
    bodyTextCharacters,
    blockedRequestCount,
    consoleErrorCount,
    rendererCrashed,
    horizontalOverflow,
  };
  console.log(`[Diagnostics] HTML render verified ${JSON.stringify(facts)}`);
}
