import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import { formatPlayTime } from '../../app/ui/format-play-time.js';
import { Icon } from '../../app/ui/icon.js';
import { Range } from '../../app/ui/range.js';
import type { Playback } from './use-playback.js';

/** One row: play, where the player stands, and how long it takes. */
export function PlayerControls({ playing, time, duration, toggle, seek }: Playback): ReactNode {
  const { t } = useLocale();
  const position = `${formatPlayTime(time)} / ${formatPlayTime(duration)}`;
  return (
    <div className="row player">
      <button
        // biome-ignore lint/a11y/noAutofocus: whoever opens a film or a song means to play it.
        autoFocus
        type="button"
        className="icon-btn icon-btn--solid"
        aria-label={t(playing ? 'player.pause' : 'player.play')}
        onClick={toggle}
      >
        {playing ? <Icon name="pause" /> : <span className="player__play" />}
      </button>
      <Range
        aria-label={t('player.position')}
        aria-valuetext={position}
        max={duration || 1}
        step="any"
        value={Math.min(time, duration)}
        disabled={!duration}
        onChange={seek}
        onKeyDown={(event) => {
          // Without fixed steps the browser moves by a hundredth of the length, whatever that is.
          const travel = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }[event.key];
          if (!travel) return;
          event.preventDefault();
          seek(Math.min(duration, Math.max(0, time + travel)));
        }}
      />
      <span className="note">{position}</span>
    </div>
  );
}
