import { useReactFlowStoreApi, useViewportStore } from '@xyflow/react';
import { useLayoutEffect, useState } from 'react';
import type { Rectangle } from '../../../shared/contracts/foundation.js';

/** Where the map of the canvas lies on this element, while it is open. */
export function openMapOn(stage: Element): Rectangle | undefined {
  const map = stage.querySelector('.minimap')?.getBoundingClientRect();
  if (!map) return undefined;
  const { left, top } = stage.getBoundingClientRect();
  return { x: map.left - left, y: map.top - top, width: map.width, height: map.height };
}

export function useOpenMap(): Rectangle | undefined {
  const { optionsStore } = useReactFlowStoreApi();
  // It hangs at the lower edge.
  const height = useViewportStore((view) => view.height);
  const [map, setMap] = useState<Rectangle>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the map lies elsewhere in a stage of another height.
  useLayoutEffect(() => {
    const { domNode } = optionsStore.getState();
    if (!domNode) return;
    const look = () => setMap(openMapOn(domNode));
    look();
    const observer = new MutationObserver(look);
    observer.observe(domNode, { childList: true });
    return () => observer.disconnect();
  }, [optionsStore, height]);
  return map;
}
