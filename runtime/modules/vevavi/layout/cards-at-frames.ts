/*
 * Finds cards that belong to no group yet lie across a frame's edge, and gives each the group it
 * goes with. Frames of groups that are not collapsed are taken first, then grown around their
 * members. Each loose card is tried against the grown frames, and only a text that none of them
 * takes in is tried as a caption of the nearest picture in its column.
 */
import type { Point, Rectangle } from '../../../../shared/contracts/foundation.js';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { RectangleGrid } from '../../../../shared/vevavi/rectangle-grid.js';
import { hasTitleAbove } from '../domain/vevavi-node-text.js';
import { boundsOf, middleOf, overlapOf } from './rectangles.js';
import { groupBounds, grownFrame } from './vevavi-group-frames.js';
import { type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import type { VevaviNodeSizes } from './vevavi-node-size.js';

/** How far below its picture a text may stand that the frame of the group has not taken in. */
const farthest = 48;

/**
 * The groups, by the ids of cards that belong to none but lie across the edge of one: texts that stand as captions close under its
 * pictures, and whatever its frame takes in when it grows around members that reach over that edge.
 */
export function cardsAtFrames(nodes: readonly VevaviNode[], sizes?: VevaviNodeSizes): Map<string, string> {
  const frames = new Map(
    nodes.flatMap((node) =>
      node.kind === 'group' && !node.data.collapsed
        ? [[node.id, groupBounds({ ...node, ...node.position })] as const]
        : [],
    ),
  );
  const isText = ({ kind, data }: VevaviNode) => kind === 'instruction' && !data.draft;
  const pictures = nodes
    .filter((node) => node.kind !== 'group' && !isText(node))
    .map((node) => ({ ...vevaviCard(node, sizes), groupId: node.groupId }));
  const grid = new RectangleGrid(pictures, farthest);
  const grown = [...frames].map(([id, frame]) => {
    // Only members with their middle inside the frame make it grow, so one that stands far outside
    // does not stretch it over unrelated cards.
    const members = nodes
      .filter(({ groupId }) => groupId === id)
      .map((node) => vevaviCard(node, sizes))
      .filter((card) => liesIn(middleOf(card), frame));
    return { id, frame, around: members.length > 0 ? grownFrame(frame, boundsOf(members)) : frame };
  });
  // The card must touch the old frame and have its middle only in the grown one. If several groups
  // qualify, the first in node order wins.
  const takingIn = (card: VevaviCard) =>
    grown.find(
      ({ frame, around }) =>
        overlapOf(card, frame) > 0 && liesIn(middleOf(card), around) && !liesIn(middleOf(card), frame),
    );
  return new Map(
    nodes.flatMap((node) => {
      if (frames.size === 0 || node.groupId || node.kind === 'group') return [];
      const text = vevaviCard(node, sizes);
      const group = takingIn(text);
      if (group) return [[node.id, group.id] as const];
      if (!isText(node) || hasTitleAbove(node.data)) return [];
      const [nearest] = grid
        .numbersAt(text)
        .map((number) => pictures[number]!)
        .filter((picture) => isInColumn(text, picture))
        .map((picture) => ({ ...picture, gap: gapBetween(picture, text) }))
        .sort((one, other) => one.gap - other.gap);
      // A nearest picture without an open group ends the search, even if a farther one has a
      // frame.
      const frame = frames.get(nearest?.groupId ?? '');
      if (!nearest || !frame || nearest.y > text.y) return [];
      // With a lower edge at 300, a text from 290 to 330 counts; one that ends at 300 or begins at
      // 301 does not.
      const isAcrossEdge = text.y <= frame.y + frame.height && text.y + text.height > frame.y + frame.height;
      return isAcrossEdge && nearest.gap <= farthest ? [[node.id, nearest.groupId!] as const] : [];
    }),
  );
}

const liesIn = ({ x, y }: Point, frame: Rectangle) =>
  x >= frame.x && y >= frame.y && x <= frame.x + frame.width && y <= frame.y + frame.height;

function isInColumn(text: VevaviCard, picture: VevaviCard): boolean {
  // Negative where the two stand apart sideways. A text from 0 to 200 and a picture from 50 to 170
  // share 120, which is enough.
  const common = Math.min(text.x + text.width, picture.x + picture.width) - Math.max(text.x, picture.x);
  return text.width <= 2 * picture.width && 2 * common >= Math.min(text.width, picture.width);
}

const gapBetween = (one: VevaviCard, other: VevaviCard) =>
  Math.max(0, other.y - one.y - one.height, one.y - other.y - other.height);
