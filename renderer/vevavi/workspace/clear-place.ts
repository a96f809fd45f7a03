import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { coveredShare, overlaps } from '../rules/rectangles.js';

const edge = 16;
/** Below the tools of the canvas and above the controls of its view. */
const besideTools = 64;
/** Closer to a card it would seem to belong to that. */
const distance = 6;

/**
 * Where a notice that nobody has called lies on the stage: never over tools, and over no card if there is any such place. It may
 * have one of several sizes, the best one first.
 */
export function clearPlace<Sized extends Size>(
  sizes: readonly Sized[],
  { stage, tools, cards }: { stage: Size; tools: readonly Rectangle[]; cards: readonly Rectangle[] },
): (Sized & Point) | undefined {
  const places = sizes
    .flatMap((size) => placesFor(size, stage).map((corner) => ({ ...size, ...corner })))
    .filter(({ x, y, width }) => x >= edge && x + width <= stage.width - edge && y >= 0)
    .filter((place) => !tools.some((tool) => overlaps(place, tool, distance)));
  const covered = (place: Rectangle) => cards.reduce((sum, card) => sum + coveredShare(place, card), 0);
  return (
    places.find((place) => !cards.some((card) => overlaps(place, card, distance))) ??
    places.sort((one, other) => covered(one) - covered(other))[0]
  );
}

/** The first is where one looks for it. Beside the tools the canvas is least used. */
function placesFor({ width, height }: Size, stage: Size): Point[] {
  const [left, centre, right] = [edge, (stage.width - width) / 2, stage.width - edge - width];
  const [top, bottom] = [12, stage.height - edge - height];
  const above = stage.height - besideTools - height;
  return [
    { x: centre, y: besideTools },
    { x: right, y: top },
    { x: left, y: top },
    { x: right, y: bottom },
    { x: centre, y: bottom },
    { x: right, y: besideTools },
    { x: left, y: besideTools },
    { x: left, y: above },
    { x: centre, y: above },
    { x: right, y: above },
  ];
}
