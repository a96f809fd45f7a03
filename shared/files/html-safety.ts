import { hasEventAttribute } from './event-attribute.js';

const contains = (pattern: RegExp) => (html: string) => pattern.test(html);

/**
 * What a self-contained, inert document may not contain; the first match names the reason.
 *
 * These are text searches, not a parse, so that every stored document is judged alike. Documents reach 48 MiB and are
 * hostile at worst: no pattern has two neighbouring runs that can share the same white space, or it would take hours.
 */
const rules: readonly (readonly [label: string, breaks: (html: string) => boolean])[] = [
  ['script', contains(/<\s*script\b/i)],
  ['executable or nested content', contains(/<\s*(?:iframe|object|embed|form|base)\b/i)],
  // Never reads past the next "<meta", which would find the same: otherwise each of them would read to the end.
  ['page redirects', contains(/<\s*meta(?:(?!<\s*meta)[^>])*?http-equiv\s*=\s*["']?refresh/i)],
  ['external styles or resources', contains(/<\s*link\b/i)],
  ['inline events', hasEventAttribute],
  ['script URLs', contains(/\b(?:javascript|vbscript)\s*:/i)],
  ['external HTTP resources', contains(/\bhttps?:\/\//i)],
  ['local or application-protocol resources', contains(/\b(?:file|ambrel-asset)\s*:/i)],
  ['external CSS imports', contains(/(?<!\w)@import\b/i)],
  ['CSS expressions', contains(/\bexpression\s*\(/i)],
  ['external CSS resources', contains(/url\s*\(\s*(?:["']\s*)?(?:https?:|\/\/|file:|ambrel-asset:)/i)],
];

const externalAddress =
  /\b(?:src|srcset|href|poster|action|formaction)\s*=\s*(?:["']\s*(?:https?:|\/\/|file:|ambrel-asset:|mailto:|tel:)|\/\/)/i;

/** Raises unless the document runs nothing, leads nowhere and loads nothing from outside. */
export function assertSafeHtml(html: string): void {
  for (const [label, breaks] of rules) {
    if (breaks(html)) throw new Error(`HTML contains disallowed ${label}`);
  }
  if (externalAddress.test(html)) {
    throw new Error('HTML must not load external addresses; use Vevavi Asset placeholders or data URIs');
  }
}
