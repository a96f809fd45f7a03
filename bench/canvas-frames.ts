/*
 * Counts the frames drawn while the same wheel movements run over the application's canvas and
 * over a plain graph view. Both sides answer a count, so more is better: 90 frames against 100
 * give 0.9 and just hold.
 */
import type { Benchmark } from './benchmark.js';
import { CanvasPair, framesOfTurns, type Turn } from './canvas-frames-page/canvas-pair.js';

const canvases = new CanvasPair();

/** The wheel goes over the canvas, far out, back over it and in again. */
const moves: Turn[] = [
  { deltaX: -3, deltaY: -2, ms: 600 },
  { deltaY: 2.4, ctrlKey: true, ms: 600 },
  { deltaX: 0.4, deltaY: 0.3, ms: 600 },
  { deltaY: -2.4, ctrlKey: true, ms: 600 },
];

export default {
  name: 'Frames of a canvas with 5,000 cards against the bare graph view',
  target: 0.9,
  atLeast: true,
  prepare: () => canvases.open({ scene: 'vevavi-thousands', cards: 5_000 }),
  subject: () => framesOfTurns(canvases.vevavi, moves),
  baseline: () => framesOfTurns(canvases.bare, moves),
  dispose: () => canvases.close(),
} satisfies Benchmark;
