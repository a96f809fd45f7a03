import { isAbsolute } from 'node:path';
import { isSupportedLocalAssetSize } from '../shared/files/asset-size-policy.js';
import { openNoFollow, sameSnapshot, takeSnapshot } from './no-follow-file.js';
import { readWholeFile } from './verified-asset-source.js';

export interface ImportedAssetInspection {
  readonly totalBytes: number;
  readonly contentHash: string;
  readonly width?: number;
  readonly height?: number;
}

/** Larger images are hashed without being held in memory, and come without dimensions. */
const maxImageBytes = 1024 ** 2;

/** Gives the identity of a file that the user brings in. */
export async function inspectImportedAssetFile(
  path: string,
  options: { imageDimensions?: boolean } = {},
): Promise<ImportedAssetInspection> {
  if (!isAbsolute(path)) throw new Error('Asset Runtime locator is invalid');
  const { handle, snapshot, isRegularFile } = await openNoFollow(path);
  try {
    const totalBytes = Number(snapshot.size);
    if (!isRegularFile || !isSupportedLocalAssetSize(totalBytes)) {
      throw new Error('Asset is not a regular file or has an invalid size');
    }
    const image = options.imageDimensions && totalBytes <= maxImageBytes ? Buffer.alloc(totalBytes) : undefined;
    const contentHash = await readWholeFile(handle, totalBytes, (chunk, position) => {
      if (image) chunk.copy(image, position);
    });
    if (!sameSnapshot(snapshot, await takeSnapshot(handle))) {
      throw new Error('Asset file changed during import inspection');
    }
    return { totalBytes, contentHash, ...(image && (await imageDimensions(image))) };
  } finally {
    await handle.close();
  }
}

/** The size of the image as it is shown, its orientation tag applied. */
async function imageDimensions(image: Buffer): Promise<{ width: number; height: number } | undefined> {
  try {
    // Loaded here, because most users of this folder never need an image library.
    const { default: sharp } = await import('sharp');
    const { width, height } = (await sharp(image, { failOn: 'error' }).metadata()).autoOrient;
    return width > 0 && height > 0 ? { width, height } : undefined;
  } catch {
    // Not an image, or a damaged one: it can be imported all the same.
    return undefined;
  }
}
