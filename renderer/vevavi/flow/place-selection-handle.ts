import type { Point, Rectangle } from '../../../shared/contracts/foundation.js';
import { coveredShare, overlaps } from '../rules/rectangles.js';

/** How large the handle is on the screen. */
export const selectionHandleSize = 28;
/** How much of a card may lie under it before anybody minds. */
const edgeNoticed = 3;
/** What it costs to lie on a card: the next click may be for one that is not selected. */
const costs = { selected: 10, other: 100 };
const shares = Array.from({ length: 33 }, (_, step) => step / 32);

/**
 * Where the handle of several selected cards stands: at the middle of the right side of their frame, or at the nearest place
 * at the frame where no card is. Without such a place it rather lies on the selected cards than on others. The answer is its
 * upper left corner from that of the frame.
 */
export function placeSelectionHandle({
  frame,
  selected,
  others,
  enlarged,
}: {
  frame: Rectangle;
  selected: readonly Rectangle[];
  others: readonly Rectangle[];
  /** How many units of the canvas are one pixel of the screen. */
  enlarged: number;
}): Point {
  const size = selectionHandleSize * enlarged;
  const { width, height } = frame;
  const usual = { x: width - enlarged, y: (height - size) / 2 };
  const middle = { x: frame.x + size, y: frame.y + size, width: width - 2 * size, height: height - 2 * size };
  // Thousands may be selected, and few of them lie at the frame.
  const near = (cards: readonly Rectangle[]) =>
    cards.filter((card) => overlaps(card, frame, size) && coveredShare(card, middle) < 1);
  const cards = [
    ...near(selected).map((card) => ({ card, cost: costs.selected })),
    ...near(others).map((card) => ({ card, cost: costs.other })),
  ];
  const costOf = ({ x, y }: Point) => {
    const handle = { x: frame.x + x, y: frame.y + y, width: size, height: size };
    const covered = cards
      .filter(({ card }) => overlaps(card, handle, -edgeNoticed * enlarged))
      .reduce((sum, { card, cost }) => sum + cost * (1 + coveredShare(handle, card)), 0);
    return covered + Math.hypot(x - usual.x, y - usual.y) / (width + height + size);
  };
  // Outside the frame, on its line, and within.
  const places = [0, 0.25, 0.5, 0.75, 1].flatMap((inside) =>
    shares.flatMap((share) => {
      const [across, down] = [share * (width - size), share * (height - size)];
      return [
        { x: width - inside * size, y: down },
        { x: across, y: height - inside * size },
        { x: across, y: (inside - 1) * size },
        { x: (inside - 1) * size, y: down },
      ];
    }),
  );
  let [best, least] = [usual, costOf(usual)];
  for (const place of places) {
    const cost = costOf(place);
    if (cost < least) [best, least] = [place, cost];
  }
  return best;
}
