/*
 * Pins down the contract of image transforms: the defaults that an order gets, the input that is
 * refused, and the exact form of a publication.
 */
import { expect, it } from 'vitest';
import { normalizeImageTransformInput, normalizeImageTransformPublication } from './image-transform-contract.js';

/**
 * The smallest valid order: the two fields without a default.
 */
const order = { versionId: 'version-1', format: 'png' };

it('freezes an order with all that it leaves open', () => {
  // A member that is `undefined` counts as absent: `height` must neither appear in the result nor
  // turn `fit` into "contain".
  const input = normalizeImageTransformInput({ ...order, width: 800, height: undefined });
  expect(input).toEqual({
    ...order,
    width: 800,
    fit: 'inside',
    quality: 90,
    withoutEnlargement: true,
    rotate: 0,
    flipHorizontal: false,
    flipVertical: false,
    kernel: 'lanczos3',
  });
  // A stored order is normalized again when it is read, so a second pass must not change it.
  expect(normalizeImageTransformInput(input)).toEqual(input);
  expect(normalizeImageTransformInput({ ...order, width: 800, height: 600 }).fit).toBe('contain');
  // The last crop that fits: 65,535 + 1 ends at 65,536. The refused one below is a single pixel
  // wider.
  const crop = { left: 65_535, top: 0, width: 1, height: 1 };
  expect(normalizeImageTransformInput({ ...order, crop }).crop).toEqual(crop);
});

it.each<[object, string]>([
  [{ path: '/tmp/a.png' }, 'only allows versionId'],
  [{ versionId: '../a' }, 'versionId must be an opaque ID'],
  [{ width: 8_193 }, 'width must be an integer between 1 and 8192'],
  [{ crop: { left: 65_535, top: 0, width: 2, height: 1 } }, 'crop is invalid'],
  [{ crop: { left: 0, top: 0, width: 2, height: 1, right: 2 } }, 'crop is invalid'],
  [{ format: 'gif' }, 'format is invalid'],
  [{ quality: 0 }, 'quality must be an integer'],
  [{ rotate: 45 }, 'rotate only allows 0, 90, 180, or 270'],
])('refuses %j', (changes, message) => {
  // Each change is laid over a valid order, so that it alone can be the cause. `toThrow` looks for
  // the text within the message.
  expect(() => normalizeImageTransformInput({ ...order, ...changes })).toThrow(message);
});

it('tells where the new version is, and nothing else', () => {
  const output = {
    schema: 'ambrel.image.transform.publish.v1',
    assetRef: { assetId: 'asset', versionId: 'version-2', shape: 'file' },
    name: 'miracle-processed.png',
    kind: 'image',
    size: 1,
    width: 1,
    height: 1,
    format: 'png',
    status: 'published',
    verificationStatus: 'unverified',
    collectionNodeId: 'card',
  };
  expect(normalizeImageTransformPublication(output)).toEqual(output);
  // One stray at the top and one within `assetRef`, as the nested record has to be just as exact.
  for (const stray of [{ localPath: '/tmp/a.png' }, { assetRef: { ...output.assetRef, tenant: 'a' } }]) {
    expect(() => normalizeImageTransformPublication({ ...output, ...stray })).toThrow('output is invalid');
  }
});
