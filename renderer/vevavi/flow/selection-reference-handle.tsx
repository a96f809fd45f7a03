/*
 * Draws a frame with one handle around two or more selected cards, and turns a click or a drag on
 * it into a request for a new card or into connections. During a drag, the end of the line is
 * local state, while the card under the pointer is written to the shared view. A release on no
 * card leaves a request there together with its line, which `RequestedLine` draws after the local
 * line is gone. The handle looks for a free place among the cards, but keeps its last one while
 * selected cards are dragged.
 */
import { useNodesStore, useReactFlow, useReactFlowStoreApi, ViewportPortal } from '@xyflow/react';
import {
  type MouseEvent,
  type PointerEvent,
  type ReactNode,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import type { Point, Rectangle } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { Icon } from '../../app/ui/icon.js';
import type { DrawnEdge, ProjectedNode } from '../context/projected-node.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { groupName } from '../node/others-in-view.js';
import { restingZoom } from '../node/resting-zoom.js';
import { isInside } from '../rules/rectangles.js';
import { withGroupMembers } from '../rules/reference-nodes.js';
import { isTuckedAway } from './far/far-view.js';
import { type FlowStores, isCard, type PlacedCard, placedCards } from './far/placed-cards.js';
import { placeSelectionHandle, selectionHandleSize } from './place-selection-handle.js';
import { nodeIdAtPoint } from './stage-elements.js';
import { connectNodes } from './use-node-connections.js';
import { enlargement } from './zoom-steps.js';

/** How far the outline lies outside the cards, in canvas units. */
const outlineDistance = 8;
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
  // `isTuckedAway` cards count neither for the frame nor as sources. The hooks below have to stay
  // ahead of the early return, so that they run in every drawing.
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
  // Set from the press until its release or cancelling. Without it, a pointer that moves over the
  // button is only passing by.
  const pressedAt = useRef<Point>(undefined);
  // Outlives the release, because the click that follows must still know that there was a drag.
  // That click or the next press resets it.
  const dragged = useRef(false);
  const [lineEnd, setLineEnd] = useState<Point>();
  const label = t('vevavi.selectionReference.use', { count: nodeIds.length });

  // The element right under the pointer wins; only without one is a card within 16 canvas units
  // taken. Groups and the selected cards themselves are no targets.
  const targetAt = (clientPoint: Point): string | undefined => {
    const { nodeLookup } = stores.nodesStore.getState();
    const isTarget = (id: string) => nodeLookup.get(id)?.data.kind !== 'group' && !nodeIds.includes(id);
    const point = screenToFlowPosition(clientPoint);
    const isBeside = (card: PlacedCard) => isTarget(card.node.id) && isInside(card, point, targetTolerance);
    return nodeIdAtPoint(clientPoint, isTarget) ?? placedCards(stores).find(isBeside)?.node.id;
  };
  const frame = {
    x: x - outlineDistance,
    y: y - outlineDistance,
    width: width + 2 * outlineDistance,
    height: height + 2 * outlineDistance,
  };
  const { handle, size } = useHandlePlace(stores, nodeIds, frame);
  // Starts at the middle of the handle's right side: with the frame at (-8, -8), the handle at
  // (215, 99) in it and a size of 28, that is (235, 105).
  const line = lineEnd && curve({ x: frame.x + handle.x + size, y: frame.y + handle.y + size / 2 }, lineEnd);
  // Without any source nothing is requested. After a mere click there is no line end, so the
  // request carries no line.
  const createFrom = (clientPoint: Point) => {
    const sourceNodeIds = withGroupMembers(nodeIds, context.conversation?.nodes ?? []);
    if (sourceNodeIds.length) view.update({ createNodeRequest: { clientPoint, sourceNodeIds, line } });
  };
  const clientPoint = ({ clientX, clientY }: PointerEvent) => ({ x: clientX, y: clientY });
  const onPointerDown = (event: PointerEvent) => {
    event.stopPropagation();
    // Moves and the release go on reaching the button when the pointer has left it, without which
    // no line could be drawn to another card.
    event.currentTarget.setPointerCapture(event.pointerId);
    pressedAt.current = clientPoint(event);
    dragged.current = false;
  };
  const onPointerMove = (event: PointerEvent) => {
    const point = clientPoint(event);
    const start = pressedAt.current;
    if (!start) return;
    // Once a drag, it stays one, even when the pointer comes back to where it was pressed. Three
    // pixels to the side are still a click, four are a drag.
    dragged.current ||= Math.hypot(point.x - start.x, point.y - start.y) >= clickDistance;
    if (!dragged.current) return;
    setLineEnd(screenToFlowPosition(point));
    view.update({ selectionHandleTargetId: targetAt(point) });
  };
  // Also serves a cancelled pointer, which then connects and creates nothing. `dragged` is left
  // alone here for the sake of the click that may follow.
  const end = () => {
    pressedAt.current = undefined;
    setLineEnd(undefined);
    view.update({ selectionHandleTargetId: undefined });
  };
  // A press that did not move does nothing here: `onClick` handles it, as it does when the button
  // is pressed by keyboard, which brings no pointer events.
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
    // A click may come without a pointer position, so the request takes its place from the button:
    // 8 pixels to its right, at half its height.
    const button = event.currentTarget.getBoundingClientRect();
    createFrom({ x: button.right + menuDistance, y: button.top + button.height / 2 });
  };

  const place = {
    transform: `translate(${frame.x}px, ${frame.y}px)`,
    width: frame.width,
    height: frame.height,
  };
  return (
    <>
      <div className="selection-frame selection-frame--line" style={place} />
      <div className="selection-frame" style={place}>
        <button
          type="button"
          className="nodrag nopan"
          style={{ left: handle.x, top: handle.y }}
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

/** Where the handle stands in the frame. It goes along with cards that are dragged, past whatever lies there. */
function useHandlePlace(stores: FlowStores, nodeIds: string[], frame: Rectangle): { handle: Point; size: number } {
  // Draws again when the resting zoom changes, since the size of the handle in canvas units
  // depends on it.
  const zoom = useSyncExternalStore(
    (listen) => restingZoom.subscribe(listen),
    () => restingZoom.current,
  );
  const last = useRef<Point>(undefined);
  const enlarged = enlargement(zoom);
  // One dragged card is enough to keep the handle where it was in the frame.
  const isDragged = nodeIds.some((id) => stores.nodesStore.getState().nodeLookup.get(id)?.dragging);
  const place = () => {
    // Of an open group, only the name is in the way.
    const nameSize = { width: groupName.width * enlarged, height: groupName.height * enlarged };
    // An open group keeps its corner but shrinks to the size of its name, so the handle may stand
    // on its empty area.
    const cards = placedCards(stores).map((card) =>
      isCard(card) || card.node.data.collapsed ? card : { ...card, ...nameSize },
    );
    const ids = new Set(nodeIds);
    // Members of a selected group count as selected too, so covering them costs less than covering
    // other cards.
    const isSelected = ({ node }: PlacedCard) => ids.has(node.id) || ids.has(node.parentId ?? '');
    const [selected, others] = [cards.filter(isSelected), cards.filter((card) => !isSelected(card))];
    return placeSelectionHandle({ frame, selected, others, enlarged });
  };
  // While dragging, the search for a place is skipped unless there is no earlier one to keep.
  const handle = (isDragged && last.current) || place();
  // Runs after each drawing, so `last` holds the place that was really shown.
  useLayoutEffect(() => {
    last.current = handle;
  });
  return { handle, size: selectionHandleSize * enlarged };
}

/** Stays from the release of a line on the empty canvas until the user has chosen what is to be made there. */
export function RequestedLine(): ReactNode {
  // Gone as soon as the view holds no request, or one that came from a click.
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
  // Both control points lie half the distance to the right of the start. From (0, 0) to (300, 400)
  // the distance is 500, so they are (250, 0) and (250, 400).
  const reach = Math.hypot(to.x - from.x, to.y - from.y) / 2;
  return `M${from.x} ${from.y}C${from.x + reach} ${from.y} ${from.x + reach} ${to.y} ${to.x} ${to.y}`;
}
