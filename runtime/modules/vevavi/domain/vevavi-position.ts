import { commandLimits } from '../../../../shared/contracts/command-limits.js';
import type { Point } from '../../../../shared/contracts/foundation.js';

/** How far from the origin a node may stand, on either axis. */
export const farthestCoordinate = commandLimits.coordinate;

/** Where the first card of an empty canvas stands, unless somebody has placed it. */
export const firstPlace: Point = { x: 170, y: 140 };

/** Level with the highest node, this far right of where the rightmost one begins. */
export function besideAll(nodes: readonly Point[], distance: number): Point {
  if (nodes.length === 0) return firstPlace;
  return {
    x: nodes.reduce((farthest, { x }) => Math.max(farthest, x), -Infinity) + distance,
    y: nodes.reduce((highest, { y }) => Math.min(highest, y), Infinity),
  };
}

/** Rounds to the nearest integer, halves upwards. Never -0, which comparisons and stored JSON tell apart from 0. */
export function wholeCoordinate(value: number): number {
  return Math.round(value) + 0;
}

export function isFinitePoint({ x, y }: Point): boolean {
  return Number.isFinite(x) && Number.isFinite(y);
}

export function isWithinVevavi({ x, y }: Point): boolean {
  return Math.abs(x) <= farthestCoordinate && Math.abs(y) <= farthestCoordinate;
}

/** Where a node that was asked to stand at the point really goes. */
export function positionWithinVevavi({ x, y }: Point): Point {
  return { x: withinVevavi(x), y: withinVevavi(y) };
}

function withinVevavi(coordinate: number): number {
  return wholeCoordinate(Math.max(-farthestCoordinate, Math.min(farthestCoordinate, coordinate)));
}
