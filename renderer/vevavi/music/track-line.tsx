/*
 * Draws one track as a list item whose button asks the parent to play or pause it. Whether it
 * plays is decided outside and comes back as `isPlaying`, which lets a parent keep to one track at
 * a time. The audio element exists only while that is true: drawing it starts the sound, and
 * taking it away drops the position too, so the next play begins at the start.
 */
import { type ReactNode, useRef, useState } from 'react';
import type { InstalledMusicTrack } from '../../../shared/contracts/desktop.js';
import { resourceAddress } from '../../app/bridge/resource-address.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import { formatPlayTime } from '../../app/ui/format-play-time.js';
import { Icon } from '../../app/ui/icon.js';
import { Range } from '../../app/ui/range.js';

export interface TrackLineProps {
  track: InstalledMusicTrack;
  isPlaying: boolean;
  /**
   * Gets the state that is wanted, not the present one. It is also called with false when the
   * track ends or cannot be loaded.
   */
  onPlay(isPlaying: boolean): void;
  /** What can be done with the track. */
  children: ReactNode;
}

/** A track of the package. Nothing of it is loaded before somebody wants to hear it. */
export function TrackLine({ track, isPlaying, onPlay, children }: TrackLineProps): ReactNode {
  const { t } = useLocale();
  const { title, durationSeconds, license, aiGenerated } = track;
  const label = t(isPlaying ? 'musicPackage.pause' : 'musicPackage.play', { title });
  // `aiGenerated` yields false for other tracks; the filter below drops it, so no empty part is
  // joined.
  const facts = [formatPlayTime(Math.round(durationSeconds)), license, aiGenerated && t('musicPackage.aiGenerated')];
  return (
    <li>
      <button type="button" className="icon-btn" title={label} aria-label={label} onClick={() => onPlay(!isPlaying)}>
        {isPlaying ? <Icon name="pause" /> : <span className="play-mark" />}
      </button>
      <span>
        {title}
        {isPlaying ? (
          <TrackPlayer track={track} onEnd={() => onPlay(false)} />
        ) : (
          <small className="note">{facts.filter(Boolean).join(' · ')}</small>
        )}
      </span>
      {children}
    </li>
  );
}

function TrackPlayer({ track, onEnd }: { track: InstalledMusicTrack; onEnd(): void }): ReactNode {
  const { t } = useLocale();
  const audio = useRef<HTMLAudioElement>(null);
  const [seconds, setSeconds] = useState(0);
  const { title, durationSeconds, previewUrl } = track;
  return (
    <>
      {/* biome-ignore lint/a11y/useMediaCaption: music without words. */}
      <audio
        ref={audio}
        src={resourceAddress(previewUrl)}
        aria-label={title}
        autoPlay
        onTimeUpdate={({ currentTarget }) => setSeconds(currentTarget.currentTime)}
        onEnded={onEnd}
        onError={onEnd}
      />
      <Range
        aria-label={t('musicPackage.position', { title })}
        aria-valuetext={formatPlayTime(seconds)}
        max={durationSeconds}
        step="any"
        value={seconds}
        onChange={(to) => {
          // Moves only the element. The time update that it then fires brings `seconds`, and with
          // it the slider, to the new place.
          if (audio.current) audio.current.currentTime = to;
        }}
      />
    </>
  );
}
