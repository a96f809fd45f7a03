import { useReactFlowStoreApi } from '@xyflow/react';
import { type CSSProperties, useEffect, useState } from 'react';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { restingZoom } from '../node/resting-zoom.js';
import { whenViewRests } from '../node/when-view-rests.js';

/** Each step is a fifth larger than the one before: small enough not to be seen, and rare enough to cost nothing. */
const stepFactor = 1.2;
const mostEnlarged = 5;

/** How much things on the canvas have to grow to look as large as at 100 %. */
export function enlargement(zoom: number): number {
  const steps = Math.round(Math.log(1 / zoom) / Math.log(stepFactor));
  return Math.min(mostEnlarged, stepFactor ** steps);
}

/** Below this the titles of cards cannot be read any more, and those of groups have the room. */
const leastTitledZoom = 0.5;

/** The zoom from which on the writing on cards can be read, too. */
const leastReadableZoom = 0.6;

/** What the element of the graph view tells the style sheets, so that titles, handles and outlines fit the zoom. */
function zoomMarks(zoom: number) {
  return {
    enlarged: enlargement(zoom).toFixed(3),
    isFar: zoom < leastTitledZoom,
    isNear: zoom >= leastReadableZoom,
  };
}

/** The marks with which the graph view is first drawn. Added later, they would have all cards laid out once more. */
export function useFirstZoomMarks(viewport: VevaviViewport | undefined): { style: CSSProperties } {
  const [marks] = useState(() => {
    const { enlarged, isFar, isNear } = zoomMarks(viewport?.zoom ?? 1);
    return {
      style: { '--enlarged': enlarged } as CSSProperties,
      'data-far': isFar ? '' : undefined,
      'data-near': isNear ? '' : undefined,
      // Until its cards are measured, nobody can say from where to look at them.
      'data-unplaced': viewport ? undefined : '',
    };
  });
  return marks;
}

/**
 * Keeps titles, handles and outlines as large as the user reads and hits them, at any zoom. While the view moves they grow
 * and shrink with the cards: to lay all of them out anew would hold up the very move.
 */
export function ZoomSteps(): null {
  const { optionsStore, viewportStore } = useReactFlowStoreApi();
  useEffect(() => {
    const apply = () => {
      const { domNode } = optionsStore.getState();
      if (!domNode) return;
      const [, , zoom] = viewportStore.getState().transform;
      restingZoom.set(zoom);
      const { enlarged, isFar, isNear } = zoomMarks(zoom);
      if (domNode.style.getPropertyValue('--enlarged') !== enlarged) domNode.style.setProperty('--enlarged', enlarged);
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
 * Moves and enlarges the cards as the picture that they are while the view moves; drawn anew in every frame, some hundred of
 * them would make the canvas stutter. They are sharp again as soon as the view rests.
 */
export function MovedPicture(): null {
  const { optionsStore, viewportStore } = useReactFlowStoreApi();
  useEffect(() => {
    const mark = (name: 'data-moving' | 'data-zooming', isOn: boolean) =>
      optionsStore.getState().domNode?.toggleAttribute(name, isOn);
    let changes = 0;
    const stopResting = whenViewRests(viewportStore, () => {
      changes = 0;
      mark('data-moving', false);
      mark('data-zooming', false);
    });
    const stopMoving = viewportStore.subscribe(({ transform }) => {
      changes += 1;
      const isZooming = transform[2] !== restingZoom.current;
      // For a single step, to make the picture costs more than to draw the cards.
      if (isZooming || changes > 1) mark('data-moving', true);
      if (!isZooming) return;
      restingZoom.leave();
      mark('data-zooming', true);
    });
    return () => {
      stopMoving();
      stopResting();
    };
  }, [optionsStore, viewportStore]);
  return null;
}
