import { useReactFlowStoreApi } from '@xyflow/react';
import { useEffect } from 'react';
import { whenViewRests } from './when-view-rests.js';

/** Each step is a fifth larger than the one before: small enough not to be seen, and rare enough to cost nothing. */
const stepFactor = 1.2;
const mostEnlarged = 5;

/** By how much things on the canvas have to grow to look as large as at 100 %. */
export function enlargement(zoom: number): number {
  const steps = Math.round(Math.log(1 / zoom) / Math.log(stepFactor));
  return Math.min(mostEnlarged, stepFactor ** steps);
}

/** Below this cards are too small for a title. */
const leastTitledZoom = 0.35;

/** From here on the writing on cards can be read, too. */
const leastReadableZoom = 0.6;

/**
 * Keeps titles, handles and outlines as large as the user reads and hits them, at any zoom. While the view moves they grow
 * and shrink with the cards: to lay all of them out anew would hold up the very move.
 */
export function ZoomSteps(): null {
  const { optionsStore, viewportStore } = useReactFlowStoreApi();
  useEffect(() => {
    let shown = '';
    const apply = () => {
      const { domNode } = optionsStore.getState();
      const [, , zoom] = viewportStore.getState().transform;
      const isFar = zoom < leastTitledZoom;
      const isNear = zoom >= leastReadableZoom;
      const state = `${enlargement(zoom)} ${isFar} ${isNear}`;
      if (!domNode || state === shown) return;
      shown = state;
      domNode.style.setProperty('--enlarged', enlargement(zoom).toFixed(3));
      // Not a class: React writes the classes of this element anew with every selection.
      domNode.toggleAttribute('data-far', isFar);
      domNode.toggleAttribute('data-near', isNear);
    };
    const stops = [whenViewRests(viewportStore, apply), optionsStore.subscribe(apply)];
    return () => {
      for (const stop of stops) stop();
    };
  }, [optionsStore, viewportStore]);
  return null;
}

/**
 * While the user zooms, the cards are enlarged as the picture that they are; drawn anew in every frame, some hundred of
 * them would make the canvas stutter. They are sharp again as soon as the view rests.
 */
export function ZoomedPicture(): null {
  const { optionsStore, viewportStore } = useReactFlowStoreApi();
  useEffect(() => {
    const mark = (isZooming: boolean) => optionsStore.getState().domNode?.toggleAttribute('data-zooming', isZooming);
    let restingZoom = 0;
    const stopResting = whenViewRests(viewportStore, () => {
      restingZoom = viewportStore.getState().transform[2];
      mark(false);
    });
    const stopMoving = viewportStore.subscribe(({ transform }) => {
      if (transform[2] !== restingZoom) mark(true);
    });
    return () => {
      stopMoving();
      stopResting();
    };
  }, [optionsStore, viewportStore]);
  return null;
}
