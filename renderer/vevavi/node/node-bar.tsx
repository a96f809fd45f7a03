import {
  NodeToolbar,
  type ReactFlowStoreApi,
  useInternalNode,
  useReactFlowStoreApi,
  useViewport,
  type Viewport,
} from '@xyflow/react';
import { type ReactNode, type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { hear } from '../../app/ui/hear.js';
import type { DrawnEdge, ProjectedNode } from '../context/projected-node.js';
import { useVevaviView } from '../context/window-parts.js';
import { onScreen, overlaps, placeOf } from '../rules/rectangles.js';
import { type BarPlace, barDistance, barRoom, placeBar } from './place-bar.js';
import { useBarInTabOrder } from './use-bar-in-tab-order.js';
import { whenViewRests } from './when-view-rests.js';

/** Takes the place of what keeps the bar at the card. */
const wholeCanvas = { inset: 0, transform: 'none', pointerEvents: 'none' } as const;

/** Where a bar stands: with `stays`, `placeBar` puts it there again. */
export type PlacedBar = Required<Pick<BarPlace, 'bar' | 'stays'>>;

type BarWish = Pick<BarPlace, 'side' | 'above'> & {
  /** The bar below the same card, which has the first choice. */
  barBelow?: PlacedBar;
};

/** A bar at a card. The pointer stays in it. */
export function NodeBar({
  nodeId,
  detached = false,
  onPlaced,
  children,
  ...wish
}: BarWish & {
  nodeId: string;
  /** The bar has a frame of its own anywhere on the canvas. */
  detached?: boolean;
  onPlaced?(bar: PlacedBar): void;
  children: ReactNode;
}): ReactNode {
  const bar = useRef<HTMLDivElement>(null);
  useBarInTabOrder(bar, nodeId);
  useOwnScrolling(bar);
  const { place, maxWidth } = useBarPlace(bar, { nodeId, ...wish }, onPlaced);
  const style = place && { transform: `translate(${Math.round(place.x)}px, ${Math.round(place.y)}px)` };
  return (
    <NodeToolbar
      nodeId={nodeId}
      isVisible
      className="node-bar nodrag nopan"
      style={detached ? wholeCanvas : (style ?? { visibility: 'hidden' })}
    >
      <div ref={bar} style={{ maxWidth }}>
        {children}
      </div>
    </NodeToolbar>
  );
}

/**
 * Bars come under the pointer while somebody scrolls, and the canvas must go on. Only where a bar has more to show than it has
 * room for, the wheel stays in it.
 */
function useOwnScrolling(bar: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const wheel = (event: WheelEvent) => {
      let part = event.target instanceof Element ? event.target : null;
      while (part && part !== bar.current && !scrolls(part)) part = part.parentElement;
      if (part && part !== bar.current) event.stopPropagation();
    };
    return hear(bar.current, { wheel });
  }, [bar]);
}

const scrolls = (element: Element) =>
  element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY);

