import type { NodeRevision } from '../../../../shared/contracts/vevavi.js';

export interface NodeRevisionRecordInput {
  id?: string;
  origin: NodeRevision['origin'];
  availability: NodeRevision['availability'];
  contentKind?: string;
  contentHash?: string;
  byteSize?: number;
  locator?: string;
  artifactItemId?: string;
  recipe?: Record<string, unknown>;
  /** The current revisions of these nodes become the sources of the new one. */
  sourceNodeIds?: readonly string[];
  agentRunId?: string;
}

/** What the file behind a card has been. Every call joins the caller's transaction. */
export interface NodeRevisionRepository {
  /** The recorded revision becomes the node's current one. */
  record(vevaviId: string, nodeId: string, input: NodeRevisionRecordInput): NodeRevision;
  find(nodeId: string, revisionId: string): NodeRevision | undefined;
  markWorkspaceRevisionMetadataOnly(revisionId: string): void;
  preserveWorkspaceRevisionAsManaged(input: {
    revisionId: string;
    locator: string;
    contentHash: string;
    byteSize: number;
  }): void;
  attachArtifactItem(revisionId: string, artifactItemId: string): void;
  restoreWorkspaceLocator(revisionId: string, locator: string): void;
}
