import type { Sharp } from 'sharp';
import { screenColours } from '../../platform/screen-colours.js';
import { type ImageTransformCrop, imageTransformLimits } from '../../shared/contracts/image-transform.js';
import { DomainError } from '../kernel/domain-error.js';

export interface ImageTransform {
  /** The crop in pixels of the upright image. */
  crop?: ImageTransformCrop;
  /** Clockwise. */
  rotate: 0 | 90 | 180 | 270;
  flipHorizontal: boolean;
  flipVertical: boolean;
  width?: number;
  height?: number;
  fit: 'cover' | 'contain' | 'inside';
  withoutEnlargement: boolean;
  kernel: 'nearest' | 'cubic' | 'lanczos3';
  format: 'png' | 'jpeg' | 'webp';
  /** 1 to 100; PNG has none. */
  quality: number;
}

export interface TransformedImage {
  bytes: Buffer;
  width: number;
  height: number;
}

const limits = {
  failOn: 'error',
  limitInputPixels: imageTransformLimits.maxSourcePixels,
  sequentialRead: true,
} as const;
const seconds = 30;
const transparent = { r: 0, g: 0, b: 0, alpha: 0 };
/** What stands where a picture has nothing. JPEG has no transparency, and on black a dark drawing would be gone. */
const nothing = { png: transparent, webp: transparent, jpeg: '#ffffff' } as const;
/** JPEG keeps a colour for each pixel from this quality on: at lower ones nobody looks for fine red lines. */
const qualityWithAllColours = 90;

/** Carries the change out, or says that the picture itself is the reason why it cannot be. */
export async function transformImage(source: Uint8Array, transform: ImageTransform): Promise<TransformedImage> {
  try {
    return await transformReadable(source, transform);
  } catch (cause) {
    if (await isReadable(source)) throw cause;
    throw new DomainError('image_unreadable', 'The source image is damaged and cannot be read', undefined, { cause });
  }
}

async function isReadable(source: Uint8Array): Promise<boolean> {
  const { default: sharp } = await import('sharp');
  const reading = sharp(source, limits).resize(8, 8, { fit: 'fill', fastShrinkOnLoad: false }).timeout({ seconds });
  return reading.toBuffer().then(
    () => true,
    // Too large or too slow is not damaged.
    (error: Error) => /pixel limit|timeout/i.test(error.message),
  );
}

/** Sets the image upright, then crops, turns, mirrors and resizes it, in this order. */
async function transformReadable(source: Uint8Array, transform: ImageTransform): Promise<TransformedImage> {
  const { width, height, fit } = transform;
  const { default: sharp } = await import('sharp');
  const { data, info } = await encode(
    await reshape(await screenColours(sharp(source, limits).autoOrient()), transform),
    transform,
  )
    .timeout({ seconds })
    .toBuffer({ resolveWithObject: true });
  const isExact = width === undefined || height === undefined || fit === 'inside';
  if (!isExact && (info.width !== width || info.height !== height)) {
    throw new Error(`Exact-size conversion failed: expected ${width}×${height}, received ${info.width}×${info.height}`);
  }
  return { bytes: data, width: info.width, height: info.height };
}

/** One pipeline has an order of its own for these steps, so each gets the finished pixels of the one before. */
async function reshape(image: Sharp, transform: ImageTransform): Promise<Sharp> {
  const { crop, rotate, flipHorizontal, flipVertical, width, height, fit, withoutEnlargement, kernel, format } =
    transform;
  const steps: ((image: Sharp) => Sharp)[] = [];
  if (crop) steps.push((upright) => upright.extract(crop));
  if (rotate) steps.push((cropped) => cropped.rotate(rotate));
  if (flipHorizontal || flipVertical) steps.push((turned) => turned.flip(flipVertical).flop(flipHorizontal));
  if (width !== undefined || height !== undefined) {
    const size = { width, height, fit, kernel };
    // Whoever wants a frame filled as far as the picture goes wants no small one in the middle of it.
    const frame = { withoutEnlargement: withoutEnlargement && fit !== 'contain', background: nothing[format] };
    steps.push((mirrored) => mirrored.resize({ ...size, ...frame }));
  }
  let result = image;
  for (const [index, step] of steps.entries()) {
    result = step(index === 0 ? result : await finished(result));
  }
  return result;
}

async function finished(image: Sharp): Promise<Sharp> {
  const { default: sharp } = await import('sharp');
  const { data, info } = await image.timeout({ seconds }).raw().toBuffer({ resolveWithObject: true });
  const { width, height, channels } = info;
  return sharp(data, { raw: { width, height, channels }, limitInputPixels: limits.limitInputPixels });
}

function encode(image: Sharp, { format, quality }: ImageTransform): Sharp {
  switch (format) {
    case 'png':
      return image.png({ compressionLevel: 9 });
    case 'jpeg':
      return image.flatten({ background: nothing.jpeg }).jpeg({
        quality,
        mozjpeg: true,
        chromaSubsampling: quality < qualityWithAllColours ? '4:2:0' : '4:4:4',
      });
    case 'webp':
      return image.webp({ quality });
  }
}
