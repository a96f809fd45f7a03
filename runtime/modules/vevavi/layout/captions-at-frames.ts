import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { hasTitleAbove } from '../domain/vevavi-node-text.js';
import { RectangleGrid } from './rectangle-grid.js';
import { groupBounds } from './vevavi-group-frames.js';
import { type VevaviCard, vevaviCard } from './vevavi-layout-coordinates.js';
import type { VevaviNodeSizes } from './vevavi-node-size.js';

/** How far below its picture a text may stand that the frame of the group has not taken in. */
const farthest = 48;

/**
 * The groups, by the ids of texts that belong to none but stand as captions close under pictures in these, across the lower edge
 * of the frame.
 */
export function captionsAtFrames(nodes: readonly VevaviNode[], sizes?: VevaviNodeSizes): Map<string, string> {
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
  return new Map(
    nodes.flatMap((node) => {
      if (frames.size === 0 || node.groupId || !isText(node) || hasTitleAbove(node.data)) return [];
      const text = vevaviCard(node, sizes);
      const [nearest] = grid
        .numbersAt(text)
        .map((number) => pictures[number]!)
        .filter((picture) => isInColumn(text, picture))
        .map((picture) => ({ ...picture, gap: gapBetween(picture, text) }))
        .sort((one, other) => one.gap - other.gap);
      const frame = frames.get(nearest?.groupId ?? '');
      if (!nearest || !frame || nearest.y > text.y) return [];
      const isAcrossEdge = text.y <= frame.y + frame.height && text.y + text.height > frame.y + frame.height;
      return isAcrossEdge && nearest.gap <= farthest ? [[node.id, nearest.groupId!] as const] : [];
    }),
  );
}

function isInColumn(text: VevaviCard, picture: VevaviCard): boolean {
  const common = Math.min(text.x + text.width, picture.x + picture.width) - Math.max(text.x, picture.x);
  return text.width <= 2 * picture.width && 2 * common >= Math.min(text.width, picture.width);
}

const gapBetween = (one: VevaviCard, other: VevaviCard) =>
  Math.max(0, other.y - one.y - one.height, one.y - other.y - other.height);
