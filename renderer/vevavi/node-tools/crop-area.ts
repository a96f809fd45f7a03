import type { Point, Size } from '../../../shared/contracts/foundation.js';
import type { ImageTransform } from '../../../shared/contracts/image-transform.js';

export type CropArea = NonNullable<ImageTransform['crop']>;

/** Where a frame is taken hold of: at an edge one of the two is 0. */
export interface Grip {
  x: -1 | 0 | 1;
  y: -1 | 0 | 1;
}

export function areaBetween(from: Point, to: Point): CropArea {
  return {
    left: Math.min(from.x, to.x),
    top: Math.min(from.y, to.y),
    width: Math.abs(to.x - from.x),
    height: Math.abs(to.y - from.y),
  };
}

export function movedArea(area: CropArea, by: Point, picture: Size): CropArea {
  return {
    ...area,
    left: pixelWithin(area.left + by.x, picture.width - area.width),
    top: pixelWithin(area.top + by.y, picture.height - area.height),
  };
}

/** Moves the sides at the grip. What lies opposite stays where it is. */
export function resizedArea(
  area: CropArea,
  { grip, by, picture, keepsShape }: { grip: Grip; by: Point; picture: Size; keepsShape: boolean },
): CropArea {
  const room = {
    width: grip.x === -1 ? area.left + area.width : picture.width - area.left,
    height: grip.y === -1 ? area.top + area.height : picture.height - area.top,
  };
  let width = Math.max(1, pixelWithin(area.width + grip.x * by.x, room.width));
  let height = Math.max(1, pixelWithin(area.height + grip.y * by.y, room.height));
  if (keepsShape) {
    const [across, down] = [width / area.width, height / area.height];
    // A corner follows the direction in which it was pulled further.
    const wished = Math.abs(Math.log(across)) > Math.abs(Math.log(down)) ? across : down;
    const scale = Math.min(wished, room.width / area.width, room.height / area.height);
    width = Math.max(1, Math.round(area.width * scale));
    height = Math.max(1, Math.round(area.height * scale));
  }
  return {
    left: grip.x === -1 ? area.left + area.width - width : area.left,
    top: grip.y === -1 ? area.top + area.height - height : area.top,
    width,
    height,
  };
}

export const pixelWithin = (value: number, most: number) => Math.round(Math.min(Math.max(value, 0), most));
