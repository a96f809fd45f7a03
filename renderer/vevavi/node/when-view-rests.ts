import type { useReactFlowStoreApi } from '@xyflow/react';

/** Longer than between two notches of a wheel: after each, all cards would be painted anew. */
export const viewRestMs = 220;

type ViewportStore = ReturnType<typeof useReactFlowStoreApi>['viewportStore'];

/**
 * While a canvas opens, its first view is being found and nothing is shown. With the attribute in the selector, the browser
 * would go through all cards in each frame of a move.
 */
const isUnseen = () => document.querySelector('.vevavi-flow')?.hasAttribute('data-unplaced');

/**
 * What only a view at rest needs: done at once, and then each time the view has stopped moving. Answers how to end it. Nobody
 * sees a canvas move that is just opening: it is first shown as it is at rest.
 */
export function whenViewRests(viewportStore: ViewportStore, act: () => void): () => void {
  let timer: ReturnType<typeof setTimeout>;
  act();
  const stop = viewportStore.subscribe(() => {
    clearTimeout(timer);
    if (isUnseen()) act();
    timer = setTimeout(act, viewRestMs);
  });
  return () => {
    clearTimeout(timer);
    stop();
  };
}
