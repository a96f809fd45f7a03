import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { afterFrames } from './after-frames.js';
import { isFocusUnclaimed } from './claim-focus.js';
import { pressedKey } from './pressed-key.js';
import { focusableSelector, reachableIn } from './reachable-elements.js';
import { type PresencePhase, presenceClassName, usePresenceTransition } from './use-presence-transition.js';
import { isWritable } from './write-ahead.js';

let openModalLayers = 0;

/** Whether a dialog is open: then keys belong to it and not to the canvas behind. */
export function isModalLayerOpen(): boolean {
  return openModalLayers > 0;
}

let scrollLocks = 0;
let overflowBefore = '';

/** Several layers may hold a lock at once; the page scrolls again when the last one has let go. */
export function lockBodyScroll(): () => void {
  const { style } = document.body;
  if (scrollLocks === 0) {
    overflowBefore = style.overflow;
    // The place of the scroll bar stays free, so that the page behind does not move.
    style.paddingInlineEnd = `${window.innerWidth - document.documentElement.clientWidth}px`;
    style.overflow = 'hidden';
  }
  scrollLocks += 1;
  let held = true;
  return () => {
    if (!held) return;
    held = false;
    scrollLocks -= 1;
    if (scrollLocks > 0) return;
    style.overflow = overflowBefore;
    style.paddingInlineEnd = '';
  };
}

/** Draws its content while there is a value, and still while that leaves. For a flag pass `open || undefined`. */
export function PresenceLayer<Value>({
  value,
  exitDurationMs,
  modal = false,
  children,
}: {
  value: Value | null | undefined;
  exitDurationMs?: number;
  modal?: boolean;
  children(value: Value, phase: PresencePhase): ReactNode;
}): ReactNode {
  const presence = usePresenceTransition(value, exitDurationMs);
  const layer = useRef<HTMLDivElement>(null);
  const shown = value !== null && value !== undefined;
  const openings = useOpenings(shown);
  useModalBehaviour(layer, modal && presence.phase !== 'closed', modal && shown);
  if (presence.value === undefined) return null;
  const closing = presence.phase === 'closing';
  return (
    <div
      // A dialog that opens again while it leaves begins anew: its fields take the focus only when they are made.
      key={modal ? openings : undefined}
      ref={layer}
      className={`renderer-presence-layer ${presenceClassName(presence.phase)}`}
      aria-hidden={closing || undefined}
      inert={closing}
      onKeyDown={modal ? keepKeysInside : undefined}
    >
      {children(presence.value, presence.phase)}
    </div>
  );
}

/** How often something has been opened. */
function useOpenings(shown: boolean): number {
  const [last, setLast] = useState({ shown, openings: 0 });
  if (last.shown !== shown) setLast({ shown, openings: last.openings + (shown ? 1 : 0) });
  return last.openings;
}

function useModalBehaviour(layer: RefObject<HTMLElement | null>, held: boolean, shown: boolean): void {
  const wasShown = useRef(false);
  const opener = useRef<Element>(null);
  // Read while drawing: later an `autoFocus` of the content has already taken the focus. A dialog that follows another one
  // has the same opener.
  if (shown && !wasShown.current && !document.activeElement?.closest('[inert]'))
    opener.current = document.activeElement;
  useLayoutEffect(() => {
    wasShown.current = shown;
  }, [shown]);

  useLayoutEffect(() => {
    if (!held) return;
    openModalLayers += 1;
    const unlock = lockBodyScroll();
    return () => {
      openModalLayers -= 1;
      unlock();
    };
  }, [held]);

  useEffect(() => {
    if (!shown) return;
    return afterFrames(1, () => {
      const content = layer.current;
      if (!content || content.contains(document.activeElement)) return;
      content.querySelector<HTMLElement>(focusableSelector)?.focus({ preventScroll: true });
    });
  }, [shown, layer]);

  useEffect(() => {
    if (!shown) return;
    return () => {
      // Whoever closed the layer may have put the focus somewhere on purpose. Keys go on there while the layer still leaves.
      if (isFocusUnclaimed() && opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true });
    };
  }, [shown]);
}

function keepKeysInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.defaultPrevented) return;
  if ((event.ctrlKey || event.metaKey) && pressedKey(event) === 'a' && !isWritable(event.target as Element)) {
    // The browser would mark the texts behind the dialog, too, and they would be copied.
    event.preventDefault();
    getSelection()?.selectAllChildren(event.currentTarget);
  }
  if (event.key !== 'Tab') return;
  const reachable = reachableIn(event.currentTarget);
  const [first, last] = [reachable[0], reachable.at(-1)];
  const leaving = document.activeElement === (event.shiftKey ? first : last);
  if (first && last && !leaving) return;
  event.preventDefault();
  (event.shiftKey ? last : first)?.focus();
}
