/*
 * Lets the left and right arrow keys move the viewer through the items. It listens on the window
 * while the preview shows a material with a version id, finds that material in the newest list and
 * opens its neighbour, loading more near the end.
 */
import { useEffect } from 'react';
import type { MaterialLibraryItem } from '../../../shared/contracts/assets.js';
import { useNewest } from '../../app/ui/use-newest.js';
import type { MaterialLibrary } from '../../vevavi/context/material-library.js';
import { useVevaviView } from '../../vevavi/context/window-parts.js';

const steps: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1 };
/** What the arrow keys belong to while the focus is there. */
const ownKeys = 'input, textarea, select, audio, video, [role="slider"], [contenteditable]';

/** Whoever looks at a material goes on to the next one on the sheet without closing the viewer. */
export function useKeysInViewer(
  items: readonly MaterialLibraryItem[],
  { openItem, loadMore }: Pick<MaterialLibrary, 'openItem' | 'loadMore'>,
): void {
  const versionId = useVevaviView(({ preview }) => preview?.item?.assetRef?.versionId);
  // Read through a ref, so a grown list does not register the listener anew.
  const newest = useNewest(items);
  useEffect(() => {
    if (versionId === undefined) return;
    const press = (event: KeyboardEvent) => {
      const step = steps[event.key];
      const isTaken = event.defaultPrevented || event.ctrlKey || event.altKey || event.metaKey;
      if (!step || isTaken || (event.target as Element).closest?.(ownKeys)) return;
      const { current: shown } = newest;
      const index = shown.findIndex((item) => item.versionId === versionId);
      // Index -1 means the material is not listed. Past either end the lookup gives undefined and
      // nothing opens.
      const next = index < 0 ? undefined : shown[index + step];
      if (next) openItem(next);
      // With ten items, stepping right from index 8 opens the last one and already loads more.
      if (step > 0 && index + 2 >= shown.length) void loadMore();
    };
    window.addEventListener('keydown', press);
    return () => window.removeEventListener('keydown', press);
  }, [versionId, newest, openItem, loadMore]);
}
