/*
 * Checks chooseNearestFreeVevaviPosition twice over. A table pins down the rounding, the default
 * gap and its limits with worked positions. Then random cards are placed both by the search and by
 * a plain reference that rates a full list of places against the occupied boxes, and the two must
 * agree exactly. The reference repeats the rules of the search by hand, so a change to one needs
 * the same change in the other.
 */
import * as fc from 'fast-check';
import { describe, expect, it } from 'vitest';
import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import { chooseNearestFreeVevaviPosition } from './vevavi-fragment-placement.js';

const box = (x: number, y: number, width: number, height: number): Rectangle => ({ x, y, width, height });
const nodeSize = { width: 280, height: 58 };

describe('the nearest free position', () => {
  // The default gap of 24 gives 0 - 58 - 24 = -82; 82 below is as near, but the upper place wins.
  // A gap of 500 is cut to 240 and gives -298, and one of -5 is raised to 0.
  it.each<[Point, Rectangle[], number | undefined, Point]>([
    [{ x: 10.5, y: -2.5 }, [], undefined, { x: 11, y: -2 }],
    [{ x: 0, y: 0 }, [box(0, 0, 280, 58)], undefined, { x: 0, y: -82 }],
    [{ x: 0, y: 0 }, [box(0, 0, 280, 58)], 500, { x: 0, y: -298 }],
    [{ x: 0, y: 0 }, [box(0, 0, 280, 58)], -5, { x: 0, y: -58 }],
    [{ x: 0, y: 0 }, [box(-50_000, -50_000, 50_010, 100_000)], 0, { x: 10, y: 0 }],
  ])('from %j with %j and a gap of %s is %j', (preferredPosition, occupiedBounds, gap, expected) => {
    expect(chooseNearestFreeVevaviPosition({ preferredPosition, nodeSize, occupiedBounds, gap })).toEqual(expected);
  });
});

describe('the search through the grid', () => {
  // The reference does not check the edge of the canvas. Its rings reach at most 1,500 + 24 * 180
  // = 5,820 from the origin.
  const coordinate = fc.integer({ min: -1_500, max: 1_500 });
  const length = fc.integer({ min: 20, max: 900 });
  const rectangle = fc.record({ x: coordinate, y: coordinate, width: length, height: length });
  const occupied = fc.array(rectangle, { maxLength: 25 });

  it('finds the free place that comparing everything finds', async () => {
    await fc.assert(
      fc.property(rectangle, occupied, fc.integer({ min: 0, max: 60 }), (card, occupiedBounds, gap) => {
        const places = [card, ...rings(card, card)];
        for (const { x, y, width, height } of occupiedBounds) {
          const [right, left, below, above] = [
            x + width + gap,
            x - card.width - gap,
            y + height + gap,
            y - card.height - gap,
          ];
          places.push(
            ...[
              { x: right, y: card.y },
              { x: left, y: card.y },
              { x: card.x, y: below },
              { x: card.x, y: above },
              { x: right, y },
              { x, y: below },
            ],
          );
        }
        const found = chooseNearestFreeVevaviPosition({ preferredPosition: card, nodeSize: card, occupiedBounds, gap });
        expect(found).toEqual(best(places, card, card, occupiedBounds, gap));
      }),
    );
  });

  function rings({ x, y }: Point, { width, height }: Rectangle): Point[] {
    const step = Math.min(180, Math.max(48, Math.max(width, height) / 3));
    const offsets = Array.from({ length: 49 }, (_, at) => at - 24);
    return offsets.flatMap((dx) => offsets.map((dy) => ({ x: x + dx * step, y: y + dy * step })));
  }

  function best(
    places: Point[],
    preferred: Point,
    { width, height }: Rectangle,
    others: Rectangle[],
    margin: number,
  ): Point {
    // For a card from 0 to 100, a box from 110 to 160 and a margin of 24 this is 100 - 86 = 14.
    const covered = (low: number, size: number, otherLow: number, otherSize: number) =>
      Math.max(0, Math.min(low + size, otherLow + otherSize + margin) - Math.max(low, otherLow - margin));
    const rated = places.map((place) => {
      // Adding 0 turns -0 into 0, which toEqual tells apart.
      const [x, y] = [Math.round(place.x) + 0, Math.round(place.y) + 0];
      const overlap = others.reduce(
        (sum, other) => sum + covered(x, width, other.x, other.width) * covered(y, height, other.y, other.height),
        0,
      );
      return { x, y, overlap, distance: (x - preferred.x) ** 2 + (y - preferred.y) ** 2 };
    });
    // Where nothing is free, the least covered place wins.
    rated.sort((a, b) => a.overlap - b.overlap || a.distance - b.distance || a.y - b.y || a.x - b.x);
    return { x: rated[0]!.x, y: rated[0]!.y };
  }
});
