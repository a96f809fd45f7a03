import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { ArtifactVersionMetadata, ArtifactVersionRecord } from './artifact-version.js';

export interface NewArtifactVersion extends ArtifactVersionMetadata {
  itemId: string;
  sessionId: string;
  familyId: string;
  version: number;
  vevaviNodeId: string;
  contentHash?: string;
  /** Each once. */
  parentItemIds: readonly string[];
  itemJson: string;
  createdAt: string;
}

/** Every call runs in the transaction of the caller. */
export interface ArtifactVersionWriteRepository {
  exists(itemId: string): boolean;
  /** Looks among the versions of every session of the canvas. */
  findParentsInSessionVevavi(
    sessionId: string,
    parentItemIds: readonly string[],
  ): { itemId: string; familyId: string; version: number }[];
  /** Counts the versions of every session of the canvas. */
  nextFamilyVersion(sessionId: string, familyId: string): number;
  insert(version: NewArtifactVersion): void;
  /** The version is read from this file from now on. */
  readFrom(itemId: string, localPath: string): void;
  /** The file holds something else now, so these versions can no longer be read from it. */
  giveUpFile(itemIds: readonly string[], localPath: string): void;
  /** The versions that were read from these files are read from their new places. */
  followFiles(moves: readonly { source: string; target: string }[]): void;
}

/** A version as the delivery of a tool call compares it with what it is about to deliver. */
export interface ArtifactDeliveryProjectionRow {
  vevaviNodeId: string;
  item?: ArtifactItem;
  provider: string;
  externalExecutionId?: string;
  verificationId?: string;
  sourceNodeIdsJson?: string;
}

export interface ArtifactVersionReadRepository {
  get(itemId: string): ArtifactVersionRecord | undefined;
  /** Oldest first. */
  listByExternalExecution(sessionId: string, externalExecutionId: string): ArtifactVersionRecord[];
  listDeliveryProjection(sessionId: string, agentToolCallId: string): ArtifactDeliveryProjectionRow[];
}
