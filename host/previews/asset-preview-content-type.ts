import { decodeText, textEncoding } from '../../platform/decode-text.js';
import type { AssetAccessDescriptor } from '../../shared/contracts/assets.js';

type ByteTest = (bytes: Uint8Array) => boolean;

/** Texts at their offsets, one character for each byte. */
function has(texts: Readonly<Record<number, string>>): ByteTest {
  const expected = Object.entries(texts).map(
    ([offset, text]) => [Number(offset), Buffer.from(text, 'latin1')] as const,
  );
  return (bytes) => expected.every(([offset, text]) => text.equals(bytes.subarray(offset, offset + text.length)));
}

/** The sound formats without a signature begin with a frame; its first bits are set. */
function beginsWithFrame(mask: number, bits: number): ByteTest {
  return ([first = 0, second = 0]) => first === 0xff && (second & mask) === bits;
}

const matroska = has({ 0: '\x1a\x45\xdf\xa3' });
const isoMedia = has({ 4: 'ftyp' });

/** The first that matches decides. */
const signatures: Record<string, readonly (readonly [contentType: string, matches: ByteTest])[]> = {
  image: [
    ['image/png', has({ 0: '\x89PNG\r\n\x1a\n' })],
    ['image/jpeg', has({ 0: '\xff\xd8\xff' })],
    ['image/gif', has({ 0: 'GIF87a' })],
    ['image/gif', has({ 0: 'GIF89a' })],
    ['image/webp', has({ 0: 'RIFF', 8: 'WEBP' })],
    ['image/avif', has({ 4: 'ftypavi' })],
  ],
  video: [
    ['video/webm', matroska],
    ['video/quicktime', has({ 4: 'ftypqt  ' })],
    ['video/mp4', isoMedia],
  ],
  audio: [
    ['audio/wav', has({ 0: 'RIFF', 8: 'WAVE' })],
    ['audio/wav', has({ 0: 'RF64', 8: 'WAVE' })],
    ['audio/flac', has({ 0: 'fLaC' })],
    ['audio/ogg', has({ 0: 'OggS' })],
    ['audio/webm', matroska],
    ['audio/mp4', isoMedia],
    ['audio/mpeg', has({ 0: 'ID3' })],
    ['audio/aac', beginsWithFrame(0xf6, 0xf0)],
    ['audio/mpeg', beginsWithFrame(0xe0, 0xe0)],
  ],
  html: [['text/html', beginsAsHtml]],
};

/** What the file really is. One that is not of its kind is refused: a browser could take a picture for a page. */
export function detectAssetPreviewContentType(
  { kind }: Pick<AssetAccessDescriptor, 'kind'>,
  bytes: Uint8Array,
): string {
  const candidates = signatures[kind];
  if (!candidates) throw new Error('This Asset type does not support inline preview');
  const match = candidates.find(([, matches]) => matches(bytes));
  if (match) return kind === 'html' ? `${match[0]}; charset=${textEncoding(bytes)}` : match[0];
  throw new Error(`Asset ${kind === 'html' ? 'HTML' : kind} magic does not match the declared type`);
}

function beginsAsHtml(bytes: Uint8Array): boolean {
  const start = decodeText(bytes.subarray(0, 1024), { isCut: true });
  // What people and agents write often begins with a remark or its first heading.
  return /^\s*(?:<!--[\s\S]*?-->\s*)*<(?:!doctype html|[a-z])/i.test(start);
}
