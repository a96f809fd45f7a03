import type { ArtifactItem } from '../../../shared/contracts/assets.js';

/** A version as the artifact library lists it. */
export interface ArtifactVersionRow {
  itemId: string;
  familyId: string;
  versionNumber: number;
  vevaviNodeId: string;
  provider: string;
  createdAt: string;
  itemJson?: string;
}

/** Versions are read for the whole canvas of the session: its conversations share one library. */
export interface ArtifactLibraryReadRepository {
  sessionExists(sessionId: string): boolean;
  findFamilyId(sessionId: string, itemId: string): string | undefined;
  /** Highest version first. */
  listFamilyVersions(sessionId: string, familyId: string): ArtifactVersionRow[];
  /** Newest first. */
  listSessionVersions(sessionId: string): ArtifactVersionRow[];
  /** The parents of each version in the order in which they were given. */
  listLineage(itemIds: readonly string[]): ArtifactParent[];
  /** The data of every card that is not in the trash. */
  listActiveVevaviNodeData(sessionId: string): string[];
}

export interface ArtifactParent {
  childItemId: string;
  parentItemId: string;
}

export interface MaterialLibraryRepository {
  /** Every card of the project's canvases that is not in the trash, the canvas that changed last first. */
  listProjectVevaviUsage(projectId: string): { vevaviId: string; title: string; dataJson: string }[];
  /** Who has made the item or, if it is a copy, that of which it is one. */
  findOriginalProvider(itemId: string): string | undefined;
  /** The names of the projects to which these libraries belong, by their ids. */
  findProjectNames(scopeIds: readonly string[]): Map<string, string>;
}

export interface RuntimeAssetAccessRepository {
  /** Looks among the versions of every session of the canvas. */
  findLocalAssetVersion(
    sessionId: string,
    itemId: string,
  ): { familyId: string; version: number; provider: string; contentHash?: string; itemJson?: string } | undefined;
  /** The item as a card shows it, or else a card in the trash. */
  findVevaviItem(vevaviId: string, itemId: string): ArtifactItem | undefined;
  /** Puts many small reads together: outside a transaction each opens its own, which takes longer than the reading. */
  readTogether<T>(read: () => T): T;
}
