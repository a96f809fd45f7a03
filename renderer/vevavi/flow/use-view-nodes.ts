import type { NodeChangeset } from '@xyflow/react';
import { useCallback, useState } from 'react';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import type { ProjectedNode } from '../context/projected-node.js';
import { entryFinder } from './entry-finder.js';
import { withExpectedMeasures } from './expected-card.js';
import { reconcileNodes, type ShownProjection } from './reconcile-nodes.js';

/** Up to here every card is drawn at once, and stays drawn. */
const mostMeasuredCards = 500;

export function isLargeVevavi(nodes: readonly unknown[]): boolean {
  return nodes.length > mostMeasuredCards;
}

interface ViewNodes {
  /** The newest projection; since then the view may have changed its nodes. */
  shown: ShownProjection;
  nodes: ProjectedNode[];
  /**
   * How often a few cards have got other places without the user's hand: by undo, alignment, the agent or a refusal. The eye
   * can follow those.
   */
  relocations: number;
  /** A drag or resize has just ended: what it left behind holds only as far as the projection knows of it. */
  gestureEnded: boolean;
}

/** The nodes that the graph view draws, and how its changes get into them. */
export function useViewNodes(
  projectedNodes: ProjectedNode[],
  vevaviNodes: readonly VevaviNode[],
): {
  nodes: ProjectedNode[];
  relocations: number;
  applyChanges(changes: NodeChangeset<ProjectedNode>): void;
} {
  const [view, setView] = useState<ViewNodes>(() => shownAnew(projectedNodes, vevaviNodes));
  const applyChanges = useCallback(
    (changes: NodeChangeset<ProjectedNode>) =>
      setView((current) => ({
        ...current,
        nodes: withMeasuredHandles(changes.applyTo(current.nodes), changes),
        gestureEnded: current.gestureEnded || endsGesture(changes),
      })),
    [],
  );
  if (view.shown.projectedNodes === projectedNodes && !view.gestureEnded) return { ...view, applyChanges };
  const next = shownAnew(projectedNodes, vevaviNodes, view);
  setView(next);
  return { ...next, applyChanges };
}

function shownAnew(projectedNodes: ProjectedNode[], vevaviNodes: readonly VevaviNode[], view?: ViewNodes): ViewNodes {
  const { nodes: before = [], relocations = 0, shown } = view ?? {};
  const nodes = withMeasures(reconcileNodes(projectedNodes, before, shown), vevaviNodes);
  return {
    shown: { projectedNodes, nodes },
    nodes,
    relocations: relocations + (haveFewOtherPlaces(nodes, before) ? 1 : 0),
    gestureEnded: false,
  };
}

/** A card is seen at once, and not only after the graph view has measured all of them and drawn them once more. */
function withMeasures(nodes: ProjectedNode[], vevaviNodes: readonly VevaviNode[]): ProjectedNode[] {
  if (nodes.every(({ measured }) => measured)) return nodes;
  const lastSizes = new Map(vevaviNodes.map(({ id, size }) => [id, size]));
  return nodes.map((node) => (node.measured ? node : withExpectedMeasures(node, lastSizes.get(node.id))));
}

/** The most cards that glide to their places at once: with more, the browser cannot keep up. */
const mostGlidingCards = 60;

function haveFewOtherPlaces(nodes: ProjectedNode[], before: ProjectedNode[]): boolean {
  const findBefore = entryFinder(before);
  const relocated = nodes.filter(({ id, position: { x, y } }, index) => {
    const place = findBefore(id, index)?.position;
    return place !== undefined && (place.x !== x || place.y !== y);
  });
  return relocated.length > 0 && relocated.length <= mostGlidingCards;
}

/** A card that turned out larger or smaller than expected has its handles elsewhere: those in the page count. */
function withMeasuredHandles(nodes: ProjectedNode[], changes: NodeChangeset<ProjectedNode>): ProjectedNode[] {
  const measured = new Set(changes.getByType('dimensions').map(({ id }) => id));
  if (!measured.size) return nodes;
  return nodes.map((node) => {
    if (!node.handles || !measured.has(node.id)) return node;
    const { handles: _, ...drawn } = node;
    return drawn;
  });
}

function endsGesture(changes: NodeChangeset<ProjectedNode>): boolean {
  return (
    changes.getByType('position').some(({ dragging }) => dragging === false) ||
    changes.getByType('dimensions').some(({ resizing }) => resizing === false)
  );
}
