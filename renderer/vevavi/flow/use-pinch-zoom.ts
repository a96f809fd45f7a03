import { type RefObject, useLayoutEffect } from 'react';
import { hear } from '../../app/ui/hear.js';
import { isPinch } from '../../app/ui/is-pinch.js';

/** What a step of 100 does to the zoom in the graph view, in powers of two. On macOS it expects a pinch whenever Ctrl is held. */
const viewPowers = navigator.userAgent.includes('Mac') ? 2 : 0.2;

/**
 * Zooms as far as two fingers on a touchpad move apart. The graph view takes their small steps for those of a wheel, so it
 * gets larger ones in their place.
 */
export function usePinchZoom(view: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const enlarged = new WeakSet<Event>();
    const wheel = (event: WheelEvent) => {
      if (enlarged.has(event) || !isPinch(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const { clientX, clientY, ctrlKey, deltaY } = event;
      const step = (deltaY * Math.LOG2E) / viewPowers;
      const init = { clientX, clientY, ctrlKey, deltaY: step, view: window, bubbles: true, cancelable: true };
      const larger = new WheelEvent('wheel', init);
      enlarged.add(larger);
      event.target?.dispatchEvent(larger);
    };
    return hear(view.current, { wheel }, { capture: true, passive: false });
  }, [view]);
}
