import type { NodeRevision } from '../../../../shared/contracts/vevavi.js';
import type { ProjectWorkspace, VevaviWorkspace } from '../../workspace/project-workspace.js';

/**
 * What one change does to the files of cards, until it is clear what becomes of its rows. It belongs to whoever began the
 * change.
 */
export interface VevaviFileJournal {
  /** The newest last. */
  entries: VevaviFileJournalEntry[];
  /** The file that tells the next start what was under way, open as long as the change. */
  notes?: { path: string; descriptor: number };
  /** Looked up once for a change, like all that follows: thousands of cards may get a file in it. */
  workspace?: VevaviWorkspace;
  project?: ProjectWorkspace;
  /** The folder of all copies of earlier content. */
  revisionsRoot?: string;
  /** The files that the cards had when the first new one got its name. Later ones are seen in the folder. In lower case. */
  cardFileNames?: ReadonlySet<string>;
  /** How many names were found taken, by the first name. */
  takenNames?: Map<string, number>;
}

/** One file that was written. */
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
  fileJournal: VevaviFileJournal;
}
