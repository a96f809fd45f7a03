import type { Point } from '../../../shared/contracts/foundation.js';

/** How a picture lies on its stage. Offsets are pixels from the middle. */
export interface ImageView {
  scale: number;
  rotation: 0 | 90 | 180 | 270;
  offsetX: number;
  offsetY: number;
  /** `scale` counts in mode `custom` only. */
  mode: 'fit' | 'actual' | 'custom';
}

/** The picture's own size and that of its stage; 0 while unknown. */
export interface ImageViewSizes {
  width: number;
  height: number;
  stageWidth: number;
  stageHeight: number;
}

const initial: ImageView = { scale: 1, rotation: 0, offsetX: 0, offsetY: 0, mode: 'fit' };

/** What stays free round a picture that fits, both sides together. */
const stageMargin = 48;

const withinLimits = (scale: number) => Math.min(8, Math.max(0.05, scale));

const turnedSize = ({ width, height }: ImageViewSizes, rotation: number) =>
  rotation % 180 === 0 ? ([width, height] as const) : ([height, width] as const);

/** The scale at which the whole picture can be seen. It is at most its own size: a small picture is not blown up. */
function fitScale(sizes: ImageViewSizes, rotation: number): number {
  const { width, height, stageWidth, stageHeight } = sizes;
  if (Math.min(width, height, stageWidth, stageHeight) <= 0) return 1;
  const [across, down] = turnedSize(sizes, rotation);
  const room = (stage: number) => Math.max(1, stage - stageMargin);
  return withinLimits(Math.min(1, room(stageWidth) / across, room(stageHeight) / down));
}

function effectiveScale(view: ImageView, sizes: ImageViewSizes): number {
  if (view.mode === 'custom') return view.scale;
  return view.mode === 'actual' ? 1 : fitScale(sizes, view.rotation);
}

/** What lies at the point, counted from the middle of the stage, stays there. */
function zoom(input: { view: ImageView; sizes: ImageViewSizes; factor: number; point?: Point }): ImageView {
  const { view, sizes, factor, point } = input;
  const before = effectiveScale(view, sizes);
  const scale = withinLimits(before * factor);
  if (scale === before) return view;
  const zoomed: ImageView = { ...view, mode: 'custom', scale };
  if (!point) return zoomed;
  const growth = scale / before;
  return {
    ...zoomed,
    offsetX: point.x - (point.x - view.offsetX) * growth,
    offsetY: point.y - (point.y - view.offsetY) * growth,
  };
}

function move(view: ImageView, sizes: ImageViewSizes, travel: Point): ImageView {
  return {
    ...view,
    mode: 'custom',
    scale: effectiveScale(view, sizes),
    offsetX: view.offsetX + travel.x,
    offsetY: view.offsetY + travel.y,
  };
}

/** Moves the picture as `move` does, but brings no edge of it further in than to that of the stage. */
function moveToEdge(view: ImageView, sizes: ImageViewSizes, travel: Point): ImageView {
  const [across, down] = turnedSize(sizes, view.rotation).map((side) => side * effectiveScale(view, sizes));
  const x = travelToEdge(travel.x, view.offsetX, across! - sizes.stageWidth);
  const y = travelToEdge(travel.y, view.offsetY, down! - sizes.stageHeight);
  return x || y ? move(view, sizes, { x, y }) : view;
}

function travelToEdge(travel: number, offset: number, outOfSight: number): number {
  const room = Math.max(0, outOfSight / 2 - Math.sign(travel) * offset);
  return Math.sign(travel) * Math.min(Math.abs(travel), room);
}

/** The picture in the middle, as large as the window allows or in its own size. */
function centre(view: ImageView, mode: 'fit' | 'actual'): ImageView {
  return { ...view, mode, offsetX: 0, offsetY: 0 };
}

function rotate(view: ImageView): ImageView {
  return { ...initial, rotation: ((view.rotation + 90) % 360) as ImageView['rotation'] };
}

export const imageViewerZoom = { initial, effectiveScale, zoom, move, moveToEdge, centre, rotate };
