/*
 * Rebuilds the catalog of the project from the package: first the entry of each material, then the
 * collections as folders. The first pass also records which former version ids lead to which
 * assets, and the second pass finds its members through that record.
 */
import type { AssetRef } from '../../../shared/contracts/assets.js';
import { fittingTitle } from '../asset-fabric/asset-names.js';
import type { PortableRestore } from './portable-project-restore.js';

/** Limits what a collection takes at once. */
const mostMembersAtOnce = 1_000;

/** Arranges the library as the user had it. Called when all materials are listed, with the ids that they have now. */
export function restorePortableLibrary(
  { services: { assetFabric }, project }: PortableRestore,
  sessionId: string,
  assetRefs: ReadonlyMap<unknown, AssetRef>,
): void {
  const scopeId = assetFabric.ensureSessionProject(sessionId);
  const assetIds = new Map<string, string>();
  for (const { versionId: formerId, ...material } of project.library.materials) {
    const assetRef = assetRefs.get(formerId);
    if (!assetRef) continue;
    const { assetId, versionId } = assetRef;
    assetFabric.arrangeCatalogEntry(sessionId, { ...material, scopeId, assetId, versionId });
    // Removed materials keep their entry but stay out of this map, so no collection takes them up
    // again.
    if (material.removedAt === undefined) assetIds.set(formerId, assetId);
  }
  for (const { name, versionIds } of project.library.collections) {
    const title = fittingTitle(name);
    if (!title) continue;
    const folderId = assetFabric.createCatalogFolder(sessionId, scopeId, title);
    // Two former versions can lead to one asset, which is added once. Unknown ids drop out.
    const members = [...new Set(versionIds.flatMap((id) => assetIds.get(id) ?? []))];
    // 2,500 members go in as 1,000, 1,000 and 500. An empty collection still gets its folder.
    for (let start = 0; start < members.length; start += mostMembersAtOnce) {
      assetFabric.addFolderMembers(sessionId, folderId, members.slice(start, start + mostMembersAtOnce));
    }
  }
}
