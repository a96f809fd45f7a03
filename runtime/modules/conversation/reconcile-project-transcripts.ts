import {
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { join } from 'node:path';
import { transcriptLines } from '../../../packages/agent-loop/index.js';
import { hideTokens } from '../../kernel/hide-tokens.js';
import { copyFileAtomic, fileContentIdentity, replaceFile } from '../../project-folder/atomic-files.js';
import { projectSessionsDirectory } from '../../project-folder/project-package.js';
import type { SessionRepository } from './session-repository.js';
import { piSessionStorageLocation, reconcileSessionTranscriptFile, transcriptLocator } from './session-storage.js';
import type { SessionTranscriptRecord, SessionTranscriptStorage, SessionTranscripts } from './session-transcripts.js';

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
    if (!existsSync(path)) bringBack(path, projectRoot, transcripts.get(sessionId));
    const file = statSync(path, { throwIfNoEntry: false });
    // Whoever shares the folder may have put a pipe there, which must not keep the package from being written.
    if (!file?.isFile()) continue;
    const isErased = eraseWorkingFolder(path);
    // Each run records its transcript when it ends; one that a crash ended could not.
    const isBehind = file.size !== transcripts.get(sessionId).byteSize;
    if (isBehind && !sessions.hasLivePiRun(sessionId)) hideTranscriptTokens(path);
    if (isErased || isBehind) {
      reconcileSessionTranscriptFile(transcripts, agentDataRoot, sessionId);
    }
  }
}

/**
 * Others who have the project, too, may know the conversation by another id. Once their folder lies in the place of ours,
 * its transcript is there under that.
 */
function bringBack(path: string, projectRoot: string, { contentHash, byteSize }: SessionTranscriptRecord): void {
  const folder = join(projectRoot, projectSessionsDirectory);
  if (contentHash === undefined || !existsSync(folder)) return;
  const found = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .find((file) => statSync(file).size === byteSize && fileContentIdentity(file).contentHash === contentHash);
  if (found !== undefined) copyFileAtomic(found, path);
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

/** Longer than a first line with the longest path. */
const headerBytes = 8 * 1024;
/** The text has one character for each byte, and no byte of a longer character looks like a quotation mark. */
const workingFolder = /^\{"type":"session"[^\n]*?(,"cwd":"(?:[^"\\\n]|\\.)*")/;

/**
 * Earlier versions wrote into the first line of a transcript where the project folder lay, and so, mostly, the name of
 * the user. Blanks are valid there, and every later byte keeps its place while an agent may be writing. False when there
 * was nothing to erase.
 */
function eraseWorkingFolder(transcriptPath: string): boolean {
  const file = openSync(transcriptPath, 'r+');
  try {
    const start = Buffer.alloc(headerBytes);
    const length = readSync(file, start, 0, headerBytes, 0);
    const [found, member] = workingFolder.exec(start.toString('latin1', 0, length)) ?? [];
    if (found === undefined || member === undefined) return false;
    writeSync(file, ' '.repeat(member.length), found.length - member.length);
    return true;
  } finally {
    closeSync(file);
  }
}

/**
 * Takes out of a transcript the tokens that tools have printed, because users pass on the folder in which it lies. Call it once
 * the task has ended: until then the agent may need them. Here, too, every other byte keeps its place.
 */
export function hideTranscriptTokens(transcriptPath: string): void {
  const file = openSync(transcriptPath, 'r+');
  try {
    let start = 0;
    for (const { text, end } of transcriptLines(file)) {
      if (hideTokens(text) !== text) hideInLine(file, start, end);
      start = end;
    }
  } finally {
    closeSync(file);
  }
}

function hideInLine(file: number, start: number, end: number): void {
  const line = Buffer.alloc(end - start);
  readSync(file, line, 0, line.length, start);
  // The text has one character for each byte, and so is as long again.
  writeSync(file, Buffer.from(hideTokens(line.toString('latin1')), 'latin1'), 0, line.length, start);
}
