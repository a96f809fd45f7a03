/*
 * Plays one sound file and draws how far it has come. The `audio` element does the playing, while
 * `usePlayback` holds its ref and gives back the handlers for it and the state that both the wave
 * and the controls are drawn from. `onLoad` goes through that hook, `onError` straight to the
 * element.
 */
import { type CSSProperties, type ReactNode, useRef } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { iconPaths } from '../../app/ui/icon-paths.js';
import type { MediaViewerProps } from './image-viewer.js';
import { PlayerControls } from './player-controls.js';
import { type Playback, usePlayback } from './use-playback.js';

export function AudioViewer({ source, name, onLoad, onError }: Omit<MediaViewerProps, 'width' | 'height'>): ReactNode {
  const { t } = useLocale();
  const player = useRef<HTMLAudioElement>(null);
  const playback = usePlayback(player, { onLoad });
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
      <span className="audio-viewer__wave" style={waveStyle(playback)} />
      <PlayerControls {...playback} />
    </div>
  );
}

/** The sign for sound over the whole width. The file is not read for it: it only shows how far the player has come. */
const wave = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24"><path d="${iconPaths.audio}" stroke="#000" stroke-width="1.2" stroke-linecap="round"/></svg>`;

function waveStyle({ time, duration }: Playback): CSSProperties {
  // A duration of 0 stops at the `&&` and gives 0, so nothing is divided by zero. At 30 of 120
  // seconds the wave gets `25%`.
  const played = duration && (time / duration) * 100;
  return {
    maskImage: `url("data:image/svg+xml,${encodeURIComponent(wave)}")`,
    '--value': `${played}%`,
  } as CSSProperties;
}
