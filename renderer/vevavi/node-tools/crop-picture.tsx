import { type CSSProperties, type KeyboardEvent, type PointerEvent, type ReactNode, useRef } from 'react';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { Point, Size } from '../../../shared/contracts/foundation.js';
import { largestPictureCopy } from '../../../shared/files/picture-copy.js';
import { usePreview } from '../../app/bridge/use-preview.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { areaBetween, type CropArea, type Grip, movedArea, pixelWithin, resizedArea } from './crop-area.js';

const grips: Readonly<Record<string, Grip>> = {
  nw: { x: -1, y: -1 },
  n: { x: 0, y: -1 },
  ne: { x: 1, y: -1 },
  e: { x: 1, y: 0 },
  se: { x: 1, y: 1 },
  s: { x: 0, y: 1 },
  sw: { x: -1, y: 1 },
  w: { x: -1, y: 0 },
};

const arrows: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

/** What the pointer holds: a side or corner of the frame, the frame as a whole, or the corner of a new one. */
interface Hold {
  at: Point;
  area?: CropArea;
  grip?: Grip;
}

/**
 * The picture with the part that stays. Whoever draws over it chooses another part, and takes the frame that is there by its
 * grips or in its middle. A long picture is shown large enough to see what is on it, and scrolls.
 */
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
  const { t } = useLocale();
  const element = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLButtonElement>(null);
  const { src, failed, onLoad, onError } = usePreview(item, element, { copy: largestPictureCopy });
  const held = useRef<Hold>(undefined);
  /** The grip that was taken last: the arrow keys move it, too. */
  const lastGrip = useRef<Grip>(undefined);
  const end = () => {
    held.current = undefined;
  };
  const pointOf = ({ clientX, clientY }: PointerEvent) => {
    const { left, top, width, height } = element.current!.getBoundingClientRect();
    return {
      x: pixelWithin(((clientX - left) / width) * picture.width, picture.width),
      y: pixelWithin(((clientY - top) / height) * picture.height, picture.height),
    };
  };
  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    // The frame gets the focus, not what lies around the picture.
    event.preventDefault();
    frame.current?.focus({ preventScroll: true });
    event.currentTarget.setPointerCapture(event.pointerId);
    const at = pointOf(event);
    // Half of a press on a corner falls beside the picture.
    const isBeside = event.target === event.currentTarget;
    const target = isBeside ? nearestPartOf(element.current!, event) : (event.target as HTMLElement);
    const grip = grips[target?.dataset.grip ?? ''];
    const isPart = area && (area.width < picture.width || area.height < picture.height);
    held.current = { at, grip, area: grip || (isPart && holds(area, at)) ? area : undefined };
    lastGrip.current = grip;
  };
  const drag = (event: PointerEvent<HTMLElement>) => {
    if (!held.current) return;
    scrollTowards(event);
    const { at, area: begun, grip } = held.current;
    const to = pointOf(event);
    const by = { x: to.x - at.x, y: to.y - at.y };
    const next = begun ? changed(begun, { grip, by, picture, keepsShape: event.shiftKey }) : areaBetween(at, to);
    if (!next.width || !next.height) return;
    onChange(next);
  };
  const pressKey = (event: KeyboardEvent) => {
    const by = arrows[event.key];
    const moved = by && area && changed(area, { grip: lastGrip.current, by, picture, keepsShape: event.shiftKey });
    if (!moved) return;
    event.preventDefault();
    event.stopPropagation();
    onChange(moved);
  };
  if (failed) return null;
  return (
    <div
      className="crop-picture"
      onPointerDown={begin}
      onPointerMove={drag}
      onPointerUp={end}
      onPointerCancel={end}
      style={{ '--ratio': picture.width / picture.height } as CSSProperties}
    >
      <div ref={element} className="crop-picture__whole">
        {src && <img src={src} alt="" draggable={false} onLoad={onLoad} onError={onError} />}
        {area && (
          <button
            ref={frame}
            type="button"
            className="crop-picture__area"
            aria-label={t('imageTools.cropFrame')}
            onKeyDown={pressKey}
            style={{
              left: share(area.left, picture.width),
              top: share(area.top, picture.height),
              width: share(area.width, picture.width),
              height: share(area.height, picture.height),
            }}
          >
            {Object.keys(grips).map((side) => (
              <span key={side} data-grip={side} />
            ))}
          </button>
        )}
      </div>
    </div>
  );
}

function changed(area: CropArea, change: { grip?: Grip; by: Point; picture: Size; keepsShape: boolean }): CropArea {
  const { grip, by, picture } = change;
  return grip ? resizedArea(area, { ...change, grip }) : movedArea(area, by, picture);
}

/** What lies just within the element, next to the pointer. */
function nearestPartOf(element: HTMLElement, { clientX, clientY }: PointerEvent): HTMLElement | undefined {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const within = (value: number, least: number, most: number) => Math.max(least + 4, Math.min(value, most - 4));
  return document.elementFromPoint(within(clientX, left, right), within(clientY, top, bottom)) as HTMLElement;
}

/** Whoever pulls beyond the shown part of a long picture wants to see what comes there. */
function scrollTowards({ currentTarget, clientX, clientY }: PointerEvent<HTMLElement>): void {
  const { left, top, right, bottom } = currentTarget.getBoundingClientRect();
  const beyond = (value: number, least: number, most: number) => Math.min(0, value - least) + Math.max(0, value - most);
  currentTarget.scrollBy(beyond(clientX, left, right), beyond(clientY, top, bottom));
}

const holds = ({ left, top, width, height }: CropArea, { x, y }: Point) =>
  x >= left && x <= left + width && y >= top && y <= top + height;

const share = (length: number, whole: number) => `${(100 * length) / whole}%`;
