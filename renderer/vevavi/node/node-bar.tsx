import {
  NodeToolbar,
  type ReactFlowStoreApi,
  useInternalNode,
  useNodesStore,
  useReactFlowStoreApi,
  useViewportStore,
} from '@xyflow/react';
import { type ReactNode, type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { hear } from '../../app/ui/hear.js';
import type { DrawnEdge, ProjectedNode } from '../context/projected-node.js';
import { useVevaviView, useWindowParts } from '../context/window-parts.js';
import { callCardMenu } from '../rules/node-element.js';
import { onScreen, placeOf } from '../rules/rectangles.js';
import { useOpenMap } from './open-map.js';
import { type DrawnCards, othersInView } from './others-in-view.js';
import {
  type BarName,
  type BarSize,
  type BarSizes,
  barRoom,
  type PlacedBars,
  placeBars,
  promptRoom,
} from './place-bar.js';
import { glide } from './place-bar-glide.js';
import { useBarInTabOrder } from './use-bar-in-tab-order.js';
import { whenViewRests } from './when-view-rests.js';

/** Takes the place of what keeps the bar at the card. */
const wholeCanvas = { inset: 0, transform: 'none', pointerEvents: 'none' } as const;

/** Whoever looks elsewhere goes on writing: a hidden element would lose the focus. */
const unseen = { opacity: 0, clipPath: 'inset(100%)', transition: 'opacity 120ms, clip-path 0s 120ms' } as const;
const seen = { transition: 'opacity 120ms' } as const;

/** The bars at a card. */
export function NodeBars({
  nodeId,
  tools,
  prompt,
  isPromptDetached,
}: {
  nodeId: string;
  tools?: ReactNode;
  /** What the card is made with: a prompt, or the settings of a tool. */
  prompt?: ReactNode;
  /** The prompt has a frame of its own anywhere on the canvas. */
  isPromptDetached: boolean;
}): ReactNode {
  const [sizes, setSizes] = useState<BarSizes>({});
  const [measure] = useState(() => ({
    tools: (size?: BarSize) => setSizes((others) => ({ ...others, tools: size })),
    prompt: (size?: BarSize) => setSizes((others) => ({ ...others, prompt: size })),
  }));
  const places = useBarPlaces(nodeId, sizes);
  return (
    <>
      {tools && (
        <NodeBar nodeId={nodeId} place={places.tools} onMeasure={measure.tools}>
          {tools}
        </NodeBar>
      )}
      {prompt && (
        <NodeBar nodeId={nodeId} place={places.prompt} detached={isPromptDetached} onMeasure={measure.prompt}>
          {prompt}
        </NodeBar>
      )}
    </>
  );
}

/** One of them. The pointer stays in it. */
function NodeBar({
  nodeId,
  place,
  detached = false,
  onMeasure,
  children,
}: {
  nodeId: string;
  place?: PlacedBars[BarName];
  detached?: boolean;
  onMeasure(size?: BarSize): void;
  children: ReactNode;
}): ReactNode {
  const bar = useRef<HTMLDivElement>(null);
  const room = useViewportStore(barRoom);
  const maxWidth = useViewportStore(promptRoom);
  const { view } = useWindowParts();
  const foldPrompt = useCallback(() => view.update({ promptCalledAt: undefined }), [view]);
  useBarInTabOrder(bar, nodeId, foldPrompt);
  useOwnScrolling(bar);
  useMenuOfCard(bar, nodeId);
  useGliding(bar, place);
  const isFolded = place?.isFolded ?? false;
  const wasFolded = useRef(isFolded);
  useLayoutEffect(() => {
    wasFolded.current = isFolded;
  });
  useLayoutEffect(() => {
    const { current: element } = bar;
    if (!element) return;
    const measure = () => {
      // Lines, and what says how an order stands, come by themselves.
      const isOpened = element.querySelector('.generation-bar') !== null;
      // What counts is how large it is unfolded.
      if (isOpened || !wasFolded.current) {
        const isOfOrder = !isOpened && element.querySelector('.folded-prompt') === null;
        onMeasure({ width: element.offsetWidth, height: element.offsetHeight, isOpened, isOfOrder });
      }
    };
    measure();
    // Painted first, what comes would be seen in the place of what it replaces.
    const measureNow = () => flushSync(measure);
    const [resized, replaced] = [new ResizeObserver(measureNow), new MutationObserver(measureNow)];
    resized.observe(element);
    replaced.observe(element, { childList: true });
    return () => {
      resized.disconnect();
      replaced.disconnect();
      onMeasure();
    };
  }, [onMeasure]);
  const style = place && {
    transform: `translate(${Math.round(place.x)}px, ${Math.round(place.y)}px)`,
    ...(place.isWaiting ? unseen : seen),
    '--unfolds-within': `${room - place.x}px`,
    '--button': `${place.height}px`,
  };
  return (
    <NodeToolbar
      nodeId={nodeId}
      isVisible
      className={`node-bar nodrag nopan ${isFolded ? 'is-folded' : ''}`}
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

/** What stands open takes another place only at rest, and is seen going there. */
function useGliding(bar: RefObject<HTMLElement | null>, place: PlacedBars[BarName]): void {
  const last = useRef(place);
  useLayoutEffect(() => {
    const { current: from } = last;
    last.current = place;
    if (from?.openedAt && place?.openedAt && from.openedAt !== place.openedAt) glide(bar.current, from, place);
  });
}

function useMenuOfCard(bar: RefObject<HTMLElement | null>, nodeId: string): void {
  useLayoutEffect(() => {
    const contextmenu = (event: MouseEvent) => {
      const field = event.target instanceof Element && event.target.closest('input, textarea, [contenteditable]');
      // Fields have menus of their own.
      if (!field) callCardMenu(nodeId, event);
    };
    return hear(bar.current, { contextmenu });
  }, [bar, nodeId]);
}

const scrolls = (element: Element) =>
  element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY);

function useBarPlaces(nodeId: string, sizes: BarSizes): PlacedBars {
  const node = useInternalNode(nodeId);
  // A card that comes is measured after it was drawn.
  useNodesStore(({ nodes }) => nodes);
  const stores = useReactFlowStoreApi<ProjectedNode, DrawnEdge>();
  const seen = useViewportStore();
  const restsAt = useRestingView(stores.viewportStore);
  const map = useOpenMap();
  const isDragged = useVevaviView(({ cardsDragged }) => cardsDragged);
  const chosen = useRef<{ at?: string; restsAt?: string; size?: string; bars: PlacedBars }>({ bars: {} });
  const [x, y, zoom] = seen.transform;
  const isMoving = restsAt !== partSeen(seen);
  const card = node && placeOf(node);
  const at = [card?.x, card?.y].join();
  const view = { nodeId, viewport: { x, y, zoom }, stage: { width: seen.width, height: seen.height } };
  const size = [card?.width, card?.height].join();
  const { current: last } = chosen;
  const sinceRest = at !== last.at ? 'moved' : restsAt !== last.restsAt ? 'rests' : undefined;
  const since = isMoving ? 'moving' : (sinceRest ?? (size === last.size ? 'still' : 'moving'));
  const places = card
    ? placeBars(
        { card: onScreen(card, view.viewport), stage: view.stage, others: othersInView(cardsOf(stores), view), map },
        sizes,
        { stood: last.bars, since },
      )
    : {};
  useLayoutEffect(() => {
    // After a card was moved or resized by hand, its bars may have no room any more.
    const rested = isMoving ? chosen.current : { at: isDragged ? undefined : at, restsAt, size };
    chosen.current = { ...rested, bars: places };
  });
  // They would lie over where the card is to go.
  return isDragged ? {} : places;
}

const cardsOf = ({ nodesStore, edgesStore }: ReactFlowStoreApi<ProjectedNode, DrawnEdge>): DrawnCards => ({
  nodes: nodesStore.getState().nodeLookup,
  edges: edgesStore.getState().edges,
});

type ViewportStore = ReactFlowStoreApi['viewportStore'];

/** The view, as long as it does not move. */
function useRestingView(viewportStore: ViewportStore): string {
  const [restsAt, setRestsAt] = useState('');
  useLayoutEffect(
    () => whenViewRests(viewportStore, () => setRestsAt(partSeen(viewportStore.getState()))),
    [viewportStore],
  );
  return restsAt;
}

/** A window that becomes smaller moves the view as well. */
const partSeen = ({ transform, width, height }: ReturnType<ViewportStore['getState']>) =>
  [...transform, width, height].join();
