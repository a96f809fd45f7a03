/*
 * Checks a manifest of unknown shape and builds a new one from the proven fields alone, so that
 * extra fields fall away. Keys, ids and paths are computed again from the execution id and the
 * position of each item, and the given ones must equal them. One wrong item rejects the whole
 * manifest.
 */
import { isRecord } from '../../../shared/values/is-record.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { artifactObjectKey, safeExtension, stableArtifactIdentity, stableExecutionKey } from './artifact-keys.js';
import { ARTIFACT_MANIFEST_SCHEMA, type ArtifactManifest, type ArtifactManifestItem } from './artifact-manifest.js';
import { ArtifactWriterError } from './artifact-writer-error.js';

/**
 * The one form of a manifest that is hashed and compared, with its items in order. Every path in it has been proven to be
 * the one that follows from the execution, so it can be used as it stands.
 */
export function normalizeArtifactReachabilityManifest(manifest: unknown): ArtifactManifest {
  const { schema, executionId, executionKey, items }: Record<string, unknown> = isRecord(manifest) ? manifest : {};
  const expectedKey = stableExecutionKey(executionId as string);
  if (schema !== ARTIFACT_MANIFEST_SCHEMA || executionKey !== expectedKey) {
    throw new ArtifactWriterError('Artifact manifest identity is invalid');
  }
  if (!Array.isArray(items) || items.length < 1 || items.length > 100) {
    throw new ArtifactWriterError('Artifact manifest item count is invalid');
  }
  // The mapping makes a new array, so sorting leaves the caller's order alone. Anything that is no
  // record becomes an empty one, which normalizeItem then refuses.
  const inOrder = items
    .map((item) => (isRecord(item) ? item : {}))
    .sort((a, b) => Number(a.ordinal) - Number(b.ordinal));
  return {
    schema,
    executionId: executionId as string,
    executionKey: expectedKey,
    items: inOrder.map((item, ordinal) => normalizeItem(executionId as string, ordinal, item)),
  };
}

/**
 * The ordinal is the position after sorting, and the item has to name the same. Ordinals 2, 0, 1
 * pass; 0, 0 and 0, 2 both fail at position 1, so neither duplicates nor gaps get through.
 */
function normalizeItem(executionId: string, ordinal: number, item: Record<string, unknown>): ArtifactManifestItem {
  const { itemId, fileId } = stableArtifactIdentity(executionId, ordinal);
  const relativeKey = artifactObjectKey(fileId);
  const { size, sha256, extension, mediaType } = item;
  const isValid =
    item.ordinal === ordinal &&
    item.itemId === itemId &&
    item.fileId === fileId &&
    item.relativeKey === relativeKey &&
    Number.isSafeInteger(size) &&
    (size as number) >= 1 &&
    isSha256(sha256) &&
    (extension === undefined || (typeof extension === 'string' && safeExtension(extension) === extension)) &&
    (mediaType === undefined || isMediaType(mediaType));
  if (!isValid) throw new ArtifactWriterError(`Artifact manifest item ${ordinal} is invalid`);
  // An absent extension or media type stays an absent key instead of becoming undefined, which
  // keeps the compared form the same.
  return {
    ordinal,
    itemId,
    fileId,
    relativeKey,
    size: size as number,
    sha256: sha256 as string,
    ...(extension !== undefined && { extension: extension as string }),
    ...(mediaType !== undefined && { mediaType: mediaType as string }),
  };
}

/**
 * Tabs and line breaks are refused as well, being control characters.
 */
function isMediaType(value: unknown): boolean {
  return typeof value === 'string' && value.length <= 160 && !/[\u0000-\u001f\u007f]/.test(value);
}
