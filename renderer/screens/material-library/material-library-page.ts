import type { MaterialLibraryWorkspaceContext, ToldMaterial } from '../../../shared/contracts/agent-execution.js';
import type {
  ArtifactItem,
  MaterialLibraryCollection,
  MaterialLibraryItem,
  MaterialLibraryOptions,
  MaterialLibraryPage,
} from '../../../shared/contracts/assets.js';

/** The key of an entry: the same asset may lie in two libraries, which makes it two. */
export function materialItemKey({ scopeId, assetId }: Pick<MaterialLibraryItem, 'scopeId' | 'assetId'>): string {
  return `${scopeId}:${assetId}`;
}

const viewFields = [
  'scopeId',
  'query',
  'kind',
  'orientation',
  'usage',
  'favoriteOnly',
  'collectionId',
] as const satisfies (keyof MaterialLibraryPage)[];

/** What to ask for to see the same view, from the cursor on. */
export function materialLibraryQuery(
  view: MaterialLibraryPage | MaterialLibraryOptions,
  cursor = 0,
): MaterialLibraryOptions {
  const wishes = Object.fromEntries(viewFields.map((field) => [field, view[field]]));
  return { ...wishes, sort: view.sort ?? 'recent', cursor, limit: view.limit };
}

export function isSameView(one: MaterialLibraryPage, other: MaterialLibraryPage): boolean {
  return (['sort', ...viewFields] as const).every((field) => one[field] === other[field]);
}

/** Whether nothing is left out, and the newest come first. */
export function isWholeLibrary(page: MaterialLibraryPage): boolean {
  return page.sort === 'recent' && viewFields.every((field) => !page[field]);
}

/** One long page, if the next one follows on the previous; otherwise the next one alone. */
export function mergeMaterialLibraryPage(
  previous: MaterialLibraryPage | undefined,
  next: MaterialLibraryPage,
): MaterialLibraryPage {
  const followsOn =
    previous?.sessionId === next.sessionId && previous.nextCursor === next.cursor && isSameView(previous, next);
  if (!followsOn) return next;
  const items = new Map(previous.items.map((item) => [materialItemKey(item), item]));
  for (const item of next.items) items.set(materialItemKey(item), item);
  return { ...next, cursor: previous.cursor, items: [...items.values()] };
}

/**
 * All that was read, with a part of it as it is now. At the beginning others may have come or moved up; elsewhere each
 * must have kept its place. Nothing when more has changed than can be told from the part.
 */
export function refreshMaterialLibraryPage(
  long: MaterialLibraryPage,
  part: MaterialLibraryPage,
): MaterialLibraryPage | undefined {
  const start = part.cursor;
  const end = start + part.items.length;
  if (start === 0 && long.items.length <= part.limit) return part;
  const now = new Set(part.items.map(materialItemKey));
  const before = new Set(long.items.slice(start, end).map(materialItemKey));
  const arrived = part.items.filter((item) => !before.has(materialItemKey(item)));
  const lastOnes = long.items.slice(end - arrived.length, end);
  const hasOnlyMovedDown = lastOnes.every((item) => !now.has(materialItemKey(item)));
  const isShort = part.items.length < part.limit && end < long.items.length;
  if (isShort || !hasOnlyMovedDown || (arrived.length > 0 && (start > 0 || arrived.length === now.size)))
    return undefined;
  const items = [
    ...long.items.slice(0, start),
    ...part.items,
    ...long.items.slice(start).filter((item) => !now.has(materialItemKey(item))),
  ];
  const newCount = items.length - long.items.length;
  return {
    ...part,
    cursor: long.cursor,
    nextCursor: long.nextCursor === undefined ? undefined : long.nextCursor + newCount,
    items,
  };
}

/** What a collection can take of these: materials of its own library alone. */
export function membersFor(
  { scopeId, manageable }: MaterialLibraryCollection,
  items: readonly MaterialLibraryItem[],
): MaterialLibraryItem[] {
  return items.filter((item) => manageable && (item.scopeId === scopeId || item.otherScopeIds?.includes(scopeId)));
}

/** The collection that the runtime would take for the same: it keeps one for each library and name. */
export function findMaterialCollectionByName(
  collections: MaterialLibraryCollection[],
  scopeId: string,
  name: string,
): MaterialLibraryCollection | undefined {
  const wanted = name
    .normalize('NFC')
    .replace(/\p{Cc}|[\u202A-\u202E\u2066-\u2069]/gu, '')
    .replace(/\s+/g, ' ')
    .trim();
  return collections.find((collection) => collection.scopeId === scopeId && collection.name === wanted);
}

const mostToldCollections = 100;
const mostToldItems = 40;
const mostToldSelected = 100;

/** What the library's agent is told of what the user looks at. */
export function materialLibraryWorkspaceContext(
  page: MaterialLibraryPage,
  selected: readonly MaterialLibraryItem[] = [],
): MaterialLibraryWorkspaceContext {
  const { query, kind, orientation, usage, favoriteOnly, sort, items, collections, nextCursor } = page;
  const scope = page.scopes.find(({ id }) => id === page.scopeId);
  const collection = collections.find(({ id }) => id === page.collectionId);
  const selectedIds = new Set(selected.map(({ versionId }) => versionId));
  const isUnselected = ({ versionId }: MaterialLibraryItem) => !selectedIds.has(versionId);
  return {
    type: 'material_library',
    ...(scope && {
      activeScope: { id: scope.id, kind: scope.kind, name: scope.kind === 'personal' ? 'Personal' : scope.name },
    }),
    ...(collection && {
      activeCollection: { id: collection.id, scopeId: collection.scopeId, name: collection.name },
    }),
    view: {
      ...(query && { query }),
      ...(kind && { kind }),
      ...(orientation && { orientation }),
      ...(usage && { usage }),
      ...(favoriteOnly && { favoriteOnly }),
      sort,
    },
    collections: collections
      .slice(0, mostToldCollections)
      .map(({ id, scopeId, name, memberCount, manageable, projectName }) => {
        return { id, scopeId, name, memberCount, manageable, projectName };
      }),
    ...(selected.length > 0 && { selectedItems: selected.slice(0, mostToldSelected).map(toldMaterial) }),
    ...(selected.length > mostToldSelected && { selectedCount: selected.length }),
    visibleItems: items.slice(0, mostToldItems).filter(isUnselected).map(toldMaterial),
    hasMore: nextCursor !== undefined || items.length > mostToldItems,
  };
}

function toldMaterial(item: MaterialLibraryItem): ToldMaterial {
  const { assetId, versionId, scopeId, name, fileName, kind, totalBytes, favorite, collectionIds, projectName } = item;
  return { assetId, versionId, scopeId, name, fileName, kind, totalBytes, favorite, collectionIds, projectName };
}

/** The material as a file of a card, which is what the viewer shows. */
export function materialItemToVevaviItem(item: MaterialLibraryItem): ArtifactItem {
  const { versionId, assetId, shape, name, kind, totalBytes, integrityStatus } = item;
  const { width, height, previewUrl, exportToken, downloadable } = item;
  return {
    id: versionId,
    name,
    kind,
    assetRef: { assetId, versionId, shape } as ArtifactItem['assetRef'],
    size: totalBytes,
    width,
    height,
    previewUrl,
    exportToken,
    downloadable,
    verificationStatus: integrityStatus === 'verified' ? 'verified' : 'unverified',
  };
}
