import { type FocusEvent, type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import { type Box, boxAfterKey } from '../../app/ui/box-after-key.js';
import { claimFocus } from '../../app/ui/claim-focus.js';

/** Where the keys are on the sheet: one place, from which the arrow keys go on. */
export function useKeysOnSheet({
  items,
  boxes,
  scroller,
  viewHeight,
  loading,
  onSelect,
}: {
  items: readonly MaterialLibraryItem[];
  boxes: readonly Box[];
  scroller: RefObject<HTMLElement | null>;
  viewHeight: number;
  loading: { isLoading: boolean; loadAll(): void };
  onSelect(index: number, extend: boolean): void;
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
  const goTo = (index: number) => {
    wanted.current = index;
    setPlace(index);
    setThere(true);
  };

  // Whoever goes to the end arrives there when all is read, unless they have gone elsewhere meanwhile.
  const endFrom = useRef<number>(undefined);
  useEffect(() => {
    if (loading.isLoading || endFrom.current === undefined) return;
    if (isThere && place === endFrom.current) goTo(items.length - 1);
    endFrom.current = undefined;
  });
  return {
    place,
    isThere,
    press(event: KeyboardEvent) {
      const card = (event.target as Element).closest<HTMLElement>('.material');
      if (!card || !(event.target as Element).matches('.material__open')) return;
      const index = Number(card.dataset.index);
      if (event.key === ' ') onSelect(index, event.shiftKey);
      else if (event.ctrlKey || event.altKey || event.metaKey) return;
      else {
        const next = boxAfterKey(boxes, index, { key: event.key, viewHeight });
        if (next === undefined) return;
        goTo(next);
        if (event.key === 'End') {
          endFrom.current = next;
          loading.loadAll();
        }
      }
      event.preventDefault();
    },
    arrive({ target }: FocusEvent) {
      setPlace(Number(target.closest<HTMLElement>('.material')?.dataset.index ?? 0));
      setThere(true);
    },
    leave({ relatedTarget }: FocusEvent) {
      // Without a next one the focus is lost, as that of a material which is removed.
      if (relatedTarget && !scroller.current?.contains(relatedTarget)) setThere(false);
    },
  };
}
