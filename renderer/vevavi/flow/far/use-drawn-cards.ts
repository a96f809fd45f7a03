import { useEffect } from 'react';
import { whenViewRests } from '../../node/when-view-rests.js';
import { coveredShare } from '../../rules/rectangles.js';
import { copyShownPictures } from './card-pictures.js';
import { type DrawnCards, isFarView, noCards, withPaintedCards, withPaintedEdges } from './far-view.js';
import { type FlowStores, isCard, placedIn, vevaviArea } from './placed-cards.js';

/** How many elements can be made within a frame or two. */
const mostMadeOnTheMove = 40;

/**
 * Says which cards are elements while others are painted, or nothing while all of them are elements. Far away all are
 * painted; while the view rushes over the canvas, those that come into it.
 */
export function useDrawnCards(stores: FlowStores, onChange: (drawn?: DrawnCards) => void): void {
  useEffect(() => {
    let drawn: DrawnCards | undefined;
    const show = (next?: DrawnCards) => {
      if (next === drawn) return;
      if (next && drawn !== noCards) leaveToPainting(stores, next);
      drawn = next;
      onChange(next);
    };
    const takesInMuch = rushOf(stores);
    const watch = (rests: boolean) => {
      const inView = placedIn(stores, vevaviArea(stores)).filter(isCard);
      const rushes = takesInMuch();
      if (isFarView(inView.length, drawn === noCards)) show(noCards);
      else if (rests) show();
      else if (rushes) show(drawn ?? new Set(inView.map(({ node }) => node.id)));
      else if (drawn === noCards && inView.length <= mostMadeOnTheMove) show();
    };
    const stopMoving = stores.viewportStore.subscribe(() => watch(false));
    const stopResting = whenViewRests(stores.viewportStore, () => watch(true));
    return () => {
      stopMoving();
      stopResting();
    };
  }, [stores, onChange]);
}

/** Paints the cards at once, or the graph view would first make elements of all that have just come into view. */
function leaveToPainting({ optionsStore, nodesStore, edgesStore }: FlowStores, drawn: DrawnCards): void {
  const { domNode, setNodes, setEdges } = optionsStore.getState();
  if (domNode) void copyShownPictures(domNode);
  setNodes(withPaintedCards(nodesStore.getState().nodes, drawn));
  setEdges(withPaintedEdges(edgesStore.getState().edges));
}

/** How many views per second are a rush: nobody reads what crosses the stage. */
const leastRush = 0.8;
/** A longer time since the last move was a rest. */
const longestFrameMs = 50;

/** Whether the view takes in the canvas too fast to be read. To be asked each time it has moved. */
function rushOf(stores: FlowStores): () => boolean {
  let last = { at: 0, area: vevaviArea(stores) };
  let pace = 0;
  return () => {
    const now = { at: performance.now(), area: vevaviArea(stores) };
    const passed = Math.min(longestFrameMs, Math.max(1, now.at - last.at));
    const newPart = 1 - coveredShare(now.area, last.area);
    // Moves come unevenly: half of what counts is how it went before.
    pace = (pace + (newPart / passed) * 1_000) / 2;
    last = now;
    return pace > leastRush;
  };
}
