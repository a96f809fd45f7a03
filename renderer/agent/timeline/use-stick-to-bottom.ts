import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { afterFrames } from '../../app/ui/use-focus-scheduler.js';

const nearEnd = 48;

/** Keeps the end of a growing text in view, until the user scrolls up to read. */
export function useStickToBottom(
  scroller: RefObject<HTMLElement | null>,
  options: {
    enabled: boolean;
    /** Another one, and the end is followed again. */
    resetKey?: string | number;
    userCanLeave: boolean;
  },
): void {
  const { enabled, resetKey, userCanLeave } = options;
  const following = useRef(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says when.
  useLayoutEffect(() => {
    following.current = true;
    const { current } = scroller;
    if (enabled && current) current.scrollTop = current.scrollHeight;
  }, [scroller, enabled, resetKey]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text starts at its end, too.
  useEffect(() => {
    const element = scroller.current;
    if (!enabled || !element) return;
    let frame = 0;
    let lastTop = element.scrollTop;
    const follow = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        if (following.current) element.scrollTop = element.scrollHeight;
      });
    };
    const isAtEnd = () => element.scrollHeight - element.scrollTop - element.clientHeight <= nearEnd;
    const onScroll = () => {
      const { scrollTop } = element;
      // Only who moves up wants to leave: the text may have grown since our own last scroll.
      if (isAtEnd()) following.current = true;
      else if (scrollTop < lastTop && userCanLeave) following.current = false;
      lastTop = scrollTop;
    };
    // Who opens something wants to see its beginning.
    const onClick = ({ target }: MouseEvent) => {
      if (!following.current || !(target instanceof Element) || !target.closest('summary')) return;
      following.current = false;
      afterFrames(2, () => {
        following.current ||= isAtEnd();
      });
    };
    const contents = new MutationObserver(follow);
    contents.observe(element, { childList: true, characterData: true, subtree: true });
    const size = new ResizeObserver(follow);
    size.observe(element);
    if (element.firstElementChild) size.observe(element.firstElementChild);
    element.addEventListener('scroll', onScroll, { passive: true });
    element.addEventListener('click', onClick);
    follow();
    return () => {
      cancelAnimationFrame(frame);
      contents.disconnect();
      size.disconnect();
      element.removeEventListener('scroll', onScroll);
      element.removeEventListener('click', onClick);
    };
  }, [scroller, enabled, resetKey, userCanLeave]);
}
