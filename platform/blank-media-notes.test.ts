/*
 * Builds small films, photos and sounds in memory, has their notes removed through a path or as a
 * copy, and compares what is left. The words to be removed are put in as plain text, so that a
 * search in the bytes finds any that remain. What is shown or played must come through unchanged,
 * and in the film also at the same offsets.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { blankMediaNotes, mediumWithoutNotes } from './blank-media-notes.js';
import { temporaryFolder } from './temporary-folder.js';

const words = (...values: number[]) => {
  const bytes = Buffer.alloc(4 * values.length);
  for (const [index, value] of values.entries()) bytes.writeUInt32BE(value, 4 * index);
  return bytes;
};
/**
 * The length counts its own four bytes and the four of the type: `ftyp` with four bytes of content
 * says 12.
 */
const box = (type: string, ...content: Buffer[]): Buffer =>
  Buffer.concat([words(8 + Buffer.concat(content).length), Buffer.from(type), ...content]);

/** Two samples are in each chunk, and one in the last. */
const track = (handler: string, sizes: number[], chunks: number[]) =>
  box(
    'trak',
    box(
      'mdia',
      box('hdlr', words(0, 0), Buffer.from(handler)),
      box(
        'minf',
        box(
          'stbl',
          box('stsz', words(0, 0, sizes.length, ...sizes)),
          box('stsc', words(0, 2, 1, 2, 1, chunks.length, 1, 1)),
          box('stco', words(0, chunks.length, ...chunks)),
        ),
      ),
    ),
  );

it('takes the way of the camera out of a film, between whose pictures it lies', () => {
  const path = join(temporaryFolder(), 'ride.mov');
  // The media begin at offset 20, after 12 bytes of `ftyp` and 8 of the `mdat` header. The notes'
  // first chunk at 20 holds samples of 5 and 6 bytes and ends at 31, where PICTURE1 begins. The
  // second, at 40, holds 5 bytes and ends at 45, at PICTURE2.
  const media = Buffer.from('52.1 52.22 PICTURE1 52.3 PICTURE2');
  const film = Buffer.concat([
    box('ftyp', Buffer.from('qt  ')),
    box('mdat', media),
    box(
      'moov',
      track('vide', [8, 8], [31, 45]),
      track('meta', [5, 6, 5], [20, 40]),
      box('udta', Buffer.from('52.0 at home')),
    ),
  ]);
  writeFileSync(path, film);
  blankMediaNotes(path);
  const sent = readFileSync(path);
  expect(sent.length).toBe(film.length);
  expect(sent.toString('latin1', 20, 20 + media.length)).toBe(`${'\0'.repeat(11)}PICTURE1 ${'\0'.repeat(5)}PICTURE2`);
  expect(sent.includes('52.')).toBe(false);
  // Only the outer boxes are renamed. The handler `meta` lies inside the blanked track and is gone
  // with it.
  expect(sent.toString('latin1').match(/vide|free|udta|meta/g)).toEqual(['vide', 'free', 'free']);

  // Without a `moov` box this is no film, and its `meta` is the index that a picture needs, so
  // every byte has to stay.
  const picture = Buffer.concat([box('ftyp', Buffer.from('heic')), box('meta', words(0), box('pitm', words(1)))]);
  writeFileSync(path, picture);
  blankMediaNotes(path);
  expect(readFileSync(path)).toEqual(picture);
});

it('takes the place out of photos that stay as they are, and the words that some programs write behind a sound', async () => {
  const plain = { create: { width: 40, height: 40, channels: 3, background: '#2468ac' } } as const;
  const photo = await sharp(plain)
    .withExif({ IFD0: { Artist: 'Mei Lin' } })
    .withXmp('<x>Mei Lin</x>')
    .avif()
    .toBuffer();
  const sent = mediumWithoutNotes(photo);
  // The first value proves that the name could be found before, without which the second would
  // mean nothing.
  expect([photo.includes('Mei Lin'), Buffer.from(sent).includes('Mei Lin')]).toEqual([true, false]);
  expect(await sharp(sent).raw().toBuffer()).toEqual(await sharp(photo).raw().toBuffer());

  const title = Buffer.from('\x07\0\0\0\0\0\0\0Title\0Mei Lin', 'latin1');
  const footer = Buffer.alloc(32);
  footer.write('APETAGEX');
  // The size counts the entries and this footer: 21 + 32 = 53.
  footer.writeUInt32LE(title.length + 32, 12);
  // The space has to go, because decoding hexadecimal stops at the first other character.
  const sound = Buffer.from('fffb9064 736f756e64'.replace(' ', ''), 'hex');
  const last = Buffer.alloc(128);
  last.write('TAG');
  // The footer is found both at the very end and in front of a closing block of 128 bytes.
  for (const end of [[], [last]]) {
    const clean = Buffer.from(mediumWithoutNotes(Buffer.concat([sound, title, footer, ...end])));
    // Zeros are dropped before comparing, so it does not matter whether the words were blanked or
    // cut off. The sound itself contains none.
    expect(clean.toString('latin1').replaceAll('\0', '')).toBe(sound.toString('latin1'));
  }
});
