const MiB = 1024 ** 2;
const GiB = 1024 ** 3;

/** Local assets are references to files on disk, so only the exactness of a byte count limits them. */
export const MAX_LOCAL_ASSET_BYTES = Number.MAX_SAFE_INTEGER;
export const MAX_BUFFERED_PREVIEW_BYTES = 256 * MiB;
export const MAX_GENERATED_IMAGE_BYTES = 50 * MiB;
export const MAX_GENERATED_VIDEO_BYTES = 128 * GiB;
/** The most that one generation may write with all its files. */
export const MAX_GENERATED_MEDIA_EXECUTION_BYTES = 512 * GiB;

export function isSupportedLocalAssetSize(totalBytes: number): boolean {
  return Number.isSafeInteger(totalBytes) && totalBytes >= 0;
}

/** Players ask for byte ranges, so these previews are never held in memory as a whole. */
export function isStreamedAssetPreviewKind(kind: string): boolean {
  return kind === 'video' || kind === 'audio';
}

export function canIssueAssetPreview(kind: string, totalBytes: number): boolean {
  if (!isSupportedLocalAssetSize(totalBytes) || totalBytes === 0) return false;
  if (isStreamedAssetPreviewKind(kind)) return true;
  return (kind === 'image' || kind === 'html') && totalBytes <= MAX_BUFFERED_PREVIEW_BYTES;
}
