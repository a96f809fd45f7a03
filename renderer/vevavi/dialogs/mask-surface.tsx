import { type PointerEvent, type ReactNode, useLayoutEffect, useRef } from 'react';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { drawMaskStroke, type MaskStroke, maskSurfaceSize } from './mask-stroke.js';

/** Where the mask is painted, over the picture. */
export function MaskSurface({
  picture,
  strokes,
  brush,
  onStroke,
}: {
  picture: Size;
  strokes: readonly MaskStroke[];
  brush: Pick<MaskStroke, 'mode' | 'size'>;
  onStroke(stroke: MaskStroke): void;
}): ReactNode {
  const { t } = useLocale();
  const canvas = useRef<HTMLCanvasElement>(null);
  const tip = useRef<HTMLSpanElement>(null);
  const layer = useRef<MaskLayer>(undefined);
  const painted = useRef<MaskStroke>(undefined);
  const { width, height } = maskSurfaceSize(picture);
  useLayoutEffect(() => {
    if (canvas.current) layer.current ??= new MaskLayer(canvas.current, picture.width);
    layer.current?.show(strokes);
  }, [strokes, picture.width]);

  const paint = (points: Point[]) => {
    const stroke = painted.current;
    if (!stroke) return;
    const from = stroke.points.length;
    stroke.points.push(...points);
    layer.current?.extend(stroke, from);
  };
  const begin = (event: PointerEvent<HTMLCanvasElement>) => {
    if (event.button !== 0 || painted.current) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    painted.current = { ...brush, points: [] };
    paint(pointsOf(event));
  };
  const end = () => {
    const stroke = painted.current;
    painted.current = undefined;
    if (stroke) onStroke(stroke);
  };
  const move = (event: PointerEvent<HTMLCanvasElement>) => {
    const points = pointsOf(event);
    const last = points.at(-1);
    // Past React: the tip of the brush follows the hand.
    if (tip.current && last) Object.assign(tip.current.style, { left: percent(last.x), top: percent(last.y) });
    paint(points);
  };
  return (
    <>
      <canvas
        ref={canvas}
        className="mask-surface"
        width={width}
        height={height}
        role="img"
        aria-label={t('mask.vevaviLabel')}
        // Keys still reach the dialog after a press on the picture.
        tabIndex={-1}
        onPointerDown={begin}
        onPointerMove={move}
        onPointerUp={end}
        onPointerCancel={end}
      />
      <span ref={tip} className="mask-brush" style={{ width: percent(brush.size / picture.width) }} />
    </>
  );
}

const percent = (fraction: number) => `${fraction * 100}%`;

/** Where the pointer was, also between two frames, so that a quick stroke stays round. */
function pointsOf({ currentTarget, nativeEvent }: PointerEvent): Point[] {
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  const between = nativeEvent.getCoalescedEvents?.() ?? [];
  return (between.length ? between : [nativeEvent]).map(({ clientX, clientY }) => ({
    x: (clientX - left) / Math.max(1, width),
    y: (clientY - top) / Math.max(1, height),
  }));
}

/** Opaque, so that strokes may cross and go on: the style sheet lets the picture through. */
const ink = { paint: 'rgb(255 93 111)' };

/** What is painted over a picture. Only what is new is drawn, so the last of many strokes is as quick as the first. */
class MaskLayer {
  readonly #surface: CanvasRenderingContext2D | null;
  readonly #scale: number;
  #drawn: readonly MaskStroke[] = [];

  constructor(canvas: HTMLCanvasElement, pictureWidth: number) {
    this.#surface = canvas.getContext('2d');
    this.#scale = canvas.width / pictureWidth;
  }

  /** Draws what a stroke has got since it had `from` points. */
  extend(stroke: MaskStroke, from: number): void {
    if (from === 0) this.#drawn = [...this.#drawn, stroke];
    if (this.#surface) drawMaskStroke(this.#surface, stroke, { ink, scale: this.#scale, from });
  }

  /** Afterwards these strokes are there and no others. */
  show(strokes: readonly MaskStroke[]): void {
    if (this.#drawn.some((stroke, index) => stroke !== strokes[index])) this.#clear();
    for (const stroke of strokes.slice(this.#drawn.length)) this.extend(stroke, 0);
  }

  #clear(): void {
    this.#drawn = [];
    const { width = 0, height = 0 } = this.#surface?.canvas ?? {};
    this.#surface?.clearRect(0, 0, width, height);
  }
}
