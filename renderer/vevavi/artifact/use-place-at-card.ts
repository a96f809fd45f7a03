/*
 * Measures the dialog, asks placeFor where a box of that size goes, and turns the answer into
 * inline styles. The first answer comes in a layout effect, before the browser paints; a window
 * resize asks afresh, without the former place. Once there is a place, each change of the
 * viewport's style asks again with the former place, and a glide follows when those changes have
 * paused for viewRestMs.
 */
import { type CSSProperties, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { hear } from '../../app/ui/hear.js';
import { glide } from '../node/place-bar-glide.js';
import { viewRestMs } from '../node/when-view-rests.js';
import type { PlaceAtCard } from './place-at-card.js';
import type { ViewerFrameProps } from './viewer-frame.js';

/** Keeps a dialog at its card, as long as it has a place there. */
export function usePlaceAtCard(
  dialog: RefObject<HTMLElement | null>,
  placeFor: ViewerFrameProps['placeFor'],
): CSSProperties | undefined {
  const [place, setPlace] = useState<PlaceAtCard>();
  const put = useEffectEvent((before?: PlaceAtCard) => {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = dialog.current ?? {};
    if (placeFor) setPlace(placeFor({ width, height }, before));
  });
  useLayoutEffect(() => {
    put();
    return hear(window, { resize: () => put() });
  }, []);

  // Without flushSync the new style could reach the DOM only after this returns, and rest would
  // measure the old box twice.
  const goAlong = useEffectEvent(() => flushSync(() => put(place)));
  const isPlaced = place !== undefined && placeFor !== undefined;
  useEffect(() => {
    if (!isPlaced) return undefined;
    const view = document.querySelector('.react-flow__viewport');
    let moving: ReturnType<typeof setTimeout> | undefined;
    const rest = () => {
      moving = undefined;
      const { current: element } = dialog;
      const from = element?.getBoundingClientRect();
      goAlong();
      if (element && from) glide(element, from, element.getBoundingClientRect());
    };
    // In the same frame as the canvas.
    const observer = new MutationObserver(() => {
      clearTimeout(moving);
      // While this timer is pending the view counts as moving, so even a long textarea leaves the
      // wheel to the canvas.
      moving = setTimeout(rest, viewRestMs);
      goAlong();
    });
    if (view) observer.observe(view, { attributeFilter: ['style'] });
    // It comes under the pointer while somebody scrolls, and the canvas must go on.
    const wheel = (event: WheelEvent) => {
      if (!moving && !event.ctrlKey && event.target instanceof Element && scrolls(event.target)) return;
      event.preventDefault();
      view?.dispatchEvent(new WheelEvent(event.type, event));
    };
    // A passive listener could not prevent the default.
    const stop = hear(dialog.current, { wheel }, { passive: false });
    return () => {
      clearTimeout(moving);
      observer.disconnect();
      stop();
    };
  }, [isPlaced, dialog]);
  return isPlaced ? styleOf(place) : undefined;
}

const scrolls = ({ scrollHeight, clientHeight, nodeName }: Element) =>
  nodeName === 'TEXTAREA' && scrollHeight > clientHeight;

/**
 * Growing up, y is the lower edge: with a window 800 high and y at 600, bottom is 200, and more
 * text moves only the top.
 */
const styleOf = ({ x, y, width, growsUp, maxHeight }: PlaceAtCard): CSSProperties & { '--text-width': string } => ({
  position: 'absolute',
  left: x,
  '--text-width': `${width}px`,
  ...(growsUp ? { bottom: window.innerHeight - y } : { top: y }),
  maxHeight,
});
