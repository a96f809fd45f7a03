import type { VevaviEdge, VevaviHistoryEntry } from '../../../../shared/contracts/vevavi.js';
import type { VevaviHistoryDifference, VevaviHistoryNode, VevaviRows } from '../domain/vevavi-history-difference.js';

export type VevaviHistoryDirection = VevaviHistoryEntry['direction'];

export type VevaviHistoryAuthor = 'user' | 'agent';

/** How earlier releases stored a step: with all rows of the other side. */
export interface VevaviHistorySnapshot {
  nodes: VevaviHistoryNode[];
  edges: VevaviEdge[];
  rewrittenTexts?: VevaviHistoryDifference['rewrittenTexts'];
}

export interface StoredVevaviHistoryEntry {
  /** Later entries of a stack have higher ones. */
  rowNumber: number;
  id: string;
  direction: VevaviHistoryDirection;
  reason: string;
  step: VevaviHistoryDifference | VevaviHistorySnapshot;
}

/** The two stacks of a canvas, and its rows as undo puts them back. Every call joins the caller's transaction. */
export interface VevaviHistoryRepository {
  /** Carries out a change, and answers what it has touched as that was before. */
  watch<T>(vevaviId: string, change: () => T): { result: T; difference: VevaviHistoryDifference };
  /** All rows unless ids are given. */
  readRows(vevaviId: string, touched?: { nodeIds: Iterable<string>; edgeIds: Iterable<string> }): VevaviRows;
  /** Writes those rows of `next` that `present` has otherwise or not at all, and deletes relations that only it has. */
  writeRows(vevaviId: string, present: VevaviRows, next: VevaviRows): void;
  clearRedo(vevaviId: string): void;
  insert(entry: {
    id: string;
    vevaviId: string;
    direction: VevaviHistoryDirection;
    reason: string;
    step: VevaviHistoryDifference;
    createdAt: string;
  }): void;
  replaceStep(entryId: string, step: VevaviHistoryDifference): void;
  /** Keeps the newest `retain` entries of one author, whose ids begin with the prefix if it is the agent. */
  prune(
    vevaviId: string,
    direction: VevaviHistoryDirection,
    kept: { author: VevaviHistoryAuthor; idPrefix: string; retain: number },
  ): void;
  findLatest(vevaviId: string, direction: VevaviHistoryDirection): StoredVevaviHistoryEntry | undefined;
  findById(vevaviId: string, direction: VevaviHistoryDirection, entryId: string): StoredVevaviHistoryEntry | undefined;
  listFromRow(vevaviId: string, direction: VevaviHistoryDirection, lowestRowNumber: number): StoredVevaviHistoryEntry[];
  deleteById(entryId: string): boolean;
}

export interface VevaviHistoryReadRepository {
  list(vevaviId: string, limit?: number): VevaviHistoryEntry[];
}
