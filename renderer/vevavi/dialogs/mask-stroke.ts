import type { Point, Size } from '../../../shared/contracts/foundation.js';

export interface MaskStroke {
  mode: 'paint' | 'erase';
  /** The diameter of the brush, in pixels of the picture. */
  size: number;
  /** The points as fractions of the picture's width and height. */
  points: Point[];
}

export interface MaskInk {
  paint: string;
  /** What an erasing stroke leaves. Without it the stroke takes away what lies under it. */
  erase?: string;
}

/**
 * Draws a stroke, or what has come to it since it had `from` points. `scale` is how large the surface is beside the
 * picture.
 */
export function drawMaskStroke(
  surface: CanvasRenderingContext2D,
  { mode, size, points }: MaskStroke,
  { ink, scale, from = 0 }: { ink: MaskInk; scale: number; from?: number },
): void {
  const { width, height } = surface.canvas;
  // The line goes on where it has ended.
  const [first, ...others] = points.slice(Math.max(0, from - 1)).map(({ x, y }) => ({ x: x * width, y: y * height }));
  if (!first) return;
  const color = mode === 'paint' ? ink.paint : ink.erase;
  surface.globalCompositeOperation = color ? 'source-over' : 'destination-out';
  surface.fillStyle = color ?? 'black';
  surface.strokeStyle = color ?? 'black';
  surface.lineWidth = size * scale;
  surface.lineCap = 'round';
  surface.lineJoin = 'round';

  surface.beginPath();
  surface.arc(first.x, first.y, (size * scale) / 2, 0, 2 * Math.PI);
  surface.fill();
  if (!others.length) return;
  surface.beginPath();
  surface.moveTo(first.x, first.y);
  for (const { x, y } of others) surface.lineTo(x, y);
  surface.stroke();
}

/**
 * A PNG of the picture's own size: black may change, white must stay. Nothing when all that was painted has been erased
 * again.
 */
export async function rasterizeMask(
  strokes: readonly MaskStroke[],
  { width, height }: Size,
): Promise<string | undefined> {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const surface = canvas.getContext('2d');
  if (!surface) throw new Error('Mask creation is unavailable in this environment');
  surface.fillStyle = 'white';
  surface.fillRect(0, 0, width, height);
  for (const stroke of strokes) drawMaskStroke(surface, stroke, { ink: { paint: 'black', erase: 'white' }, scale: 1 });
  if (isWhite(surface)) return undefined;
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  if (!png) throw new Error('Mask creation is unavailable in this environment');
  return dataUrlOf(png);
}

/** Erasing leaves a pale rim where a stroke was. */
const darkestWhite = 128;
const rowsAtOnce = 256;

function isWhite(surface: CanvasRenderingContext2D): boolean {
  const { width, height } = surface.canvas;
  for (let top = 0; top < height; top += rowsAtOnce) {
    const { data } = surface.getImageData(0, top, width, Math.min(rowsAtOnce, height - top));
    for (let pixel = 0; pixel < data.length; pixel += 4) if (data[pixel]! < darkestWhite) return false;
  }
  return true;
}

function dataUrlOf(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

/** The longer side of what is drawn over a picture: finer than any window shows it, and quick to fill. */
const longestDrawnSide = 1_600;

export function maskSurfaceSize({ width, height }: Size): Size {
  const scale = Math.min(1, longestDrawnSide / Math.max(width, height));
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

export function maskBrushSizes(picture: Size): { min: number; max: number; initial: number } {
  const side = Math.min(picture.width, picture.height);
  return {
    min: 8,
    max: Math.min(320, Math.max(80, Math.round(side / 3))),
    initial: Math.max(16, Math.min(120, Math.round(side / 12))),
  };
}
