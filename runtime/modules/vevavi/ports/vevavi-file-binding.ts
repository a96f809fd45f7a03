import type { NodeRevision } from '../../../../shared/contracts/vevavi.js';

/**
 * One file written for a change that may still be undone. A journal is an array of these, newest last; it belongs to
 * whoever began the change.
 */
export interface VevaviFileJournalEntry {
  target: string;
  /** Where the file that stood at `target` waits. Absent: there was none. */
  backup?: string;
  /** When that file was written last, before its content was kept. */
  backupMtimeMs?: number;
}

export interface VevaviFileBindingInput {
  origin: NodeRevision['origin'];
  recipe?: Record<string, unknown>;
  sourceNodeIds?: readonly string[];
  agentRunId?: string;
  fileJournal?: VevaviFileJournalEntry[];
  persist?: boolean;
}
