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
    let pressed: (Point & { target: Element; focused: Element | null }) | undefined;
    const listeners = {
      pointerdown(event: PointerEvent) {
        pressedGround = event.button === 0 && (isGround(event) || markedCardAround(event)) ? event : undefined;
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
        const isForOthers = button === 0 && (isForBand(event) || markedCardAround(event) !== undefined);
        // The graph view would move the group.
        if (isForOthers) event.stopPropagation();
        const { activeElement: focused } = document;
        pressed = button === 0 && !isForOthers && isHoldOfCards(target) ? { target, x, y, focused } : undefined;
        // Whoever moves the view still moves the selected card by key: it keeps the focus.
        const movesView = button === 1 ? target.closest('.vevavi-flow') : target.matches('.is-held .draggable');
        if (movesView) event.preventDefault();
      },
      mousemove(event: MouseEvent) {
        if (!pressed) return;
        const { target, x, y, focused } = pressed;
        const [right, down] = [event.clientX - x, event.clientY - y];
        if (event.buttons && Math.hypot(right, down) <= clickDistance) {
          event.stopImmediatePropagation();
          return;
        }
        pressed = undefined;
        if (!event.buttons) return;
        if (!target.matches('.selects-on-drag *')) leaveFocusAt(focused);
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
  (event.target instanceof Element && event.target.closest('.react-flow__edge') !== null) || isForBand(event);

/** Between the cards of a group a drag moves the group, and with Shift it draws a rubber band as anywhere else. */
const isForBand = (event: MouseEvent) => event.shiftKey && groundOfGroup(event)?.matches('.selects-on-drag *') === true;

function groundOfGroup({ target }: MouseEvent): Element | undefined {
  if (!(target instanceof Element) || target.closest('.group-head__title, button, input')) return undefined;
  return target.closest('.creative-node--group:not(.is-collapsed)') ?? undefined;
}

/** Several cards that are selected move as one, also when they are pulled between them, where their group lies. */
function markedCardAround(event: MouseEvent): HTMLElement | undefined {
  if (event.shiftKey || event.ctrlKey || event.metaKey) return undefined;
  const group = groundOfGroup(event);
  const frame = document.querySelector('.selection-frame');
  if (!group || !frame || group.matches('.selected *') || !isOver(frame, event)) return undefined;
  const cards = document.querySelectorAll<HTMLElement>('.react-flow__node.selected:not(.vevavi-group-flow-node)');
  return [...cards].find((card) => {
    const { x, y, width, height } = card.getBoundingClientRect();
    return isOver(group, { clientX: x + width / 2, clientY: y + height / 2 });
  });
}

function isOver(element: Element, { clientX: x, clientY: y }: Pick<MouseEvent, 'clientX' | 'clientY'>): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return x >= left && x <= right && y >= top && y <= bottom;
}

function dragFromGround(press: PointerEvent): void {
  const card = markedCardAround(press);
  card?.focus({ preventScroll: true });
  const held = card ?? (press.target as Element).closest('.react-flow__pane');
  for (const type of ['pointerdown', 'mousedown']) held?.dispatchEvent(new PointerEvent(type, press));
}

/**
 * The hand that moves the view by a card has given that the focus. The next press of the space bar would select it, and the
 * arrow keys would no longer move the card that is selected.
 */
function leaveFocusAt(focused: Element | null): void {
  (document.activeElement as HTMLElement | null)?.blur();
  if (focused?.matches('.react-flow__node')) (focused as HTMLElement).focus({ preventScroll: true });
}

/** Corners and connections of a card count from the press anyway. */
function isHoldOfCards(target: Element): boolean {
  return (
    target.closest('.react-flow__node, .react-flow__nodesselection') !== null &&
    target.closest('.react-flow__resize-control, .react-flow__handle') === null
  );
}
