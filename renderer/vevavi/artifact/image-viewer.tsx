/*
 * Shows a picture on a stage where it can be zoomed, dragged and turned. `useImageView` owns how
 * the picture lies and gives one `control` to both the stage and the toolbar, so gestures and
 * buttons work through the same `step`. The size starts as the one handed in and is replaced by
 * the file's own on load, which feeds back into the fitted scale. Until the picture is decoded, a
 * small copy can stand behind it.
 */
import { type ReactNode, type SyntheticEvent, useRef, useState } from 'react';
import type { Size } from '../../../shared/contracts/foundation.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { IconButton } from '../../app/ui/icon-button.js';
import { type ImageViewControl, useImageView, viewSteps } from './use-image-view.js';
import { useRestingPointer } from './use-resting-pointer.js';

export interface MediaViewerProps {
  /** None while the file waits for its turn to load, and between two tries. */
  source?: string;
  name: string;
  /** 0 when unknown. */
  width: number;
  height: number;
  onLoad?(): void;
  onError?(): void;
}

/** A picture that can be brought closer, moved and turned. Each picture needs a viewer of its own. */
export function ImageViewer({
  source,
  copy,
  name,
  width,
  height,
  onLoad,
  onError,
}: MediaViewerProps & {
  /** Where a small copy of the picture is, to be seen until the picture itself is there. */
  copy?: string;
}): ReactNode {
  const viewer = useRef<HTMLDivElement>(null);
  const stage = useRef<HTMLDivElement>(null);
  // The props count for the first render only, and `isThere` never goes back to false. A viewer
  // reused for another picture would start with the old size and without the copy.
  const [natural, setNatural] = useState<Size>({ width, height });
  const [isThere, setIsThere] = useState(false);
  const control = useImageView(stage, natural);
  const resting = useRestingPointer(viewer);
  const { view, scale, glides, step, panHandlers } = control;
  const learnSize = ({ currentTarget }: SyntheticEvent<HTMLImageElement>) => {
    // The file itself has the last word on its size. Until then a size of 0 sets no width or
    // height in the style and leaves the size out of the status line.
    setNatural({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight });
    onLoad?.();
    // It is painted only once it is decoded.
    const hideCopy = () => setIsThere(true);
    // Both outcomes take the copy away, so a failed decode does not leave it lying behind the
    // picture.
    void currentTarget.decode().then(hideCopy, hideCopy);
  };
  // CSS applies `translate`, then `rotate`, then `scale`, whatever order they are written in. The
  // offsets therefore stay pixels of the stage: 40 to the right is 40 at any zoom and any turn.
  // The -50% takes off half of the picture's own box, as offsets count from the middle. A double
  // click leads from actual size to fit, and from fit or a custom scale to actual size.
  return (
    <div ref={viewer} className={`image-viewer ${resting ? 'is-resting' : ''}`}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keys and buttons do the same. */}
      <div
        ref={stage}
        className="image-viewer__stage"
        {...panHandlers}
        onDoubleClick={() => step(view.mode === 'actual' ? viewSteps.fit : viewSteps.actual)}
      >
        <img
          className={glides ? 'is-gliding' : ''}
          src={source}
          alt={name}
          draggable={false}
          style={{
            width: natural.width || undefined,
            height: natural.height || undefined,
            translate: `calc(${view.offsetX}px - 50%) calc(${view.offsetY}px - 50%)`,
            rotate: `${view.rotation}deg`,
            scale,
            background: copy && !isThere ? `url("${copy}") 0 0 / 100% 100%` : undefined,
          }}
          onLoad={learnSize}
          onError={onError}
        />
      </div>
      <p className="viewer__status viewer__aid" aria-live="polite">
        {natural.width > 0 && `${natural.width} × ${natural.height} · `}
        {percent(scale)}
      </p>
      <Tools {...control} />
    </div>
  );
}

const percent = (scale: number) => `${Math.round(scale * 100)}%`;

function Tools({ view, scale, step }: ImageViewControl): ReactNode {
  const { t } = useLocale();
  // In mode `custom` neither button is pressed, even if the scale happens to equal the fitted one
  // or 1.
  const modeButton = (mode: 'fit' | 'actual') => ({
    type: 'button' as const,
    className: `btn btn--small ${view.mode === mode ? 'is-active' : ''}`,
    'aria-pressed': view.mode === mode,
    onClick: () => step(viewSteps[mode]),
  });
  return (
    <div className="viewer__tools viewer__aid bar" role="toolbar" aria-label={t('imageViewer.controls')}>
      <IconButton
        icon="minus"
        label={t('imageViewer.zoomOut')}
        title={t('imageViewer.zoomOutTitle')}
        onClick={() => step(viewSteps.zoomOut)}
      />
      <output aria-label={t('imageViewer.scale')}>{percent(scale)}</output>
      <IconButton
        icon="plus"
        label={t('imageViewer.zoomIn')}
        title={t('imageViewer.zoomInTitle')}
        onClick={() => step(viewSteps.zoomIn)}
      />
      <span className="bar__rule" />
      <button {...modeButton('fit')} title={t('imageViewer.fitTitle')}>
        {t('imageViewer.fit')}
      </button>
      <button {...modeButton('actual')} title={t('imageViewer.actualTitle')}>
        1:1
      </button>
      <button
        type="button"
        className="btn btn--small"
        title={t('imageViewer.rotateTitle')}
        onClick={() => step(viewSteps.rotate)}
      >
        {t('imageViewer.rotate')}
      </button>
    </div>
  );
}
