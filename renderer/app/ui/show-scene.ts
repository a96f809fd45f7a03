/** Shows a scene of a film that stands as a picture. Many films begin in the dark. */
export function showScene(film: HTMLVideoElement): void {
  if (Number.isFinite(film.duration)) film.currentTime = film.duration / 3;
}
