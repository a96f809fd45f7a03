import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { hear } from '../../app/ui/hear.js';
import { showScene } from '../../app/ui/show-scene.js';
import { isBareKey } from './viewer-keys.js';

export type Playback = ReturnType<typeof usePlayback>;

/** Follows a player that has no controls of its own. A film stands as a picture until it plays from its beginning. */
export function usePlayback(
  player: RefObject<HTMLMediaElement | null>,
  { onLoad, plays }: { onLoad?(): void; plays?: boolean },
) {
  const [playing, setPlaying] = useState(false);
  /** Seconds. */
  const [time, setTime] = useState(0);
  /** 0 until the file has told. */
  const [duration, setDuration] = useState(0);
  const reached = useRef(0);
  const isPicture = useRef(false);
  const follow = () => {
    const { current: media } = player;
    // A player that has lost its file stands at 0, and goes on from here with the next address.
    if (!media || media.readyState === 0 || isPicture.current) return;
    reached.current = media.currentTime;
    setTime(media.currentTime);
  };
  useFrames(playing, follow);

  const seek = (to: number) => {
    isPicture.current = false;
    if (player.current) player.current.currentTime = to;
    reached.current = to;
    setTime(to);
  };
  const learnDuration = () => {
    const seconds = player.current?.duration ?? 0;
    setDuration(Number.isFinite(seconds) ? seconds : 0);
  };
  const toggle = () => {
    const { current: media } = player;
    if (isPicture.current) seek(0);
    if (!media?.paused) media?.pause();
    // The element reports by its error event what cannot be played; a pause during the start is no failure.
    else media.play().catch(() => {});
  };
  useSpaceBar(toggle);
  return {
    playing,
    time,
    duration,
    seek,
    toggle,
    /** What the player itself has to call. */
    handlers: {
      onPlay: () => setPlaying(true),
      onPause: () => setPlaying(false),
      onTimeUpdate: follow,
      onDurationChange: learnDuration,
      onLoadedMetadata() {
        learnDuration();
        if (reached.current > 0) seek(reached.current);
        else if (plays && player.current?.paused) toggle();
        else if (player.current instanceof HTMLVideoElement && player.current.paused) {
          isPicture.current = true;
          showScene(player.current);
        }
        onLoad?.();
      },
    },
  };
}

/** The space bar, which closes other viewers, plays and stops here, wherever in the viewer the focus is. */
function useSpaceBar(toggle: () => void): void {
  const keydown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== ' ' || event.isComposing || event.shiftKey || !isBareKey(event)) return;
    // The viewer does not hear of it, and the focused button is not pressed.
    event.preventDefault();
    event.stopPropagation();
    if (!event.repeat) toggle();
  });
  useEffect(() => hear(document, { keydown }, { capture: true }), []);
}

/** Players tell their time only four times a second, too seldom for a film of six. */
function useFrames(running: boolean, onFrame: () => void): void {
  const newest = useEffectEvent(onFrame);
  useEffect(() => {
    if (!running) return;
    const next = () => {
      newest();
      frame = requestAnimationFrame(next);
    };
    let frame = requestAnimationFrame(next);
    return () => cancelAnimationFrame(frame);
  }, [running]);
}
