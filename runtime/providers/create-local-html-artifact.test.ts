/*
 * Puts HTML through `createLocalHtmlArtifact` and judges the file that it leaves on disk. The
 * helper `create` supplies harmless defaults, so each test names only the option that matters to
 * it. The tests go from embedded pictures through the frame and the title to the refusals, where
 * each row is meant to break one rule. The pictures are made with sharp because the code looks at
 * their bytes.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { createLocalHtmlArtifact, type LocalHtmlArtifactOptions } from './create-local-html-artifact.js';

const png = await sharp({ create: { width: 2, height: 2, channels: 3, background: 'red' } })
  .png()
  .toBuffer();
const MiB = 1024 ** 2;
/**
 * Zero bytes after a real PNG keep its beginning recognisable, so that the size is refused and not
 * the format.
 */
const heavy = (megabytes: number) => Buffer.concat([png, Buffer.alloc(megabytes * MiB - png.length)]);
const noise = { type: 'gaussian' as const, mean: 128, sigma: 60 };
/**
 * Noise compresses badly, which keeps this picture large. It must stay below the limits for
 * pictures, yet 256 copies must break that of the page: some 148 KB each are enough, as base64
 * adds a third.
 */
const detailed = await sharp({ create: { width: 900, height: 900, channels: 3, background: 'red', noise } })
  .png()
  .toBuffer();
const image = (id: string, bytes: Uint8Array = png) => ({ id, name: `${id}.png`, bytes });

async function create(html: string, options: Partial<LocalHtmlArtifactOptions> = {}) {
  const artifactRoot = join(temporaryFolder(), 'artifacts');
  const page = await createLocalHtmlArtifact({
    html,
    title: 'Report',
    sources: [],
    artifactRoot,
    executionId: 'one',
    ...options,
  });
  // Read back from disk, so that the tests see what was stored.
  return { ...page, text: readFileSync(page.localPath, 'utf8') };
}

/**
 * Matches only when the three tags follow each other directly, so a tag that moves between them
 * makes the expected texts fail.
 */
const policy = /<meta charset="utf-8"><meta name="viewport"[^>]*><meta http-equiv="Content-Security-Policy"[^>]*>/;
const head = (html: string) => html.replace(policy, '[policy]');

describe('a page', () => {
  it('holds its pictures', async () => {
    const data = `data:image/png;base64,${png.toString('base64')}`;
    const html = '<img src="{{asset:cat}}"><img src="{{asset: cat }}"><i style="background: url({{asset:dog}})"></i>';
    // `unused` is offered but not named by the page, and `cat` stands there twice: hence a count
    // of 2.
    const page = await create(html, { sources: [image('cat'), image('dog'), image('unused')] });
    expect(page.text).toContain(`<img src="${data}"><img src="${data}"><i style="background: url(${data})"></i>`);
    expect(page).toMatchObject({ name: 'Report.html', kind: 'html', size: page.text.length, embeddedAssetCount: 2 });
  });

  // Tags inside a comment do not count as the frame, and neither do those that come after content
  // has begun: both would put the policy in the wrong place.
  it.each([
    [
      ' <p>Hi ',
      '<!doctype html><html lang="zh-CN"><head>[policy]<title>Report</title></head><body><p>Hi</body></html>',
    ],
    ['<HTML><head id="a"><style>', '<!doctype html><HTML><head id="a">[policy]<title>Report</title><style>'],
    ['<!DOCTYPE HTML><html><p>', '<!DOCTYPE HTML><html><head>[policy]<title>Report</title></head><p>'],
    [
      '<!-- <html><head> --><html><head>',
      '<!doctype html><!-- <html><head> --><html><head>[policy]<title>Report</title>',
    ],
    [
      '<p><html><head>',
      '<!doctype html><html lang="zh-CN"><head>[policy]<title>Report</title></head><body><p><html><head></body></html>',
    ],
  ])('begins with a policy that browsers heed: %s', async (html, whole) => {
    expect(head((await create(html)).text)).toBe(whole);
  });

  // The title is used twice under different rules: the file name loses forbidden characters and an
  // extension, while the page shows the title escaped. Its braces are escaped too, or a title
  // could ask for a picture.
  it.each([
    ['Report.final', 'Report.html', 'Report.final'],
    ['<|>', '-.html', '&lt;|&gt;'],
    ['  ', 'ambrel-page.html', '  '],
    ['{{asset:cat}} & "more"', '{{asset-cat}} & -more-.html', '&#123;&#123;asset:cat}} &amp; &quot;more&quot;'],
  ])('is called after its title %s', async (title, name, shown) => {
    const page = await create('<p>', { title });
    expect([page.name, page.text]).toEqual([name, expect.stringContaining(`<title>${shown}</title>`)]);
  });

  // The sizes lie just where one check applies: 80,001 bytes are one too many, and four pictures
  // of 7 MB pass singly but make 28 MB together. The redirect hides behind a quoted `>` and an
  // encoded letter, which a plain text search would miss.
  it.each<[string, string, Partial<LocalHtmlArtifactOptions>]>([
    ['HTML source exceeds the 80 KB limit', 'a'.repeat(80_001), {}],
    ['HTML contains disallowed script', '<script>', {}],
    ['HTML contains disallowed page redirects', '<p><meta title=">" http-equiv="&#114;efresh" content="1">', {}],
    ['unauthorized or unavailable Vevavi images: dog, cow', '{{asset:cat}}{{asset:dog}}{{asset:cow}}', {}],
    ['PNG/JPEG/WebP/GIF/AVIF images: cat.png', '{{asset:cat}}', { sources: [image('cat', Buffer.from('<svg>'))] }],
    ['HTML embedded image exceeds 8 MB: cat.png', '{{asset:cat}}', { sources: [image('cat', heavy(9))] }],
    [
      'Total HTML embedded image size exceeds 24 MB',
      '{{asset:a}}{{asset:b}}{{asset:c}}{{asset:d}}',
      { sources: ['a', 'b', 'c', 'd'].map((id) => image(id, heavy(7))) },
    ],
    ['exceeds the 48 MB limit', '{{asset:cat}}'.repeat(256), { sources: [image('cat', detailed)] }],
    ['Enough', '<p>', { signal: AbortSignal.abort(new Error('Enough')) }],
  ])('is refused: %s', async (message, html, options) => {
    // Rows that bring no sources get this one, so only `dog` and `cow` are reported as missing.
    const sources = [image('cat')];
    await expect(create(html, { sources, ...options })).rejects.toThrow(message);
  });
});
