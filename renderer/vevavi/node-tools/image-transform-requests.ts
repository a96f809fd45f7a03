import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Size } from '../../../shared/contracts/foundation.js';
import {
  type ImageTransform,
  imageTransformLimits,
  transformedFormats,
} from '../../../shared/contracts/image-transform.js';
import { formatOfExtension } from '../../../shared/files/media-formats.js';
import type { MessageKey } from '../../app/locale/message-catalog.js';
import type { MessageValues } from '../../app/locale/translate.js';
import type { ImageToolMode, ImageTransformRequest } from '../context/node-bar-inputs.js';

// What the settings of an image tool come to: the pictures that they make, or what stands in the way.

/** Numbers as they are typed. */
export interface ImageToolSettings {
  width: string;
  height: string;
  fit: ImageTransform['fit'];
  cropLeft: string;
  cropTop: string;
  cropWidth: string;
  cropHeight: string;
  splitRows: number;
  splitColumns: number;
  upscaleTarget: number;
  kernel: NonNullable<ImageTransform['kernel']>;
  rotate: NonNullable<ImageTransform['rotate']>;
  flipHorizontal: boolean;
  flipVertical: boolean;
  format: ImageTransform['format'];
  quality: number;
}

/** The picture as it is shown, upright. */
export type SourcePicture = Pick<ArtifactItem, 'size'> & Partial<Size>;

export interface Problem {
  key: MessageKey;
  values?: MessageValues;
}

export type ImageToolPlan =
  | { problem: Problem }
  /** `size` is that of the picture, or of its first piece, to the pixel. */
  | { problem?: undefined; request: ImageTransformRequest; size: Size };

const { maxEdge, maxPixels, maxSourcePixels, maxSourceBytes } = imageTransformLimits;
export const upscaleTargets = [1_024, 2_048, 4_096, maxEdge] as const;

/** What a tool begins with, beside what the user has entered there. */
export function initialImageToolSettings(
  { width, height, name }: Partial<Size> & { name: string },
  { flipHorizontal, flipVertical }: Partial<ImageToolSettings> = {},
): ImageToolSettings {
  const text = (length?: number) => (length ? String(length) : '');
  const longerSide = Math.max(width ?? 0, height ?? 0);
  // Larger pictures begin with the largest size that they can get.
  const shrink = Math.max(1, longerSide / maxEdge, Math.sqrt(((width ?? 0) * (height ?? 0)) / maxPixels));
  return {
    width: text(width && Math.floor(width / shrink)),
    height: text(height && Math.floor(height / shrink)),
    fit: 'inside',
    cropLeft: '0',
    cropTop: '0',
    cropWidth: text(width),
    cropHeight: text(height),
    splitRows: 2,
    splitColumns: 2,
    upscaleTarget: upscaleTargets.find((target) => target > longerSide) ?? maxEdge,
    kernel: 'lanczos3',
    // Whoever only flips a picture does not want it on its side.
    rotate: flipHorizontal || flipVertical ? 0 : 90,
    flipHorizontal: false,
    flipVertical: false,
    format: formatLike(name),
    quality: 90,
  };
}

/** The format of the source, or what comes closest to it: as a PNG, a photo takes ten times the room. */
function formatLike(name: string): ImageToolSettings['format'] {
  const format = formatOfExtension(name.slice(name.lastIndexOf('.')))?.name;
  if (format === 'avif') return 'webp';
  return transformedFormats.find((made) => made === format) ?? 'png';
}

/** The text as a whole number of pixels, if it is one. */
export function pixels(text: string, least = 1): number | undefined {
  const value = text.trim() === '' ? Number.NaN : Number(text);
  return Number.isSafeInteger(value) && value >= least ? value : undefined;
}

export function planImageTransform(
  mode: ImageToolMode,
  settings: ImageToolSettings,
  { width, height, size: bytes = 0 }: SourcePicture,
): ImageToolPlan {
  if (!width || !height) return refuse('imageTools.problem.unknownSize');
  if (width * height > maxSourcePixels || bytes > maxSourceBytes) return refuse('imageTools.problem.sourceTooLarge');
  const plan = planners[mode](settings, { width, height });
  if (plan.problem) return plan;
  const { size } = plan;
  if (Math.max(size.width, size.height) > maxEdge) return refuse('imageTools.problem.tooLarge', { edge: maxEdge });
  return size.width * size.height > maxPixels ? refuse('imageTools.problem.tooManyPixels', { ...size }) : plan;
}

