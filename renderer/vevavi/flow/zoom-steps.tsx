import { type Transform, useReactFlowStoreApi } from '@xyflow/react';
import { type CSSProperties, useEffect, useState } from 'react';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { restingZoom } from '../node/resting-zoom.js';
import { leastTitledZoom } from '../node/room-for-caption.js';
import { whenViewRests } from '../node/when-view-rests.js';

const mostEnlarged = 5;

/** How much things on the canvas have to grow to look as large as at 100 %. */
export const enlargement = (zoom: number) => Math.min(mostEnlarged, 1 / zoom);

/** How much captions of cards and names of groups have to grow for that, as far as there is room for them. */
export function titleSizes(zoom: number) {
  const enlarged = enlargement(zoom);
  const card = Math.min(1.65, enlarged);
  // The captions of its cards leave the name of a group no more room.
  const aboveCaptions = Math.min(card, 0.82 * enlarged);
  // From afar the groups are the names on the map. They take the room of the captions bit by bit, so that none jumps.
  const fromAfar = Math.min(3.4, enlarged, 2 * enlarged - 2.35);
  // What the captions leave of the room above the cards of an open group. Its name stands in the middle of that.
  const isFar = zoom < leastTitledZoom;
  const head = isFar ? Math.min(36, 42 * enlarged - 63) : 60 - 24 * card;
  // How far below the edge cards have to begin to leave that much. From afar the name goes back to its place bit by bit.
  const headRoom = isFar ? 102.7 - 24 * enlarged : head / 2 + 14 * enlarged + 10 * card;
  return { card, group: Math.max(1, aboveCaptions, fromAfar), head, headRoom };
}

/** What the element of the graph view tells the style sheets, so that titles, handles and outlines fit the zoom. */
function zoomMarks(zoom: number) {
  const { card, group, head, headRoom } = titleSizes(zoom);
  return {
    sizes: {
      '--enlarged': enlargement(zoom),
      '--title-enlarged': card,
      '--group-title-enlarged': group,
      '--group-head': `${head}px`,
      '--group-head-room': `${headRoom}px`,
    },
    isFar: zoom < leastTitledZoom,
  };
}

/** The marks with which the graph view is first drawn. Added later, they would have all cards laid out once more. */
export function useFirstZoomMarks(viewport: VevaviViewport | undefined): { style: CSSProperties } {
  const [marks] = useState(() => {
    const { sizes, isFar } = zoomMarks(viewport?.zoom ?? 1);
    return {
      style: sizes as CSSProperties,
      'data-far': isFar ? '' : undefined,
      // Until its cards are measured, nobody can say from where to look at them.
      'data-unplaced': viewport ? undefined : '',
    };
  });
  return marks;
}

/** Painted anew in every frame, the titles would hold up the move. */
const titlingMs = 50;
const titlesIn = (flow: HTMLElement) => flow.querySelectorAll<HTMLElement>('.creative-node__title, .group-head');
/** What is drawn round selected cards. There are few enough to be painted anew as often as the titles. */
const outlines = '.selected > .creative-node, .selection-frame';
const outlineGrowth = '--outline-growth';

/**
 * Keeps titles, handles and outlines as large as the user reads and hits them, at any zoom. While the view moves, cards are
 * moved and enlarged as the picture that they are; drawn anew in every frame, some hundred of them would make the canvas
 * stutter. Only their titles and the outlines of selected ones keep their size then, too. All is sharp again as soon as the view rests.
 */
export function ZoomSteps(): null {
  const { optionsStore, viewportStore } = useReactFlowStoreApi();
  useEffect(() => {
    let changes = 0;
    let titledAt = 0;
    const rest = () => {
      const { domNode } = optionsStore.getState();
      if (!domNode) return;
      changes = 0;
      const [, , zoom] = viewportStore.getState().transform;
      restingZoom.set(zoom);
      const { sizes, isFar } = zoomMarks(zoom);
      for (const [name, size] of Object.entries(sizes)) {
        if (domNode.style.getPropertyValue(name) !== `${size}`) domNode.style.setProperty(name, `${size}`);
      }
      for (const title of titlesIn(domNode)) title.removeAttribute('style');
      for (const { style } of domNode.querySelectorAll<HTMLElement>(`[style*="${outlineGrowth}"]`)) {
        style.removeProperty(outlineGrowth);
      }
      // Not a class: React writes the classes of this element anew with every selection.
      const marks = { 'data-far': isFar, 'data-moving': false, 'data-zooming': false };
      for (const [name, isOn] of Object.entries(marks)) domNode.toggleAttribute(name, isOn);
    };
    const move = ({ transform: [, , zoom] }: { transform: Transform }) => {
      const { domNode } = optionsStore.getState();
      changes += 1;
      const isZooming = zoom !== restingZoom.current;
      // For a single step, to make the picture costs more than to draw the cards.
      if (isZooming || changes > 1) domNode?.toggleAttribute('data-moving', true);
      if (!isZooming || !domNode) return;
      restingZoom.leave();
      domNode.toggleAttribute('data-zooming', true);
      if (performance.now() - titledAt < titlingMs) return;
      titledAt = performance.now();
      const [drawn, now] = [titleSizes(restingZoom.current), titleSizes(zoom)];
      const card = zoom < leastTitledZoom ? 0 : now.card / drawn.card;
      const group = now.group / drawn.group;
      const liftAt = ({ headRoom }: typeof now) => `min(0px, var(--head-room) - ${headRoom}px)`;
      const headMove = `calc(${(now.head - drawn.head) / 2}px + ${liftAt(now)} - ${liftAt(drawn)})`;
      const outline = enlargement(zoom) / enlargement(restingZoom.current);
      for (const { style } of domNode.querySelectorAll<HTMLElement>(outlines)) {
        style.setProperty(outlineGrowth, `${outline}`);
      }
      for (const title of titlesIn(domNode)) {
        const { style } = title;
        const growth = title.matches('.group-head') ? group : card;
        style.scale = `${growth}`;
        if (title.matches(':not(.is-collapsed) > .group-head')) style.translate = `0 ${headMove}`;
        // What grows is cut off where its card or group ends.
        style.clipPath = `inset(-9px ${100 - 100 / Math.max(1, growth)}% -9px -9px)`;
      }
    };
    const stops = [
      whenViewRests(viewportStore, rest),
      viewportStore.subscribe(move),
      optionsStore.subscribe(() => changes === 0 && rest()),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [optionsStore, viewportStore]);
  return null;
}
