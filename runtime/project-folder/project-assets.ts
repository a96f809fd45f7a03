import { lstatSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import type { MediaKind } from '../../shared/contracts/foundation.js';
import { isRecord } from '../../shared/values/is-record.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import type { SQLiteConnection } from '../infrastructure/sqlite/connection.js';
import { DomainError } from '../kernel/domain-error.js';
import {
  type FileContentIdentity,
  fileContentIdentity,
  removeTemporaryFiles,
  writeJsonAtomic,
} from './atomic-files.js';
import { isMediaKind, isText } from './outside-values.js';
import { parseManifest } from './parse-manifest.js';
import { MAX_MANIFEST_BYTES } from './portable-manifests.js';
import { readFile } from './project-files.js';
import { type ProjectLibrary, parseProjectLibrary, readProjectLibrary } from './project-library.js';
import { isDateText, projectAssetManifestRelativePath, projectAssetManifestSchema } from './project-package.js';
import {
  canonicalProjectRoot,
  createProjectEntryResolver,
  isClosedPath,
  resolveProjectEntry,
  resolveProjectPath,
} from './project-paths.js';
import { ReadingBudget } from './reading-budget.js';

/** A file of the project folder, and the immutable version whose content it holds. */
export interface ProjectAssetManifestEntry {
  versionId: string;
  assetId: string;
  shape: 'file';
  name: string;
  mediaKind: MediaKind;
  manifestDigest: string;
  contentDigest: string;
  totalBytes: number;
  integrityStatus: 'verified' | 'unverified' | 'offline';
  replica: { relativeLocator: string; role: 'source' | 'output' };
}

export interface ProjectAssetManifest {
  schema: typeof projectAssetManifestSchema;
  projectId: string;
  checkpointRevision: number;
  updatedAt: string;
  versions: ProjectAssetManifestEntry[];
  library: ProjectLibrary;
}

export type FileIdentityReader = (filePath: string) => FileContentIdentity;

/** A delivered file that another program has changed. */
export interface EditedFile {
  versionId: string;
  folderId: string;
  role: 'source' | 'output';
  relativePath: string;
  /** What it held before, as `totalBytes` does. */
  contentHash: string;
  totalBytes: number;
}

/** Finds what users have edited where they see it. */
export function listEditedFiles(input: {
  source: SQLiteConnection;
  projectId: string;
  projectRoot: string;
  identity: FileIdentityReader;
}): EditedFile[] {
  const resolveEntry = createProjectEntryResolver(canonicalProjectRoot(input.projectRoot));
  return listCompletedDeliveries(input.source, input.projectId).flatMap(({ folderId, entry }) => {
    const { versionId, contentDigest: contentHash, totalBytes, replica } = entry;
    const { relativeLocator: relativePath, role } = replica;
    if (!/^(?:assets|outputs)\//.test(relativePath)) return [];
    const find = () => findReplicaFault(resolveEntry(relativePath), entry, input.identity)?.isEdited;
    return unlessClosed(find, false) ? { versionId, folderId, role, relativePath, contentHash, totalBytes } : [];
  });
}

/**
 * Lists the delivered files that still hold what was delivered. The delivery of one that is gone counts as failed from then
 * on. One that was edited, or cannot be looked at now, is left out of this list alone.
 */
export function writeProjectAssetManifest(input: {
  source: SQLiteConnection;
  projectId: string;
  projectRoot: string;
  revision: number;
  updatedAt: string;
  identity?: FileIdentityReader;
  /** Hears which files cannot be looked at. */
  onClosed?: (relativeLocators: readonly string[]) => void;
}): ProjectAssetManifest {
  const { source, projectId, revision, updatedAt, identity = fileContentIdentity } = input;
  // With the drive gone every file would count as lost.
  const projectRoot = canonicalProjectRoot(input.projectRoot);
  const resolveEntry = createProjectEntryResolver(projectRoot);
  const deliveries = listCompletedDeliveries(source, projectId).map(({ folderId, entry }) => {
    assertEntry(entry);
    const find = () => findReplicaFault(resolveEntry(entry.replica.relativeLocator), entry, identity);
    const found = unlessClosed(() => ({ fault: find(), isClosed: false }), { fault: undefined, isClosed: true });
    return { folderId, entry, ...found };
  });
  const closed = deliveries.filter(({ isClosed }) => isClosed);
  if (closed.length > 0) input.onClosed?.(closed.map(({ entry }) => entry.replica.relativeLocator));
  const manifest: ProjectAssetManifest = {
    schema: projectAssetManifestSchema,
    projectId,
    checkpointRevision: revision,
    updatedAt,
    versions: deliveries.filter(({ fault, isClosed }) => !fault && !isClosed).map(({ entry }) => entry),
    library: readProjectLibrary(source, projectId),
  };
  const manifestPath = resolveProjectPath(projectRoot, projectAssetManifestRelativePath);
  // What a crash has left half written would travel with the project.
  removeTemporaryFiles(dirname(manifestPath));
  writeJsonAtomic(manifestPath, manifest);

  // After the file: when it cannot be written, no delivery is given up.
  const retire = source.prepare(`
    UPDATE project_artifact_deliveries
    SET relative_path = NULL, status = 'failed', updated_at = ?, error = ?
    WHERE version_id = ? AND project_id = ? AND folder_id = ? AND status = 'completed'`);
  for (const { folderId, entry, fault } of deliveries) {
    if (fault && !fault.isEdited) retire.run(updatedAt, takenAwayError, entry.versionId, projectId, folderId);
  }
  return manifest;
}

/**
 * The manifest, proven to be whole: each entry, and the content of each file. With `leaveOutChanged` it may be of another
 * revision, and files that somebody has changed since are left out, as the next manifest would do.
 */
export function readProjectAssetManifest(input: {
  projectRoot: string;
  projectId: string;
  checkpointRevision: number;
  leaveOutChanged?: boolean;
  /** Hears what is left out. */
  onLeftOut?: (entry: ProjectAssetManifestEntry) => void;
}): ProjectAssetManifest {
  const path = resolveProjectPath(input.projectRoot, projectAssetManifestRelativePath);
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status) throw invalidAssets('Project Asset manifest is missing');
  if (!status.isFile() || status.size < 2 || status.size > MAX_MANIFEST_BYTES) {
    throw invalidAssets('Project Asset manifest file is invalid');
  }
  const stored = parseManifest(readFile(path));
  const isTransitional = isRecord(stored) && stored.schema === transitionalSchema;
  const manifest = isTransitional ? modernize(stored) : stored;
  assertManifest(manifest, input);

  const versionIds = new Set<string>();
  const budget = new ReadingBudget();
  const soundEntries = manifest.versions.filter((entry) => {
    assertEntry(entry);
    if (versionIds.has(entry.versionId)) throw invalidAssets('Project Asset manifest contains a duplicate version');
    versionIds.add(entry.versionId);
    const resolveReplica = () => resolveProjectEntry(input.projectRoot, entry.replica.relativeLocator);
    if (input.leaveOutChanged) {
      const isSound = unlessClosed(() => isDelivered(resolveReplica(), entry, budget), false);
      if (!isSound) input.onLeftOut?.(entry);
      return isSound;
    }
    const fault = findReplicaFault(resolveReplica(), entry, fileContentIdentity);
    if (fault) throw invalidAssets(fault.message);
    return true;
  });
  if (isTransitional && !input.leaveOutChanged) writeJsonAtomic(path, manifest);
  return { ...manifest, versions: soundEntries, library: parseProjectLibrary(manifest.library) };
}

/** The code of failures whose messages are logged, so they name places in the project and nothing of this machine. */
export const projectAssetsInvalid = 'project_assets_invalid';
const invalidAssets = (message: string) => new DomainError(projectAssetsInvalid, message);

function unlessClosed<Answer, Closed>(look: () => Answer, answerIfClosed: Closed): Answer | Closed {
  try {
    return look();
  } catch (error) {
    if (isClosedPath(error)) return answerIfClosed;
    throw error;
  }
}

/** Where there is too much to read, the size has to do. */
function isDelivered(path: string, entry: ProjectAssetManifestEntry, budget: ReadingBudget): boolean {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status?.isFile() || status.size !== entry.totalBytes) return false;
  return !budget.take(status.size) || fileContentIdentity(path).contentHash === entry.contentDigest;
}

