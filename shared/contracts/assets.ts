/*
 * Gives the shapes for imported files, for the versions of made items and for the material
 * library. A family summary stands in a page of families, and its detail adds the versions, each
 * of which may carry the whole item. The library is asked with options, and its page repeats the
 * filters beside the scopes, collections and items. `libraryChoices` is the only value here that
 * exists at run time; the option types are drawn from it, so list and types cannot drift apart.
 */
import type { MediaKind } from './foundation.js';

export interface LocalAssetImport {
  id: string;
  name: string;
  kind: MediaKind;
  localPath: string;
  size: number;
  width?: number;
  height?: number;
  contentHash: string;
}

export interface AssetAccessDescriptor {
  sessionId: string;
  itemId: string;
  assetRef: AssetRef;
  replicaId: string;
  connectorId: string;
  runtimeLocator: string;
  name: string;
  kind: MediaKind;
  totalBytes: number;
  contentHash: string;
}

export interface ArtifactFamilyPage {
  cursor: number;
  limit: number;
  totalFamilies: number;
  nextCursor?: number;
  query?: string;
  kind?: MediaKind;
  location?: string;
  families: ArtifactFamilySummary[];
}

export interface ArtifactFamilySummary {
  familyId: string;
  latestItemId: string;
  latestVersion: number;
  latestProvider: string;
  versionCount: number;
  restorableVersionCount: number;
  onVevavi: boolean;
  vevaviItemIds: string[];
  createdAt: string;
  updatedAt: string;
  previewItem?: ArtifactItem;
}

export interface ArtifactFamilyDetail {
  family: ArtifactFamilySummary;
  versions: {
    itemId: string;
    familyId: string;
    version: number;
    vevaviNodeId: string;
    provider: string;
    parentItemIds: string[];
    createdAt: string;
    restorable: boolean;
    /**
     * May be missing although `itemId` is required, so a version can be named without its item at
     * hand.
     */
    item?: ArtifactItem;
  }[];
}

/** What the material library can be narrowed to, and how it is ordered. */
export const libraryChoices = {
  orientation: ['landscape', 'portrait', 'square'],
  usage: ['used', 'unused'],
  sort: ['recent', 'last_used', 'name', 'size'],
} as const;
/**
 * Turns each list into an optional union of its entries: `usage` becomes 'used' | 'unused'. This
 * rests on `as const` above; without it the entries would widen to plain strings.
 */
type LibraryChoices = { [Name in keyof typeof libraryChoices]?: (typeof libraryChoices)[Name][number] };

/**
 * Every member is optional, so an empty object is a valid request.
 */
export interface MaterialLibraryOptions extends LibraryChoices {
  scopeId?: string;
  query?: string;
  cursor?: number;
  limit?: number;
  kind?: MediaKind;
  favoriteOnly?: boolean;
  collectionId?: string;
}

export interface MaterialLibraryPage {
  sessionId: string;
  scopes: MaterialLibraryScope[];
  scopeId?: string;
  query?: string;
  kind?: MediaKind;
  orientation?: MaterialLibraryOptions['orientation'];
  usage?: MaterialLibraryOptions['usage'];
  /**
   * Either true or absent, while the options also allow false. A false from the request has to be
   * left out here, not copied.
   */
  favoriteOnly?: true;
  collectionId?: string;
  /**
   * Required here though optional in the request, so whoever builds the page has to settle on an
   * order when none was asked for.
   */
  sort: NonNullable<MaterialLibraryOptions['sort']>;
  cursor: number;
  limit: number;
  nextCursor?: number;
  collections: MaterialLibraryCollection[];
  items: MaterialLibraryItem[];
}

export interface MaterialLibraryScope {
  id: string;
  kind: 'personal' | 'project';
  name: string;
  manageable: boolean;
}

/**
 * The workspace context for the agent picks its members from here by name. A new member does not
 * reach it until it is named there as well.
 */
export interface MaterialLibraryCollection {
  id: string;
  scopeId: string;
  name: string;
  memberCount: number;
  manageable: boolean;
  /** Where it belongs to another project. */
  projectName?: string;
}

export interface MaterialLibraryItem {
  assetId: string;
  versionId: string;
  shape: string;
  name: string;
  fileName: string;
  kind: MediaKind;
  totalBytes: number;
  itemCount: number;
  integrityStatus: 'verified' | 'unverified' | 'offline';
  scopeId: string;
  /** Where it comes from another project. */
  projectName?: string;
  deletable: boolean;
  width?: number;
  height?: number;
  /** A picture that was cut short. */
  isDamaged?: true;
  createdAt: string;
  updatedAt: string;
  lastUsedAt?: string;
  favorite: boolean;
  collectionIds: string[];
  /** Further libraries that list the material. */
  otherScopeIds?: string[];
  sourceLabel: string;
  usedByVevavies: { vevaviId: string; title: string }[];
  previewUrl?: string;
  exportToken?: string;
  downloadable?: true;
}

/**
 * A `MaterialLibraryItem` has these three members too, so it fits wherever a reference is
 * expected.
 */
export interface AssetRef {
  assetId: string;
  versionId: string;
  shape: string;
}

export interface ArtifactItem {
  id: string;
  name: string;
  kind: MediaKind;
  size?: number;
  width?: number;
  height?: number;
  contentHash?: string;
  assetRef?: AssetRef;
  version?: number;
  versionFamilyId?: string;
  parentItemIds?: string[];
  parentItemCount?: number;
  verificationStatus?: 'verified' | 'unverified';
  /** A picture that was cut short, of which browsers show what there is. */
  isDamaged?: true;
  /** A picture in a format that others use for still ones. */
  isMoving?: true;
  localPath?: string;
  projectFile?: { cwdId: string; projectRelativePath: string };
  previewUrl?: string;
  previewText?: string;
  exportToken?: string;
  downloadable?: true;
  /**
   * These entries can hold items again, which can have a history of their own. The type sets no
   * end to this, so code that walks it needs its own.
   */
  versionHistory?: ArtifactFamilyDetail['versions'];
}

/**
 * Names the entry type that is written inline in the family detail, so that it follows changes
 * there.
 */
export type ArtifactVersionEntry = ArtifactFamilyDetail['versions'][number];

/**
 * Has the same members as `projectFile` of an artifact item, so either fits in the other's place.
 */
export interface ProjectFileLocation {
  cwdId: string;
  projectRelativePath: string;
}
