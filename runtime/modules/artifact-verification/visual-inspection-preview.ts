import { imageTransformLimits } from '../../../shared/contracts/image-transform.js';

const longestSide = 1_600;

/** What a vision model gets to see: a JPEG small enough for one request, whatever the picture. */
export async function createVisualInspectionPreview(picture: Uint8Array): Promise<Uint8Array> {
  const { default: sharp } = await import('sharp');
  return sharp(picture, { failOn: 'error', limitInputPixels: imageTransformLimits.maxPixels })
    .autoOrient()
    .resize({ width: longestSide, height: longestSide, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: '#ffffff' })
    .jpeg({ quality: 82, mozjpeg: true })
    .toBuffer();
}
