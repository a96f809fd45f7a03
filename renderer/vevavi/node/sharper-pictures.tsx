import { type ReactNode, type RefObject, type SyntheticEvent, useEffect, useRef, useState } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { type PictureCopySide, pictureCopySides } from '../../../shared/files/picture-copy.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { restingZoom } from './resting-zoom.js';

/** Each lies over the one before, so nothing vanishes when one takes over from the other. */
const layers: readonly (PictureCopySide | undefined)[] = [...pictureCopySides.slice(1), undefined];

/** Larger copies over the smallest, and at last the original, while the tile is drawn larger than what it shows. */
export function SharperPictures({
  item,
  tile,
}: {
  item: ArtifactItem;
  tile: RefObject<HTMLElement | null>;
}): ReactNode {
  const [count, setCount] = useState(0);
  useEffect(() => {
    const shown = tile.current;
    if (!shown) return;
    let side = 0;
    const choose = () => setCount(outgrownCopies(shown, side * restingZoom.current * devicePixelRatio));
    const resized = new ResizeObserver(([entry]) => {
      if (entry) side = Math.max(entry.contentRect.width, entry.contentRect.height);
      choose();
    });
    resized.observe(shown);
    shown.addEventListener('load', choose, { capture: true });
    const stop = restingZoom.subscribe(choose);
    return () => {
      resized.disconnect();
      shown.removeEventListener('load', choose, { capture: true });
      stop();
    };
  }, [tile]);
  return layers.slice(0, count).map((copy) => <Layer key={copy ?? 'original'} item={item} copy={copy} />);
}

/** How many of the pictures that lie in the tile are copies with fewer pixels than it has. */
function outgrownCopies(tile: Element, side: number): number {
  const pictures = tile.querySelectorAll('img');
  const fits = pictureCopySides.findIndex((copySide, at) => {
    const { naturalWidth = 0, naturalHeight = 0 } = pictures[at] ?? {};
    const isCopy = Math.max(naturalWidth, naturalHeight) === copySide;
    return !isCopy || side <= copySide;
  });
  return fits < 0 ? pictureCopySides.length : fits;
}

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
    <span ref={element} className={`asset-tile__sharper ${isThere ? 'is-there' : ''}`}>
      {preview.src && (
        <img src={preview.src} alt="" draggable={false} decoding="async" onLoad={onLoad} onError={preview.onError} />
      )}
    </span>
  );
}
