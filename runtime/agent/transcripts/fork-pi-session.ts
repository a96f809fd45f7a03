import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { DomainError } from '../../kernel/domain-error.js';
import { resolvePiSessionTranscript } from '../../modules/conversation/session-storage.js';
import { replaceFile } from '../../project-folder/atomic-files.js';
import { findPiTranscript, type PiTranscriptContext } from './open-pi-transcript.js';

export interface ForkInput {
  sourceSessionId: string;
  title: string;
  modelId: string;
}

/** Writes what the model knows of the conversation to a new file, and gives its path. */
export function forkPiSession({ sourceSessionId }: ForkInput, context: PiTranscriptContext): string {
  const transcript = findPiTranscript(sourceSessionId, context);
  const leafId = transcript?.leafId();
  if (!transcript || leafId === undefined) {
    throw new DomainError(
      'conversation_without_messages',
      'Current conversation has no transcript available for branching',
    );
  }
  const path = transcript.writeBranchedCopy(leafId);
  if (path === undefined) throw new Error('PI did not create a forked Session file');
  return path;
}

/** Makes a conversation that goes on from here, for the model as well as for the user. Gives its id. */
export function createForkedPiSession(input: ForkInput, context: PiTranscriptContext): string {
  const { unitOfWork, sessionNavigation, sessionTranscripts } = context.services;
  const branchedCopy = forkPiSession(input, context);
  let transcriptPath: string | undefined;
  try {
    return unitOfWork.run(() => {
      const sessionId = sessionNavigation.forkSession({ ...input, sessionId: randomUUID() });
      // Its own record says where the new conversation will look for the file.
      const target = resolvePiSessionTranscript(sessionTranscripts, context.agentDataRoot, sessionId).transcriptPath;
      if (existsSync(target)) throw new Error('PI forked Session target file already exists');
      transcriptPath = target;
      // Not renamed: the project may lie on another disk than the conversation that it comes from.
      replaceFile(target, (path) => writeFileSync(path, readFileSync(branchedCopy), { flag: 'wx', flush: true }));
      return sessionId;
    });
  } catch (error) {
    if (transcriptPath !== undefined) rmSync(transcriptPath, { force: true });
    throw error;
  } finally {
    rmSync(branchedCopy, { force: true });
  }
}
