import { describe, expect, it } from 'vitest';
import type { VevaviNodeKind } from '../../../../shared/contracts/vevavi.js';
import { estimateVevaviNodeSize, heightForWholeText, resolveVevaviNodeSize } from './vevavi-node-size.js';

const node = (kind: VevaviNodeKind, data: object = {}) => ({ id: 'n', kind, data: { title: '', ...data } });

describe('the estimated size of a card', () => {
  it.each<[VevaviNodeKind, object, number, number]>([
    ['instruction', {}, 220, 44],
    ['artifact', { items: [] }, 280, 58],
    ['operation', {}, 320, 128],
    ['source', { title: 'Cat', previewUrl: 'x' }, 280, 213],
    ['source', { title: 'x'.repeat(60) }, 280, 62],
    ['instruction', { description: 'x'.repeat(200) }, 220, 184],
    ['instruction', { description: 'x'.repeat(200), width: 300 }, 300, 144],
    ['instruction', { description: 'x'.repeat(1_000) }, 220, 204],
    ['instruction', { description: '文'.repeat(45) }, 220, 84],
    ['instruction', { description: '文'.repeat(46) }, 220, 104],
    ['instruction', { title: 'Sea', description: '# Sea\n\n- a\n- **b**\n\nc' }, 220, 92],
    ['instruction', { description: 'x', contentKind: 'text' }, 220, 68],
    ['source', { description: 'x'.repeat(1_000) }, 280, 58],
    ['artifact', { items: [{ id: 'a' }] }, 155, 117],
    ['artifact', { items: [{ id: 'a' }, { id: 'b' }, { id: 'c' }] }, 190, 190],
    ['artifact', { items: [{ id: 'a' }], width: 900 }, 155, 117],
    ['artifact', { items: [{ id: 'a' }], width: '900', height: 50 }, 900, 96],
    ['artifact', { items: [{ id: 'a' }], height: 300 }, 155, 300],
    ['source', { width: 10, height: 'tall' }, 180, 58],
    ['group', { width: null, height: 100 }, 300, 160],
    ['group', { width: 900, height: 700, collapsed: true }, 900, 700],
    ['artifact', { draft: {}, width: 900, height: 700 }, 151, 151],
  ])('%s with %j', (kind, data, width, height) => {
    expect(estimateVevaviNodeSize(node(kind, data))).toEqual({ width, height });
  });

  it.each<[object, number | undefined]>([
    [{ description: 'Waves roll in slowly.\n\nA gull.' }, undefined],
    [{ description: 'x'.repeat(500) }, 404],
    [{ description: 'x'.repeat(500), width: 400, height: 160 }, 224],
    [{ description: 'x'.repeat(500), width: 400, height: 224 }, undefined],
    [{ description: 'x'.repeat(12_000) }, 1_200],
    [{ draft: {}, description: 'x'.repeat(500) }, undefined],
  ])('of %j would have to be as high as %s to show all of it', (data, height) => {
    expect(heightForWholeText(node('instruction', data))).toBe(height);
  });

  it.each([
    [100.2, 50.1, 101, 51],
    [24, 8_192, 24, 8_192],
    [23.5, 100, 151, 151],
    [100, 10_000, 151, 151],
    [100, Number.NaN, 151, 151],
  ])('gives way to a usable measurement: %d by %d', (width, height, ...expected) => {
    const size = resolveVevaviNodeSize(node('source', { draft: {} }), new Map([['n', { width, height }]]));
    expect([size.width, size.height]).toEqual(expected);
  });
});
