import type { MaterialLibraryItem, MaterialLibraryPage } from '../../../shared/contracts/assets.js';

/** Materials as a model reads them: what names and describes each, and no more. */
export function readableMaterials({ scopes, collections, items, limit, nextCursor }: MaterialLibraryPage): object {
  return {
    scopes: scopes.map(({ id, name }) => ({ id, name })),
    ...(collections.length > 0 && {
      collections: collections.map(({ id, name, projectName }) => ({ id, name, projectName })),
    }),
    items: items.map(readableMaterial),
    limit,
    ...(nextCursor !== undefined && { nextCursor }),
  };
}

function readableMaterial(item: MaterialLibraryItem): object {
  const { versionId, name, kind, width, height, totalBytes, scopeId, projectName, createdAt } = item;
  const { favorite, collectionIds, usedByVevavies, sourceLabel, integrityStatus } = item;
  return {
    versionId,
    name,
    kind,
    ...(width && height && { size: `${width}x${height}` }),
    bytes: totalBytes,
    // Libraries of other projects are not among those that can be searched by themselves.
    ...(projectName === undefined ? { scopeId } : { projectName }),
    source: sourceLabel,
    created: createdAt.slice(0, 10),
    ...(favorite && { favorite }),
    ...(collectionIds.length > 0 && { collectionIds }),
    ...(usedByVevavies.length > 0 && { usedOn: usedByVevavies.map(({ title }) => title) }),
    ...(integrityStatus === 'offline' && { unavailable: true }),
  };
}
