import {
  type InternalNode,
  NodeToolbar,
  useInternalNode,
  useNodeId,
  useReactFlow,
  useViewport,
  type Viewport,
} from '@xyflow/react';
import {
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import type { Point, Rectangle, Size } from '../../../shared/contracts/foundation.js';
import { usePrefersReducedMotion } from '../../app/ui/use-prefers-reduced-motion.js';
import { type BarPlace, barDistance, barRoom, placeBar } from './place-bar.js';
import { useBarInTabOrder } from './use-bar-in-tab-order.js';

/** How long after the last change the canvas has found its zoom, and the room for a bar. */
const restMs = 300;

/** Takes the place of what keeps the bar at the card. */
const wholeCanvas = { inset: 0, transform: 'none', pointerEvents: 'none' } as const;

type BarWish = Pick<BarPlace, 'side' | 'above'> & {
  /** The size of the bar below the same card, which has the first choice. */
  barBelow?: Size;
};

/** A bar at a card. Pointer, wheel and keys stay in it. */
export function NodeBar({
  detached = false,
  onResize,
  children,
  ...wish
}: BarWish & {
  /** The bar has a frame of its own anywhere on the canvas. */
  detached?: boolean;
  onResize?(size: Size): void;
  children: ReactNode;
}): ReactNode {
  const bar = useRef<HTMLDivElement>(null);
  useBarInTabOrder(bar, useNodeId());
  const { place, maxWidth } = useBarPlace(bar, wish, onResize);
  const style = place && { transform: `translate(${Math.round(place.x)}px, ${Math.round(place.y)}px)` };
  return (
    <NodeToolbar
      isVisible
      className="node-bar nodrag nowheel nopan nokey"
      style={detached ? wholeCanvas : (style ?? { visibility: 'hidden' })}
      // To React the bar lies within its card, and a click on the card opens its bars again or, with shift, takes it out of
      // the selection.
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <div ref={bar} style={{ maxWidth }}>
        {children}
      </div>
    </NodeToolbar>
  );
}

function useBarPlace(
  bar: RefObject<HTMLElement | null>,
  { barBelow, ...wish }: BarWish,
  onResize?: (size: Size) => void,
): { place?: Point; maxWidth?: number } {
  const nodeId = useNodeId();
  const node = useInternalNode(nodeId ?? '');
  const { setViewport, getEdges, getInternalNode } = useReactFlow();
  const { x, y, zoom } = useViewport();
  const calm = usePrefersReducedMotion();
  const [sizes, setSizes] = useState<{ bar: Size; stage: Size }>();
  const whenStill = useStillView({ x, y, zoom });
  const standsAt = useRef<BarPlace['stays']>(undefined);
  const [stays, setStays] = useState<BarPlace['stays']>();
  useLayoutEffect(() => {
    const element = bar.current;
    const stage = element?.closest<HTMLElement>('.react-flow');
    if (!element || !stage) return;
    const measure = () => {
      setSizes({ bar: sizeOf(element), stage: sizeOf(stage) });
      setStays(standsAt.current);
      onResize?.(sizeOf(element));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    observer.observe(stage);
    return () => observer.disconnect();
  }, [bar, onResize]);
  const card = node && onScreen(node, { x, y, zoom });
  const sources = getEdges()
    .flatMap(({ source, target }) => (target === nodeId ? (getInternalNode(source) ?? []) : []))
    .map((source) => onScreen(source, { x, y, zoom }));
  const place = card && sizes && placeIn({ ...wish, ...sizes, card, sources, stays }, barBelow);
  useLayoutEffect(() => {
    if (!card || !place || !sizes) standsAt.current = undefined;
    else if (place.y >= card.y + card.height) standsAt.current = 'below';
    else standsAt.current = place.y + sizes.bar.height <= card.y ? 'above' : undefined;
  });
  // Not when the canvas was only moved: whoever does that means it.
  const makeRoom = useEffectEvent(() => {
    if (place?.lift && !node?.dragging) {
      void setViewport({ x, y: y - place.lift, zoom }, { duration: calm ? 0 : 200 });
    }
  });
  useEffect(() => {
    if (!sizes) return;
    let roomMade: ReturnType<typeof setTimeout>;
    // A card that has just come is still being brought into view. Two moves at once would end each other half-way.
    const stop = whenStill(() => {
      makeRoom();
      roomMade = setTimeout(() => setStays(undefined), restMs);
    });
    return () => {
      stop();
      clearTimeout(roomMade);
    };
  }, [sizes, whenStill]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another zoom or size makes the card larger or brings it elsewhere.
  useEffect(() => {
    let stop = () => {};
    const atRest = setTimeout(() => {
      stop = whenStill(makeRoom);
    }, restMs);
    return () => {
      clearTimeout(atRest);
      stop();
    };
  }, [zoom, node?.measured.height]);
  // It would lie over where the card is to go.
  return { place: node?.dragging ? undefined : place, maxWidth: sizes && barRoom(sizes.stage) };
}

const stillMs = 80;

/** Answers how to do something as soon as the view has not moved for a moment, and that how to give it up. */
function useStillView({ x, y, zoom }: Viewport): (act: () => void) => () => void {
  const movedAt = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them moves the view.
  useEffect(() => {
    movedAt.current = performance.now();
  }, [x, y, zoom]);
  return useCallback((act) => {
    let timer: ReturnType<typeof setTimeout>;
    const look = () => {
      if (performance.now() - movedAt.current < stillMs) timer = setTimeout(look, stillMs);
      else act();
    };
    timer = setTimeout(look, stillMs);
    return () => clearTimeout(timer);
  }, []);
}

function placeIn(wish: BarPlace, barBelow: Size | undefined): ReturnType<typeof placeBar> {
  if (!barBelow) return placeBar(wish);
  const below = placeBar({ ...wish, bar: barBelow, side: 'bottom', above: wish.bar.height + barDistance });
  return placeBar({ ...wish, taken: { ...below, ...barBelow } });
}

const sizeOf = ({ offsetWidth: width, offsetHeight: height }: HTMLElement): Size => ({ width, height });

function onScreen({ internals, measured }: InternalNode, { x, y, zoom }: Viewport): Rectangle {
  const { width = 0, height = 0 } = measured;
  return {
    x: internals.positionAbsolute.x * zoom + x,
    y: internals.positionAbsolute.y * zoom + y,
    width: width * zoom,
    height: height * zoom,
  };
}
