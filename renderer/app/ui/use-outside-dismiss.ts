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

/** All that Escape can close now, what was opened last at the end. */
const closable: object[] = [];

/** Whether the next Escape closes something, and so means nothing else. */
export const isEscapeTaken = (): boolean => closable.length > 0;

/** Each press of Escape closes one thing: what was opened last. */
export function useEscapeKey(handler: (event: KeyboardEvent) => void, enabled = true): void {
  const onEscape = useEffectEvent(handler);
  useEffect(() => {
    if (!enabled) return;
    const own = {};
    closable.push(own);
    // Known before anybody has heard of the key: what it changes on its way must not make it mean more.
    let isMeant = false;
    const capture = () => {
      isMeant = closable.at(-1) === own;
    };
    const keydown = (event: KeyboardEvent) => {
      // While one composes a character, Escape belongs to the input method.
      if (isMeant && event.key === 'Escape' && !event.isComposing) onEscape(event);
    };
    const stops = [hear(window, { keydown: capture }, { capture: true }), hear(window, { keydown })];
    return () => {
      for (const stop of stops) stop();
      closable.splice(closable.indexOf(own), 1);
    };
  }, [enabled]);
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
