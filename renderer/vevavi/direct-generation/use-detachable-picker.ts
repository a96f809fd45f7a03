import {
  type CSSProperties,
  type HTMLAttributes,
  type KeyboardEvent,
  type PointerEvent,
  type RefObject,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';

interface Frame {
  left: number;
  top: number;
  width: number;
  height: number;
}

const least = { width: 320, height: 180 };
/** What is free between the head of the window and its tools. */
export const margins = { side: 16, top: 64, bottom: 72 };
const keyStep = 32;
const resizeKeys: Readonly<Record<string, readonly [width: number, height: number]>> = {
  ArrowLeft: [-keyStep, 0],
  ArrowRight: [keyStep, 0],
  ArrowUp: [0, -keyStep],
  ArrowDown: [0, keyStep],
};

/** Lets a bar leave its place under the card: drawn larger by its corner, or over the whole canvas. */
export function useDetachablePicker(bar: RefObject<HTMLElement | null>, onDetachedChange: (detached: boolean) => void) {
  const [resized, setResized] = useState<Frame>();
  const [expanded, setExpanded] = useState(false);
  const drag = useRef<{ x: number; y: number; frame: Frame }>(undefined);
  /** The bar lies on the canvas, and no longer in its place under the card. */
  const isDetached = expanded || resized !== undefined;
  useLayoutEffect(() => {
    onDetachedChange(isDetached);
    // What takes the place of the bar, such as a question, stands under the card again.
    return () => onDetachedChange(false);
  }, [isDetached, onDetachedChange]);

  const place = (): Frame | undefined => {
    const canvas = canvasOf(bar.current)?.getBoundingClientRect();
    const frame = bar.current?.getBoundingClientRect();
    if (!canvas || !frame) return undefined;
    const { width, height } = frame;
    return { left: frame.left - canvas.left, top: frame.top - canvas.top, width, height };
  };
  /** The corner stops at the edge, and the frame stays where it is. */
  const resize = (from: Frame, wider: number, higher: number) => {
    const { clientWidth = 0, clientHeight = 0 } = canvasOf(bar.current) ?? {};
    const width = Math.min(from.width + wider, clientWidth - margins.side - from.left);
    const height = Math.min(from.height + higher, clientHeight - margins.bottom - from.top);
    setResized({ ...from, width: Math.max(least.width, width), height: Math.max(least.height, height) });
  };
  const endDrag = () => {
    drag.current = undefined;
  };

  return {
    isDetached,
    expanded,
    style: expanded ? expandedStyle : resized && frameStyle(resized),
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
    } satisfies HTMLAttributes<HTMLElement>,
  };
}

const canvasOf = (bar: HTMLElement | null) => bar?.closest('.react-flow');

const expandedStyle: CSSProperties = { inset: `${margins.top}px ${margins.side}px ${margins.bottom}px`, width: 'auto' };

/** Moves the frame in a smaller window as far as needed, and makes it smaller only when it does not fit anywhere. */
function frameStyle({ left, top, width, height }: Frame): CSSProperties {
  const { side, top: head, bottom } = margins;
  return {
    left: `clamp(${side}px, ${left}px, 100% - ${width + side}px)`,
    top: `clamp(${head}px, ${top}px, 100% - ${height + bottom}px)`,
    width: `min(${width}px, 100% - ${2 * side}px)`,
    height: `min(${height}px, 100% - ${head + bottom}px)`,
  };
}
