import { parse } from 'node:path';
import { cutText } from '../../platform/file-names.js';

/** The name of a file without its extension, made from that of another file or from a title. May be empty. */
export function artifactFileStem(name: string, maxLength: number): string {
  const readable = parse(name).name.replace(/[\\/:*?"<>|\u0000-\u001f]+/g, '-');
  return cutText(readable.trim(), maxLength);
}
