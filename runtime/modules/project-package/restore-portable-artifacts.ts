import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { safePathComponent } from '../../../platform/file-names.js';
import type { ArtifactItem, AssetRef } from '../../../shared/contracts/assets.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { listsByKey } from '../../../shared/values/lists-by-key.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { parseArtifactItemSnapshot } from '../../project-folder/asset-file-guards.js';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import { managedRevisionsFolder } from '../../project-folder/node-file-places.js';
import { isText } from '../../project-folder/outside-values.js';
import { createPortableJson } from '../../project-folder/portable-json.js';
import type { ProjectAssetManifestEntry } from '../../project-folder/project-assets.js';
import { isDateText } from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { CheckpointRow } from '../../project-folder/project-state-reader.js';
import { ReadingBudget } from '../../project-folder/reading-budget.js';
import { fittingTitle } from '../asset-fabric/asset-names.js';
import { projectConnectorId } from '../asset-fabric/asset-replicas.js';
import { artifactItemSnapshot } from '../assets/artifact-item-snapshot.js';
import { positiveIntegerOr1, remapJson, textOrNull } from './checkpoint-values.js';
import type { PortableRestore } from './portable-project-restore.js';

/** The items of the workspace, by the ids that the package has for them. */
export type RestoredItems = ReadonlyMap<unknown, ArtifactItem>;

/** The files of delivered assets, and of what was made in the project, by the ids that their versions have in the package. */
export type AssetFiles = ReadonlyMap<unknown, AssetFile>;

type AssetFile = Pick<ArtifactItem, 'assetRef' | 'localPath' | 'size' | 'contentHash'>;

interface DeliveredAsset extends ProjectAssetManifestEntry {
  assetRef: AssetRef;
  path: string;
}

/** Something that was made in the project, as the package has it. */
interface MadeArtifact {
  row: CheckpointRow;
  source: ArtifactItem;
}

/** The files stay where they lie, and the library learns of them. */
function importPortableAssets(
  restore: PortableRestore,
  sessionId: string,
  made: readonly MadeArtifact[],
): Map<unknown, DeliveredAsset> {
  const { services, project, knownFiles, projectId, folderId, timestamp } = restore;
  const { assetFabric, repository } = services;
  const shown = new Map(
    made.map(({ row, source }) => [
      source.assetRef?.versionId,
      knownFiles.artifacts.get(restore.ids.artifact.get(row.item_id)!)?.assetRef?.versionId,
    ]),
  );
  const found = new Set<string>();
  const find = ({ versionId, contentDigest, replica }: ProjectAssetManifestEntry) => {
    const known = knownFiles.delivered.get(contentDigest) ?? [];
    const here = known.filter(({ path }) => path === replica.relativeLocator);
    // Any with the same content will do. One that is left over would stand in the library, and in no package any more.
    const candidates = [versionId, ...idsOf(here), shown.get(versionId), ...idsOf(known)];
    for (const candidate of new Set(candidates)) {
      const isFree = candidate !== undefined && !found.has(candidate);
      const present = isFree && findPresentVersion(restore, sessionId, { versionId: candidate, contentDigest });
      if (!present) continue;
      found.add(present.versionId);
      return present;
    }
    return undefined;
  };
  const changed = new Set(project.changedAssets);
  // Files that came together have one time in the library, and stand there in the order in which they are listed now.
  const places = new Map(project.library.materials.map((material, place) => [material.versionId, place]));
  const placeOf = ({ versionId }: ProjectAssetManifestEntry) => places.get(versionId) ?? places.size;
  const listed = [...project.assets].sort((one, other) => placeOf(one) - placeOf(other));
  return new Map(
    [...listed, ...changed].flatMap((asset): [string, DeliveredAsset][] => {
      const { versionId, replica, contentDigest, totalBytes } = asset;
      const path = resolveProjectPath(project.projectRoot, replica.relativeLocator);
      const present = find(asset);
      // The next package keeps the original, if this machine has that.
      if (!present && changed.has(asset)) return [];
      const assetRef =
        present ??
        assetFabric.ingestAsset(sessionId, {
          ingestKey: `project-package:${versionId}`,
          name: fittingTitle(asset.name),
          kind: asset.mediaKind,
          shape: 'file',
          contentDigest,
          totalBytes,
          integrityStatus: asset.integrityStatus === 'verified' ? 'verified' : 'unverified',
          replica: { runtimeLocator: path, connectorId: projectConnectorId(folderId) },
          metadata: {
            portableSourceAssetId: asset.assetId,
            portableSourceVersionId: versionId,
            portableManifestDigest: asset.manifestDigest,
          },
        });
      giveUpChangedFiles(restore, sessionId, assetRef.versionId);
      repository.insert('project_artifact_deliveries', {
        version_id: assetRef.versionId,
        project_id: projectId,
        folder_id: folderId,
        role: replica.role,
        relative_path: replica.relativeLocator,
        content_hash: contentDigest,
        total_bytes: totalBytes,
        status: 'completed',
        created_at: timestamp,
        updated_at: timestamp,
      });
      if (!changed.has(asset)) {
        const place = { connectorId: projectConnectorId(folderId), runtimeLocator: path };
        assetFabric.recordAvailableFileReplica(sessionId, assetRef.versionId, place);
      }
      return [[versionId, { ...asset, assetRef, path }]];
    }),
  );
}

