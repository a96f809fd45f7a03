/*
 * Pins the numbers that card sizes, resize bounds, import layout and geometry keys come to. Most
 * expected values are whole pixels after rounding, so a change to a gap, a frame, a visual area or
 * a ratio limit shows up here. The sizes build on one another: `vevaviAssetGridGeometry` gives the
 * card that drafts, single-asset bounds and imported rows start from. The keys are compared as
 * literal texts, because separate programs must arrive at the same ones.
 */
import { describe, expect, it } from 'vitest';
import type { ArtifactItem } from '../contracts/assets.js';
import type { VevaviNode } from '../contracts/vevavi.js';
import {
  DRAFT_NODE_CARD_SIZE,
  draftCardSize,
  importedAssetNodePositions,
  normalizeVevaviNodeResize,
  preserveVevaviNodeAspectSize,
  shapedVevaviNodeSize,
  VEVAVI_GROUP_RESIZE_BOUNDS,
  VEVAVI_NODE_RESIZE_BOUNDS,
  vevaviAssetGridGeometry,
  vevaviItemAspectRatio,
  vevaviNodeGeometryKey,
  vevaviSingleAssetResizeBounds,
} from './vevavi-node-geometry.js';

/**
 * Ids count up from "0", so dropping the first asset changes the ids that a key contains, while
 * cutting the end does not change the earlier ones.
 */
const assets = (count: number, size: { width?: number; height?: number } = {}) =>
  Array.from({ length: count }, (_, at) => ({ id: `${at}`, ...size }));

describe('resizing a card', () => {
  it('keeps the size within bounds, in whole pixels', () => {
    expect(normalizeVevaviNodeResize(2_000, 50)).toEqual({ width: 1_600, height: 96 });
    // Halves round up: 200.5 becomes 201.
    expect(normalizeVevaviNodeResize(200.5, 299.4)).toEqual({ width: 201, height: 299 });
    expect(normalizeVevaviNodeResize(1, 20_000, VEVAVI_GROUP_RESIZE_BOUNDS)).toEqual({ width: 300, height: 10_000 });
    // A size that is not finite gives nothing rather than a bound, even where the other side is
    // valid.
    expect(normalizeVevaviNodeResize(Number.NaN, 100)).toBeUndefined();
    expect(normalizeVevaviNodeResize(100, Number.POSITIVE_INFINITY)).toBeUndefined();
  });

  it('keeps the aspect ratio', () => {
    // The height bound counts as a width: 96 * 2 = 192 is the least width at which the height is
    // still 96.
    expect(preserveVevaviNodeAspectSize(100, 2)).toEqual({ width: 192, height: 96 });
    // Here the upper height bound decides: 1,200 * 0.5 = 600 is below the widest 1,600.
    expect(preserveVevaviNodeAspectSize(5_000, 0.5)).toEqual({ width: 600, height: 1_200 });
    // Too wide for both bounds: the lower one wins.
    expect(preserveVevaviNodeAspectSize(500, 20)).toEqual({ width: 1_920, height: 96 });
    expect(preserveVevaviNodeAspectSize(100, 0)).toBeUndefined();
    expect(preserveVevaviNodeAspectSize(Number.NaN, 1)).toBeUndefined();
  });

  it('keeps a picture of another shape within the box of the card', () => {
    const sizeOf = (width: number, height: number) =>
      shapedVevaviNodeSize(
        { kind: 'artifact', data: { title: '', items: assets(1, { width, height }) as ArtifactItem[] } },
        { width: 800, height: 400 },
      );
    expect(sizeOf(1_000, 1_000)).toEqual({ width: 400, height: 400 });
    // A ratio of 3 is limited to 9 / 5 for the card, so the full height of 400 gives 400 * 1.8 =
    // 720, not the whole 800.
    expect(sizeOf(3_000, 1_000)).toEqual({ width: 720, height: 400 });
  });

  it('lets a single asset return to its first size', () => {
    const geometry = vevaviAssetGridGeometry(assets(1, { width: 16, height: 9 }))!;
    expect(geometry).toMatchObject({ cardWidth: 179, cardHeight: 101 });
    expect(vevaviSingleAssetResizeBounds(geometry)).toEqual({
      minWidth: 179,
      maxWidth: 1_600,
      minHeight: 101,
      maxHeight: 1_600 / (179 / 101),
    });
    // A height of 0 makes the ratio infinite, and the shared default bounds come back as the same
    // object, hence `toBe`.
    expect(vevaviSingleAssetResizeBounds({ ...geometry, cardHeight: 0 })).toBe(VEVAVI_NODE_RESIZE_BOUNDS);
  });
});

