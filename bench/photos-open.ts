/*
 * Times the opening of a canvas, as `open` of the fixture answers it. Leaving comes after that
 * time is taken, and lets the next round open its canvas anew.
 */
import type { Benchmark } from './benchmark.js';
import { openPhotoCanvases, type PhotoCanvases } from './fixtures/photo-canvases.js';

let canvases: PhotoCanvases;

export default {
  name: 'opening a canvas of 300 photos until all are drawn, against the same at 512 pixels',
  target: 1.3,

  async prepare() {
    canvases = await openPhotoCanvases();
  },

  subject: () => open('photos'),
  baseline: () => open('small'),
  dispose: () => canvases.close(),
} satisfies Benchmark;

async function open(canvas: 'photos' | 'small'): Promise<number> {
  const time = await canvases.open(canvas);
  await canvases.leave(canvas);
  return time;
}
