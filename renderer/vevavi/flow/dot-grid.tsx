import { useReactFlowStoreApi } from '@xyflow/react';
import { type ReactNode, useEffect, useRef } from 'react';
import { whenViewRests } from '../node/when-view-rests.js';

const gap = 24;
/** How much larger the layer is than the stage on each side: as wide as the widest gap on the screen. */
const surplus = 72;

/**
 * The dots of the canvas. While the view moves only their layer is shifted and enlarged, which the browser does without
 * painting it again. They are painted anew when the view rests, or when they would get more than twice as large.
 */
export function DotGrid(): ReactNode {
  const { viewportStore } = useReactFlowStoreApi();
  const layer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    let painted = 0;
    const paint = (distance: number) => {
      painted = distance;
      layer.current?.style.setProperty('--distance', `${distance}px`);
    };
    const place = () => {
      const [x, y, zoom] = viewportStore.getState().transform;
      const distance = dotDistance(zoom);
      // Never smaller than painted: the layer would no longer cover the stage.
      if (distance < painted || distance > 2 * painted) paint(distance > painted ? distance : distance / 2);
      const [left, top] = [x, y].map((offset) => (offset + surplus) % distance);
      if (layer.current) layer.current.style.transform = `translate(${left}px, ${top}px) scale(${distance / painted})`;
    };
    const stopMoving = viewportStore.subscribe(place);
    const stopResting = whenViewRests(viewportStore, () => {
      paint(dotDistance(viewportStore.getState().transform[2]));
      place();
    });
    return () => {
      stopMoving();
      stopResting();
    };
  }, [viewportStore]);
  return <div ref={layer} className="dot-grid" />;
}

/** Far away every second row is left out, and again every second of these: the grid stays a quiet ground. */
function dotDistance(zoom: number): number {
  return gap * zoom * 2 ** Math.max(0, Math.ceil(Math.log2(0.5 / zoom)));
}
