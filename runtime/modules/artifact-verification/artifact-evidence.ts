/*
 * Turns the bytes of one item into a flat record of facts, with checks chosen by the item's kind,
 * and throws at the first check that fails. The caller gets either complete evidence or an error,
 * never a partial record. The service compares the bytes with the item's hash before it calls in
 * here, which is why that hash is copied into the evidence and not computed again.
 */
import { sourceOf } from '../../../platform/byte-source.js';
import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import { imageTransformLimits } from '../../../shared/contracts/image-transform.js';
import { assertSafeHtml } from '../../../shared/files/html-safety.js';
import { formatOfBytes } from '../../../shared/files/media-formats.js';
import { videoEvidence } from './video-evidence.js';

type Evidence = Record<string, unknown>;

/** What can be measured on the file. Fails when it is damaged or is not what the item says. */
export async function artifactEvidence(item: ArtifactItem, bytes: Buffer): Promise<Evidence> {
  const identity = { sha256: item.contentHash, byteSize: bytes.length };
  return { ...identity, ...(await evidenceOfKind(item, bytes)) };
}

async function evidenceOfKind(item: ArtifactItem, bytes: Buffer): Promise<Evidence> {
  switch (item.kind) {
    case 'image':
      return imageEvidence(item, bytes);
    case 'video':
      return videoEvidence(sourceOf(bytes));
    case 'audio':
      return { format: audioFormat(bytes), containerHeader: true };
    case 'html':
      return htmlEvidence(bytes);
    case 'file':
      // Nothing is asked of the content: the service has already seen on the open descriptor that
      // this is a regular file.
      return { regularFile: true };
  }
}

async function imageEvidence(item: ArtifactItem, bytes: Buffer): Promise<Evidence> {
  // Loaded on demand, so the other kinds do not load the image library from here.
  const { default: sharp } = await import('sharp');
  const image = sharp(bytes, {
    failOn: 'error',
    limitInputPixels: imageTransformLimits.maxPixels,
    sequentialRead: true,
  });
  const { format, width, height, channels, hasAlpha } = await image.metadata();
  if (!format || !width || !height) throw new Error('Image lacks verifiable dimensions or format');
  // A size that the item does not state is not compared; the measured one goes into the evidence
  // either way.
  if (item.width !== undefined && item.width !== width) {
    throw new Error('Image width does not match the candidate record');
  }
  if (item.height !== undefined && item.height !== height) {
    throw new Error('Image height does not match the candidate record');
  }
  // Reads every pixel, which is how damage behind the header is found.
  await image.resize(8, 8, { fit: 'fill', kernel: 'linear', fastShrinkOnLoad: false }).raw().toBuffer();
  return { format, width, height, channels, hasAlpha, fullyDecoded: true };
}

function audioFormat(bytes: Buffer): string {
  const format = formatOfBytes('audio', bytes);
  // A format without extensions counts as unsupported, just like no format at all.
  if (format?.extensions.length) return format.name;
  throw new Error('Audio is not a supported WAV, MP3, FLAC, or M4A container');
}

function htmlEvidence(bytes: Buffer): Evidence {
  const html = bytes.toString('utf8');
  if (html.includes('\0')) throw new Error('HTML contains a NUL byte');
  assertSafeHtml(html);
  if (!/content-security-policy/i.test(html)) throw new Error('HTML lacks a Content Security Policy');
  if (/\{\{asset:[^}]+\}\}/.test(html)) throw new Error('HTML still contains unresolved Asset references');
  // Splitting gives one piece more than there are matches: two embedded images make three pieces,
  // so the count is 2.
  const embeddedDataUrlCount = html.split('data:image/').length - 1;
  return { contentSecurityPolicy: true, embeddedDataUrlCount, selfContained: true };
}
