import { type DOMAttributes, type PointerEvent, type SyntheticEvent, useState } from 'react';

/** Two presses so close to each other are a double click. */
const doubleClickMs = 500;
const doubleClickDistance = 6;

interface Press {
  target: Element;
  isOnCard: boolean;
  time: number;
  x: number;
  y: number;
}

/**
 * A double click on something that goes with the first half, such as an entry of a menu, would hit whatever lies below with
 * its second: it would let go of the card that has just been made, or open another one. Nobody means that, so the canvas
 * does not hear of it. For the whole stage, because menus also open from the bars above the canvas.
 */
export function useStrayClicks(): Pick<
  DOMAttributes<Element>,
  'onPointerDownCapture' | 'onMouseDownCapture' | 'onPointerUpCapture' | 'onClickCapture' | 'onDoubleClickCapture'
> {
  const [handlers] = useState(() => {
    let last: Press | undefined;
    let isStray = false;
    const swallow = (event: SyntheticEvent) => {
      // A key may press a button later, and there is no press of the pointer before that.
      if (isStray && last && event.timeStamp - last.time < doubleClickMs) event.stopPropagation();
    };
    return {
      onPointerDownCapture(event: PointerEvent) {
        const { target, timeStamp: time, clientX: x, clientY: y } = event;
        if (!(target instanceof Element)) return;
        const press = { target, isOnCard: target.closest('.react-flow__node') !== null, time, x, y };
        const isOnVevavi = target.closest('.react-flow__pane') !== null;
        isStray = isOnVevavi && last !== undefined && isSecondHalf(last, press) && isGone(last, press);
        last = press;
        swallow(event);
      },
      onMouseDownCapture(event: SyntheticEvent) {
        // The focus stays with what the first half has opened.
        if (isStray) event.preventDefault();
        swallow(event);
      },
      onPointerUpCapture: swallow,
      onClickCapture: swallow,
      onDoubleClickCapture: swallow,
    };
  });
  return handlers;
}

function isSecondHalf(first: Press, { time, x, y }: Press): boolean {
  return time - first.time < doubleClickMs && Math.hypot(x - first.x, y - first.y) < doubleClickDistance;
}

/** Whether the first one has left the page, or is just leaving. A card may only have drawn its content anew. */
function isGone({ target, isOnCard }: Press, next: Press): boolean {
  return !(isOnCard && next.isOnCard) && (!target.isConnected || target.closest('[inert]') !== null);
}
