import { drawPicture, type PictureSize, recolorPicture } from './illustrator/draw-picture.js';

export type OrderedFormat = 'jpeg' | 'png';

/** Who makes the pictures that users order. Videos are made from them. */
export interface PictureMaker {
  draw(words: string, size: PictureSize, format: OrderedFormat): Promise<Buffer>;
  /** A new version of the picture, as the words want it. It keeps its shape unless a size is ordered. */
  change(source: Uint8Array, words: string, format: OrderedFormat, size?: PictureSize): Promise<Buffer>;
}

/** Needs no model: paper cut-outs of what the words name. */
export const illustrator: PictureMaker = { draw: drawPicture, change: recolorPicture };
