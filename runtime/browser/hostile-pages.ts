/**
 * Builds small HTML documents, keyed by path, that the test serves as one site. The body stands
 * before the script, so that `document.body` and its elements exist when the script runs, and the
 * `data:,` icon spares the site a request for one. The endless loops begin after 300 ms: opening
 * can succeed first, and the test's 600 ms wait reaches into them. Sizes are meant to hurt: 'Text
 * ' 20,000,000 times is 100 million characters. In '/changing' the link to `#pay` fires
 * `hashchange`, which renames the button while its `innerText` still says 'Send'.
 */
const page = (script: string, body = '<p>Welcome') =>
  `<!doctype html><title>Shop</title><link rel="icon" href="data:,">${body}<script>${script}</script>`;

/** For tests: pages that try to hold up or to deceive whoever reads them. */
export const hostilePages = {
  '/long-address': page(`
    const names = Array.from({ length: 20_000 }, (_, at) => 'key-' + at).join('&');
    history.replaceState(null, '', '?' + names);
    fetch('http://shop.example:1/?' + names).catch(() => {});`),
  '/own-functions': page(
    `const flood = 'Lie '.repeat(25_000_000);
    JSON.stringify = () => flood;
    String.prototype.slice = String.prototype.replace = () => flood;
    for (const [type, name] of [[HTMLElement, 'innerText'], [Node, 'textContent'], [Document, 'title']]) {
      Object.defineProperty(type.prototype, name, { get: () => flood, set() {} });
    }`,
    // A document and its forms show such elements in the place of their own members.
    `<p>Welcome<img name="createElement"><img name="title"><img name="getElementById">
    <form><input name="localName"><input name="childNodes"><input name="getAttribute"></form>`,
  ),
  '/windows': page(`setInterval(() => window.open('/windows'), 20)`),
  '/alerts': page(`setTimeout(() => { for (;;) alert('Stay'); }, 300)`),
  '/endless': page(`setTimeout(() => { for (;;); }, 300)`),
  '/noise': page(`
    const flood = 'Noise '.repeat(5_000_000);
    setInterval(() => { console.error(flood); setTimeout(() => { throw new Error(flood); }); }, 50);`),
  '/long-text': page(`document.body.append('Text '.repeat(20_000_000))`),
  '/changing': page(
    `JSON.stringify = () => 'same';
    Object.defineProperty(HTMLElement.prototype, 'innerText', { get: () => 'Send' });
    onhashchange = () => { document.querySelector('button').firstChild.data = 'Pay 999'; };`,
    '<form><button>Send</button></form><a href="#pay">Terms</a>',
  ),
} as const;
