import sharp from 'sharp';
import { textMember } from '../http/service-route.js';
import { type PictureSize, reshapePicture } from './illustrator/draw-picture.js';
import type { OrderedFormat, PictureMaker } from './picture-maker.js';

/** Does with a picture what its settings say, instead of what a prompt wants. */
export type PictureTool = (source: Uint8Array, work: PictureWork) => Promise<Buffer>;

export interface PictureWork {
  pictures: PictureMaker;
  format: OrderedFormat;
  /** All files of the order, the source too. */
  files: readonly Uint8Array[];
}

export function readPictureTool(name: string, params: Record<string, unknown>): PictureTool | undefined {
  const pixels = (option: string) => Number.parseInt(String(params[option]), 10);
  if (name === 'removebg') {
    const background = textMember(params, 'bg-hex') ?? '#ffffff';
    return textMember(params, 'mask-type') === 'custom' ? cutAlongMask(background) : cutOut(background);
  }
  if (name === 'expandimage') {
    return expand({
      width: pixels('width'),
      height: pixels('height'),
      left: pixels('fill-left'),
      top: pixels('fill-top'),
    });
  }
  return undefined;
}

/** A film begins with the picture that it was ordered for, in the shape that was ordered. */
export const firstFrame =
  (size?: PictureSize): PictureTool =>
  (source, { format }) =>
    size
      ? reshapePicture(source, size, format)
      : sharp(source).rotate().keepExif().toFormat(format, { quality: 90 }).toBuffer();

/** How the application asks for an edit under a mask, which is the second picture. The number tells results of an order apart. */
const maskedWish = /^(.+)\n(?:Apply this edit only within the black mask area|只在黑色蒙版区域内修改).*?( \(\d+\))?$/s;

export function changeByWords(words: string, size?: PictureSize): PictureTool {
  const [, wish, number = ''] = maskedWish.exec(words) ?? [];
  return async (source, { pictures, format, files: [, mask] }) => {
    if (!wish || !mask) return pictures.change(source, words, format, size);
    const { data, info } = await sharp(source).rotate().png().toBuffer({ resolveWithObject: true });
    const changed = await sharp(await pictures.change(source, wish + number, 'png'))
      .resize(info.width, info.height, { fit: 'fill' })
      .removeAlpha()
      .png()
      .toBuffer();
    const mayChange = await sharp(await readMask(mask, info))
      .negate()
      .toBuffer();
    const patch = await sharp(changed).joinChannel(mayChange).png().toBuffer();
    return sharp(data)
      .composite([{ input: patch }])
      .toFormat(format, { quality: 90 })
      .toBuffer();
  };
}

const cutOut =
  (background: string): PictureTool =>
  async (source, { pictures, format }) => {
    const subject = await pictures.change(source, 'Remove the background', 'png');
    return sharp(subject).flatten({ background }).keepExif().toFormat(format, { quality: 90 }).toBuffer();
  };

/** White stays, as in every mask that the application paints. */
const cutAlongMask =
  (background: string): PictureTool =>
  async (source, { files: [, mask], format }) => {
    if (!mask) throw new Error('The mask is missing');
    const { data, info } = await sharp(source).rotate().removeAlpha().png().toBuffer({ resolveWithObject: true });
    const subject = await sharp(data)
      .joinChannel(await readMask(mask, info))
      .png()
      .toBuffer();
    return sharp(subject).flatten({ background }).toFormat(format, { quality: 90 }).toBuffer();
  };

/** One channel, in the size of the picture that it belongs to. */
function readMask(mask: Uint8Array, { width, height }: { width: number; height: number }): Promise<Buffer> {
  return sharp(mask)
    .flatten({ background: '#fff' })
    .resize(width, height, { fit: 'fill' })
    .toColourspace('b-w')
    .png()
    .toBuffer();
}

/** What lies beyond the edges is what a mirror there would show. Without a place the picture stays in the middle. */
const expand =
  (frame: { width: number; height: number; left: number; top: number }): PictureTool =>
  async (source, { format }) => {
    const { data, info } = await sharp(source).rotate().png().toBuffer({ resolveWithObject: true });
    const room = (size: number, own: number) => Math.max(0, (size || own) - own);
    const [across, down] = [room(frame.width, info.width), room(frame.height, info.height)];
    const left = Math.min(across, Number.isNaN(frame.left) ? Math.floor(across / 2) : frame.left);
    const top = Math.min(down, Number.isNaN(frame.top) ? Math.floor(down / 2) : frame.top);
    return sharp(data)
      .extend({ left, right: across - left, top, bottom: down - top, extendWith: 'mirror' })
      .toFormat(format, { quality: 90 })
      .toBuffer();
  };
