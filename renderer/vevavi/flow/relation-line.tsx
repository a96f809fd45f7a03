import { BaseEdge, BezierEdge, type EdgeProps, getSmoothStepPath, Position, useInternalNodes } from '@xyflow/react';
import type { ReactNode } from 'react';
import type { Rectangle } from '../../../shared/contracts/foundation.js';
import type { DrawnEdge } from '../context/projected-node.js';
import { placeOf } from '../rules/rectangles.js';

/** How far below the cards a relation goes back: in the middle between rows that stand close. */
const distance = 12;
/** Between cards that are farther apart there may be pictures, which a straight line would seem to connect. */
const nearBeside = 200;

/** The curve of the graph view runs straight across both cards when it goes back to the left. */
export function RelationLine(edge: EdgeProps<DrawnEdge>): ReactNode {
  return edge.targetX < edge.sourceX ? <LineAroundCards {...edge} /> : <BezierEdge {...edge} />;
}

function LineAroundCards({ id, source, target, interactionWidth, ...line }: EdgeProps<DrawnEdge>): ReactNode {
  const cards = useInternalNodes([source, target]).map(placeOf);
  const [from, to] = cards;
  const straight = from && to && straightLine(from, to);
  const ends = cards.map(({ y, height }) => y + height);
  const [upperEnd, lowerStart] = [Math.min(...ends), Math.max(...cards.map(({ y }) => y))];
  const fitsBetween = lowerStart - upperEnd > 2 * distance;
  // Close to the upper one: in the middle between them it would pass behind cards in the same column.
  const centerY = (fitsBetween ? upperEnd : Math.max(...ends)) + distance;
  const [path] = getSmoothStepPath({ ...line, ...(straight ?? { centerY }), borderRadius: 16 });
  return <BaseEdge id={id} path={path} interactionWidth={interactionWidth} />;
}

/** The line that leaves by the nearest side, to a card right below, above or on the left. */
export function straightLine(from: Rectangle, to: Rectangle) {
  const [left, top] = [Math.max(from.x, to.x), Math.max(from.y, to.y)];
  const right = Math.min(from.x + from.width, to.x + to.width);
  const bottom = Math.min(from.y + from.height, to.y + to.height);
  const isNear = (gap: number) => gap >= 0 && gap <= nearBeside;
  if (left < right && isNear(top - bottom)) {
    const x = (left + right) / 2;
    const isDown = to.y > from.y;
    return {
      sourceX: x,
      targetX: x,
      sourceY: isDown ? bottom : top,
      targetY: isDown ? top : bottom,
      sourcePosition: isDown ? Position.Bottom : Position.Top,
      targetPosition: isDown ? Position.Top : Position.Bottom,
    };
  }
  if (top < bottom && to.x < from.x && isNear(left - right)) {
    const y = (top + bottom) / 2;
    const positions = { sourcePosition: Position.Left, targetPosition: Position.Right };
    return { sourceX: left, targetX: right, sourceY: y, targetY: y, ...positions };
  }
  return undefined;
}
