import { type RefObject, useLayoutEffect } from 'react';
import { afterFrames } from '../../app/ui/after-frames.js';
import { hear } from '../../app/ui/hear.js';

/** Pixels: whoever is no further away reads the end. */
export const nearEnd = 48;

const distanceToEnd = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement) =>
  scrollHeight - scrollTop - clientHeight;

/** Milliseconds: for so long a press of a key or a turn of the wheel may go on moving the view. */
const glide = 1_000;

/** Keeps the end of a growing text in view, until the user scrolls up to read. The text is the scroller's one child. */
export function useStickToBottom(
  scroller: RefObject<HTMLElement | null>,
  options: {
    enabled: boolean;
    /** A key with whose change the end is followed again. */
    resetKey?: string;
    userCanLeave: boolean;
  },
): void {
  const { enabled, resetKey, userCanLeave } = options;

  // Before it is painted, so that nobody sees the beginning of a conversation flash by.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key begins anew, whatever the user has done before.
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!enabled || !element) return;
    let isFollowing = true;
    // The first scrolling is our own, to the end.
    let lastTop = 0;
    const follow = () => {
      if (!isFollowing) return;
      element.scrollTop = element.scrollHeight;
      // While the text grows, a small step up by the user would otherwise look like one down.
      lastTop = element.scrollTop;
    };

    // The browser moves the view up, too, where a text that is drawn anew is short for a moment.
    let lastInput = -glide;
    let isPressed = false;
    const onInput = ({ timeStamp }: Event) => {
      lastInput = timeStamp;
    };
    const onPress = () => {
      isPressed = true;
    };
    // Of a scroll bar that is let go nobody hears, only of the next movement, which may be anywhere.
    const onPointer = (event: PointerEvent) => {
      if (isPressed) onInput(event);
      isPressed &&= event.buttons > 0;
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.target === document.body || element.contains(event.target as Node)) onInput(event);
    };

    const onScroll = ({ timeStamp }: Event) => {
      const isByUser = isPressed || timeStamp - lastInput < glide;
      // Only who moves up wants to leave, however small the steps of a touchpad are: after our own scrolling the text may have
      // grown already. At the very end it was the text that has become shorter, or the view taller.
      const isLeaving = element.scrollTop < lastTop && isByUser && userCanLeave;
      if (distanceToEnd(element) <= (isLeaving ? 1 : nearEnd)) isFollowing = true;
      else if (isLeaving) isFollowing = false;
      lastTop = element.scrollTop;
    };
    const onClick = ({ target, detail }: MouseEvent) => {
      // Pressing a button scrolls nothing: what it closes may leave the text short for a moment.
      lastInput = -glide;
      // Who opens something wants to see its beginning.
      if (!isFollowing || !(target instanceof Element) || !target.closest('summary, .to-beginning')) return;
      isFollowing = detail > 1; // The second half of a double press was for what has gone.
      afterFrames(2, () => {
        isFollowing ||= distanceToEnd(element) <= nearEnd;
      });
    };

    // Sizes are told after layout and before painting: the new line appears where it belongs.
    const sizes = new ResizeObserver(follow);
    const watch = () => {
      sizes.disconnect();
      for (const watched of [element, element.firstElementChild]) if (watched) sizes.observe(watched);
    };
    const child = new MutationObserver(watch);
    child.observe(element, { childList: true });
    watch();
    const input = { wheel: onInput, touchmove: onInput, scroll: onScroll, click: onClick, pointerdown: onPress };
    const anywhere = { keydown: onKey, pointermove: onPointer, pointerup: onPointer, pointercancel: onPointer };
    const passive = { passive: true };
    const stops = [hear(element, input, passive), hear(document, anywhere, passive)];
    return () => {
      sizes.disconnect();
      child.disconnect();
      for (const stop of stops) stop();
    };
  }, [scroller, enabled, resetKey, userCanLeave]);
}
