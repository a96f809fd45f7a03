import {
  type ReactNode,
  type RefObject,
  startTransition,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { MaterialLibraryItem, MaterialLibraryPage } from '../../../shared/contracts/assets.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { useNewest } from '../../app/ui/use-newest.js';
import { boxesBetween, contactSheet } from './contact-sheet.js';
import { type MaterialAction, MaterialLibraryItemCard } from './material-library-item-card.js';
import { materialItemKey, materialLibraryQuery } from './material-library-page.js';
import { useKeysOnSheet } from './use-keys-on-sheet.js';
import { useLoadingOnScroll } from './use-loading-on-scroll.js';
import { useSteadyView } from './use-steady-view.js';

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
  const remember = useSteadyView({ items, boxes, scroller });

  const newest = useNewest(onAct);
  const [act] = useState(() => (index: number, action: MaterialAction) => {
    if (action.type === 'reach') setReached(index);
    else newest.current(index, action);
  });
  const keys = useKeysOnSheet({
    items,
    boxes,
    scroller,
    viewHeight: size.height,
    loading,
    onSelect: (index, extend) => act(index, { type: 'select', extend }),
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
  const leave = () => {
    if (!scroller.current?.querySelector(':focus-visible')) setReached(-1);
  };
  return (
    <div ref={scroller} className="materials" onScroll={scroll} onPointerLeave={leave}>
      <ul
        aria-label={t('material.list')}
        aria-busy={loading.isLoading}
        style={{ height }}
        onKeyDown={keys.press}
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

/** Files without a picture stand as squares. */
function ratioOf({ width, height }: MaterialLibraryItem): number {
  return width && height ? Math.min(widest, Math.max(narrowest, width / height)) : 1;
}

function useInnerSize(element: RefObject<HTMLElement | null>): { width: number; height: number } {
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
