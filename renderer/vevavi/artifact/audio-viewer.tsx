import { type ReactNode, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { MediaViewerProps } from './image-viewer.js';
import { PlayerControls } from './player-controls.js';
import { usePlayback } from './use-playback.js';

export function AudioViewer({ source, name, onLoad, onError }: Omit<MediaViewerProps, 'width' | 'height'>): ReactNode {
  const { t } = useLocale();
  const player = useRef<HTMLAudioElement>(null);
  const playback = usePlayback(player, onLoad);
  return (
    <div className="audio-viewer">
      <audio
        ref={player}
        src={source}
        aria-label={t('artifact.audioPreview', { name })}
        preload="metadata"
        {...playback.handlers}
        onError={onError}
      />
      <PlayerControls {...playback} />
    </div>
  );
}
