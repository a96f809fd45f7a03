import { type DefaultTreeAdapterTypes, parse } from 'parse5';

type Element = DefaultTreeAdapterTypes.Element;

const policy = [
  "default-src 'none'",
  'img-src data:',
  'media-src data:',
  'font-src data:',
  "style-src 'unsafe-inline'",
  "connect-src 'none'",
  "frame-src 'none'",
  "object-src 'none'",
  "form-action 'none'",
  "base-uri 'none'",
].join('; ');

/** A whole document whose head begins with a policy that lets it load nothing from outside. */
export function secureHtmlDocument(source: string, title: string): string {
  const html = source.trim();
  const head = [
    '<meta charset="utf-8">',
    '<meta name="viewport" content="width=device-width,initial-scale=1">',
    `<meta http-equiv="Content-Security-Policy" content="${policy}">`,
    `<title>${escapeText(title)}</title>`,
  ].join('');
  // Where a browser would find the tags. A search in the text could put the policy into a comment, where it says nothing.
  const root = childNamed(parse(html, { sourceCodeLocationInfo: true }), 'html');
  const rootTag = root?.sourceCodeLocation?.startTag;
  if (!root || !rootTag) return `<!doctype html><html lang="zh-CN"><head>${head}</head><body>${html}</body></html>`;
  const headTag = childNamed(root, 'head')?.sourceCodeLocation?.startTag;
  const doctype = /^<!doctype html/i.test(html) ? '' : '<!doctype html>';
  const insertion = headTag ? head : `<head>${head}</head>`;
  const { endOffset } = headTag ?? rootTag;
  return doctype + html.slice(0, endOffset) + insertion + html.slice(endOffset);
}

function childNamed({ childNodes }: DefaultTreeAdapterTypes.ParentNode, name: string): Element | undefined {
  return childNodes.find((node): node is Element => node.nodeName === name);
}

/** A brace among them, or a title could look like a picture that is still to be put in. */
const escapes: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
  '{': '&#123;',
};

function escapeText(text: string): string {
  return text.replace(/[&<>"'{]/g, (character) => escapes[character]!);
}
