/*
 * Times zooming and panning alone: each round opens its canvas, moves it and leaves it, and only
 * the answer of the middle step counts. Both measurements share what `prepare` opened.
 */
import type { Benchmark } from './benchmark.js';
import { openPhotoCanvases, type PhotoCanvases } from './fixtures/photo-canvases.js';

let canvases: PhotoCanvases;

export default {
  name: 'the work of zooming and panning 300 photos, against the same at 512 pixels',
  target: 1.3,

  async prepare() {
    canvases = await openPhotoCanvases();
  },

  subject: () => move('photos'),
  baseline: () => move('small'),
  dispose: () => canvases.close(),
} satisfies Benchmark;

async function move(canvas: 'photos' | 'small'): Promise<number> {
  await canvases.open(canvas);
  const time = await canvases.move();
  await canvases.leave(canvas);
  return time;
}
