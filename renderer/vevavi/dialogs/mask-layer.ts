import { drawMaskStroke, type MaskStroke } from './mask-stroke.js';

/** Opaque, so that strokes may cross and go on: the style sheet lets the picture through. */
const ink = { paint: 'rgb(255 93 111)' };

/** What is painted over a picture. Only what is new is drawn, so the last of many strokes is as quick as the first. */
export class MaskLayer {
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
