import { useReactFlowStoreApi, ViewportPortal } from '@xyflow/react';
import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import type { Rectangle } from '../../../../shared/contracts/foundation.js';
import type { DrawnEdge, ProjectedNode } from '../../context/projected-node.js';
import { overlaps } from '../../rules/rectangles.js';
import { vevaviColors } from '../../rules/vevavi-colors.js';
import { cardPicture, loadCardPictures } from './card-pictures.js';
import { type DrawnCards, isPainted } from './far-view.js';
import { type CardColors, paintCards } from './paint-cards.js';
import { paintEdges } from './paint-edges.js';
import { type FlowStores, type PlacedCard, placedIn, vevaviArea } from './placed-cards.js';
import { paintColor, repaintOnChange } from './repaint.js';
import { useDrawnCards } from './use-drawn-cards.js';
import { usePointedCard } from './use-pointed-card.js';

/** Paints cards of a large canvas while too many are in view, or come into it too fast. Stands inside the graph view. */
export function FarCards({
  isPainting,
  edges,
  onDrawnChange,
  onPointedNodeChange,
}: {
  isPainting: boolean;
  edges: DrawnEdge[];
  onDrawnChange(drawn?: DrawnCards): void;
  onPointedNodeChange(nodeId?: string): void;
}): ReactNode {
  const stores = useReactFlowStoreApi<ProjectedNode, DrawnEdge>();
  const canvas = useRef<HTMLCanvasElement>(null);
  useDrawnCards(stores, onDrawnChange);
  usePainting(stores, isPainting, edges, canvas);
  usePointedCard(stores, isPainting, onPointedNodeChange);
  useFarSelection(stores, isPainting);
  if (!isPainting) return null;
  return (
    <ViewportPortal>
      <canvas ref={canvas} className="far-cards" />
    </ViewportPortal>
  );
}

/** Smaller ones are blocks of colour: thousands of whole files would be loaded for a few pixels each. */
const leastPictureWidth = 40;
const restMs = 250;

function usePainting(
  stores: FlowStores,
  isPainting: boolean,
  edges: DrawnEdge[],
  canvas: RefObject<HTMLCanvasElement | null>,
): void {
  useEffect(() => {
    if (!isPainting) return;
    let rest: ReturnType<typeof setTimeout>;
    let stopLoading = () => {};

    const { repaint, stop } = repaintOnChange(stores, () => {
      const surface = canvas.current && prepareSurface(canvas.current, stores);
      if (!surface) return;
      const { colors, zoom } = surface;
      paintEdges(surface.surface, edges, stores, colors.edge);
      const cards = placedIn(stores, vevaviArea(stores)).filter(({ node }) => isPainted(node));
      const { userSelectionRect: band } = stores.selectionStore.getState();
      const isMarked = isMarkedWith(band && vevaviArea(stores, band));
      paintCards(cards, { ...surface, pictureOf: cardPicture, isMarked });
      clearTimeout(rest);
      rest = setTimeout(() => {
        stopLoading();
        const large = cards.filter(({ width }) => width * zoom >= leastPictureWidth);
        const items = large.flatMap(({ node }) => node.data.items?.slice(0, 6) ?? []);
        stopLoading = loadCardPictures(items, repaint);
      }, restMs);
    });
    return () => {
      stop();
      clearTimeout(rest);
      stopLoading();
    };
  }, [stores, isPainting, edges, canvas]);
}

/** The cards in a rubber band are shown as the selection that they are about to be. */
function isMarkedWith(band: Rectangle | null): (card: PlacedCard) => boolean {
  return band ? (card) => overlaps(card, band) : ({ node }) => node.selected === true;
}

interface Surface {
  surface: CanvasRenderingContext2D;
  colors: CardColors & { edge: string };
  zoom: number;
}

/** Empty, as large as the stage, and in canvas coordinates. */
function prepareSurface(canvas: HTMLCanvasElement, { viewportStore }: FlowStores): Surface | undefined {
  const { transform, width, height } = viewportStore.getState();
  const [x, y, zoom] = transform;
  const surface = canvas.getContext('2d');
  if (!surface) return undefined;
  const sharpness = window.devicePixelRatio;
  if (canvas.width !== Math.round(width * sharpness) || canvas.height !== Math.round(height * sharpness)) {
    canvas.width = Math.round(width * sharpness);
    canvas.height = Math.round(height * sharpness);
  }
  // It lies among the cards, above the groups, and so moves with the view: this holds it in place.
  canvas.style.transform = `translate(${-x / zoom}px, ${-y / zoom}px) scale(${1 / zoom / sharpness})`;
  surface.setTransform(1, 0, 0, 1, 0, 0);
  surface.clearRect(0, 0, canvas.width, canvas.height);
  surface.setTransform(zoom * sharpness, 0, 0, zoom * sharpness, x * sharpness, y * sharpness);
  return { surface, colors: colorsOf(canvas), zoom };
}

function colorsOf(canvas: HTMLCanvasElement): Surface['colors'] {
  const styles = getComputedStyle(canvas);
  return {
    surface: paintColor(styles, vevaviColors.minimapInstruction),
    paper: paintColor(styles, 'var(--raised)'),
    line: paintColor(styles, 'var(--rule-2)'),
    mark: paintColor(styles, 'var(--mark)'),
    edge: paintColor(styles, vevaviColors.edgeDefault),
  };
}

/** A rubber band of the graph view selects elements only; this one also takes the painted cards inside it. */
function useFarSelection(stores: FlowStores, isFar: boolean): void {
  useEffect(() => {
    if (!isFar) return;
    return stores.selectionStore.subscribe(({ userSelectionRect: now }, { userSelectionRect: before }) => {
      if (now || !before?.width || !before.height) return;
      const selected = placedIn(stores, vevaviArea(stores, before));
      stores.optionsStore.getState().addSelectedNodes(selected.map(({ node }) => node.id));
    });
  }, [stores, isFar]);
}
