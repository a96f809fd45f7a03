/*
 * Shows the whole canvas as a small painted picture in a panel, or a note when there are no cards.
 * Painting and pointer handling share one ref: a paint writes the area into it, and the handlers
 * read that area to turn pointer places into canvas places and set the hold that keeps it from
 * changing. Escape closes the panel only while nothing is selected.
 */
import './navigation.css';
import { Panel, useReactFlowStoreApi } from '@xyflow/react';
import { type ReactNode, useEffect, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useEscapeKey } from '../../app/ui/use-outside-dismiss.js';
import { isWritable } from '../../app/ui/write-ahead.js';
import type { DrawnEdge, ProjectedNode } from '../context/projected-node.js';
import { useVevaviView } from '../context/window-parts.js';
import { placedCards, vevaviArea } from '../flow/far/placed-cards.js';
import { repaintOnChange } from '../flow/far/repaint.js';
import { minimapArea, minimapSize } from './minimap-area.js';
import { paintMinimap } from './paint-minimap.js';
import { type ShownArea, useMinimapPointer } from './use-minimap-pointer.js';

/** The whole canvas at a glance. Stands inside the graph view, and moves it. */
export function VevaviMinimap({
  nodeCount,
  onClose,
  ...picture
}: {
  nodeCount: number;
  selectedNodeIds: string[];
  onClose(): void;
}): ReactNode {
  const { t } = useLocale();
  // It is there to stay: whatever else Escape can mean goes first.
  const isMarked = useVevaviView(
    ({ selectedNodeIds, selectedEdgeIds }) => selectedNodeIds.length + selectedEdgeIds.length > 0,
  );
  useEscapeKey(() => {
    // Escape pressed in a writable element leaves the minimap open.
    if (!isWritable(document.activeElement)) onClose();
  }, !isMarked);
  return (
    <Panel position="bottom-left" className="stage-aid">
      <section className="minimap" aria-label={t('vevaviView.minimap')}>
        {nodeCount > 0 ? <Picture {...picture} /> : <p className="navigator__empty">{t('navigator.empty')}</p>}
      </section>
    </Panel>
  );
}

/** Painted, because the graph view's own makes an element of each card and leaves the painted cards out. */
function Picture({ selectedNodeIds }: { selectedNodeIds: string[] }): ReactNode {
  const { t } = useLocale();
  const stores = useReactFlowStoreApi<ProjectedNode, DrawnEdge>();
  const canvas = useRef<HTMLCanvasElement>(null);
  // As a ref it can change during a drag without a render. This starting area serves until a paint
  // replaces it.
  const shown = useRef<ShownArea>({ area: { x: 0, y: 0, zoom: 1 }, isHeld: false });
  const pointer = useMinimapPointer(shown);

  useEffect(() => {
    const paint = () => {
      const view = vevaviArea(stores);
      const cards = placedCards(stores);
      // During a hold only the area is frozen. The cards and the view are still read and painted
      // afresh, so the view's frame moves across a picture that stands still.
      if (!shown.current.isHeld) shown.current.area = minimapArea(view, cards);
      if (canvas.current) paintMinimap(canvas.current, shown.current.area, { cards, view, selectedNodeIds });
    };
    // Each paint closes over the selection of its own effect run, so a new selection has to stop
    // the old painting and start another.
    return repaintOnChange(stores, paint).stop;
  }, [stores, selectedNodeIds]);

  return <canvas ref={canvas} {...minimapSize} role="img" aria-label={t('minimap.overview')} {...pointer} />;
}
