import { MAX_BUFFERED_PREVIEW_BYTES } from '../files/asset-size-policy.js';
import type { RuntimeCommandOf } from './runtime-commands.js';
import { exactRecord, type Test, wholeNumber, within } from './value-tests.js';

/** What can be done with a picture on this machine. Pages say so before anything is sent, and the runtime holds to it. */
export const imageTransformLimits = {
  /** The longest side of a result, in pixels. */
  maxEdge: 8_192,
  /** The most that a result may have. */
  maxPixels: 40_000_000,
  /** The most that a source may have: photos of telephones have 48 to 200 megapixels. */
  maxSourcePixels: 250_000_000,
  maxSourceBytes: MAX_BUFFERED_PREVIEW_BYTES,
  /** The most pictures that one is split into. */
  maxPieces: 16,
} as const;

export interface ImageTransformCrop {
  left: number;
  top: number;
  width: number;
  height: number;
}

export type ImageTransform = Omit<RuntimeCommandOf<'image.transform.run'>, 'type' | 'sessionId'>;

/** The formats in which a result can be written. */
export const transformedFormats = ['png', 'jpeg', 'webp'] as const;

const maxCropEdge = 65_536;
const cropEdges = exactRecord({
  left: wholeNumber(0),
  top: wholeNumber(0),
  width: wholeNumber(1),
  height: wholeNumber(1),
});

/** Whether the value can be a crop. If it lies within its picture, only those can say who know the picture. */
export const isImageTransformCrop: Test<ImageTransformCrop> = within(
  cropEdges,
  ({ left, top, width, height }) => left + width <= maxCropEdge && top + height <= maxCropEdge,
);
