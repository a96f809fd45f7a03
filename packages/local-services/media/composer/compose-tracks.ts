import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import type { ComposedTrack } from './compose-track.js';
import type { Piece } from './piece.js';

const mostThreads = 4;

/** Composes tracks in threads of their own: each takes a second or two, in which nobody else would be served. */
export async function composeTracks(pieces: readonly Piece[]): Promise<ComposedTrack[]> {
  const threads = Math.min(mostThreads, availableParallelism(), pieces.length);
  const shares = Array.from({ length: threads }, (_, thread) => pieces.filter((_, at) => at % threads === thread));
  const composed = await Promise.all(shares.map(composeInThread));
  return pieces.map((_, at) => composed[at % threads]![Math.floor(at / threads)]!);
}

async function composeInThread(workerData: Piece[]): Promise<ComposedTrack[]> {
  const worker = new Worker(new URL('./compose-tracks-worker.ts', import.meta.url), { workerData });
  const [tracks] = await once(worker, 'message');
  return tracks;
}
