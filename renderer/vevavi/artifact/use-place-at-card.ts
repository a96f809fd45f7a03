import {
  type CSSProperties,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { hear } from '../../app/ui/hear.js';
import type { PlaceAtCard } from './place-at-card.js';
import type { ViewerFrameProps } from './viewer-frame.js';

/** Two turns of a wheel without a longer pause are one movement. */
const wheelPauseMs = 200;

/** Keeps a dialog at its card, as long as it has a place there. */
export function usePlaceAtCard(
  dialog: RefObject<HTMLElement | null>,
  placeFor: ViewerFrameProps['placeFor'],
): CSSProperties | undefined {
  const [place, setPlace] = useState<PlaceAtCard>();
  const movedAt = useRef(Number.NEGATIVE_INFINITY);
  const put = useEffectEvent((before?: PlaceAtCard) => {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = dialog.current ?? {};
    if (placeFor) setPlace(placeFor({ width, height }, before));
  });
  useLayoutEffect(() => {
    put();
    return hear(window, { resize: () => put() });
  }, []);

  const goAlong = useEffectEvent(() => {
    movedAt.current = performance.now();
    put(place);
  });
  const isPlaced = place !== undefined && placeFor !== undefined;
  useEffect(() => {
    if (!isPlaced) return undefined;
    const view = document.querySelector('.react-flow__viewport');
    // In the same frame as the canvas.
    const observer = new MutationObserver(() => flushSync(goAlong));
    if (view) observer.observe(view, { attributeFilter: ['style'] });
    // It comes under the pointer while somebody scrolls, and the canvas must go on.
    const wheel = (event: WheelEvent) => {
      const isMovingOn = event.timeStamp - movedAt.current < wheelPauseMs;
      if (!isMovingOn && !event.ctrlKey && event.target instanceof Element && scrolls(event.target)) return;
      event.preventDefault();
      view?.dispatchEvent(new WheelEvent(event.type, event));
    };
    const stop = hear(dialog.current, { wheel }, { passive: false });
    return () => {
      observer.disconnect();
      stop();
    };
  }, [isPlaced, dialog]);
  return isPlaced ? styleOf(place) : undefined;
}

const scrolls = ({ scrollHeight, clientHeight, nodeName }: Element) =>
  nodeName === 'TEXTAREA' && scrollHeight > clientHeight;

const styleOf = ({ x, y, width, growsUp, maxHeight }: PlaceAtCard): CSSProperties & { '--text-width': string } => ({
  position: 'absolute',
  left: x,
  '--text-width': `${width}px`,
  ...(growsUp ? { bottom: window.innerHeight - y } : { top: y }),
  maxHeight,
});
