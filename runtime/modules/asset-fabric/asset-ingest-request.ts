/*
 * Validates an ingest input and rewrites it into the form that is hashed and stored. Checks run
 * one after another and the first failure throws, with the shape settled before the members
 * because it decides what a member may carry. Nothing here reads the database, so whether the
 * named scope, asset or versions exist is left to the callers.
 */
import { isSupportedLocalAssetSize } from '../../../shared/files/asset-size-policy.js';
import { mediaKinds } from '../../../shared/files/media-formats.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import type { AssetIngestInput, AssetMember, AssetMemberInput, AssetShape } from './asset-fabric.js';
import { assertPublicMetadata } from './asset-metadata.js';
import { normalizedTitle, normalizeLogicalPath } from './asset-names.js';

/**
 * Typed as a set of unknown so that `has` accepts a value that has not been proven to be a media
 * kind.
 */
const kinds: ReadonlySet<unknown> = new Set(mediaKinds);
const shapes: ReadonlySet<unknown> = new Set<AssetShape>(['file', 'files', 'folder']);

const maxMembers = 1_000;
const maxKeyLength = 256;

/** An ingest input with its texts in their stored form, so that equal requests have equal hashes. */
export type IngestRequest = Omit<AssetIngestInput, 'members'> & { members: AssetMember[] };

/**
 * Returns a new object and leaves the input unchanged. The ids, `versionNumber`, `integrityStatus`
 * and `replica` are copied without a check at this stage.
 */
export function normalizedIngestRequest(input: AssetIngestInput): IngestRequest {
  assertIngestKey(input.ingestKey);
  const name = normalizedTitle(input.name, 'Asset name');
  if (!kinds.has(input.kind)) throw new Error('Asset media kind is invalid');
  if (!shapes.has(input.shape)) throw new Error('Asset shape is invalid');
  if (!isSupportedLocalAssetSize(input.totalBytes)) throw new Error('Asset totalBytes is invalid or exceeds the limit');
  if (input.contentDigest !== undefined) assertContentDigest(input.contentDigest);
  const members = normalizeMembers(input.shape, input.members);
  if (input.metadata) assertPublicMetadata(input.metadata);
  // Member by member: what a caller passes beyond the input must not enter the hash.
  return {
    ingestKey: input.ingestKey,
    scopeId: input.scopeId,
    assetId: input.assetId,
    versionId: input.versionId,
    versionNumber: input.versionNumber,
    name,
    kind: input.kind,
    shape: input.shape,
    contentDigest: input.contentDigest,
    totalBytes: input.totalBytes,
    integrityStatus: input.integrityStatus,
    members,
    replica: input.replica,
    metadata: input.metadata,
  };
}

export function assertIngestKey(ingestKey: string): void {
  // A key of 256 UTF-16 units passes, one of 257 does not.
  if (!ingestKey || ingestKey.length > maxKeyLength) throw new Error('Asset ingestKey is invalid');
}

export function assertContentDigest(digest: string): void {
  if (!isSha256(digest)) throw new Error('Asset contentDigest must be a lowercase SHA-256 digest');
}

/**
 * Missing members count as an empty list, which is right for a file and refused for the other two
 * shapes.
 */
export function normalizeMembers(shape: AssetShape, members: readonly AssetMemberInput[] = []): AssetMember[] {
  if (shape === 'file') {
    if (members.length) throw new Error('A file Asset must not contain members');
    return [];
  }
  if (members.length < 1 || members.length > maxMembers) {
    throw new Error(`Compound Asset member count must be 1–${maxMembers}`);
  }
  const versionIds = new Set<string>();
  const paths = new Set<string>();
  // The place is the index in the input, so the same members in another order make a different
  // request.
  return members.map(({ versionId, logicalPath, role }, ordinal) => {
    if (!versionId || versionIds.has(versionId)) {
      throw new Error('Compound Asset member versions are duplicated or invalid');
    }
    versionIds.add(versionId);
    // The spreads leave absent fields out entirely instead of storing them as undefined.
    return {
      versionId,
      ordinal,
      ...(shape === 'folder' ? { logicalPath: uniquePath(logicalPath, paths) } : withoutPath(logicalPath)),
      ...(role !== undefined && { role: normalizedTitle(role, 'Asset member role') }),
    };
  });
}

/** Two paths that differ in letter case alone are one file on most machines. */
function uniquePath(logicalPath: string | undefined, taken: Set<string>): string {
  const path = normalizeLogicalPath(logicalPath);
  // The folded text serves just for comparison: `A/b.png` and `a/B.png` both become `a/b.png` and
  // collide, while the returned path keeps its letter case. The fixed locale keeps the result
  // independent of the machine's settings.
  const folded = path.toLocaleLowerCase('en-US');
  if (taken.has(folded)) throw new Error('Asset folder logicalPath has a case or Unicode conflict');
  taken.add(folded);
  return path;
}

/**
 * An empty object adds no key when spread into the member.
 */
function withoutPath(logicalPath: string | undefined): object {
  if (logicalPath !== undefined) throw new Error('A files Asset does not accept logicalPath; use folder instead');
  return {};
}
