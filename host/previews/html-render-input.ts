/*
 * Decides whether a page may be rendered at all, and throws an HtmlRenderError for the first rule
 * it checks itself that is broken. The cheap checks of form and size come before the hash, and the
 * text is decoded only once the bytes are known to be the announced ones.
 */
import { sha256Hex } from '../../platform/sha256-hex.js';
import { HTML_RENDER_MAX_BYTES, HTML_RENDER_MIN_BYTES } from '../../shared/contracts/html-render-contract.js';
import { assertSafeHtml } from '../../shared/files/html-safety.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import { HtmlRenderError } from './html-render-error.js';

export interface HtmlRenderInput {
  verificationId: string;
  /**
   * Must be the SHA-256 of exactly the bytes in html.
   */
  contentHash: string;
  html: Uint8Array;
  /**
   * Spares the page the script and policy checks; identity, size, hash and NUL bytes are still
   * checked.
   */
  asOnCard?: true;
  signal?: AbortSignal;
}

export function assertHtmlRenderInput({ verificationId, contentHash, html, asOnCard }: HtmlRenderInput): void {
  if (![verificationId, contentHash].every(isSha256)) {
    throw new HtmlRenderError('HTML browser rendering identity is invalid');
  }
  if (html.length < HTML_RENDER_MIN_BYTES || html.length > HTML_RENDER_MAX_BYTES) {
    throw new HtmlRenderError('HTML browser rendering input size is invalid');
  }
  if (sha256Hex(html) !== contentHash) throw new HtmlRenderError('HTML browser rendering content hash mismatch');
  // Malformed UTF-8 does not throw here but becomes replacement characters.
  const text = new TextDecoder().decode(html);
  if (text.includes('\0')) throw new HtmlRenderError('HTML browser rendering input contains a NUL byte');
  // A card shows any page; what it may not do is blocked.
  if (asOnCard) return;
  assertSafeHtml(text);
  if (!/content-security-policy/i.test(text))
    throw new HtmlRenderError('HTML browser rendering input is missing a CSP');
}
