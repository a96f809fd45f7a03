import { type PointerEvent, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { hear } from '../../app/ui/hear.js';
import { isPinch } from '../../app/ui/is-pinch.js';
import { pressedKey } from '../../app/ui/pressed-key.js';
import { type ImageView, type ImageViewSizes, imageViewerZoom } from './image-viewer-zoom.js';
import { isBareKey } from './viewer-keys.js';

type ViewChange = (view: ImageView, sizes: ImageViewSizes) => ImageView;

const { zoom, move, moveToEdge, centre, rotate } = imageViewerZoom;
const zoomStep = 1.2;
/** How far an arrow key moves the picture, in pixels. */
const keyTravel = 80;

const moveBy =
  (x: number, y: number): ViewChange =>
  (view, sizes) =>
    moveToEdge(view, sizes, { x: x * keyTravel, y: y * keyTravel });

/** What can be done in one step, by a button or a key. */
export const viewSteps = {
  zoomIn: (view, sizes) => zoom({ view, sizes, factor: zoomStep }),
  zoomOut: (view, sizes) => zoom({ view, sizes, factor: 1 / zoomStep }),
  fit: (view) => centre(view, 'fit'),
  actual: (view) => centre(view, 'actual'),
  rotate,
} satisfies Record<string, ViewChange>;

const keySteps: Readonly<Record<string, ViewChange>> = {
  '+': viewSteps.zoomIn,
  '=': viewSteps.zoomIn,
  '-': viewSteps.zoomOut,
  '0': viewSteps.fit,
  '1': viewSteps.actual,
  r: viewSteps.rotate,
  // They move the eye, so the picture goes the other way.
  arrowleft: moveBy(1, 0),
  arrowright: moveBy(-1, 0),
  arrowup: moveBy(0, 1),
  arrowdown: moveBy(0, -1),
};

export type ImageViewControl = ReturnType<typeof useImageView>;

/** How a picture lies on its stage, and what wheel, pointer and keys do to it. */
export function useImageView(stage: RefObject<HTMLElement | null>, natural: Size) {
  const [{ view, glides }, setShown] = useState({ view: imageViewerZoom.initial, glides: false });
  const stageSize = useSizeOf(stage);
  const sizes = { ...natural, stageWidth: stageSize.width, stageHeight: stageSize.height };
  const change = (next: ViewChange, asStep: boolean) =>
    setShown((shown) => {
      const view = next(shown.view, sizes);
      // From 270 degrees to 0 it would glide all the way back.
      return { view, glides: asStep && view.rotation === shown.view.rotation };
    });

  useWheel(stage, (factor, point) => change((view, sizes) => zoom({ view, sizes, factor, point }), false));
  const keydown = useEffectEvent((event: KeyboardEvent) => {
    const step = isBareKey(event) ? keySteps[pressedKey(event)] : undefined;
    if (!step) return;
    event.preventDefault();
    change(step, true);
  });
  useEffect(() => hear(window, { keydown }), []);
  return {
    view,
    scale: imageViewerZoom.effectiveScale(view, sizes),
    /** The last change was a step and not a gesture, so the picture may glide to its new place. */
    glides,
    step: (next: ViewChange) => change(next, true),
    panHandlers: usePan((travel) => change((view, sizes) => move(view, sizes, travel), false)),
  };
}

function useSizeOf(element: RefObject<HTMLElement | null>): Size {
  const [size, setSize] = useState<Size>({ width: 0, height: 0 });
  useEffect(() => {
    const measured = element.current;
    if (!measured) return;
    const observer = new ResizeObserver(() => setSize({ width: measured.clientWidth, height: measured.clientHeight }));
    observer.observe(measured);
    return () => observer.disconnect();
  }, [element]);
  return size;
}

function useWheel(stage: RefObject<HTMLElement | null>, onZoom: (factor: number, point: Point) => void): void {
  const newest = useEffectEvent(onZoom);
  useEffect(() => {
    const element = stage.current;
    if (!element) return;
    const wheel = (event: WheelEvent) => {
      event.preventDefault();
      const { left, top, width, height } = element.getBoundingClientRect();
      const point = { x: event.clientX - left - width / 2, y: event.clientY - top - height / 2 };
      newest(Math.exp(-event.deltaY * (isPinch(event) ? 0.01 : 0.0015)), point);
    };
    // React listens passively, and then the page would zoom as well.
    return hear(element, { wheel }, { passive: false });
  }, [stage]);
}

type PanHandlers = Record<
  'onPointerDown' | 'onPointerMove' | 'onPointerUp' | 'onPointerCancel',
  (event: PointerEvent<HTMLElement>) => void
>;

/** A press alone moves nothing, or a second double click would not find the picture in its own size. */
function usePan(onMove: (travel: Point) => void): PanHandlers {
  const held = useRef<{ pointerId: number } & Point>(undefined);
  const end = ({ pointerId, currentTarget }: PointerEvent<HTMLElement>) => {
    if (held.current?.pointerId !== pointerId) return;
    held.current = undefined;
    currentTarget.releasePointerCapture(pointerId);
  };
  return {
    onPointerDown({ button, pointerId, clientX: x, clientY: y, currentTarget }) {
      if (button !== 0 || held.current) return;
      currentTarget.setPointerCapture(pointerId);
      held.current = { pointerId, x, y };
    },
    onPointerMove({ pointerId, clientX: x, clientY: y }) {
      const { current: from } = held;
      if (from?.pointerId !== pointerId || (x === from.x && y === from.y)) return;
      held.current = { pointerId, x, y };
      onMove({ x: x - from.x, y: y - from.y });
    },
    onPointerUp: end,
    onPointerCancel: end,
  };
}
