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
  onLoadMore(): Promise<MaterialLibraryPage | undefined>;
}): {
  isLoading: boolean;
  check(): void;
  /** Reads all that is left. */
  loadAll(): void;
} {
  const { page, height } = input;
  const [isLoading, setLoading] = useState(false);
  const newest = useNewest(input);
  const [{ check, loadAll }] = useState(() => {
    let loading = false;
    let isAllWanted = false;
    let failedPage: MaterialLibraryPage | undefined;
    const load = async () => {
      const { page: before, onLoadMore } = newest.current;
      loading = true;
      setLoading(true);
      let read = await onLoadMore();
      failedPage = read ? undefined : before;
      while (isAllWanted && read?.nextCursor !== undefined) read = await onLoadMore();
      isAllWanted = false;
      loading = false;
      setLoading(false);
    };
    return {
      loadAll() {
        isAllWanted = newest.current.page.nextCursor !== undefined;
        if (isAllWanted && !loading) void load();
      },
      check(isWanted: boolean) {
        const { scroller, page: before } = newest.current;
        const { current: element } = scroller;
        if (loading || !element || before.nextCursor === undefined) return;
        // Only who scrolls on asks again for what has just failed.
        if (!isWanted && before === failedPage) return;
        const left = element.scrollHeight - element.scrollTop - element.clientHeight;
        if (left <= Math.max(nearEnd, element.clientHeight / 2)) void load();
      },
    };
  });
  // A large window shows the first page whole, and nobody can scroll in it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked again whenever the sheet is another.
  useEffect(() => check(false), [check, page, height, isLoading]);
  return { isLoading, check: () => check(true), loadAll };
}