describe('a card that shows assets', () => {
  // Several assets share 21,000 square pixels inside a frame of 16 with gaps of 6. Two squares
  // have sides of about 102.5, so the width is 16 + 205 + 6, rounded up to 227. Seven are laid out
  // as six: three columns of about 59.2 make 16 + 177.5 + 12, so 206.
  it.each([
    [1, {}, 155, 117, 1, 1],
    [1, { width: 5, height: 5 }, 135, 135, 1, 1],
    [1, { width: 1_000, height: 100 }, 180, 100, 1, 1],
    [2, {}, 227, 119, 2, 1],
    [3, {}, 190, 190, 2, 2],
    [5, {}, 223, 152, 3, 2],
    [7, {}, 206, 141, 3, 2],
  ])('fits %d assets of %j', (count, size, cardWidth, cardHeight, columnCount, rowCount) => {
    const geometry = vevaviAssetGridGeometry(assets(count, size));
    expect(geometry).toMatchObject({ cardWidth, cardHeight, columnCount, rowCount });
    // The area is divided among the shown assets, not among all, so a seventh must not shrink the
    // others.
    expect(geometry).toEqual(vevaviAssetGridGeometry(assets(Math.min(count, 6), size)));
  });

  it('takes the measured ratio only where an item does not know its own', () => {
    const measured = new Map([
      ['0', 0.01],
      ['1', 1.5],
      ['2', Number.NaN],
    ]);
    // In order: a measured 0.01 is raised to the narrowest ratio, an own 6 / 5 beats the measured
    // 1.5, and a width of 0 with an unusable measurement falls back to 1, as does an item with
    // neither. A lone item would fall back to 4 / 3.
    const items = [{ id: '0' }, { id: '1', width: 6, height: 5 }, { id: '2', width: 0, height: 5 }, { id: '3' }];
    const ratios = vevaviAssetGridGeometry(items, measured)!.previewSizes.map((preview) => preview.aspectRatio);
    expect(ratios).toEqual([5 / 9, 6 / 5, 1, 1]);
    expect(vevaviItemAspectRatio({ width: '300', height: 150 })).toBe(2);
    expect(vevaviItemAspectRatio({ width: 300 })).toBeUndefined();
    expect(vevaviAssetGridGeometry([])).toBeUndefined();
  });

  it('is as large as a draft only with its frame', () => {
    // A single square asset has a card of 135; the frame of 16 makes it 151.
    expect(DRAFT_NODE_CARD_SIZE).toBe(151);
  });

  it('has its size as a draft already where a tool makes it', () => {
    const shape = { width: 2_400, height: 1_200 };
    const { cardWidth, cardHeight } = vevaviAssetGridGeometry([{ id: 'result', ...shape }])!;
    expect(draftCardSize({ shape })).toEqual({ width: cardWidth, height: cardHeight });
    const keyOf = (draft: VevaviNode['data']['draft']) =>
      vevaviNodeGeometryKey({ kind: 'instruction', data: { title: '', draft } });
    // The height enters the key only with a shape, so the three differ as 151, 180 by 100 and 135
    // by 135. Each call builds new data, so no remembered key is reused.
    expect(new Set([{}, { shape }, { shape: { width: 1, height: 1 } }].map(keyOf)).size).toBe(3);
  });
});

