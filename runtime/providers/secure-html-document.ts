import { type DefaultTreeAdapterTypes, parse } from 'parse5';

type Element = DefaultTreeAdapterTypes.Element;

/** Lets a page load nothing from outside and run nothing. */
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

export const charsetAndPolicy = `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}">`;
export const viewport = '<meta name="viewport" content="width=device-width,initial-scale=1">';

/** A whole document that stays where it is, and whose head begins with a policy that lets it load nothing from outside. */
export function secureHtmlDocument(source: string, title: string): string {
  const html = source.trim();
  const head = [
    '<meta charset="utf-8">',
    viewport,
    `<meta http-equiv="Content-Security-Policy" content="${policy}">`,
    `<title>${escapeText(title)}</title>`,
  ].join('');
  const document = parse(html, { sourceCodeLocationInfo: true, scriptingEnabled: false });
  if (hasRedirect(document)) throw new Error('HTML contains disallowed page redirects');
  // Where a browser would find the tags. A search in the text could put the policy into a comment, where it says nothing.
  const root = childNamed(document, 'html');
  const rootTag = root?.sourceCodeLocation?.startTag;
  if (!root || !rootTag) return `<!doctype html><html lang="zh-CN"><head>${head}</head><body>${html}</body></html>`;
  const headTag = childNamed(root, 'head')?.sourceCodeLocation?.startTag;
  const doctype = /^<!doctype html/i.test(html) ? '' : '<!doctype html>';
  const insertion = headTag ? head : `<head>${head}</head>`;
  const { endOffset } = headTag ?? rootTag;
  return doctype + html.slice(0, endOffset) + insertion + html.slice(endOffset);
}

/** No policy keeps a page from leading elsewhere. In the text the word could be written in many ways. */
function hasRedirect(document: DefaultTreeAdapterTypes.Document): boolean {
  const parents: DefaultTreeAdapterTypes.ParentNode[] = [document];
  for (const { childNodes } of parents) {
    for (const node of childNodes) {
      if (!('childNodes' in node)) continue;
      const redirects = node.attrs.some(({ name, value }) => name === 'http-equiv' && /refresh/i.test(value));
      if (redirects) return true;
      parents.push(node);
    }
  }
  return false;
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
