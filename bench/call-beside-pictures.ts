import type { Benchmark } from './benchmark.js';
import { type LargePictures, type Loading, openLargePictures } from './fixtures/large-pictures.js';

let pictures: LargePictures;
let loading: Loading;

/** Edits and the agent's answers go on while somebody opens a canvas with large pictures. */
export default {
  name: 'the longest wait of a call while six pictures of 40 MB load, beside that loading',
  target: 0.25,

  async prepare() {
    pictures = await openLargePictures();
  },

  async baseline() {
    loading = await pictures.showPreviews();
    return loading.total;
  },
  subject: () => loading.longestCall,
  dispose: () => pictures.close(),
} satisfies Benchmark;
