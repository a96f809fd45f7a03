import { BaseEdge, BezierEdge, type EdgeProps, getSmoothStepPath, Position, useInternalNodes } from '@xyflow/react';
import type { ReactNode } from 'react';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { DrawnEdge } from '../context/projected-node.js';
import { placeOf } from '../rules/rectangles.js';

/** How far below the cards a relation goes back. */
const distance = 24;
/** Between cards that are farther apart there may be others, which a line straight down would seem to connect. */
const nearBelow = 120;

/** The curve of the graph view runs straight across both cards when it goes back to the left. */
export function RelationLine(edge: EdgeProps<DrawnEdge>): ReactNode {
  return edge.targetX < edge.sourceX ? <LineAroundCards {...edge} /> : <BezierEdge {...edge} />;
}

function LineAroundCards({ id, source, target, interactionWidth, ...line }: EdgeProps<DrawnEdge>): ReactNode {
  const cards = useInternalNodes([source, target]).map(placeOf);
  const [from, to] = cards;
  const upright = from && to && uprightLine(from, to);
  const ends = cards.map(({ y, height }) => y + height);
  const [upperEnd, lowerStart] = [Math.min(...ends), Math.max(...cards.map(({ y }) => y))];
  const fitsBetween = lowerStart - upperEnd > 2 * distance;
  const centerY = fitsBetween ? (upperEnd + lowerStart) / 2 : Math.max(...ends) + distance;
  const [path] = getSmoothStepPath({ ...line, ...(upright ?? { centerY }), borderRadius: 16 });
  return <BaseEdge id={id} path={path} interactionWidth={interactionWidth} />;
}

/** Straight down or up to a card that lies right below or above. */
export function uprightLine(from: Rectangle, to: Rectangle) {
  const isDown = to.y > from.y;
  const [upper, lower] = isDown ? [from, to] : [to, from];
  const gap = lower.y - upper.y - upper.height;
  const [left, right] = [Math.max(from.x, to.x), Math.min(from.x + from.width, to.x + to.width)];
  if (gap < 0 || gap > nearBelow || left >= right) return undefined;
  const x = (left + right) / 2;
  const [end, start] = [upper.y + upper.height, lower.y];
  return {
    sourceX: x,
    targetX: x,
    sourceY: isDown ? end : start,
    targetY: isDown ? start : end,
    sourcePosition: isDown ? Position.Bottom : Position.Top,
    targetPosition: isDown ? Position.Top : Position.Bottom,
  };
}
