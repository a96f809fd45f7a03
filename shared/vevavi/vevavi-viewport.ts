import type { VevaviViewport } from '../contracts/vevavi.js';

const farthest = 10_000_000;

function isBetween(value: unknown, least: number, most: number): value is number {
  return typeof value === 'number' && value >= least && value <= most;
}

/** The viewport alone, without whatever else the value carries. */
export function parseVevaviViewport(value: unknown): VevaviViewport {
  const { x, y, zoom } = (value ?? {}) as Record<keyof VevaviViewport, unknown>;
  if (
    Array.isArray(value) ||
    !isBetween(x, -farthest, farthest) ||
    !isBetween(y, -farthest, farthest) ||
    !isBetween(zoom, 0.05, 3)
  ) {
    throw new Error('Vevavi viewport is invalid');
  }
  return { x, y, zoom };
}
