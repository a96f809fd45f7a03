import type { SyntheticEvent } from 'react';
import type { Preview } from '../bridge/use-preview.js';

/** Shows a scene of a film that stands as a picture. Many films begin in the dark. */
export function showScene(film: HTMLVideoElement): void {
  if (Number.isFinite(film.duration)) film.currentTime = film.duration / 3;
}

/** Whether the browser cannot read the pictures of a film, as those of many phones. It plays the sound all the same. */
export const isSoundAlone = (film: HTMLVideoElement): boolean => film.videoWidth === 0;

/** What a film that stands as a picture tells its preview. */
export function filmHandlers({ onLoad, onError }: Pick<Preview, 'onLoad' | 'onError'>) {
  return {
    onLoadedMetadata({ currentTarget: film }: SyntheticEvent<HTMLVideoElement>) {
      if (isSoundAlone(film)) return onError();
      onLoad();
      showScene(film);
    },
    onError,
  };
}
