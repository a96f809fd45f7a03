/** For tests: an MP4 film that says of itself what others ask, with a few bytes in place of its pictures. */
export function mp4Film({ width = 160, height = 90, isTurned = false, isFinished = true } = {}): Buffer {
  const header = Buffer.alloc(84);
  header.writeInt32BE(isTurned ? 0 : 65_536, 40);
  header.writeInt32BE(isTurned ? 65_536 : 0, 44);
  header.writeUInt32BE(width * 65_536, 76);
  header.writeUInt32BE(height * 65_536, 80);
  const sound = box(
    'trak',
    box('tkhd', Buffer.alloc(84)),
    box('mdia', box('hdlr', Buffer.from('\0\0\0\0\0\0\0\0soun'))),
  );
  const pictures = box('trak', box('tkhd', header), box('mdia', box('hdlr', Buffer.from('\0\0\0\0\0\0\0\0vide'))));
  const parts = [box('ftyp', Buffer.from('isom0000')), box('mdat', Buffer.from('pictures'))];
  // The index comes last: a command that was stopped has not written it.
  return Buffer.concat(isFinished ? [...parts, box('moov', sound, pictures)] : parts);
}

function box(type: string, ...content: readonly Buffer[]): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(8 + Buffer.concat(content).length);
  return Buffer.concat([length, Buffer.from(type), ...content]);
}

/** A WebM film, which may have been stopped by whoever wrote it, or be a recording that left its length open. */
export function webmFilm({ width = 160, height = 90, state = 'whole' as 'whole' | 'stopped' | 'live' } = {}): Buffer {
  const number = (id: number, value: number) => element([id], Buffer.from([value >> 8, value & 255]));
  const video = element([0xe0], number(0xb0, width), number(0xba, height));
  const tracks = element([0x16, 0x54, 0xae, 0x6b], element([0xae], video));
  const index = state === 'stopped' ? [element([0xec], Buffer.alloc(20))] : [];
  const content = Buffer.concat([...index, tracks, element([0x1f, 0x43, 0xb6, 0x75], Buffer.from('pictures'))]);
  const film = element([0x18, 0x53, 0x80, 0x67], content);
  if (state !== 'whole') film.fill(Buffer.from('01ffffffffffffff', 'hex'), 4, 12);
  return Buffer.concat([element([0x1a, 0x45, 0xdf, 0xa3], Buffer.from('webm')), film]);
}

/** An element of a WebM file. The length always takes eight bytes. */
function element(id: readonly number[], ...content: readonly Buffer[]): Buffer {
  const length = Buffer.alloc(8);
  length.writeBigUInt64BE(BigInt(Buffer.concat(content).length));
  length[0] = 1;
  return Buffer.concat([Buffer.from(id), length, ...content]);
}
