import { decodeText, textEncoding } from '../../platform/decode-text.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';
import { formatOfBytes } from '../../shared/files/media-formats.js';

/** What the file really is. One that is not of its kind is refused: a browser could take a picture for a page. */
export function detectAssetPreviewContentType(
  { kind }: Pick<AssetAccessDescriptor, 'kind'>,
  bytes: Uint8Array,
): string {
  if (kind === 'file') throw new Error('This Asset type does not support inline preview');
  if (kind === 'html' && beginsAsHtml(bytes)) return `text/html; charset=${textEncoding(bytes)}`;
  const format = formatOfBytes(kind, bytes);
  if (format) return format.contentType;
  throw new Error(`Asset ${kind === 'html' ? 'HTML' : kind} magic does not match the declared type`);
}

function beginsAsHtml(bytes: Uint8Array): boolean {
  const start = decodeText(bytes.subarray(0, 1024), { isCut: true });
  // What people and agents write often begins with a remark or its first heading.
  return /^\s*(?:<!--[\s\S]*?-->\s*)*<(?:!doctype html|[a-z])/i.test(start);
}
