/*
 * Pins the estimated sizes of cards to exact numbers and then checks what is built on the
 * estimate: which text stays unseen, how a card follows a new text or a resize, and when a
 * measured size wins. The expected numbers follow from paddings, line heights and line limits in
 * the module under test, so a change there moves many rows at once. No page is drawn here, so the
 * widths of words come from the estimate too.
 */
import { describe, expect, it } from 'vitest';
import type { VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import {
  estimateVevaviNodeSize,
  heightForNewText,
  resolveVevaviNodeSize,
  sizeWithWholeText,
  unseenText,
} from './vevavi-node-size.js';

/**
 * Each call makes a new data object. Estimates are remembered by that object, so no case gets the
 * size of another one.
 */
const node = (kind: VevaviNodeKind, data: object = {}) => ({ id: 'n', kind, data: { title: '', ...data } });

describe('the estimated size of a card', () => {
  // A written card takes 24 of padding and 20 a line: 200 letters at width 220 fill 7 lines, hence
  // 164, while 1,000 letters stop at 9 lines, hence 204. The room for words is 220 - 24 = 196,
  // which holds 15 wide characters of 13, so the 46th one opens a fourth line. A chosen size below
  // the least one is raised to it.
  it.each<[VevaviNodeKind, object, number, number]>([
    ['instruction', {}, 220, 44],
    ['artifact', { items: [] }, 280, 58],
    ['operation', {}, 320, 128],
    ['source', { title: 'Cat', previewUrl: 'x' }, 280, 213],
    ['source', { title: 'x'.repeat(60) }, 280, 62],
    ['instruction', { description: 'x'.repeat(200) }, 220, 164],
    ['instruction', { description: 'x'.repeat(200), width: 300 }, 300, 124],
    ['instruction', { description: 'x'.repeat(1_000) }, 220, 204],
    ['instruction', { description: '文'.repeat(45) }, 220, 84],
    ['instruction', { description: '文'.repeat(46) }, 220, 104],
    ['instruction', { title: 'Sea', description: '# Sea\n\n- a\n- **b**\n\nc' }, 220, 124],
    ['instruction', { description: 'x', contentKind: 'text' }, 220, 44],
    ['instruction', { description: 'x', fitsWords: true }, 64, 44],
    ['instruction', { description: 'Five in the morning\n- and tea', fitsWords: true }, 141, 64],
    ['instruction', { description: 'x'.repeat(200), fitsWords: true }, 220, 164],
    ['instruction', { description: 'x', fitsWords: true, width: 300, height: 80 }, 300, 80],
    ['source', { description: 'x'.repeat(1_000) }, 280, 58],
    ['artifact', { items: [{ id: 'a' }] }, 155, 117],
    ['artifact', { items: [{ id: 'a' }, { id: 'b' }, { id: 'c' }] }, 190, 190],
    ['artifact', { items: [{ id: 'a' }], width: 900 }, 155, 117],
    ['artifact', { items: [{ id: 'a' }], width: '900', height: 50 }, 900, 96],
    ['artifact', { items: [{ id: 'a' }], height: 300 }, 155, 300],
    ['artifact', { items: [{ id: 'a', width: 4, height: 3 }], width: 600, height: 600 }, 600, 453],
    ['artifact', { items: [{ id: 'a', width: 4, height: 3 }], width: 600, height: 600, resizeMode: 'free' }, 600, 600],
    ['source', { width: 10, height: 'tall' }, 64, 58],
    ['instruction', { description: 'x', width: 10, height: 10 }, 64, 44],
    ['group', { width: null, height: 100 }, 300, 160],
    ['group', { width: 900, height: 700, collapsed: true }, 900, 700],
    ['artifact', { draft: {}, width: 900, height: 700 }, 151, 151],
  ])('%s with %j', (kind, data, width, height) => {
    expect(estimateVevaviNodeSize(node(kind, data))).toEqual({ width, height });
  });

  // As Chromium draws these cards.
  it.each([
    ['Open at seven on market days.', 44],
    ['The little bakery on the corner opens before dawn, and the smell of bread wakes the street.', 84],
    ['# A very long heading that wants two lines\nText below.', 92],
    ['- Croissant 2.40\n- Rye bread with cheese and a boiled egg 6.80\n- Porridge', 104],
    ['Everything moves.\n\n*Wide, slow rise · full music · 4 s*', 92],
    ['> A quote that goes on for a while and needs two lines at least, perhaps.\n\nSaid by Anna.', 112],
    ['黄昏时分，海边的小屋亮起了灯。风从南面吹来，带着盐和雨的味道，屋里有人在唱歌。', 84],
    ['Überraschung: Straßenbahnhaltestelle und Donaudampfschifffahrtsgesellschaft fahren zusammen nach Köln.', 124],
    ['https://www.example.org/a/very/long/address/without/any/blank/that/has/to/be/broken?query=1', 104],
    ['Wake-up call at half-past-five; well-known long-distance runners and so-called early-risers only.', 104],
    ['**Everything in this line is bold, so it is a little wider than usual text**\n\nnormal', 112],
    ['```\nconst bread = flour + water + salt + time;\n```\nAfter.', 92],
  ])('breaks lines as pages do: %s', (description, height) => {
    // Headings count 24 a line and a paragraph set apart adds 8. The heading of two lines with a
    // text below gives 24 + 2 × 24 + 20 = 92.
    expect(estimateVevaviNodeSize(node('instruction', { description })).height).toBe(height);
  });

  // At width 220, 500 letters need 17 lines, so 24 + 340 = 364, but the estimate stops at 204.
  // Where even the greatest height a card can have is too low, no height is told, just that the
  // text is cut.
  it.each<[object, object]>([
    [{ description: 'Waves roll in slowly.\n\nA gull.' }, {}],
    [{ description: 'x'.repeat(500) }, { heightForWholeText: 364 }],
    [{ description: 'x'.repeat(500), width: 400, height: 160 }, { heightForWholeText: 204 }],
    [{ description: 'x'.repeat(500), width: 400, height: 204 }, {}],
    [{ description: 'x'.repeat(12_000) }, { textIsCut: true }],
    [{ description: 'x'.repeat(12_000), width: 400, height: 1_200 }, { textIsCut: true }],
    [{ draft: {}, description: 'x'.repeat(500) }, {}],
  ])('of %j tells %j to whoever cannot see it', (data, told) => {
    expect(unseenText(node('instruction', data))).toEqual(told);
  });

  // Without a third value no new height is expected. 300 letters need 10 lines where 9 are shown,
  // so that card had hidden text already and stays as it is. A card with 0 letters gets its first
  // text, which does not make it grow either.
  it.each<[letters: number, size: object, height?: number]>([
    [100, { width: 400, height: 160 }, 204],
    [500, { width: 400, height: 160 }],
    [100, { width: 400, height: 300 }],
    [100, {}, 364],
    [300, {}],
    [0, {}],
  ])('grows with a text only where all %d letters were seen on %j', (letters, size, height) => {
    const written = (length: number) => node('instruction', { description: 'x'.repeat(length), ...size });
    // Both cards have the same size, so the text alone decides.
    expect(heightForNewText(written(letters), written(500))).toBe(height);
  });

  it('gets lower with a text to whose height it had grown, but not below what somebody has drawn', () => {
    const written = (length: number, height: number) =>
      node('instruction', { description: 'x'.repeat(length), width: 220, height });
    // The spare height is 364 - 364 = 0, less than a line, so the card follows its text down to 24
    // + 20 = 44.
    expect(heightForNewText(written(500, 364), written(20, 364))).toBe(44);
    // Here 36 are spare, more than a line of 20. That counts as drawn by hand, and the short text
    // fits anyway.
    expect(heightForNewText(written(500, 400), written(20, 400))).toBeUndefined();
  });

  // The pairs are the size before, the size drawn to and the size expected. Going from 64 down to
  // 44 is a full line of 20, which counts as the user's wish even if words get hidden.
  it.each<[string, [number, number], [number, number], [number, number]]>([
    ['higher when narrower', [220, 44], [120, 44], [120, 64]],
    ['lower again when wider', [120, 64], [220, 64], [220, 44]],
    ['no higher where there is room', [220, 100], [120, 100], [120, 100]],
    ['as high as its lines where it is drawn too little higher', [220, 44], [65, 70], [65, 84]],
    ['lower where the user wants that', [120, 64], [64, 44], [64, 44]],
    ['what it is drawn to without a change of its width', [120, 64], [120, 70], [120, 70]],
    ['what it is drawn to where not all was seen', [64, 44], [70, 44], [70, 44]],
  ])('becomes %s', (_, [width, height], to, expected) => {
    // The card has to hold its old width: otherwise the estimate would be 220, and the lines
    // before the resize would be counted at that width.
    const card = node('instruction', { description: 'Breakfast till eleven', width });
    const size = sizeWithWholeText(card, { width, height }, { width: to[0], height: to[1] });
    expect([size.width, size.height]).toEqual(expected);
  });

  it('becomes higher when narrower also where pages draw the words narrower than they are estimated', () => {
    const card = node('instruction', { description: 'Supper, if the boat comes home', fitsWords: true });
    // At this width the estimate would break the words into two lines and take the card for one
    // that hid text already. The greater, estimated width is used for the lines before, so 44
    // counts as enough.
    const drawn = { width: estimateVevaviNodeSize(card).width - 6, height: 44 };
    expect(sizeWithWholeText(card, drawn, { width: 146, height: 46 })).toEqual({ width: 146, height: 64 });
  });

  // Both limits, 24 and 8,192, are still usable, and fractions are rounded up. One unusable side
  // rejects the whole measurement; NaN does so because it fails each comparison.
  it.each([
    [100.2, 50.1, 101, 51],
    [24, 8_192, 24, 8_192],
    [23.5, 100, 151, 151],
    [100, 10_000, 151, 151],
    [100, Number.NaN, 151, 151],
  ])('gives way to a usable measurement: %d by %d', (width, height, ...expected) => {
    // The draft gives a fallback of 151 by 151, which none of the usable measurements equals, so
    // the result shows which way was taken.
    const size = resolveVevaviNodeSize(node('source', { draft: {} }), new Map([['n', { width, height }]]));
    expect([size.width, size.height]).toEqual(expected);
  });
});
