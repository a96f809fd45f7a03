import { type RefObject, type SyntheticEvent, useEffect, useRef } from 'react';

/** The newest value for listeners that stay in place while it changes. */
function useNewest<Value>(value: Value): RefObject<Value> {
  const newest = useRef(value);
  useEffect(() => {
    newest.current = value;
  });
  return newest;
}

interface DismissHandlers {
  onOutsideDismiss(): void;
  /** Default: `onOutsideDismiss`. */
  onEscapeDismiss?(): void;
  /** Sees the press before the pressed element's own handlers. */
  pointerCapture?: boolean;
}

export function useOutsideDismiss(
  enabled: boolean,
  options: DismissHandlers & { contains(target: Node): boolean },
): void {
  const newest = useNewest(options);
  const capture = options.pointerCapture ?? false;
  useEffect(() => {
    if (!enabled) return;
    const onPointerDown = ({ target }: PointerEvent) => {
      if (target instanceof Node && !newest.current.contains(target)) newest.current.onOutsideDismiss();
    };
    window.addEventListener('pointerdown', onPointerDown, capture);
    return () => window.removeEventListener('pointerdown', onPointerDown, capture);
  }, [enabled, capture, newest]);
  useEscapeKey(() => (options.onEscapeDismiss ?? options.onOutsideDismiss)(), enabled);
}

export function useContainerOutsideDismiss({
  enabled,
  containerRef,
  ...handlers
}: DismissHandlers & { enabled: boolean; containerRef: RefObject<HTMLElement | null> }): void {
  useOutsideDismiss(enabled, {
    ...handlers,
    contains: (target) => containerRef.current?.contains(target) ?? false,
  });
}

export function useEscapeKey(handler: (event: KeyboardEvent) => void, enabled = true): void {
  const newest = useNewest(handler);
  useEffect(() => {
    if (!enabled) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === 'Escape') newest.current(event);
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [enabled, newest]);
}

export function dismissOnBackdrop(event: SyntheticEvent, handler: () => void, enabled = true): void {
  if (enabled && event.target === event.currentTarget) handler();
}

export function isPreviewCloseKey(event: KeyboardEvent): boolean {
  if (event.isComposing) return false;
  if (event.key === 'Escape') return true;
  const modified = event.altKey || event.ctrlKey || event.metaKey || event.shiftKey;
  return event.key === ' ' && !modified && !event.repeat;
}
