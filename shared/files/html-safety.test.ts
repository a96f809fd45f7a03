/*
 * Feeds whole documents to assertSafeHtml and looks at the error it throws, if any. The tables
 * cover refusals by a labelled rule, refusals by the address check that follows those rules,
 * harmless look-alikes, events behind confusing markup, and the time that long, repetitive input
 * takes.
 */
import { describe, expect, it } from 'vitest';
import { assertSafeHtml } from './html-safety.js';

const externalAddress = 'HTML must not load external addresses; use Vevavi Asset placeholders or data URIs';

describe('a document that is shown to the user', () => {
  // The rules run in a fixed order and the first match throws: the last document also has an event
  // and an https address, but is refused for its script.
  it.each([
    ['<SCRIPT>1</SCRIPT>', 'script'],
    ['<\n script src=x>', 'script'],
    ['<p>before</p><iframe>', 'executable or nested content'],
    ['<base target=x>', 'executable or nested content'],
    ['<meta name=a http-equiv = "Refresh" content=0>', 'page redirects'],
    ['<meta charset=utf-8><meta\nhttp-equiv=refresh>', 'page redirects'],
    ['<meta a <meta http-equiv=refresh>', 'page redirects'],
    ['<link rel=icon>', 'external styles or resources'],
    ['<img src="" onError = "x()">', 'inline events'],
    ['<svg/onload=x()>', 'inline events'],
    ['<img src=""onerror=x()>', 'inline events'],
    ["<img alt='a'\tclass=b/onerror=x()>", 'inline events'],
    ['<a href="javascript\n:x()">', 'script URLs'],
    ['<p>see http://example.test</p>', 'external HTTP resources'],
    ['<p>file :///tmp</p>', 'local or application-protocol resources'],
    ['<img src="ambrel-asset://a">', 'local or application-protocol resources'],
    ['<style>@import "a.css"</style>', 'external CSS imports'],
    ['<p style="width: expression (1)">', 'CSS expressions'],
    ['<p style="background: url( \' //a.test/b.png\')">', 'external CSS resources'],
    ['<a onclick=x() href="https://a.test"><script>', 'script'],
  ])('refuses %j and names the first reason', (html, label) => {
    // An Error object is compared by its whole message, where a string would be content with a
    // part of it.
    expect(() => assertSafeHtml(html)).toThrow(new Error(`HTML contains disallowed ${label}`));
  });

  // These match no labelled rule, so they reach the final check of attributes. `data-src` counts
  // there because the hyphen leaves a word boundary before `src`.
  it.each([
    '<a href="mailto:a@b.test">',
    "<a data-src=' //a.test/b.png'>",
    '<img srcset = //a.test/b.png>',
    '<a HREF="Tel:123">',
  ])('refuses the external address in %j', (html) => {
    expect(() => assertSafeHtml(html)).toThrow(new Error(externalAddress));
  });

  // Each holds something close to a refused form. `<formula>` and `<linked>` pass because `form`
  // and `link` must end at a word boundary, and `mailto:` matters only as the start of an
  // attribute's value.
  it.each([
    '<p>A description of the profile: mailto:a@b.test, but no scripts</p>',
    '<meta http-equiv="Content-Security-Policy" content="x"><p>refresh</p>',
    '<meta charset="utf-8"><p>http-equiv=refresh</p>',
    '<formula><linked>',
    '<a href="pages/two.html"><img src="data:image/png;base64,AAAA">',
    '<style>@important {} p { background: url(data:image/png;base64,AA==) }</style>',
    // Base64 that looks like an event, after an apostrophe in the text and a tag that never ends.
    `<p>Don't use a<b</p><img alt='' src="data:image/png;base64,iVBOR/onAB==">`,
    '<p>either/only="this"</p>',
  ])('accepts %j', (html) => {
    expect(() => assertSafeHtml(html)).not.toThrow();
  });

  // In the first, a tag read from `<a` has an open quote that swallows the event. The reading that
  // begins at `<svg` is followed beside it and finds `/onload=`.
  it.each([
    ['an unfinished title', '<title><a b="</title><svg/onload=x()><p c="">'],
    ['a comment', '<!-- <a b=" --><svg/onload=x()><!-- "> -->'],
    ['a quote that opens nothing', '<svg ="/onload=x() ">'],
    ['a value that ends earlier than it seems', '<svg a="b="c/onload=x()>'],
  ])('finds an event behind %s', (_, html) => {
    expect(() => assertSafeHtml(html)).toThrow('HTML contains disallowed inline events');
  });

  it.each([
    ['<meta ', ''],
    ['<meta http-equiv ', ''],
    ['< ', ''],
    [' ', 'url('],
    [' ', '<p src='],
    [' ona', ''],
    ['"ona=', ''],
    ['<a b="/ona=', ''],
  ])('reads a document full of %j in one go', (piece, start) => {
    // `repeat` drops the fraction: the six characters of "<meta " come 66,666 times, the five of
    // "\"ona=" 80,000 times.
    const html = start + piece.repeat(400_000 / piece.length);
    const begin = performance.now();
    try {
      assertSafeHtml(html);
    } catch {
      // Refused or not: here only the time counts.
    }
    // It takes some 5 ms; a search that starts over at every piece takes seconds.
    expect(performance.now() - begin).toBeLessThan(1_000);
  });
});
