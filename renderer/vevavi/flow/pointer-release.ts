import { useEffect } from 'react';
import type { Point } from '../../../shared/contracts/foundation.js';

/** Ends what the pointer drags, as if its button had been let go there. */
export function releasePointer({ x, y }: Point): void {
  document.body.dispatchEvent(new MouseEvent('mouseup', { view: window, bubbles: true, clientX: x, clientY: y }));
}

/**
 * Notices when a release got lost, because a dialog of the system or another window had the pointer at that moment. What is
 * dragged would otherwise follow the pointer without a button until the next press.
 */
export function useLostReleases(): void {
  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    /** Where the pointer was last seen with its button held. */
    let held: Point | undefined;
    const placeOf = ({ buttons, clientX: x, clientY: y }: MouseEvent) => (buttons ? { x, y } : undefined);
    window.addEventListener(
      'mousedown',
      (event) => {
        held = placeOf(event);
      },
      options,
    );
    window.addEventListener(
      'mouseup',
      () => {
        held = undefined;
      },
      options,
    );
    window.addEventListener(
      'mousemove',
      (event) => {
        const last = held;
        held = last && placeOf(event);
        if (!last || held) return;
        event.stopImmediatePropagation();
        releasePointer(last);
      },
      options,
    );
    return () => listening.abort();
  }, []);
}
