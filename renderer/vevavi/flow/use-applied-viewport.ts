import { useCallback, useEffect, useRef, useState } from 'react';
import type { VevaviViewport } from '../../../shared/contracts/vevavi.js';
import { afterFrames } from '../../app/ui/after-frames.js';
import { useNewest } from '../../app/ui/use-newest.js';
import type { FlowControl, VevaviFlowViewProps } from '../context/projected-node.js';
import { isSomethingInView, showFirst } from './fit-cards.js';
import { patientControl } from './patient-control.js';
import { stageElement } from './stage-elements.js';

type ViewportProps = Pick<
  VevaviFlowViewProps,
  | 'persistedViewport'
  | 'viewportTransitionMs'
  | 'onViewportApplied'
  | 'onViewportPersistenceSuppressed'
  | 'onViewportSeen'
  | 'onViewportLeft'
  | 'onFlowControl'
> & { hasCards: boolean };

/**
 * Opens the canvas where it was left, or else with all or the newest of its cards in view, and follows when another window
 * moves the stored view. Answers what to do once the graph view is ready.
 */
export function useAppliedViewport(props: ViewportProps): (control: FlowControl) => void {
  const newest = useNewest(props);
  const shown = useRef<FlowControl>(undefined);
  const cancel = useRef(() => {});

  const apply = useCallback(
    (control: FlowControl, viewport: VevaviViewport, duration?: number) => {
      newest.current.onViewportPersistenceSuppressed();
      void control.setViewport(viewport, duration ? { duration } : undefined);
      newest.current.onViewportApplied(percent(viewport.zoom));
    },
    [newest],
  );

  const { persistedViewport, hasCards } = props;
  const [first] = useState(persistedViewport);
  useEffect(() => {
    const control = shown.current;
    if (!control || !persistedViewport || isNearly(control.getViewport(), persistedViewport)) return;
    apply(control, persistedViewport, newest.current.viewportTransitionMs);
  }, [persistedViewport, apply, newest]);

  // An empty canvas gets its first card where the view is.
  useEffect(() => {
    if (hasCards && shown.current) newest.current.onViewportSeen(shown.current.getViewport());
  }, [hasCards, newest]);

  useEffect(
    () => () => {
      cancel.current();
      // Of an empty canvas one remembers nothing: what comes there meanwhile is to be seen.
      if (shown.current?.getNodes().length) newest.current.onViewportLeft(shown.current.getViewport());
      newest.current.onFlowControl(undefined);
    },
    [newest],
  );

  return useCallback(
    (control) => {
      let finish = () => {};
      const firstView = new Promise<void>((resolve) => {
        finish = resolve;
      });
      newest.current.onFlowControl(patientControl(control, firstView));
      // Until then the cards have their sizes.
      cancel.current = afterFrames(2, async () => {
        const { persistedViewport: stored, onViewportPersistenceSuppressed } = newest.current;
        const stage = stageElement();
        if (!stage) return;
        // Also where the graph view began with a stored one: what waits for a view to rest need not wait for this.
        stage.setAttribute('data-unplaced', '');
        const show = () => stage.removeAttribute('data-unplaced');
        // Its first card may come at any time.
        if (control.getNodes().length === 0) {
          show();
          newest.current.onViewportApplied(percent(control.getZoom()));
        }
        // A stored view of nothing would hide that the canvas has cards.
        if (stored && isSomethingInView(control, stage, stored)) {
          // The graph view began there, and the user may have gone on already.
          if (first && isNearly(first, stored)) newest.current.onViewportApplied(percent(control.getZoom()));
          else apply(control, stored);
        } else {
          onViewportPersistenceSuppressed();
          await showFirst(control, stage);
          newest.current.onViewportApplied(percent(control.getZoom()));
          if (newest.current.hasCards) newest.current.onViewportSeen(control.getViewport());
        }
        show();
        shown.current = control;
        finish();
      });
    },
    [apply, newest, first],
  );
}

const percent = (zoom: number) => Math.round(zoom * 100);

function isNearly(one: VevaviViewport, other: VevaviViewport): boolean {
  return Math.abs(one.x - other.x) < 0.5 && Math.abs(one.y - other.y) < 0.5 && Math.abs(one.zoom - other.zoom) < 0.001;
}
