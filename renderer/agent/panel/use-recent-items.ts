import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { afterFrames } from '../../app/ui/after-frames.js';
import { nearEnd } from '../timeline/use-stick-to-bottom.js';

/** How many entries are more than a tall window shows. */
const recentCount = 60;
/** How far above the view older entries are drawn. */
const margin = '1200px';

/**
 * A long conversation begins at its end, and older entries are drawn as the user scrolls towards them, each time twice as
 * many. They stay while the user is among them, so that text can be selected, found and read aloud as on any page.
 */
export function useRecentItems<Item>(items: Item[], scroller: RefObject<HTMLElement | null>) {
  const recentStart = Math.max(0, items.length - recentCount);
  const [{ start, begunAt }, setRange] = useState({ start: recentStart, begunAt: recentStart });
  /** Stands before the first one while there are older ones. */
  const olderMark = useRef<HTMLLIElement>(null);
  const distanceToEnd = useRef<number>(undefined);
  const count = items.length - start;

  useEffect(() => {
    if (!start || !olderMark.current) return;
    const observer = new IntersectionObserver(
      ([mark]) => {
        if (!mark?.isIntersecting || !scroller.current) return;
        distanceToEnd.current = scroller.current.scrollHeight - scroller.current.scrollTop;
        // At once: until a later drawing the user may scroll on, and entries that come into view get their real size.
        flushSync(() => setRange((range) => ({ ...range, start: Math.max(0, start - count) })));
      },
      { root: scroller.current, rootMargin: `${margin} 0px` },
    );
    observer.observe(olderMark.current);
    return () => observer.disconnect();
  }, [start, count, scroller]);

  // The view stays on the line that was read.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only other entries above it move it.
  useLayoutEffect(() => {
    const { current } = scroller;
    if (current && distanceToEnd.current !== undefined) {
      current.scrollTop = current.scrollHeight - distanceToEnd.current;
    }
    distanceToEnd.current = undefined;
  }, [start, scroller]);

  // Back at the end, the conversation goes on without what was looked up.
  useEffect(() => {
    if (count < 4 * recentCount) return;
    // By then the view has followed a new entry.
    return afterFrames(3, () => {
      const { current } = scroller;
      const distance = current ? current.scrollHeight - current.scrollTop : Number.POSITIVE_INFINITY;
      if (!current || distance - current.clientHeight > nearEnd) return;
      distanceToEnd.current = distance;
      flushSync(() => setRange({ start: recentStart, begunAt: recentStart }));
    });
  }, [count, recentStart, scroller]);

  /** How many of them were drawn later than younger ones. */
  const olderCount = begunAt - start;
  return { shown: start ? items.slice(start) : items, olderCount, olderMark };
}
