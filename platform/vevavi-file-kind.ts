import { extname } from 'node:path';
import type { MediaKind } from '../shared/contracts/foundation.js';

const extensionsOfKind: readonly (readonly [MediaKind, readonly string[]])[] = [
  ['image', ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.avif']],
  ['video', ['.mp4', '.mov', '.m4v', '.webm']],
  ['audio', ['.mp3', '.wav', '.m4a', '.aac', '.flac']],
  ['html', ['.html', '.htm']],
];

/** What a file becomes on a canvas, by its extension. */
export function vevaviFileKind(filePath: string): MediaKind {
  const extension = extname(filePath).toLowerCase();
  return extensionsOfKind.find(([, extensions]) => extensions.includes(extension))?.[0] ?? 'file';
}
