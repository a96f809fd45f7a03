import { type ByteSource, lookInto } from '../../../platform/byte-source.js';
import { boxesOf, findPart } from '../../../platform/film-containers.js';
import { formatOfBytes, type MediaKind } from '../../../shared/files/media-formats.js';
import { videoEvidence } from './video-evidence.js';

/** Fails for a picture, film or sound that nobody could open. A command that was stopped leaves such files behind. */
export async function assertWholeMedium(kind: MediaKind, path: string, name: string): Promise<void> {
  if (kind === 'image') await assertWholePicture(path, name);
  if (kind !== 'video' && kind !== 'audio') return;
  const medium = kind === 'video' ? 'film' : 'sound';
  lookInto(path, (source) => {
    if (!formatOfBytes(kind, source.read(0, 12))) throw new Error(`${name} is no ${medium} of a known format`);
    try {
      if (kind === 'video') videoEvidence(source);
      else assertWholeSound(source);
    } catch (cause) {
      throw new Error(`The ${medium} is incomplete: the command that wrote it did not end`, { cause });
    }
  });
}

/** Reads every pixel. */
async function assertWholePicture(path: string, name: string): Promise<void> {
  const { default: sharp } = await import('sharp');
  try {
    const picture = sharp(path, { failOn: 'error', limitInputPixels: false, sequentialRead: true });
    await picture.resize(8, 8, { fit: 'fill', kernel: 'linear', fastShrinkOnLoad: false }).raw().toBuffer();
  } catch (cause) {
    const reason = cause instanceof Error ? cause.message.replace(path, name) : String(cause);
    throw new Error(`${name} is damaged, or no picture: ${reason}`, { cause });
  }
}

/** Some formats say how long they are, once they are written. The others can be heard as far as they go. */
function assertWholeSound(source: ByteSource): void {
  const head = source.read(0, 12);
  if (head.toString('latin1', 4, 8) === 'ftyp') {
    if (!findPart(boxesOf(source, { start: 0, end: source.size }), 'moov')) throw new Error('The index is missing');
  } else if (head.toString('latin1', 0, 4) === 'RIFF') {
    const length = head.readUInt32LE(4);
    if (length === 0 || length + 8 > source.size) throw new Error('The end is missing');
  }
}
