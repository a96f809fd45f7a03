import type {
  VevaviEdge,
  VevaviHistoryEntry,
  VevaviNodeKind,
  VevaviView,
} from '../../../../shared/contracts/vevavi.js';

export type VevaviHistoryDirection = VevaviHistoryEntry['direction'];

export interface VevaviHistoryNode {
  id: string;
  kind: VevaviNodeKind;
  groupId?: string;
  x: number;
  y: number;
  width?: number;
  height?: number;
  filePath?: string;
  currentRevisionId?: string;
  trashedAt?: string;
  trashPath?: string;
  /** The node's data as stored: a snapshot copies it without reading it. */
  dataJson: string;
}

export interface VevaviHistorySnapshot {
  view: VevaviView;
  nodes: VevaviHistoryNode[];
  edges: VevaviEdge[];
  /**
   * The texts that the change beside this state has written into the files of cards: the revisions on its other side, by
   * node id. Undo and redo bring the text of this state back only from there, never over what somebody wrote later.
   */
  rewrittenTexts?: Readonly<Record<string, string>>;
}

export interface StoredVevaviHistoryEntry {
  /** Later entries of a stack have higher ones. */
  rowNumber: number;
  id: string;
  direction: VevaviHistoryDirection;
  reason: string;
  snapshotJson: string;
}

/** The two stacks of a canvas, and its rows as undo puts them back. Every call joins the caller's transaction. */
export interface VevaviHistoryRepository {
  captureSnapshot(vevaviId: string): Omit<VevaviHistorySnapshot, 'view'>;
  listRestoreNodeStates(
    vevaviId: string,
  ): Pick<VevaviHistoryNode, 'id' | 'dataJson' | 'filePath' | 'currentRevisionId' | 'trashedAt' | 'trashPath'>[];
  /** Makes these the rows of the canvas, except that nodes which are not among them stay. */
  restoreDocument(vevaviId: string, state: Pick<VevaviHistorySnapshot, 'nodes' | 'edges'>): void;
  clearRedo(vevaviId: string): void;
  insert(entry: {
    id: string;
    vevaviId: string;
    direction: VevaviHistoryDirection;
    reason: string;
    snapshotJson: string;
    nodeCount: number;
    edgeCount: number;
    createdAt: string;
  }): void;
  /** Keeps the newest `retain` entries; answers how many went. */
  prune(vevaviId: string, direction: VevaviHistoryDirection, retain: number): number;
  findLatest(vevaviId: string, direction: VevaviHistoryDirection): StoredVevaviHistoryEntry | undefined;
  findById(vevaviId: string, direction: VevaviHistoryDirection, entryId: string): StoredVevaviHistoryEntry | undefined;
  listFromRow(vevaviId: string, direction: VevaviHistoryDirection, lowestRowNumber: number): StoredVevaviHistoryEntry[];
  deleteById(entryId: string): boolean;
  deleteFromRow(vevaviId: string, direction: VevaviHistoryDirection, lowestRowNumber: number): number;
}

export interface VevaviHistoryReadRepository {
  list(vevaviId: string, limit?: number): VevaviHistoryEntry[];
}