/** The part of the picture that the fields say, also where it is too large for a result. */
export function chosenCrop(settings: ImageToolSettings, source: Size): ImageTransform['crop'] {
  const crop = writtenCrop(settings);
  return crop && liesWithin(crop, source) ? crop : undefined;
}

function writtenCrop({ cropLeft, cropTop, cropWidth, cropHeight }: ImageToolSettings): ImageTransform['crop'] {
  const [left, top] = [pixels(cropLeft, 0), pixels(cropTop, 0)];
  const [width, height] = [pixels(cropWidth), pixels(cropHeight)];
  return left === undefined || top === undefined || !width || !height ? undefined : { left, top, width, height };
}

const liesWithin = ({ left, top, width, height }: NonNullable<ImageTransform['crop']>, source: Size): boolean =>
  left + width <= source.width && top + height <= source.height;

const refuse = (key: MessageKey, values?: MessageValues): ImageToolPlan => ({ problem: { key, values } });

const planners: Readonly<Record<ImageToolMode, (settings: ImageToolSettings, source: Size) => ImageToolPlan>> = {
  resize(settings, source) {
    const [width, height] = [pixels(settings.width), pixels(settings.height)];
    if (!width || !height) return refuse('imageTools.problem.pixels');
    if (settings.fit !== 'inside') {
      const isLarger = width > source.width || height > source.height;
      if (settings.fit === 'cover' && isLarger) return refuse('imageTools.problem.enlarges', { ...source });
      return { request: { ...common(settings), width, height }, size: { width, height } };
    }
    const shrink = Math.max(1, source.width / width, source.height / height);
    return { request: { ...common(settings), width, height }, size: shrunk(source, shrink) };
  },

  crop(settings, source) {
    const crop = writtenCrop(settings);
    if (!crop) return refuse('imageTools.problem.pixels');
    if (!liesWithin(crop, source)) return refuse('imageTools.problem.outside', { ...source });
    return { request: { ...common(settings), crop }, size: { width: crop.width, height: crop.height } };
  },

  split(settings, source) {
    const { splitRows: rows, splitColumns: columns } = settings;
    if (source.width < columns || source.height < rows) return refuse('imageTools.problem.tooSmall');
    const pieces = splitPicture(source, rows, columns);
    return { request: { ...common(settings), pieces }, size: pieces[0]! };
  },

  upscale(settings, source) {
    const longerSide = Math.max(source.width, source.height);
    if (settings.upscaleTarget <= longerSide) return refuse('imageTools.problem.largest', { edge: maxEdge });
    // Only the longer side: with both, rounding the shorter one would cost the longer one a pixel.
    const side = source.width >= source.height ? 'width' : 'height';
    const request = { ...common(settings), fit: 'inside' as const, withoutEnlargement: false };
    return {
      request: { ...request, [side]: settings.upscaleTarget },
      size: shrunk(source, longerSide / settings.upscaleTarget),
    };
  },

  orient(settings, { width, height }) {
    const { rotate, flipHorizontal, flipVertical } = settings;
    if (!rotate && !flipHorizontal && !flipVertical) return refuse('imageTools.problem.nothing');
    const isTurned = rotate === 90 || rotate === 270;
    return {
      request: { ...common(settings), rotate, flipHorizontal, flipVertical },
      size: isTurned ? { width: height, height: width } : { width, height },
    };
  },
};

const common = ({ fit, format, quality, kernel }: ImageToolSettings) => ({
  fit,
  format,
  quality,
  kernel,
  withoutEnlargement: true,
});

function shrunk({ width, height }: Size, shrink: number): Size {
  const length = (side: number) => Math.max(1, Math.round(side / shrink));
  return { width: length(width), height: length(height) };
}

/** Row by row. Neighbours share their borders, so the pieces cover the picture without gap or overlap. */
function splitPicture({ width, height }: Size, rows: number, columns: number) {
  const border = (index: number, count: number, length: number) => Math.floor((index * length) / count);
  return Array.from({ length: rows * columns }, (_, index) => {
    const [row, column] = [Math.floor(index / columns), index % columns];
    const [left, top] = [border(column, columns, width), border(row, rows, height)];
    return {
      left,
      top,
      width: border(column + 1, columns, width) - left,
      height: border(row + 1, rows, height) - top,
    };
  });
}
