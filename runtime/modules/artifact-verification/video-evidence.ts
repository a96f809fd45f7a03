import type { ByteSource } from '../../../platform/byte-source.js';
import { boxesOf, elementsOf, findPart, webmParts } from '../../../platform/film-containers.js';

/** What the container says of itself. The pictures in it are not decoded. */
export function videoEvidence(source: ByteSource): Record<string, unknown> {
  const head = source.read(0, 12);
  if (head.toString('latin1', 4, 8) === 'ftyp') return boxEvidence(source);
  if (head.toString('hex', 0, 4) === webmParts.header) return webmEvidence(source);
  throw new Error('Video is not a supported MP4, QuickTime, or WebM container');
}

function webmEvidence(source: ByteSource): Record<string, unknown> {
  const segment = findPart(elementsOf(source, { start: 0, end: source.size }), webmParts.segment);
  if (!segment) throw new Error('WebM video lacks a Segment structure');
  const [first] = elementsOf(source, segment);
  // Live recordings leave the length open, too, but no room for an index that is written last.
  if (segment.isOpen && first?.type === webmParts.void) throw new Error('WebM video was never finished');
  return { format: 'webm', ebmlHeader: true, segment: true, fullyStructured: true };
}

/** MP4 and QuickTime files are a row of boxes. One that was cut short ends within one. */
function boxEvidence(source: ByteSource): Record<string, unknown> {
  const types = [...boxesOf(source, { start: 0, end: source.size })].map(({ type }) => type);
  if (!['ftyp', 'moov', 'mdat'].every((type) => types.includes(type))) {
    throw new Error('Video container lacks the required ftyp, moov, or mdat integrity structure');
  }
  const majorBrand = source.read(8, 4).toString('latin1');
  return {
    format: majorBrand === 'qt  ' ? 'quicktime' : 'mp4',
    majorBrand,
    topLevelBoxes: types.slice(0, 64),
    fullyStructured: true,
  };
}
