import { type MouseEvent, type PointerEvent, useRef, useState } from 'react';

const impatienceMs = 700;

/**
 * What comes a moment after the order was sent may lie right under the pointer. Whoever clicks there once more, because
 * nothing seems to happen, has not read it yet: they must not pay, nor stop what they have just ordered.
 */
export function useMeantClicks() {
  const [shownAt] = useState(() => performance.now());
  const hasMoved = useRef(false);
  return {
    onPointerMove({ movementX, movementY }: PointerEvent) {
      hasMoved.current ||= movementX !== 0 || movementY !== 0;
    },
    onClickCapture(event: MouseEvent) {
      const isByPointer = event.detail > 0;
      const isSecond = event.detail > 1;
      const isImpatient = isByPointer && !hasMoved.current && performance.now() - shownAt < impatienceMs;
      if (isSecond || isImpatient) event.stopPropagation();
    },
  };
}
