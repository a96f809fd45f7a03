import { BaseEdge, BezierEdge, type EdgeProps, getSmoothStepPath, useInternalNodes } from '@xyflow/react';
import type { ReactNode } from 'react';
import type { DrawnEdge } from '../context/projected-node.js';

/** How far below the cards a relation goes back. */
const distance = 24;

/** The curve of the graph view runs straight across both cards when it goes back to the left. */
export function RelationLine(edge: EdgeProps<DrawnEdge>): ReactNode {
  return edge.targetX < edge.sourceX ? <LineAroundCards {...edge} /> : <BezierEdge {...edge} />;
}

function LineAroundCards({ id, source, target, interactionWidth, ...ends }: EdgeProps<DrawnEdge>): ReactNode {
  const cards = useInternalNodes([source, target]).map(({ internals, measured }) => {
    const { y: top } = internals.positionAbsolute;
    return { top, bottom: top + (measured.height ?? 0) };
  });
  const upperEnd = Math.min(...cards.map(({ bottom }) => bottom));
  const lowerStart = Math.max(...cards.map(({ top }) => top));
  const fitsBetween = lowerStart - upperEnd > 2 * distance;
  const centerY = fitsBetween ? (upperEnd + lowerStart) / 2 : Math.max(...cards.map(({ bottom }) => bottom)) + distance;
  const [path] = getSmoothStepPath({ ...ends, centerY, borderRadius: 16 });
  return <BaseEdge id={id} path={path} interactionWidth={interactionWidth} />;
}