describe('imported assets', () => {
  it('stand in rows of four, the last one centred', () => {
    // Cards of 135 with gaps of 44 start 179 apart. A full row is 672 wide, so the fifth card is
    // moved by (672 - 135) / 2 = 268.5 from 10 and rounds to 279.
    const square = assets(5, { width: 1, height: 1 });
    expect(importedAssetNodePositions(square, { x: 10, y: 20 })).toMatchObject([
      { x: 10, y: 20 },
      { x: 189, y: 20 },
      { x: 368, y: 20 },
      { x: 547, y: 20 },
      { x: 279, y: 199 },
    ]);
  });

  it('form a block that can be seen as a whole, however many there are', () => {
    const places = importedAssetNodePositions(assets(500), { x: 0, y: 0 });
    const reach = (axis: 'x' | 'y') => Math.max(...places.map((place) => place[axis]));
    // With 0 digits a difference below 0.5 passes. 500 cards make rows of 23, and the block is
    // somewhat wider than high because its cards are.
    expect(reach('x') / reach('y')).toBeCloseTo(1, 0);
  });

  it('lie around the anchor when centred', () => {
    const mixed = [{ id: 'wide', width: 16, height: 9 }, { id: 'unknown' }];
    // The block is 179 + 44 + 155 = 378 wide and 117 high. Its top of -58.5 rounds up to -58, and
    // both cards share it, whatever their heights.
    expect(importedAssetNodePositions(mixed, { x: 0, y: 0 }, 'center')).toEqual([
      { x: -189, y: -58, width: 179, height: 101 },
      { x: 34, y: -58, width: 155, height: 117 },
    ]);
    // The widest of no rows is -Infinity, but without rows nothing is placed by it.
    expect(importedAssetNodePositions([], { x: 0, y: 0 }, 'center')).toEqual([]);
  });
});

describe('the geometry key', () => {
  const key = (kind: VevaviNode['kind'], data: object) => vevaviNodeGeometryKey({ kind, data: data as never });

  // After the version come the length of the JSON text and its hash in base 36. A draft outweighs
  // items, a width of "320" counts as a number, a missing title becomes null, and an emoji counts
  // as two code units.
  it.each<[VevaviNode['kind'], object, string]>([
    ['artifact', { title: 'x', draft: {} }, '25:1bxb411'],
    ['instruction', { title: 't', draft: { requestedKind: 'video' }, items: [{ id: 'a' }] }, '26:268lsn'],
    ['group', { title: 'g', collapsed: true, width: '320' }, '24:1m8ust0'],
    ['source', { title: 't', items: [{ id: 'a', width: 3 }] }, '24:ipg6o1'],
    ['collection', { title: 't', items: [] }, '24:12hna2s'],
    ['instruction', { title: '文"😀', items: [{ id: 'a' }], previewUrl: 'x' }, '32:qoqee6'],
    ['operation', { items: [{ id: 'a' }] }, '24:gonoc4'],
  ])('is the same text everywhere for a %s with %j', (kind, data, expected) => {
    expect(key(kind, data)).toBe(`creative-node-v11:${expected}`);
  });

  it('changes with what is drawn, and with nothing else', () => {
    const items = assets(7);
    const drawn = key('artifact', { title: 'a', items });
    // Where assets are shown, the title is not part of the key.
    expect(key('artifact', { title: 'b', items: items.slice(0, 6) })).toBe(drawn);
    expect(key('artifact', { title: 'a', items: items.slice(1) })).not.toBe(drawn);
    expect(key('group', { title: 'a' })).not.toBe(key('group', { title: 'b' }));
    const data = { title: 'a' };
    // Both calls pass the same object on purpose: keys are remembered by data, and a remembered
    // one must not serve another kind.
    expect(key('source', data)).not.toBe(key('operation', data));
  });
});
