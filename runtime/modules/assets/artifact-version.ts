import type { ArtifactItem } from '../../../shared/contracts/assets.js';
import type { MediaKind } from '../../../shared/contracts/foundation.js';

/** What is known of an item beyond itself when it is recorded. */
export interface ArtifactVersionMetadata {
  /** Who made it, such as `local.import`. */
  provider: string;
  agentToolCallId?: string;
  agentRunId?: string;
  parameters?: unknown;
  cost?: unknown;
  /** The id of a paid generation at its service. */
  externalExecutionId?: string;
  parentItemIds?: readonly string[];
  /** `derived_from`, which is the default, is a new state of the same content; `informed_by` a result made from it. */
  relation?: 'derived_from' | 'informed_by';
  /** Continues the family of its parent if there is exactly one. */
  inheritSingleParentVersion?: boolean;
  verificationId?: string;
  sourceNodeIds?: readonly string[];
  /** What it is to show, by which it is found again. */
  description?: string;
}

export interface ArtifactVersionRecord {
  itemId: string;
  sessionId: string;
  familyId: string;
  version: number;
  vevaviNodeId: string;
  agentToolCallId?: string;
  agentRunId?: string;
  provider: string;
  parameters?: unknown;
  cost?: unknown;
  externalExecutionId?: string;
  contentHash?: string;
  parentItemIds: string[];
  createdAt: string;
  /** Absent when the stored one cannot be read. */
  item?: ArtifactItem;
}

export interface ArtifactVersionRecording {
  sessionId: string;
  vevaviNodeId: string;
  item: ArtifactItem;
  /** True when the caller has just seen the file of the item. */
  isFileSeen?: boolean;
  metadata: ArtifactVersionMetadata;
}

export interface ProjectFileCandidateInput {
  cwdId: string;
  projectRelativePath: string;
  name?: string;
  kind?: MediaKind;
}
