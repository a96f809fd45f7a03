import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { replaceFile } from '../../project-folder/atomic-files.js';
import type { SessionRepository } from './session-repository.js';
import { piSessionStorageLocation, reconcileSessionTranscriptFile, transcriptLocator } from './session-storage.js';
import type { SessionTranscriptStorage, SessionTranscripts } from './session-transcripts.js';

export interface ProjectTranscriptReconciliation {
  transcripts: SessionTranscripts;
  sessions: Pick<SessionRepository, 'hasLivePiRun'>;
  agentDataRoot: string;
  projectId: string;
}

/**
 * Makes the transcripts ready for the project's package, before each one is written: its readers refuse a file that is
 * not as recorded, and would miss one that lies elsewhere because the project got its folder late.
 */
export function reconcileProjectTranscripts(input: ProjectTranscriptReconciliation): void {
  const { transcripts, sessions, agentDataRoot, projectId } = input;
  for (const storage of transcripts.listStorage(projectId)) {
    if (storage.projectRoot === undefined) return;
    if (storage.storageScope === 'project') {
      removeFileBeforeMove(agentDataRoot, storage);
    } else {
      // An agent at work goes on writing where it began. The package after its run takes the transcript along.
      if (sessions.hasLivePiRun(storage.sessionId)) continue;
      moveToProject(transcripts, agentDataRoot, storage);
    }
    recordIfResized(transcripts, agentDataRoot, storage.sessionId);
  }
}

function moveToProject(
  transcripts: SessionTranscripts,
  agentDataRoot: string,
  storage: SessionTranscriptStorage,
): void {
  const relativeLocator = transcriptLocator('project', storage);
  const source = piSessionStorageLocation(agentDataRoot, storage).transcriptPath;
  const target = piSessionStorageLocation(agentDataRoot, { ...storage, storageScope: 'project', relativeLocator });
  if (existsSync(source)) {
    // Flushed, because the original goes soon.
    replaceFile(target.transcriptPath, (path) =>
      writeFileSync(path, readFileSync(source), { flag: 'wx', flush: true }),
    );
  }
  transcripts.moveToProject(storage.sessionId, relativeLocator);
}

/**
 * The original goes with a later package than the one that moved it. The caller may be in a transaction: rolled back,
 * the record names the old place again.
 */
function removeFileBeforeMove(
  agentDataRoot: string,
  { storageScope, relativeLocator, ...identity }: SessionTranscriptStorage,
): void {
  rmSync(piSessionStorageLocation(agentDataRoot, identity).transcriptPath, { force: true });
}

/** Each run records its transcript when it ends; one that a crash ended could not. */
function recordIfResized(transcripts: SessionTranscripts, agentDataRoot: string, sessionId: string): void {
  const { transcriptPath } = piSessionStorageLocation(agentDataRoot, transcripts.getStorage(sessionId));
  const byteSize = statSync(transcriptPath, { throwIfNoEntry: false })?.size;
  if (byteSize !== transcripts.get(sessionId).byteSize) {
    reconcileSessionTranscriptFile(transcripts, agentDataRoot, sessionId);
  }
}
