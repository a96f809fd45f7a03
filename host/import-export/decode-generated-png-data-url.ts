const maxBytes = 20 * 1024 ** 2;
/** The longest address: base64, with what stands before it. */
const maxLength = Math.ceil((maxBytes * 4) / 3) + 64;
const prefix = 'data:image/png;base64,';
const pngSignature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

/** The picture that a page has drawn, such as a mask. */
export function decodeGeneratedPngDataUrl(dataUrl: unknown): Buffer {
  if (typeof dataUrl !== 'string' || dataUrl.length > maxLength) {
    throw new Error('Generated image data is invalid or exceeds the 20 MiB limit');
  }
  const base64 = dataUrl.slice(prefix.length);
  const png = Buffer.from(base64, 'base64');
  // What the decoder skips or mends does not come back the same.
  if (!dataUrl.startsWith(prefix) || png.toString('base64') !== base64) {
    throw new Error('Generated image must be a standard PNG data URL');
  }
  if (png.length > maxBytes || !png.subarray(0, pngSignature.length).equals(pngSignature)) {
    throw new Error('Generated image PNG data is invalid or exceeds the 20 MiB limit');
  }
  return png;
}
