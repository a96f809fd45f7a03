import { extname } from 'node:path';
import { formatOfExtension, type MediaKind } from '../shared/files/media-formats.js';

/** What a file becomes on a canvas, by its extension. */
export function vevaviFileKind(filePath: string): MediaKind {
  return formatOfExtension(extname(filePath))?.kind ?? 'file';
}
