/*
 * Restores the entries and folders of a library from its saved description, translating former
 * version ids through assetRefs. Materials must come first, because their loop fills the map from
 * which the collections take their members.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import type { ProjectLibrary } from '../../project-folder/project-library.js';
import type { AssetFabricGateway } from '../asset-fabric/asset-fabric.js';
import { fittingTitle } from '../asset-fabric/asset-names.js';

export type LibraryArranging = Pick<
  AssetFabricGateway,
  'arrangeCatalogEntry' | 'createCatalogFolder' | 'addFolderMembers'
>;

/** Limits what a collection takes at once. */
const mostMembersAtOnce = 1_000;

/** Arranges a library as the user once had it, with the ids that its materials have now. */
export function arrangeLibrary(
  assetFabric: LibraryArranging,
  { sessionId, scopeId }: { sessionId: string; scopeId: string },
  { materials, collections }: ProjectLibrary,
  assetRefs: ReadonlyMap<unknown, AssetRef>,
): void {
  const assetIds = new Map<string, string>();
  for (const { versionId: formerId, ...material } of materials) {
    const assetRef = assetRefs.get(formerId);
    if (!assetRef) continue;
    const { assetId, versionId } = assetRef;
    assetFabric.arrangeCatalogEntry(sessionId, { ...material, scopeId, assetId, versionId });
    // A removed material is arranged like the others but never becomes a member of a folder.
    if (material.removedAt === undefined) assetIds.set(formerId, assetId);
  }
  for (const { name, versionIds } of collections) {
    const title = fittingTitle(name);
    if (!title) continue;
    const folderId = assetFabric.createCatalogFolder(sessionId, scopeId, title);
    // Former ids without an asset drop out, and two that lead to the same asset give one member.
    const members = [...new Set(versionIds.flatMap((id) => assetIds.get(id) ?? []))];
    // 2,500 members are added in calls of 1,000, 1,000 and 500. Without members the folder is
    // still created, but stays empty.
    for (let start = 0; start < members.length; start += mostMembersAtOnce) {
      assetFabric.addFolderMembers(sessionId, folderId, members.slice(start, start + mostMembersAtOnce));
    }
  }
}
