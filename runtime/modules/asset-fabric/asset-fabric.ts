import type { AssetRef, MaterialLibraryOptions } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';

/** One file, an ordered set of files, or files that each have a path. */
export type AssetShape = 'file' | 'files' | 'folder';

/** `verified`: the bytes were checked against their digest. `offline`: the file was missing when it was recorded. */
export type AssetIntegrity = 'verified' | 'unverified' | 'offline';

/** A library: the personal one, or that of a project. */
export interface AssetScope {
  id: string;
  tenantId: string;
  kind: 'personal' | 'project';
  name: string;
}

export interface AssetMemberInput {
  versionId: string;
  /** The path in a folder. Every member of one has it, and no other file. */
  logicalPath?: string;
  role?: string;
}

export interface AssetMember extends AssetMemberInput {
  ordinal: number;
}

export interface AssetIngestInput {
  /** A key that with the same input gives the same version again. */
  ingestKey: string;
  name: string;
  kind: MediaKind;
  shape: AssetShape;
  /** 0 when nobody knows. */
  totalBytes: number;
  integrityStatus: AssetIntegrity;
  contentDigest?: string;
  /** Absent: the library of the session's project. */
  scopeId?: string;
  assetId?: string;
  versionId?: string;
  versionNumber?: number;
  members?: readonly AssetMemberInput[];
  replica?: {
    runtimeLocator: string;
    connectorId?: string;
    replicaId?: string;
    state?: 'available' | 'offline';
    etag?: string;
  };
  /** Pages and models read it. */
  metadata?: Record<string, unknown>;
  /** How the library lists it. That says nothing of what it is, so the same input may come with other words. */
  listing?: {
    /** Instead of its name. */
    title?: string;
    /** Further words by which it is found. */
    description?: string;
  };
}

/** An asset as one library lists it, with the version that the library pins. */
export interface AssetSummary {
  assetId: string;
  versionId: string;
  shape: AssetShape;
  name: string;
  mediaKind: MediaKind;
  manifestDigest: string;
  totalBytes: number;
  itemCount: number;
  integrityStatus: AssetIntegrity;
  scopeId: string;
  contentDigest?: string;
  metadata?: Record<string, unknown>;
  createdAt: string;
  updatedAt: string;
  lastUsedAt?: string;
  favorite: boolean;
  collectionIds: string[];
  /** Further libraries that list the material. */
  otherScopeIds?: string[];
}

export interface AssetVersionDetail extends Omit<AssetSummary, 'updatedAt' | 'lastUsedAt' | 'otherScopeIds'> {
  versionNumber: number;
  members: AssetMember[];
}

export interface AssetSearchOptions extends MaterialLibraryOptions {
  /** Lists a version once, also when several libraries hold it: as that of the project where it can be. */
  once?: boolean;
}

export interface AssetCollectInput {
  /** An id that with the same input gives the first result again. */
  effectId: string;
  /** What `assetCollectInputHash` gives for the rest. */
  inputHash: string;
  sourceVersionIds: readonly string[];
  shape?: AssetShape;
  members?: readonly AssetMemberInput[];
  name?: string;
  folderId?: string;
}

export interface AssetCollectResult {
  scopeId: string;
  assetRef: AssetRef;
  folderId?: string;
}

/** What pages call a collection. */
export interface AssetFolder {
  id: string;
  scopeId: string;
  name: string;
  revision: number;
  memberCount: number;
}

/** Where the runtime reads the bytes of a version. */
export interface RuntimeReplica {
  assetRef: AssetRef;
  replicaId: string;
  connectorId: string;
  runtimeLocator: string;
  state: 'available' | 'offline';
  etag?: string;
  contentDigest?: string;
  totalBytes: number;
}

export interface AssetUseCheck {
  detail: AssetVersionDetail;
  gateId: string;
}

export interface ProjectableAssetCheck extends AssetUseCheck {
  verificationStatus: 'verified' | 'unverified';
}

/** Only the issued object is accepted back, once. */
export interface AssetProjectDeletionPlan {
  readonly projectId: string;
  readonly sessionIds: readonly string[];
  readonly projectScopeIds: readonly string[];
  readonly candidateAssetIds: readonly string[];
}

/**
 * The catalog of assets as other modules use it. Every operation judges by the grants of the session that it is called
 * for. Each joins a transaction of the caller; those that write several rows can undo their own writes in it.
 */
export interface AssetFabricGateway {
  /** Serves callers who roll back all when one of many writes fails, so that none has to undo itself. */
  writeTogether<T>(action: () => T): T;

  /** Gives the session's project its library, and its id. */
  ensureSessionProject(sessionId: string): string;
  ensurePersonalCatalog(sessionId: string): string;
  listScopes(sessionId: string): AssetScope[];
  canManageScope(sessionId: string, scopeId: string): boolean;

