import { useEffect } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';
import { hear } from '../../app/ui/hear.js';
import { pressedKey } from '../../app/ui/pressed-key.js';

/** What the pointer drags since its button was pressed, and where it was last seen. */
interface Drag extends Point {
  pressed?: Element;
  pointerId: number;
}

const callingOff = new WeakSet<object>();

/** Whether a drag has ended with this event because the user has called it off. Then everything stays as it was before. */
export function isCalledOff(event: object): boolean {
  return callingOff.has(event);
}

/**
 * Keeps in the hand what is dragged on the canvas, and ends drags without their release. Escape, undo and Delete call one
 * off. And a release gets lost when a dialog of the system or another window has the pointer at that moment: what is dragged
 * would follow it without a button until the next press.
 */
export function useDragEnds(): void {
  useEffect(() => {
    let pointerId = 0;
    let held: Drag | undefined;
    const dragOf = ({ buttons, clientX: x, clientY: y }: MouseEvent, pressed?: Element) =>
      buttons ? { x, y, pressed, pointerId } : undefined;
    const listeners = {
      pointerdown(event: PointerEvent) {
        pointerId = event.pointerId;
      },
      mousedown(event: MouseEvent) {
        held = dragOf(event, event.target instanceof Element ? event.target : undefined);
      },
      mouseup(event: MouseEvent) {
        if (isAside(event)) event.stopImmediatePropagation();
        else held = undefined;
      },
      contextmenu(event: MouseEvent) {
        if (!isAside(event)) return;
        event.preventDefault();
        event.stopImmediatePropagation();
      },
      mousemove(event: MouseEvent) {
        const last = held;
        held = last && dragOf(event, last.pressed);
        if (!last || held) return;
        event.stopImmediatePropagation();
        document.body.dispatchEvent(mouse('mouseup', last));
      },
      wheel() {
        if (!held?.pressed?.closest('.react-flow')) return;
        // What the hand holds stays there when the canvas moves on under it.
        requestAnimationFrame(() => held && document.body.dispatchEvent(mouse('mousemove', held, { buttons: 1 })));
      },
      keydown(event: KeyboardEvent) {
        const isUndo = (event.ctrlKey || event.metaKey) && pressedKey(event) === 'z';
        const isDelete = event.key === 'Delete' || event.key === 'Backspace';
        if (!(isUndo || isDelete || event.key === 'Escape') || !held?.pressed?.closest('.react-flow')) return;
        // The browser would bring back what was written last.
        if (isUndo) event.preventDefault();
        // It calls off the drag alone. Only cards that a rubber band has touched are let go by the same Escape, and only a line
        // goes without the card that is deleted while it is in the hand.
        const isForCards = isDelete ? !held.pressed.closest(startOfLine) : held.pressed.matches('.react-flow__pane');
        if (isUndo || !isForCards) event.stopPropagation();
        callOff(held);
      },
    };
    return hear(window, listeners, { capture: true });
  }, []);
}

const startOfLine = '.card-handle, .selection-frame';

function callOff(drag: Drag): void {
  const { pressed, pointerId, x: clientX, y: clientY } = drag;
  for (const type of ['pointercancel', 'pointerup']) {
    pressed?.dispatchEvent(new PointerEvent(type, { pointerId, isPrimary: true, bubbles: true, clientX, clientY }));
  }
  const release = mouse('mouseup', drag);
  callingOff.add(release);
  document.body.dispatchEvent(release);
}

/** Another button was used while the left one is held: that neither ends the drag nor opens a menu over it. */
const isAside = ({ button, buttons, ctrlKey }: MouseEvent) => button !== 0 && buttons % 2 === 1 && !ctrlKey;

const mouse = (type: string, { x: clientX, y: clientY }: Point, more?: MouseEventInit) =>
  new MouseEvent(type, { view: window, bubbles: true, clientX, clientY, ...more });
