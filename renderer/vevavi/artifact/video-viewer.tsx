/*
 * Shows a film and its controls, both fed by the one object that usePlayback returns: its handlers
 * go to the video element, and PlayerControls gets the whole of it. The element's events thus
 * bring the state up to date, while clicks act on the element through the player ref.
 */
import { type ReactNode, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { isSoundAlone } from '../../app/ui/show-scene.js';
import type { MediaViewerProps } from './image-viewer.js';
import { PlayerControls } from './player-controls.js';
import { usePlayback } from './use-playback.js';
import { useRestingPointer } from './use-resting-pointer.js';

/** A film, never above its own size. A click anywhere on it plays or stops it. */
export function VideoViewer({
  source,
  name,
  width,
  height,
  plays,
  onLoad,
  onError,
}: MediaViewerProps & { plays?: boolean }): ReactNode {
  const { t } = useLocale();
  const viewer = useRef<HTMLDivElement>(null);
  const player = useRef<HTMLVideoElement>(null);
  const playback = usePlayback(player, { onLoad, plays });
  // Counts only while the film plays; a paused one never gets is-resting.
  const resting = useRestingPointer(viewer);
  return (
    <div ref={viewer} className={`video-viewer ${resting && playback.playing ? 'is-resting' : ''}`}>
      <video
        ref={player}
        src={source}
        width={width || undefined}
        height={height || undefined}
        aria-label={t('videoViewer.preview', { name })}
        preload="metadata"
        playsInline
        {...playback.handlers}
        onLoadedMetadata={({ currentTarget }) => {
          // This prop stands after the spread handlers and replaces theirs, so it has to pass the
          // event on. For sound alone it does not, and onLoad stays uncalled.
          if (isSoundAlone(currentTarget)) onError?.();
          else playback.handlers.onLoadedMetadata();
        }}
        onError={onError}
        // The second half of a double click takes nothing back.
        onClick={({ detail }) => detail < 2 && playback.toggle()}
      />
      <div className="viewer__player viewer__aid">
        <PlayerControls {...playback} />
      </div>
    </div>
  );
}
