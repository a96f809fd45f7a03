import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';

/** More than a tall window shows. */
const firstCount = 60;
/** How far above the view older entries are drawn. */
const margin = '1200px';

/**
 * A long conversation begins at its end, and older entries are drawn as the user scrolls towards them, each time twice as
 * many. What has been drawn stays, so that text can be selected, found and read aloud as on any page.
 */
export function useRecentItems<Item>(
  items: Item[],
  scroller: RefObject<HTMLElement | null>,
): { shown: Item[]; olderMark: RefObject<HTMLLIElement | null>; olderCount: number } {
  const [firstStart] = useState(() => Math.max(0, items.length - firstCount));
  const [start, setStart] = useState(firstStart);
  const olderMark = useRef<HTMLLIElement>(null);
  const distanceToEnd = useRef<number>(undefined);
  const count = items.length - start;

  useEffect(() => {
    if (!start || !olderMark.current || typeof IntersectionObserver === 'undefined') return;
    const observer = new IntersectionObserver(
      ([entry]) => {
        const { current } = scroller;
        if (!entry?.isIntersecting || !current) return;
        distanceToEnd.current = current.scrollHeight - current.scrollTop;
        setStart(Math.max(0, start - count));
      },
      { root: scroller.current, rootMargin: `${margin} 0px` },
    );
    observer.observe(olderMark.current);
    return () => observer.disconnect();
  }, [start, count, scroller]);

  // The view stays on the line that was read.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only older entries push it down.
  useLayoutEffect(() => {
    const { current } = scroller;
    if (current && distanceToEnd.current !== undefined)
      current.scrollTop = current.scrollHeight - distanceToEnd.current;
    distanceToEnd.current = undefined;
  }, [start, scroller]);

  return { shown: start ? items.slice(start) : items, olderMark, olderCount: firstStart - start };
}
