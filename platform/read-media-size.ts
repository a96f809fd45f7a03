import type { Size } from '../shared/contracts/foundation.js';
import type { MediaKind } from '../shared/files/media-formats.js';
import { readFilmSize } from './read-film-size.js';
import { readPictureSize } from './read-picture-size.js';

/** How large a picture or film is, as people see it. Nothing for other files, and for those that do not say so. */
export function readMediaSize(kind: MediaKind, path: string): Size | undefined {
  if (kind === 'image') return readPictureSize(path);
  return kind === 'video' ? readFilmSize(path) : undefined;
}