/** Whether there is one in the present form; what it lists is not looked at. */
export function projectAssetManifestExists(projectRoot: string): boolean {
  const path = resolveProjectPath(projectRoot, projectAssetManifestRelativePath);
  try {
    // Whoever made the folder may have put a pipe there, which would keep us waiting for somebody who writes to it.
    if (!statSync(path).isFile()) return false;
    const manifest = parseManifest(readFile(path));
    return isRecord(manifest) && manifest.schema === projectAssetManifestSchema;
  } catch {
    // A manifest that cannot be read is written anew, as a missing one is.
    return false;
  }
}

function listCompletedDeliveries(
  source: SQLiteConnection,
  projectId: string,
): { folderId: string; entry: ProjectAssetManifestEntry }[] {
  const rows = source
    .prepare<[string], DeliveryRow>(`
      SELECT deliveries.version_id AS versionId, versions.asset_id AS assetId, objects.shape, versions.name,
             versions.media_kind AS mediaKind, versions.manifest_digest AS manifestDigest,
             coalesce(versions.content_digest, deliveries.content_hash) AS contentDigest,
             deliveries.total_bytes AS totalBytes, versions.integrity_status AS integrityStatus,
             deliveries.relative_path AS relativeLocator, deliveries.role, deliveries.folder_id AS folderId
      FROM project_artifact_deliveries AS deliveries
      JOIN asset_fabric_versions AS versions ON versions.id = deliveries.version_id
      JOIN asset_fabric_objects AS objects ON objects.id = versions.asset_id
      WHERE deliveries.project_id = ? AND deliveries.status = 'completed'
      ORDER BY deliveries.version_id`)
    .all(projectId);
  return rows.map(({ relativeLocator, role, folderId, ...version }) => ({
    folderId,
    entry: { ...version, replica: { relativeLocator, role } },
  }));
}

