import { createHash } from 'node:crypto';
import type { FileHandle } from 'node:fs/promises';

/** Hashed in some four milliseconds. Smaller ones cost more time in between than they give to others. */
const largestPiece = 4 * 1024 ** 2;

/** The digest of the whole file. Others get a turn between its pieces. */
export async function sha256OfFile(file: FileHandle, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256');
  // No more memory than the file needs: hundreds of small ones are hashed at once. The byte more finds its end.
  const pieceBytes = Math.min(largestPiece, (await file.stat()).size + 1);
  let position = 0;
  const readInto = (buffer: Buffer) => file.read(buffer, 0, pieceBytes, position);
  // While one piece is hashed, the next is read.
  let spare: Buffer = Buffer.allocUnsafe(pieceBytes);
  let piece = await readInto(Buffer.allocUnsafe(pieceBytes));
  while (piece.bytesRead > 0) {
    position += piece.bytesRead;
    const next = readInto(spare);
    spare = piece.buffer;
    hash.update(piece.buffer.subarray(0, piece.bytesRead));
    piece = await next;
    signal?.throwIfAborted();
  }
  return hash.digest('hex');
}
