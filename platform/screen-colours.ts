import type { Sharp } from 'sharp';

/**
 * Gives a picture in colours for print those of the screen. Without a profile nobody knows what inks they mean, so they become
 * what browsers show: a tool must not change what the user sees.
 */
export async function screenColours(picture: Sharp): Promise<Sharp> {
  const { space, hasProfile } = await picture.metadata();
  if (space !== 'cmyk' || hasProfile) return picture;
  const inks = picture.pipelineColourspace('cmyk').toColourspace('cmyk').raw();
  const { data, info } = await inks.toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  for (let from = 0, to = 0; from < data.length; from += 4, to += 3) {
    const light = 255 - data[from + 3]!;
    for (let ink = 0; ink < 3; ink += 1) data[to + ink] = Math.round(((255 - data[from + ink]!) * light) / 255);
  }
  const { default: sharp } = await import('sharp');
  return sharp(data.subarray(0, width * height * 3), {
    raw: { width, height, channels: 3 },
    limitInputPixels: false,
  });
}