type DeliveryRow = Omit<ProjectAssetManifestEntry, 'replica'> &
  ProjectAssetManifestEntry['replica'] & { folderId: string };

/** What is wrong with the file of an entry, if anything. Raises when the drive does not answer. */
function findReplicaFault(
  path: string,
  { replica, contentDigest, totalBytes }: ProjectAssetManifestEntry,
  identity: FileIdentityReader,
): { message: string; isEdited: boolean } | undefined {
  const locator = `locator=${JSON.stringify(replica.relativeLocator)}`;
  const status = lstatSync(path, { throwIfNoEntry: false });
  const gone = (fault: string) => ({ message: `Project Asset replica is ${fault}: ${locator}`, isEdited: false });
  if (!status) return gone('missing');
  if (!status.isFile()) return gone('not a regular file');
  const actual = identity(path);
  if (actual.contentHash === contentDigest && actual.byteSize === totalBytes) return undefined;
  const message =
    `Project Asset replica does not match the manifest: ${locator}, ` +
    `expectedBytes=${totalBytes}, actualBytes=${actual.byteSize}, ` +
    `expectedSha256=${contentDigest}, actualSha256=${actual.contentHash}`;
  return { message, isEdited: true };
}

/** Stands with a delivery that was complete, until somebody has deleted or changed the file. It is not made up for. */
export const takenAwayError = 'Project Asset replica is missing or does not match the immutable version';

const transitionalSchema = 'ambrel.project-assets.v1';

function modernize(manifest: Record<string, unknown>): unknown {
  const versions = manifest.versions ?? [];
  return {
    ...manifest,
    schema: projectAssetManifestSchema,
    versions: Array.isArray(versions) ? versions.map(modernizeEntry) : versions,
  };
}

function modernizeEntry(entry: unknown): unknown {
  const isLegacy = isRecord(entry) && entry.integrityStatus === 'unverified_legacy';
  return isLegacy ? { ...entry, integrityStatus: 'unverified' } : entry;
}

/** The entries are still to be checked. */
function assertManifest(
  manifest: unknown,
  expected: { projectId: string; checkpointRevision: number; leaveOutChanged?: boolean },
): asserts manifest is ProjectAssetManifest {
  const isExpected =
    isRecord(manifest) &&
    manifest.schema === projectAssetManifestSchema &&
    manifest.projectId === expected.projectId &&
    (expected.leaveOutChanged || manifest.checkpointRevision === expected.checkpointRevision) &&
    isDateText(manifest.updatedAt) &&
    Array.isArray(manifest.versions);
  if (!isExpected) throw invalidAssets('Project Asset manifest identity or revision is invalid');
}

function assertEntry(entry: unknown): asserts entry is ProjectAssetManifestEntry {
  const isValid =
    isRecord(entry) &&
    isLabel(entry.versionId, 200) &&
    isLabel(entry.assetId, 200) &&
    entry.shape === 'file' &&
    isLabel(entry.name, 500) &&
    isMediaKind(entry.mediaKind) &&
    isSha256(entry.manifestDigest) &&
    isSha256(entry.contentDigest) &&
    Number.isSafeInteger(entry.totalBytes) &&
    (entry.totalBytes as number) >= 1 &&
    ['verified', 'unverified', 'offline'].includes(entry.integrityStatus as string) &&
    isRecord(entry.replica) &&
    isText(entry.replica.relativeLocator) &&
    ['source', 'output'].includes(entry.replica.role as string);
  if (!isValid) throw invalidAssets('Project Asset manifest entry is invalid');
}

function isLabel(value: unknown, maximumLength: number): boolean {
  return isText(value) && value.length >= 1 && value.length <= maximumLength;
}
