import { createWriteStream } from 'node:fs';
import { type FileHandle, mkdir, open } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Entry, ZipFile } from 'yauzl';

const pieceBytes = 1024 ** 2;

/**
 * Writes the files of the archive into the folder, one after the other, so that memory does not grow with it. Names that
 * lead out of the folder end it with an error, and a link becomes a plain file.
 */
export async function extractZip(archivePath: string, folder: string): Promise<void> {
  const { openPromise } = await import('yauzl');
  const archive = await openPromise(archivePath);
  const source = await open(archivePath);
  try {
    for await (const entry of archive.eachEntry()) {
      const path = join(folder, entry.fileName);
      if (entry.fileName.endsWith('/')) {
        await mkdir(path, { recursive: true });
        continue;
      }
      await mkdir(dirname(path), { recursive: true });
      if (entry.compressionMethod === 0 && !entry.isEncrypted()) await copyStored(archive, source, entry, path);
      else await pipeline(await archive.openReadStreamPromise(entry), createWriteStream(path, { flags: 'wx' }));
    }
  } finally {
    await source.close();
    archive.close();
  }
}

/** Sound and pictures lie in the archive as they are. In large pieces they are copied several times as fast. */
async function copyStored(archive: ZipFile, source: FileHandle, entry: Entry, path: string): Promise<void> {
  const { fileDataStart } = await archive.readLocalFileHeaderPromise(entry, { minimal: true });
  const piece = Buffer.allocUnsafe(Math.min(pieceBytes, entry.uncompressedSize));
  const target = await open(path, 'wx');
  try {
    for (let copied = 0; copied < entry.uncompressedSize; ) {
      const length = Math.min(piece.length, entry.uncompressedSize - copied);
      const { bytesRead } = await source.read(piece, 0, length, fileDataStart + copied);
      if (bytesRead === 0) throw new Error(`The archive ends within ${entry.fileName}`);
      await target.writeFile(piece.subarray(0, bytesRead));
      copied += bytesRead;
    }
  } finally {
    await target.close();
  }
}
