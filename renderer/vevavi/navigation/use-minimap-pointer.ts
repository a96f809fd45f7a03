import { useReactFlow, useReactFlowStoreApi } from '@xyflow/react';
import { type PointerEvent, type RefObject, useMemo, type WheelEvent } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { prefersReducedMotion } from '../../app/ui/use-prefers-reduced-motion.js';
import type { DrawnEdge, ProjectedNode } from '../context/projected-node.js';
import { placedCards, vevaviArea } from '../flow/far/placed-cards.js';
import { isInside, onCanvas } from '../rules/rectangles.js';

/** What the minimap shows. While the view is dragged it stays, or it would run away from the pointer. */
export interface ShownArea {
  area: VevaviViewport;
  isHeld: boolean;
}

/** How far a pointer may move on a click, in pixels: cards are small there, and no hand is quite still. */
const tolerance = 2;
const moveMs = 220;

/** A drag on the minimap moves the view, a click goes to a card or a place, the wheel zooms. Nothing of this selects a card. */
export function useMinimapPointer(shown: RefObject<ShownArea>) {
  const flow = useReactFlow<ProjectedNode, DrawnEdge>();
  const stores = useReactFlowStoreApi<ProjectedNode, DrawnEdge>();
  return useMemo(() => {
    let pressed: Point | undefined;
    /** The way from the pointer to the middle of the view. */
    let grip: Point = { x: 0, y: 0 };
    const pointOf = ({ nativeEvent: { offsetX, offsetY } }: PointerEvent): Point =>
      onCanvas({ x: offsetX, y: offsetY, width: 0, height: 0 }, shown.current.area);
    const goTo = ({ x, y }: Point, duration = 0) =>
      void flow.setCenter(x, y, { zoom: flow.getZoom(), duration, interpolate: 'linear' });
    const letGo = () => {
      pressed = undefined;
      shown.current.isHeld = false;
    };

    return {
      onPointerDown(event: PointerEvent) {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        pressed = pointOf(event);
        const view = vevaviArea(stores);
        grip = isInside(view, pressed)
          ? { x: view.x + view.width / 2 - pressed.x, y: view.y + view.height / 2 - pressed.y }
          : { x: 0, y: 0 };
      },
      onPointerMove(event: PointerEvent) {
        if (!pressed) return;
        const point = pointOf(event);
        const distance = Math.hypot(point.x - pressed.x, point.y - pressed.y) * shown.current.area.zoom;
        if (!shown.current.isHeld && distance <= tolerance) return;
        shown.current.isHeld = true;
        goTo({ x: point.x + grip.x, y: point.y + grip.y });
      },
      onPointerUp(event: PointerEvent) {
        const isClick = pressed && !shown.current.isHeld;
        const point = pointOf(event);
        letGo();
        if (!isClick) return;
        const view = vevaviArea(stores);
        // A card that is pointed at is to be seen as a whole, if the view has room for it.
        const card = placedCards(stores).findLast(
          (placed) =>
            placed.width <= view.width &&
            placed.height <= view.height &&
            isInside(placed, point, tolerance / shown.current.area.zoom),
        );
        const place = card ? { x: card.x + card.width / 2, y: card.y + card.height / 2 } : point;
        goTo(place, prefersReducedMotion() ? 0 : moveMs);
      },
      onPointerCancel: letGo,
      onWheel: ({ deltaY }: WheelEvent) => void flow.zoomTo(flow.getZoom() * 2 ** (-deltaY / 100)),
    };
  }, [flow, stores, shown]);
}
