import { type DOMAttributes, type PointerEvent, type SyntheticEvent, useState } from 'react';

const doubleClickMs = 500;

/**
 * A double click on a button that goes with the first half would hit the canvas with its second, and take the selection
 * away, with all that is shown for the card. Nobody means that, so the canvas does not hear of it.
 */
export function useStrayClicks(): Pick<
  DOMAttributes<Element>,
  'onPointerDownCapture' | 'onPointerUpCapture' | 'onClickCapture'
> {
  const [handlers] = useState(() => {
    let last: { target: Element; time: number } | undefined;
    let isStray = false;
    const swallow = (event: SyntheticEvent) => {
      if (isStray) event.stopPropagation();
    };
    return {
      onPointerDownCapture(event: PointerEvent) {
        const { target, timeStamp: time } = event;
        if (!(target instanceof Element)) return;
        const isOnVevavi = target.closest('.react-flow__pane') !== null && !target.closest('.react-flow__node');
        isStray = isOnVevavi && last !== undefined && !last.target.isConnected && time - last.time < doubleClickMs;
        last = { target, time };
        swallow(event);
      },
      onPointerUpCapture: swallow,
      onClickCapture: swallow,
    };
  });
  return handlers;
}
