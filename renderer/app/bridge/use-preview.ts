import { type RefObject, useEffect, useState, useSyncExternalStore } from 'react';
import { type PictureCopySide, pictureCopyAddress } from '../../../shared/files/picture-copy.js';
import { PreviewLoader, type PreviewState } from './preview-loader.js';

export interface Preview extends PreviewState {
  /** Whether the element is in or beside the view. */
  near: boolean;
  /** Set when a loading slot is free. */
  src?: string;
  /** True after several tries: show the icon of the kind instead. */
  failed: boolean;
  onLoad(): void;
  onError(): void;
}

/** The browser decodes no larger picture. */
const mostPixels = 2 ** 29 - 1;

export function isTooLargeToShow({ width = 0, height = 0 }: { width?: number; height?: number }): boolean {
  return width * height > mostPixels;
}

/** How far outside the view a picture starts to load. */
const margin = '240px';
const nearListeners = new WeakMap<Element, (near: boolean) => void>();
let observer: IntersectionObserver | undefined;

/** One observer for all pictures: a canvas holds thousands. */
function watchNearness(element: Element, listener: (near: boolean) => void): () => void {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const entry of entries) nearListeners.get(entry.target)?.(entry.isIntersecting);
    },
    { rootMargin: margin, scrollMargin: margin },
  );
  nearListeners.set(element, listener);
  observer.observe(element);
  return () => {
    nearListeners.delete(element);
    observer?.unobserve(element);
  };
}

function useIsNear(element: RefObject<Element | null> | undefined): boolean {
  const [near, setNear] = useState(element === undefined);
  useEffect(() => (element?.current ? watchNearness(element.current, setNear) : undefined), [element]);
  return near;
}

/**
 * Previews are whole files, and the host refuses them when too many load at once: so only elements near the view load,
 * six at a time. An item keeps its first address while that works, though every snapshot brings a new one.
 */
export function usePreview(
  item: { id: string; previewUrl?: string; width?: number; height?: number } | undefined,
  /** The picture loads when this comes near the view. What is only drawn there needs no such element. */
  element?: RefObject<Element | null>,
  /** Where a picture is shown no larger, a copy with this longer side is enough, and takes a small part of the work. */
  { copy }: { copy?: PictureCopySide } = {},
): Preview {
  const near = useIsNear(element);
  const [shown, setShown] = useState(() => ({ id: item?.id, loader: new PreviewLoader() }));
  if (shown.id !== item?.id) setShown({ id: item?.id, loader: new PreviewLoader() });
  const { loader } = shown;
  const state = useSyncExternalStore(loader.subscribe, loader.getState);
  const isTooLarge = item !== undefined && !copy && isTooLargeToShow(item);
  const original = isTooLarge ? undefined : item?.previewUrl;
  const address = item && copy ? pictureCopyAddress(item, copy) : original;
  useEffect(() => loader.update(address, near), [loader, address, near]);
  return { ...state, near, failed: state.failed || isTooLarge, onLoad: loader.onLoad, onError: loader.onError };
}
