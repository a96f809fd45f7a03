import {
  type KeyboardEvent,
  type ReactNode,
  startTransition,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { MaterialLibraryItem, MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { type Box, boxAfterKey } from '../../app/ui/box-after-key.js';
import { claimFocus } from '../../app/ui/claim-focus.js';
import { useNewest } from '../../app/ui/use-newest.js';
import { boxesBetween, contactSheet } from './contact-sheet.js';
import { type MaterialAction, MaterialLibraryItemCard } from './material-library-item-card.js';
import { materialItemKey, materialLibraryQuery } from './material-library-page.js';
import { useLoadingOnScroll } from './use-loading-on-scroll.js';

/** Drawn above and below what can be seen, so that quick scrolling finds cards there. */
const margin = 960;
const step = 480;
/** The size that is taken until the page has a layout. */
const firstSize = { width: 960, height: 960 };
const narrowest = 0.5;
const widest = 2.6;

/** All materials of the page, of which only those near the view are drawn. */
export function MaterialGrid({
  page,
  adding,
  busy,
  menuKey,
  isSelected,
  onAct,
  onLoadMore,
  onLook,
}: {
  page: MaterialLibraryPage;
  /** The key of the material that is being put on the canvas. */
  adding?: string;
  busy: boolean;
  /** The key of the material whose menu is open. */
  menuKey?: string;
  isSelected(item: MaterialLibraryItem): boolean;
  onAct(index: number, action: MaterialAction): void;
  onLoadMore(): Promise<MaterialLibraryPage | undefined>;
  /** Hears which places of the page are drawn. */
  onLook(start: number, end: number): void;
}): ReactNode {
  const { t } = useLocale();
  const { items } = page;
  const scroller = useRef<HTMLDivElement>(null);
  const size = useInnerSize(scroller);
  const { boxes, height } = useMemo(() => contactSheet(items.map(ratioOf), size.width), [items, size.width]);
  const [top, setTop] = useState(0);
  const [reached, setReached] = useState(-1);
  const near = boxesBetween(boxes, top - margin, top + size.height + margin);
  const loading = useLoadingOnScroll({ page, scroller, onLoadMore, height });
  useEffect(() => onLook(near.start, near.end), [onLook, near.start, near.end]);
  const keys = useKeysOnSheet({ items, scroller });
  const remember = useSteadyView({ items, boxes, scroller });

  // Whoever goes to the end arrives there when all is read, unless they have gone elsewhere meanwhile.
  const endFrom = useRef<number>(undefined);
  useEffect(() => {
    if (loading.isLoading || endFrom.current === undefined) return;
    if (keys.isThere && keys.place === endFrom.current) keys.goTo(items.length - 1);
    endFrom.current = undefined;
  });

  const newest = useNewest(onAct);
  const [act] = useState(() => (index: number, action: MaterialAction) => {
    if (action.type === 'reach') setReached(index);
    else newest.current(index, action);
  });

  const viewKey = JSON.stringify(materialLibraryQuery(page));
  // biome-ignore lint/correctness/useExhaustiveDependencies: another view begins at its top.
  useEffect(() => {
    void scroller.current?.scrollTo(0, 0);
    setReached(-1);
  }, [viewKey]);

  const scroll = () => {
    const stepsDown = Math.floor((scroller.current?.scrollTop ?? 0) / step);
    // The margin leaves time enough to draw the next cards between the frames.
    startTransition(() => setTop(stepsDown * step));
    remember();
    loading.check();
  };
  const shown = Array.from({ length: near.end - near.start }, (_, offset) => near.start + offset);
  // Where the keys are must stay, however far away.
  if (reached >= 0 && reached < items.length && !shown.includes(reached)) shown.push(reached);
  const inView = boxesBetween(boxes, top, top + size.height);
  // Who comes back finds the picture where they were, if it is still in view.
  const isAtKeys = keys.isThere || (keys.place >= inView.start && keys.place < inView.end);
  const tabPlace = Math.min(isAtKeys ? keys.place : inView.start, items.length - 1);
  if (!shown.includes(tabPlace)) shown.push(tabPlace);
  const press = (event: KeyboardEvent) => {
    const card = (event.target as Element).closest<HTMLElement>('.material');
    if (!card || !(event.target as Element).matches('.material__open')) return;
    const index = Number(card.dataset.index);
    if (event.key === ' ') act(index, { type: 'select', extend: event.shiftKey });
    else if (event.ctrlKey || event.altKey || event.metaKey) return;
    else {
      const next = boxAfterKey(boxes, index, { key: event.key, viewHeight: size.height });
      if (next === undefined) return;
      keys.goTo(next);
      if (event.key === 'End') {
        endFrom.current = next;
        loading.loadAll();
      }
    }
    event.preventDefault();
  };
  const leave = () => {
    if (!scroller.current?.querySelector(':focus-visible')) setReached(-1);
  };
  return (
    <div ref={scroller} className="materials" onScroll={scroll} onPointerLeave={leave}>
      <ul
        aria-label={t('material.list')}
        aria-busy={loading.isLoading}
        style={{ height }}
        onKeyDown={press}
        onKeyUp={(event) => event.key === ' ' && event.preventDefault()}
        onFocus={keys.arrive}
        onBlur={keys.leave}
      >
        {shown.map((index) => {
          const item = items[index]!;
          const key = materialItemKey(item);
          return (
            <MaterialLibraryItemCard
              key={key}
              item={item}
              index={index}
              box={boxes[index]!}
              selected={isSelected(item)}
              inTabOrder={index === tabPlace}
              reached={index === reached || menuKey === key}
              adding={adding === key}
              busy={busy}
              menuOpen={menuKey === key}
              onAct={act}
            />
          );
        })}
      </ul>
      {loading.isLoading && (
        <p className="note" role="status">
          {t('material.loadingMore')}
        </p>
      )}
    </div>
  );
}

/** What the user looks at stays where it is when others come or go above it, or the sheet gets another width. */
function useSteadyView({
  items,
  boxes,
  scroller,
}: {
  items: readonly MaterialLibraryItem[];
  boxes: readonly Box[];
  scroller: React.RefObject<HTMLElement | null>;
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

/** Where the keys are on the sheet: one place, from which the arrow keys go on. */
function useKeysOnSheet({
  items,
  scroller,
}: {
  items: readonly MaterialLibraryItem[];
  scroller: React.RefObject<HTMLElement | null>;
}) {
  const [place, setPlace] = useState(0);
  const [isThere, setThere] = useState(false);
  const cardAt = (index: number) =>
    scroller.current?.querySelector<HTMLElement>(`[data-index="${index}"] .material__open`);

  const wanted = useRef<number>(undefined);
  useEffect(() => {
    if (wanted.current !== place) return;
    wanted.current = undefined;
    cardAt(place)?.focus();
  });
  // A material that was removed takes the focus with it.
  const count = useRef(items.length);
  useEffect(() => {
    const isShorter = items.length < count.current;
    count.current = items.length;
    if (isThere && isShorter) claimFocus(() => cardAt(Math.min(place, items.length - 1)));
  });
  return {
    place,
    isThere,
    goTo(index: number) {
      wanted.current = index;
      setPlace(index);
      setThere(true);
    },
    arrive({ target }: React.FocusEvent) {
      setPlace(Number(target.closest<HTMLElement>('.material')?.dataset.index ?? 0));
      setThere(true);
    },
    leave({ relatedTarget }: React.FocusEvent) {
      // Without a next one the focus is lost, as that of a material which is removed.
      if (relatedTarget && !scroller.current?.contains(relatedTarget)) setThere(false);
    },
  };
}

/** Files without a picture stand as squares. */
function ratioOf({ width, height }: MaterialLibraryItem): number {
  return width && height ? Math.min(widest, Math.max(narrowest, width / height)) : 1;
}

function useInnerSize(element: React.RefObject<HTMLElement | null>): { width: number; height: number } {
  const [size, setSize] = useState(firstSize);
  useLayoutEffect(() => {
    const { current } = element;
    if (!current) return;
    const measure = () => {
      const { paddingLeft, paddingRight } = getComputedStyle(current);
      const width =
        current.clientWidth - Number.parseFloat(paddingLeft || '0') - Number.parseFloat(paddingRight || '0');
      const height = current.clientHeight;
      if (width > 0 && height > 0) {
        setSize((last) => (last.width === width && last.height === height ? last : { width, height }));
      }
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(current);
    return () => observer.disconnect();
  }, [element]);
  return size;
}
