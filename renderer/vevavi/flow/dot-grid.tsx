import { useReactFlowStoreApi } from '@xyflow/react';
import { type ReactNode, useEffect, useRef } from 'react';

const gap = 24;

/**
 * The dots of the canvas. While the view moves only their layer is shifted by less than one gap, which the browser does
 * without painting it again; they are painted for a new zoom alone.
 */
export function DotGrid(): ReactNode {
  const { viewportStore } = useReactFlowStoreApi();
  const layer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const place = () => {
      const element = layer.current;
      if (!element) return;
      const [x, y, zoom] = viewportStore.getState().transform;
      // Far away every second row is left out, and again every second of these: the grid stays a quiet ground.
      const distance = gap * zoom * 2 ** Math.max(0, Math.ceil(Math.log2(0.5 / zoom)));
      element.style.setProperty('--distance', `${distance}px`);
      element.style.transform = `translate(${x % distance}px, ${y % distance}px)`;
    };
    place();
    return viewportStore.subscribe(place);
  }, [viewportStore]);
  return <div ref={layer} className="dot-grid" />;
}
