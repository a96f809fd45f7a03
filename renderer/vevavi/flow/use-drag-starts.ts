import { useEffect } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { hear } from '../../app/ui/hear.js';

/** How far the pointer may slip and still click. */
const clickDistance = 2;

/** What the graph view gets as the least distance of a drag: any move that it hears of. */
export const nodeDragThreshold = 0.01;

/**
 * Keeps dragged cards under the pointer. The graph view takes hold of them with the first move that it hears of, and a
 * quick hand is far from the press by then. So it first hears of a move right beside the press, and of none while the
 * pointer may still click.
 */
export function useDragStarts(): void {
  useEffect(() => {
    let pressedGround: PointerEvent | undefined;
    let pressed: (Point & { target: Element }) | undefined;
    const listeners = {
      pointerdown(event: PointerEvent) {
        pressedGround = event.button === 0 && isGround(event) ? event : undefined;
      },
      pointermove({ buttons, clientX, clientY }: PointerEvent) {
        const press = pressedGround;
        if (!press || (buttons && Math.hypot(clientX - press.clientX, clientY - press.clientY) <= clickDistance))
          return;
        pressedGround = undefined;
        if (buttons) dragFromGround(press);
      },
      mousedown(event: MouseEvent) {
        const { button, target, clientX: x, clientY: y } = event;
        if (!(target instanceof Element)) return;
        const isForBand = button === 0 && isGroundOfGroup(event);
        // The graph view would move the group.
        if (isForBand) event.stopPropagation();
        pressed = button === 0 && !isForBand && isHoldOfCards(target) ? { target, x, y } : undefined;
        // Whoever moves the view still moves the selected card by key: it keeps the focus.
        const movesView = button === 1 ? target.closest('.vevavi-flow') : target.matches('.selects-on-drag .draggable');
        if (movesView) event.preventDefault();
      },
      mousemove(event: MouseEvent) {
        if (!pressed) return;
        const { target, x, y } = pressed;
        const [right, down] = [event.clientX - x, event.clientY - y];
        if (event.buttons && Math.hypot(right, down) <= clickDistance) {
          event.stopImmediatePropagation();
          return;
        }
        pressed = undefined;
        if (!event.buttons) return;
        const { buttons, shiftKey, ctrlKey, metaKey, altKey } = event;
        const keys = { shiftKey, ctrlKey, metaKey, altKey };
        const beside = { clientX: x + 2 * nodeDragThreshold, clientY: y };
        // Only events of pointers can lie between two pixels.
        target.dispatchEvent(
          new PointerEvent('mousemove', { ...beside, ...keys, buttons, view: window, bubbles: true }),
        );
      },
    };
    return hear(window, listeners, { capture: true });
  }, []);
}

/** A line cannot be dragged: a drag that begins on one is for the ground around it. */
const isGround = (event: MouseEvent) =>
  (event.target instanceof Element && event.target.closest('.react-flow__edge') !== null) || isGroundOfGroup(event);

/** Between the cards of a group a drag moves the group, and with Shift it draws a rubber band as anywhere else. */
const isGroundOfGroup = ({ target, shiftKey }: MouseEvent) =>
  shiftKey &&
  target instanceof Element &&
  target.closest('.selects-on-drag .creative-node--group:not(.is-collapsed)') !== null &&
  target.closest('.group-head__title, button, input') === null;

function dragFromGround(press: PointerEvent): void {
  const ground = (press.target as Element).closest('.react-flow__pane');
  for (const type of ['pointerdown', 'mousedown']) ground?.dispatchEvent(new PointerEvent(type, press));
}

/** Corners and connections of a card count from the press anyway. */
function isHoldOfCards(target: Element): boolean {
  return (
    target.closest('.react-flow__node, .react-flow__nodesselection') !== null &&
    target.closest('.react-flow__resize-control, .react-flow__handle') === null
  );
}