  ingestAsset(sessionId: string, input: AssetIngestInput): AssetRef;
  /** Binds another key to a version that exists. */
  recordIngestAlias(sessionId: string, ingestKey: string, assetRef: AssetRef): AssetRef;
  findOwnedFileVersionByDigest(input: {
    sessionId: string;
    scopeId: string;
    contentDigest: string;
    kind: MediaKind;
    totalBytes: number;
    /** Takes one that the user has removed from the library when no other is there. */
    orRemoved?: boolean;
  }): (AssetRef & { isRemoved?: true }) | undefined;
  /** Looks in every library that the session reads. */
  findFileVersionByDigest(sessionId: string, contentDigest: string): AssetRef | undefined;
  /** Searches find the asset by this name, too. */
  addSearchedName(scopeId: string, assetId: string, name: string): void;
  /** New members win; one without a value removes the stored one. */
  mergeVersionMetadata(
    sessionId: string,
    versionId: string,
    metadata: Record<string, unknown>,
  ): Record<string, unknown>;

  arrangeCatalogEntry(sessionId: string, entry: ArrangedCatalogEntry): void;
  removeCatalogEntry(
    sessionId: string,
    scopeId: string,
    assetId: string,
  ): { scopeId: string; assetId: string; versionId: string };
  restoreCatalogEntry(sessionId: string, scopeId: string, assetId: string): { scopeId: string; assetId: string };
  setCatalogFavorite(input: { sessionId: string; scopeId: string; assetId: string; favorite: boolean }): {
    scopeId: string;
    assetId: string;
    favorite: boolean;
  };
  /** Gives the time that it wrote. */
  markVersionUsed(sessionId: string, versionId: string): string;

  /** Gives the folder's id, that of the existing one for an equal name. */
  createCatalogFolder(sessionId: string, scopeId: string, name: string): string;
  addFolderMembers(sessionId: string, folderId: string, assetIds: readonly string[]): FolderMembers;
  removeFolderMembers(sessionId: string, folderId: string, assetIds: readonly string[]): FolderMembers;
  listFolders(sessionId: string, scopeId: string): AssetFolder[];

  collectToPersonalCatalog(sessionId: string, input: AssetCollectInput): AssetCollectResult;
  searchAssets(sessionId: string, options?: AssetSearchOptions): { items: AssetSummary[]; nextCursor?: number };
  /** Fails when no library of the session lists the asset. */
  getAsset(sessionId: string, assetId: string): AssetSummary;
  getVersion(sessionId: string, versionId: string): AssetVersionDetail;

  /** Gives the replica of the id, or without one the best, which may be offline: test its `state`. */
  resolveReplicaForRuntime(sessionId: string, versionId: string, replicaId?: string): RuntimeReplica;
  /** Finds the replicas of many versions at once, by their ids. Those that the session may not use are left out. */
  resolveReplicasForRuntime(sessionId: string, versionIds: readonly string[]): Map<string, RuntimeReplica>;
  /** The best first. Their files may be gone all the same. */
  listAvailableReplicas(sessionId: string, versionId: string): RuntimeReplica[];
  markReplicaOffline(sessionId: string, versionId: string, replicaId: string): void;
  /** Gives the id of the replica. */
  recordAvailableFileReplica(
    sessionId: string,
    versionId: string,
    replica: { connectorId: string; runtimeLocator: string },
  ): string;

  /** Gives the id of the gate. */
  recordArtifactVerificationGate(
    sessionId: string,
    versionId: string,
    source: { sourceVerificationId: string },
  ): string;
  /** Checks a version that is to be collected: the strictest of the three checks. */
  requireVerifiedVersionForUse(sessionId: string, versionId: string): AssetUseCheck;
  /** Checks a version that an agent or tool is to use. */
  requireProjectableVersionForUse(sessionId: string, versionId: string): ProjectableAssetCheck;
  /** Checks a version that the user is to place, who may take what nobody has verified. */
  requireMaterialLibraryVersionForProjection(sessionId: string, versionId: string): ProjectableAssetCheck;

  /** The role is `working` unless given. */
  addSessionReference(sessionId: string, versionId: string, role?: string): AssetRef;
  /** Call it before the project's own rows go. */
  prepareProjectDeletion(projectId: string, sessionIds: readonly string[]): AssetProjectDeletionPlan;
  /** Call it after the project's own rows went. */
  finalizeProjectDeletion(plan: AssetProjectDeletionPlan): void;
}

/** What a library says of a material. */
export interface ArrangedCatalogEntry {
  scopeId: string;
  assetId: string;
  versionId: string;
  title: string;
  description?: string;
  isFavorite?: boolean;
  /** When the user has taken it out of the library. */
  removedAt?: string;
  createdAt: string;
  updatedAt: string;
}

export interface FolderMembers {
  folderId: string;
  assetIds: string[];
}