const idsOf = (files: readonly { versionId: string }[]): string[] => files.map(({ versionId }) => versionId);

/** What the project once got from a library that is still here must not stand in it twice. */
function findPresentVersion(
  { services: { assetFabric } }: PortableRestore,
  sessionId: string,
  { versionId, contentDigest }: Pick<ProjectAssetManifestEntry, 'versionId' | 'contentDigest'>,
): AssetRef | undefined {
  try {
    const { detail } = assetFabric.requireMaterialLibraryVersionForProjection(sessionId, versionId);
    const isSame = detail.contentDigest === contentDigest;
    return isSame ? assetFabric.addSessionReference(sessionId, versionId, 'library_projection') : undefined;
  } catch {
    // Nobody here has it.
    return undefined;
  }
}

/** Every version that something was made in, with its file where the folder still has that, and what else cards show. */
export function restorePortableArtifacts(
  restore: PortableRestore,
  sessionId: string,
  shownItems: readonly unknown[],
): { items: RestoredItems; files: AssetFiles; assetRefs: ReadonlyMap<unknown, AssetRef> } {
  const { services, project, ids, knownFiles, timestamp } = restore;
  const portableJson = createPortableJson();
  const made = project.state.artifactVersions.flatMap((row): MadeArtifact[] => {
    const source = isText(row.item_json) ? parseArtifactItemSnapshot(portableJson(row.item_json) ?? '') : undefined;
    // A damaged one is gone with what it said of its file. The card still has that.
    return source ? [{ row, source }] : [];
  });
  const assets = importPortableAssets(restore, sessionId, made);
  const assetRefs = new Map([...assets].map(([versionId, { assetRef }]) => [versionId as unknown, assetRef]));
  const files = new Map([...assets].map(([versionId, asset]) => [versionId, fileOf(asset)]));
  const findCopy = createCopyFinder(restore);
  const keptFiles = createKeptFileFinder(restore, findCopy);
  const items = new Map<unknown, ArtifactItem>();
  for (const { row, source } of made) {
    const version = positiveIntegerOr1(row.version_number);
    const familyId = ids.family.get(row.family_id);
    if (familyId === undefined) throw new Error('Project checkpoint Artifact Version mapping is missing');
    const provider = isText(row.provider) ? row.provider : 'project.package';
    const owner = { sessionId: ids.session.get(row.session_id)!, familyId, version, metadata: { provider } };
    const parentItemIds = listOf(source.parentItemIds).flatMap((id) => ids.artifact.get(id) ?? []);
    const item: ArtifactItem = {
      ...restore.remapPortableValue(source),
      id: ids.artifact.get(row.item_id)!,
      versionFamilyId: familyId,
      parentItemIds,
      parentItemCount: parentItemIds.length,
      // Known only of files that are found here.
      assetRef: undefined,
      localPath: undefined,
    };
    const formerId = source.assetRef?.versionId;
    const restored = withFile(restore, item, owner, {
      delivered: assets.get(formerId),
      known: files.get(formerId) ?? knownFiles.artifacts.get(item.id),
      keptFile: keptFiles(row, source),
    });
    services.repository.insert('artifact_versions', {
      item_id: item.id,
      session_id: owner.sessionId,
      family_id: familyId,
      version_number: version,
      vevavi_node_id: ids.node.get(row.vevavi_node_id)!,
      agent_run_id: ids.run.get(row.agent_run_id) ?? null,
      provider,
      parameters_json: remapJson(restore, row.parameters_json),
      cost_json: remapJson(restore, row.cost_json),
      external_execution_id: textOrNull(row.external_execution_id),
      content_hash: isText(restored.contentHash) ? restored.contentHash : null,
      source_node_ids_json: JSON.stringify(sourceNodeIds(restore, row)),
      item_json: artifactItemSnapshot(restored),
      created_at: isDateText(row.created_at) ? row.created_at : timestamp,
    });
    items.set(row.item_id, restored);
    if (source.assetRef && restored.assetRef) {
      const { assetRef, localPath, size, contentHash } = restored;
      assetRefs.set(source.assetRef.versionId, assetRef);
      files.set(source.assetRef.versionId, { assetRef, localPath, size, contentHash });
    }
  }
  for (const shown of shownItems) {
    if (!isRecord(shown) || items.has(shown.id)) continue;
    const item = parseArtifactItemSnapshot(JSON.stringify(shown));
    const formerId = item?.assetRef?.versionId;
    if (!formerId || files.has(formerId)) continue;
    const file = listShownFile(restore, sessionId, item, findCopy(item.size, item.contentHash));
    if (!file) continue;
    assetRefs.set(formerId, file.assetRef);
    files.set(formerId, file);
  }
  insertLineage(restore, items);
  takeReplacedFromLibrary(restore, new Set([...assetRefs.values()].map(({ versionId }) => versionId)));
  return { items, files, assetRefs };
}

