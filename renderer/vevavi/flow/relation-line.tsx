import { BaseEdge, BezierEdge, type EdgeProps, getSmoothStepPath, useInternalNodes } from '@xyflow/react';
import type { ReactNode } from 'react';
import type { DrawnEdge } from '../context/projected-node.js';
import { placeOf } from '../rules/rectangles.js';

/** How far below the cards a relation goes back. */
const distance = 24;

/** The curve of the graph view runs straight across both cards when it goes back to the left. */
export function RelationLine(edge: EdgeProps<DrawnEdge>): ReactNode {
  return edge.targetX < edge.sourceX ? <LineAroundCards {...edge} /> : <BezierEdge {...edge} />;
}

function LineAroundCards({ id, source, target, interactionWidth, ...line }: EdgeProps<DrawnEdge>): ReactNode {
  const cards = useInternalNodes([source, target]).map(placeOf);
  const ends = cards.map(({ y, height }) => y + height);
  const [upperEnd, lowerStart] = [Math.min(...ends), Math.max(...cards.map(({ y }) => y))];
  const fitsBetween = lowerStart - upperEnd > 2 * distance;
  const centerY = fitsBetween ? (upperEnd + lowerStart) / 2 : Math.max(...ends) + distance;
  const [path] = getSmoothStepPath({ ...line, centerY, borderRadius: 16 });
  return <BaseEdge id={id} path={path} interactionWidth={interactionWidth} />;
}
