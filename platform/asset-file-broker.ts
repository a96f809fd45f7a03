import { MAX_BUFFERED_PREVIEW_BYTES } from '../shared/files/asset-size-policy.js';
import { type ExactFile, openVerifiedSource, streamAndVerify } from './verified-asset-source.js';

/*
 * The ways to the file of an authorised asset version. None of them trusts the path: the file must be the one that the
 * authorisation names, before and after the reading.
 */
export {
  type AssetExportOptions,
  type AssetExportResult,
  exportVerifiedAssetFile,
} from './export-verified-asset-file.js';
export { type ImportedAssetInspection, inspectImportedAssetFile } from './inspect-imported-asset-file.js';
export { type AssetRange, openVerifiedAssetRange, type VerifiedAssetRange } from './verified-asset-range.js';

const maxHeaderBytes = 1024 ** 2;

/** Gives the first bytes, and checks the whole file even when asked for none. */
export async function readVerifiedAssetHeader(descriptor: ExactFile, maxBytes = 512): Promise<Uint8Array> {
  if (!isLimit(maxBytes, maxHeaderBytes)) throw new Error('Asset header read limit is invalid');
  return readVerifiedStart(descriptor, maxBytes);
}

export async function readVerifiedAssetBytes(
  descriptor: ExactFile,
  maxBytes = MAX_BUFFERED_PREVIEW_BYTES,
): Promise<Uint8Array> {
  if (!isLimit(maxBytes, MAX_BUFFERED_PREVIEW_BYTES)) throw new Error('Asset read limit is invalid');
  if (descriptor.totalBytes > maxBytes) {
    throw new Error(
      `The file has ${inMebibytes(descriptor.totalBytes)}, and at most ${inMebibytes(maxBytes)} can be read here`,
    );
  }
  return readVerifiedStart(descriptor, descriptor.totalBytes);
}

const inMebibytes = (bytes: number): string => `${Number((bytes / 1024 ** 2).toFixed(1))} MiB`;

function isLimit(value: number, most: number): boolean {
  return Number.isSafeInteger(value) && value >= 0 && value <= most;
}

async function readVerifiedStart(descriptor: ExactFile, captureBytes: number): Promise<Uint8Array> {
  const source = await openVerifiedSource(descriptor);
  try {
    return await streamAndVerify(source, { captureBytes });
  } finally {
    await source.handle.close();
  }
}