/**
 * Lists again what a card shows that was made on a canvas which is gone, and with it all that the package says of it. The
 * card has a copy of its own.
 */
function listShownFile(
  restore: PortableRestore,
  sessionId: string,
  { assetRef: former, name, kind, size, contentHash }: ArtifactItem,
  copy: string | undefined,
): (AssetFile & { assetRef: AssetRef }) | undefined {
  if (!former || copy === undefined || !isSha256(contentHash) || size === undefined) return undefined;
  const assetRef =
    findPresentVersion(restore, sessionId, { ...former, contentDigest: contentHash }) ??
    restore.services.assetFabric.ingestAsset(sessionId, {
      ingestKey: `project-package:${former.versionId}`,
      name: fittingTitle(name),
      kind,
      shape: 'file',
      contentDigest: contentHash,
      totalBytes: size,
      integrityStatus: 'unverified',
    });
  giveUpChangedFiles(restore, sessionId, assetRef.versionId);
  keepFile(restore, sessionId, assetRef, copy);
  return { assetRef, localPath: copy, size, contentHash };
}

/** Elsewhere, pictures with the same content may have become one material. */
function takeReplacedFromLibrary(
  { services, projectId, knownFiles }: PortableRestore,
  present: ReadonlySet<string>,
): void {
  const known = [...knownFiles.artifacts.values()].flatMap(({ assetRef }) => assetRef?.versionId ?? []);
  const replaced = known.filter((versionId) => !present.has(versionId));
  if (replaced.length > 0) services.repository.takeFromLibrary(projectId, replaced);
}

