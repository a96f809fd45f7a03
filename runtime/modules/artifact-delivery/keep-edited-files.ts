/*
 * Takes the files found edited in a project folder one by one and looks for a recorded delivery of
 * the same project and version. Without one, just the original is copied into the assets directory
 * and the delivery is marked completed there. With one, the original and, for HTML, the edited
 * page are copied first, and then a single unit of work updates the deliveries and lists the page
 * in the library. A failure is logged and the loop goes on to the next file. Copies are named
 * after their digest, which `keepCopy` verifies.
 */
import { existsSync, statSync } from 'node:fs';
import { extname, parse } from 'node:path';
import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { ConversationCopy } from '../../../shared/copy/persisted-conversation-copy.js';
import type { UnitOfWork } from '../../kernel/unit-of-work.js';
import { copyFileAtomic, type FileContentIdentity, fileContentIdentity } from '../../project-folder/atomic-files.js';
import { type EditedFile, takenAwayError } from '../../project-folder/project-assets.js';
import { readFile } from '../../project-folder/project-files.js';
import { projectAssetsDirectory } from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { AssetFabricGateway, AssetVersionDetail } from '../asset-fabric/asset-fabric.js';
import { fittingTitle } from '../asset-fabric/asset-names.js';
import type { ProjectArtifactDeliveryRepository } from './project-artifact-delivery-repository.js';
import { completeDelivery } from './project-file-delivery.js';
import { findKnownReplica } from './resolve-inspectable-replica.js';

export interface EditedFileDependencies {
  repository: ProjectArtifactDeliveryRepository;
  assetFabric: AssetFabricGateway;
  unitOfWork: Pick<UnitOfWork, 'run'>;
  conversationCopy: ConversationCopy;
}

/** Copies are made while everybody waits, so films are left out. */
const largestCopy = 64 * 1024 * 1024;

/**
 * Keeps what was delivered into a project folder and edited there by another program: the folder gets a copy of the original,
 * out of sight, so that the library has it wherever the folder goes. An edited page is listed beside it.
 */
export function keepEditedFiles(
  deps: EditedFileDependencies,
  project: { projectId: string; projectRoot: string },
  files: readonly EditedFile[],
): void {
  // Keyed by project and version together, since one version may be delivered to several projects.
  // If a pair occurs twice, the later delivery decides the session.
  const sessions = new Map(
    deps.repository
      .listDeliveries()
      .map(({ projectId, versionId, sessionId }) => [`${projectId} ${versionId}`, sessionId]),
  );
  for (const file of files) {
    const sessionId = sessions.get(`${project.projectId} ${file.versionId}`);
    try {
      if (sessionId === undefined) keepOriginal(deps, project, file);
      else keepEditedFile(deps, { ...project, sessionId }, file);
    } catch (error) {
      // Somebody may be writing it. The next package tries again.
      console.warn('[Project Artifact] an edited file was not taken over', error);
    }
  }
}

interface Place {
  projectId: string;
  projectRoot: string;
  sessionId: string;
}

/** A project without canvases has no conversation, but still its library. */
function keepOriginal(
  { repository }: EditedFileDependencies,
  { projectId, projectRoot }: Omit<Place, 'sessionId'>,
  { versionId, folderId, contentHash, totalBytes, relativePath }: EditedFile,
): void {
  // A recorded path may hold other bytes by now, so the digest is compared and not just the
  // existence of the file.
  const isOriginal = (path: string) => existsSync(path) && fileContentIdentity(path).contentHash === contentHash;
  // The size is tested first, so that no path of a large file is hashed.
  const original = totalBytes > largestCopy ? undefined : repository.listPathsOf(versionId).find(isOriginal);
  if (original === undefined) return;
  const kept = keepCopy({ projectRoot }, original, { contentHash, extension: extname(relativePath) });
  repository.markDeliveryCompleted({ versionId, projectId, folderId }, kept.relativePath);
}

