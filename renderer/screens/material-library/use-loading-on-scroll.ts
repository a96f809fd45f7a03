import { type RefObject, useEffect, useState } from 'react';
import type { MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import { useNewest } from '../../app/ui/use-newest.js';

const nearEnd = 240;

/** Reads on before the user reaches the end, each page once. */
export function useLoadingOnScroll(input: {
  page: MaterialLibraryPage;
  scroller: RefObject<HTMLElement | null>;
  /** The height of all that was read. */
  height: number;
  onLoadMore(): Promise<unknown>;
}): { isLoading: boolean; check(): void } {
  const { page, height } = input;
  const [isLoading, setLoading] = useState(false);
  const newest = useNewest(input);
  const [check] = useState(() => {
    let loading = false;
    let failedPage: MaterialLibraryPage | undefined;
    return async (isWanted: boolean) => {
      const { scroller, page: before, onLoadMore } = newest.current;
      const { current: element } = scroller;
      if (loading || !element || before.nextCursor === undefined) return;
      // Only who scrolls on asks again for what has just failed.
      if (!isWanted && before === failedPage) return;
      const left = element.scrollHeight - element.scrollTop - element.clientHeight;
      if (left > Math.max(nearEnd, element.clientHeight / 2)) return;
      loading = true;
      setLoading(true);
      failedPage = (await onLoadMore()) ? undefined : before;
      loading = false;
      setLoading(false);
    };
  });
  // A large window shows the first page whole, and nobody can scroll in it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again whenever the sheet is another.
  useEffect(() => void check(false), [check, page, height, isLoading]);
  return { isLoading, check: () => void check(true) };
}
