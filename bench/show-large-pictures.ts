/*
 * Compares the total time of showing large pictures as previews on a canvas with that from a plain
 * server; the fixture opened in `prepare` does both and is closed at the end.
 */
import type { Benchmark } from './benchmark.js';
import { type LargePictures, openLargePictures } from './fixtures/large-pictures.js';

let pictures: LargePictures;

export default {
  name: 'six pictures of 40 MB on a canvas, beside the same from a plain server',
  target: 1.5,

  async prepare() {
    pictures = await openLargePictures();
  },

  subject: async () => (await pictures.showPreviews()).total,
  baseline: async () => (await pictures.showFromServer()).total,
  dispose: () => pictures.close(),
} satisfies Benchmark;
