import sharp from 'sharp';
import { textMember } from '../http/service-route.js';
import type { OrderedFormat, PictureMaker } from './picture-maker.js';

/** Does with a picture what its settings say, instead of what a prompt wants. */
export type PictureTool = (source: Uint8Array, pictures: PictureMaker, format: OrderedFormat) => Promise<Buffer>;

export function readPictureTool(name: string, params: Record<string, unknown>): PictureTool | undefined {
  const pixels = (option: string) => Number.parseInt(String(params[option]), 10);
  if (name === 'removebg') return cutOut(textMember(params, 'bg-hex') ?? '#ffffff');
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

const cutOut =
  (background: string): PictureTool =>
  async (source, pictures, format) => {
    const subject = await pictures.change(source, 'Remove the background', 'png');
    return sharp(subject).flatten({ background }).keepExif().toFormat(format, { quality: 90 }).toBuffer();
  };

/** What lies beyond the edges is what a mirror there would show. Without a place the picture stays in the middle. */
const expand =
  (frame: { width: number; height: number; left: number; top: number }): PictureTool =>
  async (source, _pictures, format) => {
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
