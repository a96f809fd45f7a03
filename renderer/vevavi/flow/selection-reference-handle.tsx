import { useNodesStore, useReactFlow, useReactFlowStoreApi, ViewportPortal } from '@xyflow/react';
import { type MouseEvent, type PointerEvent, type ReactNode, useRef, useState } from 'react';
import type { Point, Rectangle } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import type { DrawnEdge, ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { isInside } from '../rules/rectangles.js';
import { withGroupMembers } from '../rules/reference-nodes.js';
import { isTuckedAway } from './far/far-view.js';
import { type PlacedCard, placedCards } from './far/placed-cards.js';
import { nodeIdAtPoint } from './stage-elements.js';
import { connectNodes } from './use-node-connections.js';

/** How far the outline lies outside the cards, and the start of the line to the right of them. In canvas units. */
const outlineDistance = 8;
const anchorDistance = 35;
/** A card is hit even a little beside it. */
const targetTolerance = 16;
/** How far a press may move to be a click, in window pixels. */
const clickDistance = 4;
const menuDistance = 8;

/** Several selected cards share one output: pressed it makes a card from all of them, dragged it connects them. */
export function SelectionReferenceHandle({
  context,
  selectedNodeIds,
}: {
  context: VevaviContext;
  selectedNodeIds: string[];
}): ReactNode {
  const selected = new Set(selectedNodeIds);
  // Draws again when one of them moves.
  const nodes = useNodesStore(({ nodes }) => nodes).filter((node) => selected.has(node.id) && !isTuckedAway(node));
  const { getNodesBounds } = useReactFlow();
  if (nodes.length < 2) return null;
  const shown = new Set(nodes.map(({ id }) => id));
  // In the order in which they were selected: a model may take the first ones alone.
  const nodeIds = selectedNodeIds.filter((id) => shown.has(id));
  return (
    <ViewportPortal>
      <SelectionOutline context={context} nodeIds={nodeIds} bounds={getNodesBounds(nodeIds)} />
    </ViewportPortal>
  );
}

function SelectionOutline({
  context,
  nodeIds,
  bounds: { x, y, width, height },
}: {
  context: VevaviContext;
  nodeIds: string[];
  bounds: Rectangle;
}): ReactNode {
  const { view } = context;
  const { t } = useLocale();
  const { screenToFlowPosition } = useReactFlow();
  const stores = useReactFlowStoreApi<ProjectedNode, DrawnEdge>();
  const pressedAt = useRef<Point>(undefined);
  const dragged = useRef(false);
  const [lineEnd, setLineEnd] = useState<Point>();
  const label = t('vevavi.selectionReference.use', { count: nodeIds.length });

  const targetAt = (clientPoint: Point): string | undefined => {
    const { nodeLookup } = stores.nodesStore.getState();
    const isTarget = (id: string) => nodeLookup.get(id)?.data.kind !== 'group' && !nodeIds.includes(id);
    const point = screenToFlowPosition(clientPoint);
    const isBeside = (card: PlacedCard) => isTarget(card.node.id) && isInside(card, point, targetTolerance);
    return nodeIdAtPoint(clientPoint, isTarget) ?? placedCards(stores).find(isBeside)?.node.id;
  };
  const line = lineEnd && curve({ x: x + width + anchorDistance, y: y + height / 2 }, lineEnd);
  const createFrom = (clientPoint: Point) => {
    const sourceNodeIds = withGroupMembers(nodeIds, context.conversation?.nodes ?? []);
    if (sourceNodeIds.length) view.update({ createNodeRequest: { clientPoint, sourceNodeIds, line } });
  };
  const clientPoint = ({ clientX, clientY }: PointerEvent) => ({ x: clientX, y: clientY });
  const onPointerDown = (event: PointerEvent) => {
    event.stopPropagation();
    event.currentTarget.setPointerCapture(event.pointerId);
    pressedAt.current = clientPoint(event);
    dragged.current = false;
  };
  const onPointerMove = (event: PointerEvent) => {
    const point = clientPoint(event);
    const start = pressedAt.current;
    if (!start) return;
    dragged.current ||= Math.hypot(point.x - start.x, point.y - start.y) >= clickDistance;
    if (!dragged.current) return;
    setLineEnd(screenToFlowPosition(point));
    view.update({ selectionHandleTargetId: targetAt(point) });
  };
  const end = () => {
    pressedAt.current = undefined;
    setLineEnd(undefined);
    view.update({ selectionHandleTargetId: undefined });
  };
  const onPointerUp = (event: PointerEvent) => {
    if (pressedAt.current && dragged.current) {
      event.stopPropagation();
      const point = clientPoint(event);
      const target = targetAt(point);
      if (target) void connectNodes(context, nodeIds, target);
      else createFrom(point);
    }
    end();
  };
  const onClick = (event: MouseEvent) => {
    event.stopPropagation();
    // The click that follows a drag.
    if (dragged.current) {
      dragged.current = false;
      return;
    }
    const button = event.currentTarget.getBoundingClientRect();
    createFrom({ x: button.right + menuDistance, y: button.top + button.height / 2 });
  };

  const place = {
    transform: `translate(${x - outlineDistance}px, ${y - outlineDistance}px)`,
    width: width + 2 * outlineDistance,
    height: height + 2 * outlineDistance,
  };
  return (
    <>
      <div className="selection-frame selection-frame--line" style={place} />
      <div className="selection-frame" style={place}>
        <button
          type="button"
          className="nodrag nopan"
          aria-label={label}
          title={label}
          // The arrow keys go on moving the cards.
          onMouseDown={(event) => event.preventDefault()}
          onPointerDown={onPointerDown}
          onPointerMove={onPointerMove}
          onPointerUp={onPointerUp}
          onPointerCancel={end}
          onClick={onClick}
        >
          <Icon name="plus" />
        </button>
      </div>
      <ReferenceLine path={line} />
    </>
  );
}

/** Stays from the release of a line on the empty canvas until the user has chosen what is to be made there. */
export function RequestedLine(): ReactNode {
  const line = useVevaviView(({ createNodeRequest }) => createNodeRequest?.line);
  return (
    <ViewportPortal>
      <ReferenceLine path={line} />
    </ViewportPortal>
  );
}

function ReferenceLine({ path }: { path?: string }): ReactNode {
  return (
    path && (
      <svg className="selection-line" aria-hidden="true">
        <path d={path} />
      </svg>
    )
  );
}

/** Leaves to the right, and arrives from the side of the start. */
function curve(from: Point, to: Point): string {
  const reach = Math.hypot(to.x - from.x, to.y - from.y) / 2;
  return `M${from.x} ${from.y}C${from.x + reach} ${from.y} ${from.x + reach} ${to.y} ${to.x} ${to.y}`;
}