function keepEditedFile(deps: EditedFileDependencies, place: Place, file: EditedFile): void {
  const { repository, assetFabric, unitOfWork } = deps;
  const { sessionId, projectId, projectRoot } = place;
  const { versionId, folderId, contentHash, totalBytes, relativePath, role } = file;
  // The digest of the delivered file takes the place of the library's own, so the search for a
  // replica below goes by the bytes that were delivered.
  const detail = { ...assetFabric.getVersion(sessionId, versionId), contentDigest: contentHash };
  const path = resolveProjectPath(projectRoot, relativePath);
  // Hashing and copying happen before the unit of work, which then has only records to write. If a
  // copy fails here, no record has been changed yet.
  const original = totalBytes > largestCopy ? undefined : findKnownReplica(assetFabric, sessionId, detail);
  const keptOriginal = original && keepCopy(place, original, { contentHash, extension: extname(relativePath) });
  const edited = detail.mediaKind === 'html' && isWholePage(path, original) ? fileContentIdentity(path) : undefined;
  // `edited` was hashed a moment earlier. Should the other program write to the page in between,
  // the digest of the copy differs, `keepCopy` throws and the page is not listed.
  const keptPage = edited && keepCopy(place, path, { ...edited, extension: extname(relativePath) });

  unitOfWork.run(() => {
    const page = edited && listPage(deps, { sessionId, detail, relativePath, edited });
    const key = { versionId, projectId, folderId };
    // Without a page this is true, as undefined differs from the asset id. It is false when the
    // page belongs to the same asset as the edited version, as after a repeated edit; the earlier
    // version is then marked as taken away even though its original was kept.
    const isListed = page?.assetId !== detail.assetId;
    if (keptOriginal && isListed) completeDelivery(deps, sessionId, key, keptOriginal);
    else repository.markDeliveryFailed(key, takenAwayError);
    if (!page || !keptPage) return;
    const pageKey = { ...key, versionId: page.versionId };
    // From here `contentHash` and `totalBytes` are those of the edited page; above, the same names
    // belong to the delivered file.
    const { contentHash, byteSize: totalBytes } = edited;
    repository.upsertPendingDelivery(pageKey, { role, contentHash, totalBytes });
    // The delivery pairs the absolute path of the hidden copy with the relative path of the page
    // itself, so the page stays recorded where the user edited it.
    completeDelivery(deps, sessionId, pageKey, { ...keptPage, relativePath });
  });
}

/** What another program has only begun to synchronise is no edit. */
function isWholePage(path: string, original: string | undefined): boolean {
  // An empty or too large file is turned down before its bytes are read. Where no original was
  // found there is nothing to compare with, and the page counts as whole.
  const { size } = statSync(path);
  if (size === 0 || size > largestCopy) return false;
  return original === undefined || !isBeginningOf(path, original);
}

function isBeginningOf(path: string, whole: string): boolean {
  // If the original is '<p>cat</p>' (10 bytes) and the file so far '<p>c' (4 bytes), then 4 < 10
  // and the first 4 bytes agree, so it is a beginning. A file as long as the original or longer is
  // not one.
  const [part, all] = [readFile(path), readFile(whole)];
  return part.length < all.length && part.equals(all.subarray(0, part.length));
}

/** The next edit gives the listed page a new version. One that the library has anyway is listed once. */
function listPage(
  { assetFabric, conversationCopy }: EditedFileDependencies,
  {
    sessionId,
    detail,
    relativePath,
    edited: { contentHash: contentDigest, byteSize: totalBytes },
  }: { sessionId: string; detail: AssetVersionDetail; relativePath: string; edited: FileContentIdentity },
): AssetRef {
  const scopeId = assetFabric.ensureSessionProject(sessionId);
  const kind = detail.mediaKind;
  const listed = assetFabric.findOwnedFileVersionByDigest({ sessionId, scopeId, contentDigest, kind, totalBytes });
  if (listed) return listed;
  const { name: stem, ext } = parse(relativePath);
  const name = fittingTitle(`${conversationCopy('asset.edited', { name: stem })}${ext}`);
  // The name comes from the path, which `keepEditedFile` leaves as it was, so editing a listed
  // page leads to the same name again. Version 2 of that asset is then followed by 3; under any
  // other name the page becomes an asset of its own.
  const isEditedAgain = detail.name === name;
  return assetFabric.ingestAsset(sessionId, {
    ingestKey: `edited:${detail.versionId}:${contentDigest}`,
    ...(isEditedAgain && { assetId: detail.assetId, versionNumber: detail.versionNumber + 1 }),
    name,
    kind,
    shape: 'file',
    contentDigest,
    totalBytes,
    integrityStatus: 'unverified',
  });
}

/** Copies have the name of their content, so each is made once. */
function keepCopy(
  { projectRoot }: Pick<Place, 'projectRoot'>,
  source: string,
  { contentHash, extension }: { contentHash: string; extension: string },
): { absolutePath: string; relativePath: string } {
  const relativePath = `${projectAssetsDirectory}/${contentHash}${extension}`;
  const absolutePath = resolveProjectPath(projectRoot, relativePath);
  // The name alone proves nothing: a copy that was altered or cut short fails this check and is
  // written anew.
  const isKept = () => existsSync(absolutePath) && fileContentIdentity(absolutePath).contentHash === contentHash;
  if (!isKept()) {
    copyFileAtomic(source, absolutePath);
    // The source may change while it is read, and its bytes would then lie under the wrong digest.
    if (!isKept()) throw new Error('The file has changed while it was copied');
  }
  return { absolutePath, relativePath };
}
