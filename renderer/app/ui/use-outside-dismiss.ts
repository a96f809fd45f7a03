import { type RefObject, type SyntheticEvent, useEffect, useEffectEvent } from 'react';
import { hear } from './hear.js';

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
  const capture = options.pointerCapture ?? false;
  const pointerdown = useEffectEvent(({ target }: PointerEvent) => {
    if (target instanceof Node && !options.contains(target)) options.onOutsideDismiss();
  });
  useEffect(() => (enabled ? hear(window, { pointerdown }, { capture }) : undefined), [enabled, capture]);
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
  const keydown = useEffectEvent((event: KeyboardEvent) => {
    // While one composes a character, Escape belongs to the input method.
    if (event.key === 'Escape' && !event.isComposing) handler(event);
  });
  useEffect(() => (enabled ? hear(window, { keydown }) : undefined), [enabled]);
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
