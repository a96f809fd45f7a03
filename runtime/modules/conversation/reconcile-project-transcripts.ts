import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '../../project-folder/atomic-files.js';
import { eraseWorkingFolder } from './erase-working-folder.js';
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
    const { sessionId, projectRoot } = storage;
    if (projectRoot === undefined) return;
    if (storage.storageScope === 'project') {
      removeOriginal(agentDataRoot, storage);
    } else {
      // An agent at work goes on writing where it began. The package after its run takes the transcript along.
      if (sessions.hasLivePiRun(sessionId)) continue;
      copyToProject(agentDataRoot, storage);
      transcripts.moveToProject(sessionId, transcriptLocator('project', storage));
    }
    const path = join(projectRoot, transcriptLocator('project', storage));
    const file = statSync(path, { throwIfNoEntry: false });
    const isErased = file?.isFile() && eraseWorkingFolder(path);
    // Each run records its transcript when it ends; one that a crash ended could not.
    if (isErased || (file && file.size !== transcripts.get(sessionId).byteSize)) {
      reconcileSessionTranscriptFile(transcripts, agentDataRoot, sessionId);
    }
  }
}

function copyToProject(agentDataRoot: string, storage: SessionTranscriptStorage): void {
  const original = originalPath(agentDataRoot, storage);
  if (!existsSync(original)) return;
  const target = piSessionStorageLocation(agentDataRoot, {
    ...storage,
    storageScope: 'project',
    relativeLocator: undefined,
  });
  // Flushed, because the original goes soon.
  replaceFile(target.transcriptPath, (path) => {
    writeFileSync(path, readFileSync(original), { flag: 'wx', flush: true });
  });
}

/**
 * Done with a later package than the one that copied it. The caller may be in a transaction: when that is rolled back,
 * the record names the old place again.
 */
function removeOriginal(agentDataRoot: string, storage: SessionTranscriptStorage): void {
  const original = originalPath(agentDataRoot, storage);
  if (existsSync(original)) rmSync(original);
}

function originalPath(agentDataRoot: string, storage: SessionTranscriptStorage): string {
  return join(agentDataRoot, transcriptLocator('runtime', storage));
}
