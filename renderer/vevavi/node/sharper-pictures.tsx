import { type ReactNode, type RefObject, type SyntheticEvent, useEffect, useRef, useState } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Size } from '../../../shared/contracts/foundation.js';
import { type PictureCopySide, pictureCopyScale, pictureCopySides } from '../../../shared/files/picture-copy.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { hear } from '../../app/ui/hear.js';
import { restingZoom } from './resting-zoom.js';

/** Each lies over the one before, so nothing vanishes when one takes over from the other. */
const layers: readonly (PictureCopySide | undefined)[] = [...pictureCopySides.slice(1), undefined];

/** Larger copies over the smallest, and at last the original, while the tile is drawn larger than what it shows. */
export function SharperPictures({
  item,
  tile,
  near,
}: {
  item: ArtifactItem;
  tile: RefObject<HTMLElement | null>;
  /** Whether the tile is in or beside the view: the others show the smallest copy alone. */
  near: boolean;
}): ReactNode {
  const [count, setCount] = useState(0);
  useEffect(() => {
    const shown = tile.current;
    if (!shown || !near) return;
    let size = { width: 0, height: 0 };
    const choose = () => {
      // Those that come into view while the user zooms out would all load a copy that is too large a moment later.
      if (!restingZoom.isLeft) setCount(outgrownCopies(shown, size, restingZoom.current * devicePixelRatio));
    };
    const resized = new ResizeObserver(([entry]) => {
      if (entry) size = entry.contentRect;
      choose();
    });
    resized.observe(shown);
    const stops = [hear(shown, { load: choose }, { capture: true }), restingZoom.subscribe(choose)];
    return () => {
      resized.disconnect();
      for (const stop of stops) stop();
      setCount(0);
    };
  }, [tile, near]);
  return layers.slice(0, count).map((copy) => <Layer key={copy ?? 'original'} item={item} copy={copy} />);
}

/** How many of the pictures that lie in the tile are copies with fewer pixels than it has. They fill it. */
function outgrownCopies(tile: Element, { width, height }: Size, sharpness: number): number {
  const pictures = tile.querySelectorAll('img');
  const fits = pictureCopySides.findIndex((side, at) => {
    const { naturalWidth = 0, naturalHeight = 0 } = pictures[at] ?? {};
    const isCopy = pictureCopyScale({ width: naturalWidth, height: naturalHeight }, side) === 1;
    const enlarged = Math.max(width / naturalWidth, height / naturalHeight) * sharpness;
    return !isCopy || enlarged <= mostEnlarged;
  });
  return fits < 0 ? pictureCopySides.length : fits;
}

/** The sides of cards and copies are rounded. */
const mostEnlarged = 1.02;

/** Only then what lies below a picture has to go: all others stay covered while the browser prepares the larger one. */
export const mayBeTransparent = ({ name }: ArtifactItem): boolean => !/\.jpe?g$/i.test(name);

function Layer({ item, copy }: { item: ArtifactItem; copy?: PictureCopySide }): ReactNode {
  const element = useRef<HTMLSpanElement>(null);
  const [isThere, setIsThere] = useState(false);
  const preview = usePreview(item, element, { copy });
  const onLoad = ({ currentTarget }: SyntheticEvent<HTMLImageElement>) => {
    preview.onLoad();
    const show = () => setIsThere(true);
    void currentTarget.decode().then(show, show);
  };
  return (
    <span ref={element} className={`asset-tile__sharper ${isThere && mayBeTransparent(item) ? 'is-there' : ''}`}>
      {preview.src && (
        <img src={preview.src} alt="" draggable={false} decoding="async" onLoad={onLoad} onError={preview.onError} />
      )}
    </span>
  );
}
