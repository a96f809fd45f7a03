/*
 * Plays the same turns of the wheel on two canvases, the full one and a bare one, and compares
 * their frames. More is better here, so the target is a floor and not a ceiling.
 */
import type { Benchmark } from './benchmark.js';
import { CanvasPair, framesOfTurns, type Turn } from './canvas-frames-page/canvas-pair.js';

const canvases = new CanvasPair();

/** The wheel zooms from all cards in to a few, and back. */
const zoom: Turn[] = [
  { deltaY: -0.22, ctrlKey: true, ms: 1_000 },
  { deltaY: 0.22, ctrlKey: true, ms: 1_000 },
];

export default {
  name: 'Frames while zooming 300 cards against the bare graph view',
  target: 0.9,
  atLeast: true,
  prepare: () => canvases.open({ scene: 'vevavi-hundreds', cards: 300, whole: true }),
  subject: () => framesOfTurns(canvases.vevavi, zoom),
  baseline: () => framesOfTurns(canvases.bare, zoom),
  dispose: () => canvases.close(),
} satisfies Benchmark;
