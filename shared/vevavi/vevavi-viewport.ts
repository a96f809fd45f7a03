import { commandLimits } from '../contracts/command-limits.js';
import type { VevaviViewport } from '../contracts/vevavi.js';

const farthest = commandLimits.farthestPoint;

function isBetween(value: unknown, least: number, most: number): value is number {
  return typeof value === 'number' && value >= least && value <= most;
}

/** The viewport alone, without whatever else the value carries; nothing when it is none, or shows no part of a canvas. */
export function findVevaviViewport(value: unknown): VevaviViewport | undefined {
  const { x, y, zoom } = (value ?? {}) as Record<keyof VevaviViewport, unknown>;
  const isPlace = isBetween(x, -farthest, farthest) && isBetween(y, -farthest, farthest);
  return isPlace && isBetween(zoom, 0.05, 3) && !Array.isArray(value) ? { x, y, zoom } : undefined;
}

export function parseVevaviViewport(value: unknown): VevaviViewport {
  const viewport = findVevaviViewport(value);
  if (!viewport) throw new Error('Vevavi viewport is invalid');
  return viewport;
}