function sourceNodeIds({ ids }: PortableRestore, { source_node_ids_json: stored }: CheckpointRow): string[] {
  const nodeIds = listOf(isText(stored) ? parseJson(stored) : []);
  return nodeIds.flatMap((id) => ids.node.get(id) ?? []).sort();
}

function insertLineage({ services, project, ids }: PortableRestore, items: RestoredItems): void {
  for (const { child_item_id, parent_item_id, relation } of project.state.artifactLineage) {
    if (!items.has(child_item_id) || !items.has(parent_item_id)) continue;
    services.repository.insert('artifact_lineage', {
      child_item_id: ids.artifact.get(child_item_id)!,
      parent_item_id: ids.artifact.get(parent_item_id)!,
      relation: isText(relation) ? relation : 'derived_from',
    });
  }
}

function fileOf({ assetRef, path, totalBytes, contentDigest }: DeliveredAsset): AssetFile {
  return { assetRef, localPath: path, size: totalBytes, contentHash: contentDigest };
}

function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

type ArtifactOwner = Omit<Parameters<PortableRestore['services']['assetIngest']['ingestArtifactVersion']>[0], 'item'>;

function withFile(
  restore: PortableRestore,
  item: ArtifactItem,
  owner: ArtifactOwner,
  {
    delivered,
    known: { assetRef: knownRef, localPath, size, contentHash } = {},
    keptFile,
  }: {
    delivered?: DeliveredAsset;
    /** Stands for the same material, if that is here already. */
    known?: AssetFile;
    keptFile?: string;
  },
): ArtifactItem {
  const { sessionId } = owner;
  if (delivered) {
    // Users edit what was delivered, and the card still shows what it has.
    if (keptFile !== undefined) keepFile(restore, sessionId, delivered.assetRef, keptFile);
    return { ...item, ...fileOf(delivered) };
  }
  const isKnown = knownRef && isText(contentHash) && contentHash === item.contentHash;
  const known = isKnown
    ? findPresentVersion(restore, sessionId, { ...knownRef, contentDigest: contentHash })
    : findPersonalVersion(restore, sessionId, item);
  // What was made here need not lie in the folder.
  if (keptFile === undefined) return known ? { ...item, assetRef: known, localPath, size } : item;
  const present = { ...item, localPath: keptFile };
  const { assetIngest } = restore.services;
  const assetRef = known || assetIngest.ingestArtifactVersion({ ...owner, item: present, isFileSeen: true });
  giveUpChangedFiles(restore, sessionId, assetRef.versionId);
  // Also what is new may have become one with a material whose own files are gone.
  keepFile(restore, sessionId, assetRef, keptFile);
  return { ...present, assetRef };
}

function keepFile(
  { services }: PortableRestore,
  sessionId: string,
  { versionId }: AssetRef,
  runtimeLocator: string,
): void {
  const place = { connectorId: 'local.import', runtimeLocator };
  services.assetFabric.recordAvailableFileReplica(sessionId, versionId, place);
}

/** What the user keeps in the personal library is still here when a removed project comes back, and is the same material. */
function findPersonalVersion(
  restore: PortableRestore,
  sessionId: string,
  { contentHash, size, kind }: ArtifactItem,
): AssetRef | undefined {
  const { assetFabric } = restore.services;
  if (!isText(contentHash) || size === undefined) return undefined;
  const scopeId = assetFabric.ensurePersonalCatalog(sessionId);
  const content = { contentDigest: contentHash, totalBytes: size, kind };
  const found = assetFabric.findOwnedFileVersionByDigest({ sessionId, scopeId, ...content });
  return found && findPresentVersion(restore, sessionId, { ...found, contentDigest: contentHash });
}

