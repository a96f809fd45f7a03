import { mkdirSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import { projectSessionTranscriptRelativeLocator } from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import { requireProjectFolder } from '../../project-folder/require-project-folder.js';
import {
  localAccountKey,
  type SessionStorageIdentity,
  storageIdentitySegment,
} from '../../project-folder/storage-identities.js';
import type { SessionTranscriptRecord, SessionTranscripts, TranscriptStorageScope } from './session-transcripts.js';

export const piTranscriptFileName = 'transcript.jsonl';
/** How transcripts are laid out below the agent data folder. */
export const agentDataTranscriptLayoutVersion = 3;

export interface SessionTranscriptLocation {
  /** The path below its root, with `/` between the segments on every system. */
  relativeLocator: string;
  directory: string;
  transcriptPath: string;
}

/** A conversation that need not exist yet: a fork puts its file in place first. */
export interface TranscriptOwner extends SessionStorageIdentity {
  storageScope?: TranscriptStorageScope;
  projectRoot?: string;
  relativeLocator?: string;
}

/** Where the transcript lies below the agent data folder. */
export function piSessionTranscriptRelativeLocator(identity: SessionStorageIdentity): string {
  const [project, vevavi, session] = [identity.projectId, identity.vevaviId, identity.sessionId].map(
    storageIdentitySegment,
  );
  const folder =
    identity.scope === 'node'
      ? `node-sessions/${storageIdentitySegment(identity.boundNodeId ?? 'unbound')}`
      : 'sessions';
  const canvas = `accounts/${localAccountKey}/projects/${project}/canvases/${vevavi}`;
  return `${canvas}/${folder}/${session}/${piTranscriptFileName}`;
}

/** The one place that a conversation's transcript can have in each storage. */
export function transcriptLocator(storageScope: TranscriptStorageScope, identity: SessionStorageIdentity): string {
  return storageScope === 'project'
    ? projectSessionTranscriptRelativeLocator(identity)
    : piSessionTranscriptRelativeLocator(identity);
}

/** Creates nothing on disk. */
export function piSessionStorageLocation(agentDataRoot: string, record: TranscriptOwner): SessionTranscriptLocation {
  const { storageScope = 'runtime', projectRoot } = record;
  const expected = transcriptLocator(storageScope, record);
  const { relativeLocator = expected } = record;
  if (relativeLocator !== expected) {
    throw new Error('PI Session transcript locator does not match the Session identity');
  }
  const transcriptPath =
    storageScope === 'project'
      ? pathInProject(projectRoot, relativeLocator)
      : join(resolve(agentDataRoot), ...relativeLocator.split('/'));
  return { relativeLocator, directory: dirname(transcriptPath), transcriptPath };
}

function pathInProject(projectRoot: string | undefined, relativeLocator: string): string {
  if (projectRoot === undefined) throw new Error('PI Session Project transcript is missing the Project root');
  return resolveProjectPath(projectRoot, relativeLocator);
}

export function resolvePiSessionTranscript(
  transcripts: SessionTranscripts,
  agentDataRoot: string,
  sessionId: string,
): SessionTranscriptLocation {
  return piSessionStorageLocation(agentDataRoot, transcripts.getStorage(sessionId));
}

/**
 * Prepares the transcript for whoever is about to write. Fails while the folder of the project is away: made anew, it
 * would hide the transcript as soon as the drive is back.
 */
export function prepareSessionTranscript(
  transcripts: SessionTranscripts,
  agentDataRoot: string,
  sessionId: string,
): SessionTranscriptLocation {
  const storage = transcripts.getStorage(sessionId);
  const { projectId, projectRoot } = storage;
  if (projectRoot !== undefined) requireProjectFolder({ projectId, projectRoot });
  const location = piSessionStorageLocation(agentDataRoot, storage);
  mkdirSync(location.directory, { recursive: true });
  return location;
}

/** Records what the transcript holds now. A conversation in which no agent has run has no file, which is fine. */
export function reconcileSessionTranscriptFile(
  transcripts: SessionTranscripts,
  agentDataRoot: string,
  sessionId: string,
): SessionTranscriptRecord {
  const { transcriptPath } = resolvePiSessionTranscript(transcripts, agentDataRoot, sessionId);
  const status = statSync(transcriptPath, { throwIfNoEntry: false });
  if (!status) return transcripts.get(sessionId);
  if (!status.isFile()) throw new Error(`PI Session ${sessionId} transcript is not a regular file`);
  return transcripts.recordFile(sessionId, fileContentIdentity(transcriptPath));
}
