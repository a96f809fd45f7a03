import { Position } from '@xyflow/react';
import type { Size } from '../../../shared/contracts/foundation.js';
import { draftCardSize, vevaviAssetGridGeometry } from '../../../shared/vevavi/vevavi-node-geometry.js';
import type { ProjectedNode } from '../context/projected-node.js';
import { vevaviHandleIds } from '../node/node-handles.js';
import { nodePresentation } from '../node/node-presentation.js';

/** A written card of a few lines, as the style sheet draws it. */
const writtenCardSize: Size = { width: 220, height: 112 };

/** What a card will measure once it is drawn. Exact for everything but written cards that nobody has measured yet. */
function expectedCardSize({ width, height, data }: ProjectedNode, lastSize?: Size): Size {
  if (width !== undefined && height !== undefined) return { width, height };
  if (lastSize) return lastSize;
  if (data.draft) return draftCardSize(data.draft);
  const grid =
    nodePresentation(data.kind, data.items) === 'assets' ? vevaviAssetGridGeometry(data.items ?? []) : undefined;
  return grid ? { width: grid.cardWidth, height: grid.cardHeight } : writtenCardSize;
}

/**
 * Gives a card the size and the handles that it will have. The graph view has to draw every card once to measure it,
 * which takes seconds for thousands; those that bring their measures are drawn when they come into view.
 */
export function withExpectedMeasures(node: ProjectedNode, lastSize?: Size): ProjectedNode {
  const { width, height } = expectedCardSize(node, lastSize);
  const handle = { y: 0, width: 1, height };
  return {
    ...node,
    measured: { width, height },
    handles: [
      { ...handle, type: 'target', id: vevaviHandleIds.input, position: Position.Left, x: 0 },
      { ...handle, type: 'source', id: vevaviHandleIds.output, position: Position.Right, x: width - 1 },
    ],
  };
}
