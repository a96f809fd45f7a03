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
  id: string;
  /** Orders the stack, and the row number entries of the same time. */
  createdAt: string;
  rowNumber: number;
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
    /** Set where it belongs below the entries that came after this time. Otherwise it is the newest. */
    isEarlier?: boolean;
  }): void;
  replaceStep(entryId: string, step: VevaviHistoryDifference): void;
  /** The ids of all entries, the newest first. */
  listIds(vevaviId: string, direction: VevaviHistoryDirection): string[];
  findLatest(vevaviId: string, direction: VevaviHistoryDirection): StoredVevaviHistoryEntry | undefined;
  findById(vevaviId: string, direction: VevaviHistoryDirection, entryId: string): StoredVevaviHistoryEntry | undefined;
  /** The changes in the order in which they were made: those after a time, from one entry on, or all of them. */
  listFrom(
    vevaviId: string,
    direction: VevaviHistoryDirection,
    start?: Pick<StoredVevaviHistoryEntry, 'createdAt'> & Partial<Pick<StoredVevaviHistoryEntry, 'rowNumber'>>,
  ): StoredVevaviHistoryEntry[];
  deleteById(entryId: string): boolean;
}

export interface VevaviHistoryReadRepository {
  list(vevaviId: string, limit?: number): VevaviHistoryEntry[];
}
