import { readSync } from 'node:fs';

export interface TranscriptLine {
  text: string;
  /** Where the next line begins. */
  end: number;
  /** False for a last line without its line break: somebody may still be writing it. */
  isWhole: boolean;
}

const lineFeed = 0x0a;
const pieceBytes = 256 * 1024;
const maximumLineBytes = 128 * 1024 ** 2;

/** The lines of an open transcript. They hold images, so a long conversation as a whole can be longer than any text. */
export function* transcriptLines(file: number, start = 0): Generator<TranscriptLine> {
  let position = start;
  let line: Buffer[] = [];
  let length = 0;
  const add = (bytes: Buffer) => {
    length += bytes.length;
    // Nobody writes a longer one. Without its end it counts as damaged.
    if (length <= maximumLineBytes) line.push(bytes);
  };
  const read = () => {
    const text = Buffer.concat(line).toString('utf8');
    [line, length] = [[], 0];
    return text;
  };
  for (;;) {
    const piece = Buffer.allocUnsafe(pieceBytes);
    const bytes = piece.subarray(0, readSync(file, piece, 0, pieceBytes, position));
    if (bytes.length === 0) break;
    let next = 0;
    for (let end = bytes.indexOf(lineFeed); end >= 0; end = bytes.indexOf(lineFeed, next)) {
      add(bytes.subarray(next, end));
      next = end + 1;
      yield { text: read(), end: position + next, isWhole: true };
    }
    if (next < bytes.length) add(bytes.subarray(next));
    position += bytes.length;
  }
  if (length > 0) yield { text: read(), end: position, isWhole: false };
}
