/** What the container says of itself. The pictures in it are not decoded. */
export function videoEvidence(bytes: Buffer): Record<string, unknown> {
  if (bytes.length >= 16 && bytes.toString('latin1', 4, 8) === 'ftyp') return boxEvidence(bytes);
  if (bytes.length >= 12 && bytes.readUInt32BE(0) === 0x1a45dfa3) return webmEvidence(bytes);
  throw new Error('Video is not a supported MP4, QuickTime, or WebM container');
}

function webmEvidence(bytes: Buffer): Record<string, unknown> {
  const segment = Buffer.from([0x18, 0x53, 0x80, 0x67]);
  if (!bytes.subarray(4, 1024 ** 2).includes(segment)) throw new Error('WebM video lacks a Segment structure');
  return { format: 'webm', ebmlHeader: true, segment: true, fullyStructured: true };
}

/** MP4 and QuickTime files are a row of boxes, each beginning with its length. A file that was cut short ends within one. */
function boxEvidence(bytes: Buffer): Record<string, unknown> {
  const types: string[] = [];
  for (let offset = 0; offset < bytes.length; ) {
    const { type, size } = readBox(bytes, offset);
    types.push(type);
    offset += size;
  }
  if (!['ftyp', 'moov', 'mdat'].every((type) => types.includes(type))) {
    throw new Error('Video container lacks the required ftyp, moov, or mdat integrity structure');
  }
  const majorBrand = bytes.toString('latin1', 8, 12);
  return {
    format: majorBrand === 'qt  ' ? 'quicktime' : 'mp4',
    majorBrand,
    topLevelBoxes: types.slice(0, 64),
    fullyStructured: true,
  };
}

function readBox(bytes: Buffer, offset: number): { type: string; size: number } {
  const left = bytes.length - offset;
  if (left < 8) throw new Error('Video container contains a truncated box header');
  const type = bytes.toString('latin1', offset + 4, offset + 8);
  let size = bytes.readUInt32BE(offset);
  let headerSize = 8;
  if (size === 1) {
    headerSize = 16;
    if (left < headerSize) throw new Error('Video container contains a truncated extended box header');
    size = Number(bytes.readBigUInt64BE(offset + 8));
  }
  // The last one may leave its length open.
  if (size === 0) size = left;
  if (size < headerSize || size > left) throw new Error(`Video container box ${type} has invalid boundaries`);
  return { type, size };
}
