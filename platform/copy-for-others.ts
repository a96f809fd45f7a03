import type { Sharp } from 'sharp';
import { formatOfBytes } from '../shared/files/media-formats.js';
import { reducingScale } from '../shared/files/picture-copy.js';
import { screenColours } from './screen-colours.js';

export interface CopyForOthers {
  bytes: Uint8Array;
  contentType: string;
  extension: string;
}

/** The sides of a picture in a page, where hardly any screen shows more. Words in a long screenshot can still be read. */
const webSides = { side: 1_600, leastAcross: 800, mostAlong: 6_000 };
/** Decoding in pieces takes no more memory for these than for others, but minutes beyond. */
const mostPixels = 1_000_000_000;

/**
 * A picture as it may leave this machine: upright, in the colours of the web, and without what cameras and programs note
 * beside the pixels, such as where it was taken and by whom. `web` is for pages, which people also open on a phone;
 * otherwise it keeps all its pixels. Nothing for what is no picture.
 */
export async function copyPictureForOthers(
  picture: Uint8Array,
  { name, purpose }: { name: string; purpose: 'web' | 'work' },
): Promise<CopyForOthers | undefined> {
  const source = formatOfBytes('image', picture)?.name;
  if (!source) return undefined;
  const { default: sharp } = await import('sharp');
  try {
    if (purpose === 'web' && (await isWebCopy(picture))) return described(picture);
    const moves = ['gif', 'webp'].includes(source);
    // Browsers and other programs read over the small faults that many cameras leave in their files.
    const reading = { failOn: 'error', sequentialRead: true, limitInputPixels: mostPixels } as const;
    const seen = sharp(picture, { animated: moves, ...reading });
    // Browsers turn pictures as these say themselves, but none of this format.
    if (source !== 'webp') seen.autoOrient();
    const copy = await screenColours(seen);
    if (purpose === 'web') {
      const { width, height } = await sharp(picture, reading).metadata();
      const longer = Math.round(Math.max(width, height) * reducingScale({ width, height }, webSides));
      copy.resize({ width: longer, height: longer, fit: 'inside', withoutEnlargement: true });
    }
    const format = purpose === 'web' ? webFormat(source) : source;
    return described(await encode(copy, format, purpose).toBuffer());
  } catch (cause) {
    throw new Error(`${name} is damaged, or no picture`, { cause });
  }
}

function described(bytes: Uint8Array): CopyForOthers {
  const { contentType, extensions } = formatOfBytes('image', bytes)!;
  return { bytes, contentType, extension: extensions[0]! };
}

/** A small picture that says nothing else needs no copy. Pages are published again and again, and each would lose a little. */
async function isWebCopy(picture: Uint8Array): Promise<boolean> {
  const { default: sharp } = await import('sharp');
  const { format, width, height, exif, xmp, iptc, icc, comments, pages = 1 } = await sharp(picture).metadata();
  const isPlain = !exif && !xmp && !iptc && !icc && !comments && ['jpeg', 'webp', 'png'].includes(format);
  const isSmall = reducingScale({ width, height }, webSides) >= 1;
  return isPlain && isSmall && picture.length <= Math.max(smallBytes, width * height * pages);
}

const smallBytes = 50_000;

const webFormat = (source: string): string => (source === 'jpeg' ? 'jpeg' : 'webp');

function encode(copy: Sharp, format: string, purpose: 'web' | 'work'): Sharp {
  const isForWeb = purpose === 'web';
  switch (format) {
    case 'jpeg':
      return isForWeb
        ? copy.jpeg({ quality: 82, mozjpeg: true })
        : copy.jpeg({ quality: 95, chromaSubsampling: '4:4:4' });
    case 'webp':
      return copy.webp({ quality: isForWeb ? 85 : 95 });
    case 'gif':
      return copy.gif();
    default:
      return copy.png();
  }
}