/** Another program may have written since into a file in which the version once lay. */
function giveUpChangedFiles({ services, statusOf }: PortableRestore, sessionId: string, versionId: string): void {
  const { assetFabric } = services;
  for (const { replicaId, runtimeLocator, totalBytes } of assetFabric.listAvailableReplicas(sessionId, versionId)) {
    const isSame = statusOf(runtimeLocator)?.size === totalBytes;
    if (!isSame) assetFabric.markReplicaOffline(sessionId, versionId, replicaId);
  }
}

/**
 * Finds the copy that the revision of a card keeps of an artifact, or else the file of the card itself, also in the trash.
 * Whoever uses it compares its content, so here its size will do.
 */
function createKeptFileFinder(restore: PortableRestore, findCopy: ReturnType<typeof createCopyFinder>) {
  const { project, statusOf } = restore;
  const { projectRoot, vevavies } = project;
  const listCopies = createCopyLister(projectRoot);
  const revisions = new Map<unknown, { nodeId: string; revisionId: string; cardFile: string[] }>();
  for (const { directory, manifest } of vevavies) {
    for (const { id: nodeId, path, trashedAt, trashPath, currentRevisionId, revisions: all = [] } of manifest.nodes) {
      const place = trashedAt ? trashPath : path && `${directory}/${path}`;
      for (const { id: revisionId, artifactItemId } of all) {
        if (!isText(revisionId) || !isText(artifactItemId)) continue;
        const cardFile = revisionId === currentRevisionId && place ? [join(projectRoot, place)] : [];
        revisions.set(artifactItemId, { nodeId, revisionId, cardFile });
      }
    }
  }
  return ({ item_id }: CheckpointRow, { size, contentHash }: ArtifactItem): string | undefined => {
    const revision = revisions.get(item_id);
    if (!revision) return undefined;
    const { nodeId, revisionId, cardFile } = revision;
    const known = [...listCopies(nodeId, revisionId), ...cardFile].find((path) => {
      const status = statusOf(path);
      return status?.isFile() && (size === undefined || status.size === size);
    });
    return known ?? findCopy(size, contentHash);
  };
}

/** Finds a copy by its content: the folders of copies keep their names, also where the project has got new ids since. */
function createCopyFinder({ project, statusOf }: PortableRestore) {
  const budget = new ReadingBudget();
  let copies: ReadonlyMap<number | undefined, string[]> | undefined;
  return (size?: number, contentHash?: string): string | undefined => {
    copies ??= listsByKey(
      listFiles(resolveProjectPath(project.projectRoot, managedRevisionsFolder)).map((path) => [
        statusOf(path)?.size,
        path,
      ]),
    );
    const isWanted = (path: string) => budget.take(size!) && fileContentIdentity(path).contentHash === contentHash;
    return size === undefined ? undefined : copies.get(size)?.find(isWanted);
  };
}

/** Follows no links. */
function listFiles(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { recursive: true, withFileTypes: true }).flatMap((entry) =>
    entry.isFile() ? join(entry.parentPath, entry.name) : [],
  );
}

/** Copies have the name that their card had at the time. */
function createCopyLister(projectRoot: string): (nodeId: string, revisionId: string) => string[] {
  const root = resolveProjectPath(projectRoot, managedRevisionsFolder);
  // Links could lead anywhere, and do not count as folders.
  const listFolders = (folder: string) =>
    existsSync(folder)
      ? readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? entry.name : []))
      : [];
  const nodeFolders = new Set(listFolders(root));
  return (nodeId, revisionId) => {
    const [nodeFolder, revisionFolder] = [safePathComponent(nodeId, 'node'), safePathComponent(revisionId, 'revision')];
    if (!nodeFolders.has(nodeFolder) || !listFolders(join(root, nodeFolder)).includes(revisionFolder)) return [];
    const folder = join(root, nodeFolder, revisionFolder);
    return readdirSync(folder).map((name) => join(folder, name));
  };
}
