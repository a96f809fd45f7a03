/*
 * Draws landscapes as SVG and has sharp render them, or shifts the colours of a picture that
 * exists already. Chance plays no part: hue, light, hills and sun come from a hash of the words,
 * read number by number, so the order of those reads is part of the result. Sizes come from an
 * aspect ratio, with the longer side at 1,024 pixels.
 */
import { createHash } from 'node:crypto';
import sharp from 'sharp';

export interface PictureSize {
  width: number;
  height: number;
}

export type PictureFormat = 'jpeg' | 'png' | 'webp' | 'gif' | 'avif';

const longSide = 1_024;

/** "16:9" as pixels; a square for anything else. */
export function pictureSize(aspectRatio: string): PictureSize {
  // The whole match becomes NaN and is skipped; without a match both sides fall back to 1.
  const [, width = 1, height = 1] = /^(\d+):(\d+)$/.exec(aspectRatio)?.map(Number) ?? [];
  // For "16:9" the scale is 1024 / 16 = 64, which gives 1024 x 576. The 1 avoids a division by
  // zero for "0:0".
  const scale = longSide / Math.max(width, height, 1);
  // Even, as videos want it, and never empty.
  const side = (length: number) => Math.max(2, Math.round((length * scale) / 2) * 2);
  return { width: side(width), height: side(height) };
}

/** A landscape that the words decide: the same ones always give the same picture. */
export async function drawPicture(words: string, { width, height }: PictureSize, format: PictureFormat = 'jpeg') {
  // Each call takes the next number, so an added, removed or moved call changes the pictures of
  // all words.
  const random = numbersFrom(words);
  const hue = Math.floor(random() * 360);
  const light = random() > 0.3;
  const color = (shift: number, brightness: number) => `hsl(${(hue + shift) % 360}, 60%, ${brightness}%)`;
  const hills = [0.55, 0.68, 0.82].map((level, index) => {
    const waves = 1 + random() * 2;
    const start = random() * 6;
    const points = Array.from({ length: 41 }, (_, step) => {
      const rise = Math.sin(start + (step / 40) * waves * Math.PI) * 0.08;
      return `${(step / 40) * width},${(level + rise) * height}`;
    });
    // Nearer hills are drawn later and darker: 52, 42 and 32 percent by day.
    const fill = color(30 + index * 12, (light ? 52 : 30) - index * 10);
    return `<polygon fill="${fill}" points="0,${height} ${points.join(' ')} ${width},${height}"/>`;
  });
  const radius = Math.min(width, height) * (0.06 + random() * 0.08);
  const image = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <linearGradient id="sky" x2="0" y2="1">
      <stop stop-color="${color(0, light ? 62 : 16)}"/><stop offset="0.8" stop-color="${color(40, light ? 88 : 42)}"/>
    </linearGradient>
    <rect width="100%" height="100%" fill="url(#sky)"/>
    <circle cx="${width * (0.2 + random() * 0.6)}" cy="${height * (0.15 + random() * 0.25)}" r="${radius}" fill="#fff8e0"/>
    ${hills.join('')}
    <text x="${longSide * 0.03}" y="${height - longSide * 0.03}" font-family="sans-serif" font-size="${longSide * 0.025}"
      fill="#fff" fill-opacity="0.85">${escapeText(words.trim().slice(0, 60))}</text>
  </svg>`;
  return sharp(Buffer.from(image)).flatten().toFormat(format).toBuffer();
}

/** The picture in other colours, so that everybody sees which one was worked on. */
export async function recolorPicture(source: Uint8Array, words: string, format: PictureFormat = 'jpeg') {
  // A turn of 90 to 269 degrees stays well away from 0 and 360, where the colours would look
  // unchanged.
  const hue = 90 + Math.floor(numbersFrom(words)() * 180);
  const picture = sharp(source).rotate().resize({ width: longSide, height: longSide, fit: 'inside' });
  return picture.modulate({ hue }).toFormat(format).toBuffer();
}

/** Numbers from 0 to 1 that follow from the words. */
function numbersFrom(words: string): () => number {
  // The 32 bytes hold 16 numbers, after which they repeat. A picture uses 11.
  const digest = createHash('sha256').update(words).digest();
  let index = 0;
  return () => digest.readUInt16BE((index++ * 2) % 32) / 0x10000;
}

/**
 * XML forbids most control characters. Callers shorten the text first, so that no escape is cut in
 * half.
 */
const escapeText = (text: string): string =>
  text.replace(/[\x00-\x1f]/g, ' ').replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);
