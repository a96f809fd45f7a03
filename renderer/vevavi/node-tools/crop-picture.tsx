import { type CSSProperties, type PointerEvent, type ReactNode, useRef } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import type { ImageTransform } from '../../../shared/contracts/image-transform.js';
import { usePreview } from '../../app/bridge/use-preview.js';

export type CropArea = NonNullable<ImageTransform['crop']>;

/** The picture with the part that stays. Whoever draws over it chooses another part, and moves one that is there. */
export function CropPicture({
  item,
  picture,
  area,
  onChange,
}: {
  item: ArtifactItem;
  picture: Size;
  /** None while the fields hold none. */
  area?: CropArea;
  onChange(area: CropArea): void;
}): ReactNode {
  const element = useRef<HTMLDivElement>(null);
  const { src, failed, onLoad, onError } = usePreview(item, element);
  const begun = useRef<{ at: Point; moved?: CropArea }>(undefined);
  const end = () => {
    begun.current = undefined;
  };
  const pointOf = ({ clientX, clientY }: PointerEvent) => {
    const { left, top, width, height } = element.current!.getBoundingClientRect();
    return {
      x: pixelWithin(((clientX - left) / width) * picture.width, picture.width),
      y: pixelWithin(((clientY - top) / height) * picture.height, picture.height),
    };
  };
  if (failed) return null;
  return (
    <div
      ref={element}
      className="crop-picture"
      style={{ '--ratio': picture.width / picture.height } as CSSProperties}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        const at = pointOf(event);
        const isPart = area && (area.width < picture.width || area.height < picture.height);
        begun.current = { at, moved: isPart && holds(area, at) ? area : undefined };
      }}
      onPointerMove={(event) => {
        const { at, moved } = begun.current ?? {};
        if (!at) return;
        const to = pointOf(event);
        const next = moved ? movedArea(moved, at, to, picture) : areaBetween(at, to);
        if (next.width && next.height) onChange(next);
      }}
      onPointerUp={end}
      onPointerCancel={end}
    >
      {src && <img src={src} alt="" draggable={false} onLoad={onLoad} onError={onError} />}
      {area && (
        <span
          className="crop-picture__area"
          style={{
            left: share(area.left, picture.width),
            top: share(area.top, picture.height),
            width: share(area.width, picture.width),
            height: share(area.height, picture.height),
          }}
        />
      )}
    </div>
  );
}

export function areaBetween(from: Point, to: Point): CropArea {
  return {
    left: Math.min(from.x, to.x),
    top: Math.min(from.y, to.y),
    width: Math.abs(to.x - from.x),
    height: Math.abs(to.y - from.y),
  };
}

export function movedArea(area: CropArea, from: Point, to: Point, picture: Size): CropArea {
  return {
    ...area,
    left: pixelWithin(area.left + to.x - from.x, picture.width - area.width),
    top: pixelWithin(area.top + to.y - from.y, picture.height - area.height),
  };
}

const holds = ({ left, top, width, height }: CropArea, { x, y }: Point) =>
  x >= left && x <= left + width && y >= top && y <= top + height;

const pixelWithin = (value: number, most: number) => Math.round(Math.min(Math.max(value, 0), most));

const share = (length: number, whole: number) => `${(100 * length) / whole}%`;
