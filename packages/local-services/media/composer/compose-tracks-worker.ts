/*
 * Composes each piece of its share and posts the tracks back in one message, in the order of the
 * pieces.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { composeTrack } from './compose-track.js';
import type { Piece } from './piece.js';

parentPort!.postMessage((workerData as Piece[]).map(composeTrack));
