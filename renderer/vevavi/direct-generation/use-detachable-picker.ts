import {
  type HTMLAttributes,
  type KeyboardEvent,
  type PointerEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';

export interface PickerFrame {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface DetachablePicker {
  /** Where the bar lies on the canvas; none while it stands in its place under the card. */
  frame?: PickerFrame;
  expanded: boolean;
  /** The greatest height at which a list in the bar stays below the head of the window. */
  listHeight?: number;
  toggleExpanded(): void;
  resizeHandle: Pick<
    HTMLAttributes<HTMLElement>,
    'onPointerDown' | 'onPointerMove' | 'onPointerUp' | 'onPointerCancel' | 'onLostPointerCapture' | 'onKeyDown'
  >;
}

const least = { width: 320, height: 180 };
const keyStep = 32;
const footHeight = 68;
const resizeKeys: Readonly<Record<string, readonly [width: number, height: number]>> = {
  ArrowLeft: [-keyStep, 0],
  ArrowRight: [keyStep, 0],
  ArrowUp: [0, -keyStep],
  ArrowDown: [0, keyStep],
};

/** What is free between the head of the window and its tools. */
export function directGenerationPickerBounds(
  area: { width: number; height: number },
  inFlowView: boolean,
): PickerFrame {
  const [top, bottom] = inFlowView ? [64, 72] : [16, 16];
  return {
    left: 16,
    top,
    width: Math.max(1, area.width - 32),
    height: Math.max(1, area.height - top - bottom),
  };
}

/** Lets a bar leave its place under the card: drawn larger by its corner, or over the whole canvas. */
export function useDetachablePicker(
  bar: RefObject<HTMLElement | null>,
  onDetachedChange: (detached: boolean) => void,
): DetachablePicker {
  const bounds = useBounds(bar);
  const [resized, setResized] = useState<PickerFrame>();
  const [expanded, setExpanded] = useState(false);
  const drag = useRef<{ x: number; y: number; frame: PickerFrame }>(undefined);
  const frame = expanded ? bounds : resized && within(bounds, resized);
  const isDetached = frame !== undefined;
  useLayoutEffect(() => {
    onDetachedChange(isDetached);
    // What takes the place of the bar, such as a question, stands under the card again.
    return () => onDetachedChange(false);
  }, [isDetached, onDetachedChange]);

  const place = () => {
    const element = bar.current;
    if (!element) return undefined;
    const { left, top, width, height } = element.getBoundingClientRect();
    const origin = areaOf(element)?.getBoundingClientRect();
    return within(bounds, { left: left - (origin?.left ?? 0), top: top - (origin?.top ?? 0), width, height });
  };
  const resize = (from: PickerFrame, width: number, height: number) =>
    setResized(withSize(bounds, from, { width: from.width + width, height: from.height + height }));
  const endDrag = () => {
    drag.current = undefined;
  };

  return {
    frame,
    expanded,
    ...(frame && { listHeight: Math.max(96, frame.top + frame.height - footHeight - bounds.top) }),
    toggleExpanded: () => setExpanded(!expanded),
    resizeHandle: {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        const start = event.button === 0 ? place() : undefined;
        if (!start) return;
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.current = { x: event.clientX, y: event.clientY, frame: start };
        setResized(start);
      },
      onPointerMove({ clientX, clientY }) {
        if (drag.current) resize(drag.current.frame, clientX - drag.current.x, clientY - drag.current.y);
      },
      onPointerUp: endDrag,
      onPointerCancel: endDrag,
      onLostPointerCapture: endDrag,
      onKeyDown(event: KeyboardEvent) {
        const step = resizeKeys[event.key];
        const start = step && place();
        if (start) resize(start, ...step);
        else if (event.key === 'Home') setResized(undefined);
        else return;
        event.preventDefault();
      },
    },
  };
}

/** The graph view that the bar belongs to. Without one the bar lies over the window. */
const areaOf = (element: HTMLElement) => element.closest<HTMLElement>('.react-flow');

function useBounds(bar: RefObject<HTMLElement | null>): PickerFrame {
  const [bounds, setBounds] = useState<PickerFrame>({ left: 16, top: 16, width: 1, height: 1 });
  useEffect(() => {
    if (!bar.current) return;
    const area = areaOf(bar.current);
    const measure = () => {
      const { width, height } = area?.getBoundingClientRect() ?? { width: innerWidth, height: innerHeight };
      setBounds(directGenerationPickerBounds({ width, height }, area !== null));
    };
    measure();
    const observer = new ResizeObserver(measure);
    if (area) observer.observe(area);
    window.addEventListener('resize', measure);
    return () => {
      observer.disconnect();
      window.removeEventListener('resize', measure);
    };
  }, [bar]);
  return bounds;
}

/** Moved as far as needed, and made smaller only when it does not fit anywhere. */
function within(bounds: PickerFrame, frame: PickerFrame): PickerFrame {
  const width = Math.min(Math.max(frame.width, least.width), bounds.width);
  const height = Math.min(Math.max(frame.height, least.height), bounds.height);
  return {
    left: clamp(frame.left, bounds.left, bounds.left + bounds.width - width),
    top: clamp(frame.top, bounds.top, bounds.top + bounds.height - height),
    width,
    height,
  };
}

/** The corner stops at the edge, and the frame stays where it is. */
function withSize(
  bounds: PickerFrame,
  { left, top }: PickerFrame,
  { width, height }: Pick<PickerFrame, 'width' | 'height'>,
): PickerFrame {
  return within(bounds, {
    left,
    top,
    width: Math.min(width, bounds.left + bounds.width - left),
    height: Math.min(height, bounds.top + bounds.height - top),
  });
}

const clamp = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);
