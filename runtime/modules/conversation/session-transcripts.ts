import type { piTranscriptFormat } from '../../../shared/compatibility/data-format-versions.js';
import type { localAccountKey, SessionStorageIdentity } from '../../project-folder/storage-identities.js';

/** `runtime`: below the agent data folder. `project`: in the project's own folder, so that it travels with it. */
export type TranscriptStorageScope = 'runtime' | 'project';

/** What is known of a conversation's transcript, which holds all that was said between agent and model. */
export interface SessionTranscriptRecord {
  sessionId: string;
  accountKey: typeof localAccountKey | 'project_package';
  storageScope: TranscriptStorageScope;
  format: typeof piTranscriptFormat;
  layoutVersion: number;
  relativeLocator: string;
  /** The digest and size of the file when it was last recorded; both are absent before that. */
  contentHash?: string;
  byteSize?: number;
  /** Counts the recorded contents. */
  revision: number;
  createdAt: string;
  updatedAt: string;
}

/** Where a conversation's transcript belongs. */
export interface SessionTranscriptStorage extends SessionStorageIdentity {
  storageScope: TranscriptStorageScope;
  /** The project's folder, also when the transcript is kept elsewhere. */
  projectRoot?: string;
  relativeLocator: string;
}

export interface SessionTranscripts {
  /** Chooses the place of a new conversation's transcript; later calls change nothing. */
  ensure(sessionId: string): void;
  get(sessionId: string): SessionTranscriptRecord;
  recordFile(sessionId: string, file: { contentHash: string; byteSize: number }): SessionTranscriptRecord;
  /** Changes the record alone; the file is the caller's. */
  moveToProject(sessionId: string, relativeLocator: string): SessionTranscriptRecord;
  getStorage(sessionId: string): SessionTranscriptStorage;
  /** All conversations, also after years: their storage would have to be looked up one by one. */
  listSessionIds(): string[];
  /** The storage of the transcripts of one project, or of all; the oldest conversation first. */
  listStorage(projectId?: string): SessionTranscriptStorage[];
}
