/*
 * Turns a picture of any format that sharp reads into a bounded JPEG for a vision model, after
 * refusing those with too many pixels.
 */
import { imageTransformLimits } from '../../../shared/contracts/image-transform.js';

/**
 * A picture of 3200 × 2400 becomes 1600 × 1200; one of 800 × 600 keeps its size.
 */
const longestSide = 1_600;

/** What a vision model gets to see: a JPEG small enough for one request, whatever the picture. */
export async function createVisualInspectionPreview(picture: Uint8Array): Promise<Uint8Array> {
  const { default: sharp } = await import('sharp');
  const { maxPixels } = imageTransformLimits;
  // The limit is lifted for reading the header only, so that an oversized picture gets the message
  // below instead of being called damaged.
  const { width, height } = await sharp(picture, { limitInputPixels: false }).metadata().catch(damaged);
  if (width * height > maxPixels) {
    throw new Error(
      `The picture is above the pixel limit, with ${width} × ${height}: make a smaller copy with \`image-tool\` first`,
    );
  }
  return sharp(picture, { failOn: 'error', limitInputPixels: maxPixels })
    .autoOrient()
    .resize({ width: longestSide, height: longestSide, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: '#ffffff' })
    .jpeg({ quality: 82, mozjpeg: true })
    .toBuffer()
    .catch(damaged);
}

function damaged(cause: unknown): never {
  throw new Error('The file of the picture is damaged, or is no picture', { cause });
}
