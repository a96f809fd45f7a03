import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import type { Box } from '../../app/ui/box-after-key.js';
import { boxesBetween } from './contact-sheet.js';
import { materialItemKey } from './material-library-page.js';

/** What the user looks at stays where it is when others come or go above it, or the sheet gets another width. */
export function useSteadyView({
  items,
  boxes,
  scroller,
}: {
  items: readonly MaterialLibraryItem[];
  boxes: readonly Box[];
  scroller: RefObject<HTMLElement | null>;
}): () => void {
  /** The first picture in view, where it lies, and how far the sheet is scrolled beyond that. */
  const seen = useRef<{ key: string; top: number; beyond: number }>(undefined);
  /** Where the sheet was scrolled last to keep it. The browser tells of that too, but the user has not moved. */
  const keptAt = useRef<number>(undefined);
  const remember = () => {
    const top = scroller.current?.scrollTop ?? 0;
    if (top > 0 && top === keptAt.current) return;
    keptAt.current = undefined;
    const index = boxesBetween(boxes, top, top).start;
    const [item, box] = [items[index], boxes[index]];
    // At the top the newest are to be seen.
    seen.current =
      item && box && top > 0 ? { key: materialItemKey(item), top: box.top, beyond: top - box.top } : undefined;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another layout can move anything.
  useLayoutEffect(() => {
    const { current: before } = seen;
    const box = before && boxes[items.findIndex((item) => materialItemKey(item) === before.key)];
    // Scrolling that is under way would end here.
    if (!box || box.top === before.top) return;
    before.top = box.top;
    scroller.current!.scrollTop = box.top + before.beyond;
    keptAt.current = scroller.current!.scrollTop;
  }, [boxes]);
  return remember;
}