function useBarPlace(
  bar: RefObject<HTMLElement | null>,
  { nodeId, barBelow, ...wish }: BarWish & { nodeId: string },
  onPlaced?: (bar: PlacedBar) => void,
): { place?: Point; maxWidth?: number } {
  const node = useInternalNode(nodeId);
  const stores = useReactFlowStoreApi<ProjectedNode, DrawnEdge>();
  const { viewportStore } = stores;
  const viewport = useViewport();
  const restsAt = useRestingView(viewportStore);
  const isDragged = useVevaviView(({ cardsDragged }) => cardsDragged);
  const [sizes, setSizes] = useState<Pick<BarPlace, 'bar' | 'stage'>>();
  /** The view in which the bar has grown: there it stays under the hand. */
  const grownAt = useRef<string>(undefined);
  /** The place that was chosen freely, and for what height. */
  const chosen = useRef<{ nodeId: string; choice: number; height: number }>(undefined);
  useLayoutEffect(() => {
    const element = bar.current;
    const stage = element?.closest<HTMLElement>('.react-flow');
    if (!element || !stage) return;
    const measure = () => {
      const size = sizeOf(element);
      const { height = 0 } = chosen.current ?? {};
      const hasGrown = height > lineHeight && size.height > height;
      grownAt.current = hasGrown ? viewOf(viewportStore) : undefined;
      setSizes({ bar: size, stage: sizeOf(stage) });
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    observer.observe(stage);
    return () => observer.disconnect();
  }, [bar, viewportStore]);
  const isMoving = restsAt !== viewKey(viewport);
  // While the view moves, another place is the free one in each frame.
  const stays = isMoving || grownAt.current === restsAt ? chosen.current?.choice : undefined;
  const place =
    node && sizes
      ? placeIn(
          {
            ...wish,
            ...sizes,
            stays,
            stood: chosen.current?.nodeId === nodeId ? chosen.current.choice : undefined,
            card: onScreen(placeOf(node), viewport),
            others: othersInView(stores, { nodeId, viewport, stage: sizes.stage }),
          },
          barBelow,
        )
      : undefined;
  const tellPlace = useEffectEvent((choice: number) => {
    if (!sizes) return;
    if (stays === undefined) chosen.current = { nodeId, choice, height: sizes.bar.height };
    onPlaced?.({ bar: sizes.bar, stays: choice });
  });
  const choice = place?.choice;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another size is another place.
  useLayoutEffect(() => {
    if (choice !== undefined) tellPlace(choice);
  }, [choice, sizes]);
  // It would lie over where the card is to go.
  return { place: isDragged ? undefined : place, maxWidth: sizes && barRoom(sizes.stage) };
}

type ViewportStore = ReactFlowStoreApi['viewportStore'];

const viewKey = ({ x, y, zoom }: Viewport) => `${x} ${y} ${zoom}`;
const viewOf = (viewportStore: ViewportStore) => viewportStore.getState().transform.join(' ');

/** The view, as long as it does not move. */
function useRestingView(viewportStore: ViewportStore): string {
  const [restsAt, setRestsAt] = useState('');
  useLayoutEffect(() => whenViewRests(viewportStore, () => setRestsAt(viewOf(viewportStore))), [viewportStore]);
  return restsAt;
}

function placeIn(wish: BarPlace, barBelow: PlacedBar | undefined): ReturnType<typeof placeBar> {
  if (!barBelow) return placeBar(wish);
  const below = placeBar({ ...wish, ...barBelow, side: 'bottom', above: wish.bar.height + barDistance });
  return placeBar({ ...wish, taken: { ...below, ...barBelow.bar } });
}

/** A bar that is only a line opens into another one when it is pressed, and that may need another place. */
const lineHeight = 40;

/** What a frame around cards shows of itself: its name. */
const groupName: Size = { width: 200, height: 24 };

/** Where the user may click next. From its sources a card is made, so they are looked at with it. */
function othersInView(
  { nodesStore, edgesStore }: ReactFlowStoreApi<ProjectedNode, DrawnEdge>,
  { nodeId, viewport, stage }: { nodeId: string; viewport: Viewport; stage: Size },
): BarPlace['others'] {
  const nodes = nodesStore.getState().nodeLookup;
  const lines = edgesStore.getState().edges.filter(({ target }) => target === nodeId);
  return [...nodes.values()].flatMap((node) => {
    const place = onScreen(placeOf(node), viewport);
    const isHidden = node.id === nodeId || nodes.get(node.parentId ?? '')?.data.collapsed;
    if (isHidden || !overlaps(place, { x: 0, y: 0, ...stage })) return [];
    const isFrame = node.data.kind === 'group' && !node.data.collapsed;
    const weight = lines.some(({ source }) => source === node.id) ? 2 : 1;
    return { ...place, ...(isFrame && groupName), weight };
  });
}

const sizeOf = ({ offsetWidth: width, offsetHeight: height }: HTMLElement): Size => ({ width, height });
