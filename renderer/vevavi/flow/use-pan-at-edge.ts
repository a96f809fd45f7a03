import { type RefObject, useEffect, useRef } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { hear } from '../../app/ui/hear.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { HandAtEdge, panningEdge } from './hand-at-edge.js';

/** What a hand can take farther than the user sees. */
const carried = '.react-flow__node.dragging, .react-flow__connection, .react-flow__selection';
/** Whoever comes a little too far still sees what it was aimed at. */
const fastestStep = 8;
/** Who carries a card out of sight goes on over the edge of the stage. */
const farthestBeside = 80;

/**
 * Moves the canvas on under cards, lines and rubber bands that rest at the edge of the stage. Answers how far it has done so
 * since the hand took hold, as a way on the canvas.
 */
export function usePanAtEdge(context: VevaviContext): RefObject<Point> {
  const panned = useRef<Point>({ x: 0, y: 0 });
  useEffect(() => {
    let hand: HandAtEdge | undefined;
    let last: PointerEvent | undefined;
    let frame = 0;
    const pan = () => {
      const { flow, stage } = context;
      if (!flow || !last || !stage.current?.querySelector(carried)) return;
      const { clientX, clientY } = last;
      const { left, right, top, bottom } = stage.current.getBoundingClientRect();
      const { x, y, zoom } = flow.getViewport();
      const [aside, down] = [step(clientX - left, right - clientX), step(clientY - top, bottom - clientY)];
      void flow.setViewport({ x: x + aside, y: y + down, zoom });
      panned.current = { x: panned.current.x + aside / zoom, y: panned.current.y + down / zoom };
      // What is carried stays in the hand.
      for (const type of ['pointermove', 'mousemove']) last.target?.dispatchEvent(new PointerEvent(type, last));
      frame = requestAnimationFrame(pan);
    };
    const letGo = () => {
      hand?.leave();
      hand = undefined;
    };
    const listeners = {
      pointerdown({ button, target, clientX: x, clientY: y }: PointerEvent) {
        const { current: stage } = context.stage;
        if (button !== 0 || !stage?.contains(target as Node)) return;
        panned.current = { x: 0, y: 0 };
        hand = new HandAtEdge(wayToEdge(stage, { x, y }), (isHeld) => {
          cancelAnimationFrame(frame);
          if (isHeld) pan();
        });
      },
      pointermove(event: PointerEvent) {
        const { current: stage } = context.stage;
        if (!hand || !stage || !event.isTrusted) return;
        last = event;
        const point = { x: event.clientX, y: event.clientY };
        if (isBesideStage(stage, point)) hand.leave();
        else hand.move(wayToEdge(stage, point), point);
      },
      pointerup: letGo,
      pointercancel: letGo,
    };
    const stopHearing = hear(window, listeners, { capture: true });
    return () => {
      stopHearing();
      letGo();
    };
  }, [context]);
  return panned;
}

/** The view as it would be if the canvas had not moved on at the edge. What a hand has moved or zoomed meanwhile stays. */
export const withoutPanning = ({ x, y, zoom }: VevaviViewport, panned: Point): VevaviViewport => ({
  x: x - panned.x * zoom,
  y: y - panned.y * zoom,
  zoom,
});

/** Nobody lets go of a card over the conversation to have it lie behind that, or wants to see more of the canvas there. */
export function isBesideStage(stage: Element | null, { x }: Point): boolean {
  const { left = 0, right = 0 } = stage?.getBoundingClientRect() ?? {};
  return left < right && (x < left - farthestBeside || x > right + farthestBeside);
}

/** Less than nothing beside the stage. */
function wayToEdge(stage: Element, { x, y }: Point): number {
  const { left, right, top, bottom } = stage.getBoundingClientRect();
  return Math.min(x - left, right - x, y - top, bottom - y);
}

/** The nearer the hand is to one of two opposite edges, the faster the canvas comes from there. */
function step(...ways: [number, number]): number {
  const [before, behind] = ways.map((way) => Math.min(1, Math.max(0, 1 - way / panningEdge)));
  return fastestStep * (before! - behind!);
}
