/*
 * Sets out the storage operations that the transcript service builds on: the lookups answer
 * undefined when nothing is found, and both updates answer with a boolean.
 */
import type { SessionStorageIdentity } from '../../project-folder/storage-identities.js';
import type { SessionTranscriptRecord, SessionTranscriptStorage } from './session-transcripts.js';

/** The rows behind `SessionTranscripts`. Every operation joins the caller's transaction. */
export interface SessionTranscriptRepository {
  findIdentity(sessionId: string): (SessionStorageIdentity & { createdAt: string; projectRoot?: string }) | undefined;
  /**
   * Gives nothing back, so a caller who needs the row reads it afterwards with `get`.
   */
  insertIfMissing(
    record: Pick<
      SessionTranscriptRecord,
      'sessionId' | 'accountKey' | 'storageScope' | 'format' | 'layoutVersion' | 'relativeLocator'
    > & { timestamp: string },
  ): void;
  get(sessionId: string): SessionTranscriptRecord | undefined;
  /**
   * On false the service throws, here as for `moveToProject`.
   */
  recordFile(sessionId: string, file: { contentHash: string; byteSize: number; timestamp: string }): boolean;
  moveToProject(
    sessionId: string,
    target: { layoutVersion: number; relativeLocator: string; timestamp: string },
  ): boolean;
  findStorage(sessionId: string): SessionTranscriptStorage | undefined;
  listSessionIds(projectId?: string): string[];
}
