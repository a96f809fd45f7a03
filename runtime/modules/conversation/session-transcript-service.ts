/*
 * Decides where a conversation's transcript belongs and keeps the record of its digest and size,
 * without touching the file itself. `ensure` makes the record on first use, and the other methods
 * that take a session id run it before they read or change anything. `getStorage` also compares
 * the stored locator with one derived afresh from the identity, and `moveToProject` builds on that
 * check. Both updates read the record again, so callers get what the repository then holds.
 */
import { piTranscriptFormat, projectPackageVersion } from '../../../shared/compatibility/data-format-versions.js';
import { isSha256 } from '../../../shared/values/is-sha256.js';
import { projectSessionTranscriptRelativeLocator } from '../../project-folder/project-package.js';
import { localAccountKey } from '../../project-folder/storage-identities.js';
import { agentDataTranscriptLayoutVersion, transcriptLocator } from './session-storage.js';
import type { SessionTranscriptRepository } from './session-transcript-repository.js';
import type { SessionTranscriptRecord, SessionTranscriptStorage, SessionTranscripts } from './session-transcripts.js';

export interface SessionTranscriptDependencies {
  repository: SessionTranscriptRepository;
  now: () => string;
}

/** Knows where each conversation's transcript belongs and what was in it when it was last recorded. */
export class SessionTranscriptService implements SessionTranscripts {
  readonly #dependencies: SessionTranscriptDependencies;

  constructor(dependencies: SessionTranscriptDependencies) {
    this.#dependencies = dependencies;
  }

  ensure(sessionId: string): void {
    const { repository, now } = this.#dependencies;
    // An existing record is left as it is, even when the project has got a folder since; only
    // `moveToProject` changes its place.
    if (repository.get(sessionId)) return;
    const identity = repository.findIdentity(sessionId);
    if (!identity) throw new Error('Conversation does not exist');
    // The folder decides the scope, and the scope decides the account key, layout version and
    // locator together. Without a project root they are 'runtime', `localAccountKey` and
    // `agentDataTranscriptLayoutVersion`; with one they are 'project', 'project_package' and
    // `projectPackageVersion`.
    const storageScope = identity.projectRoot === undefined ? 'runtime' : 'project';
    repository.insertIfMissing({
      sessionId,
      accountKey: storageScope === 'project' ? 'project_package' : localAccountKey,
      storageScope,
      format: piTranscriptFormat,
      layoutVersion: storageScope === 'project' ? projectPackageVersion : agentDataTranscriptLayoutVersion,
      relativeLocator: transcriptLocator(storageScope, identity),
      timestamp: identity.createdAt || now(),
    });
  }

  get(sessionId: string): SessionTranscriptRecord {
    this.ensure(sessionId);
    const record = this.#dependencies.repository.get(sessionId);
    if (!record) throw new Error('Session transcript metadata does not exist');
    return record;
  }

  recordFile(sessionId: string, file: { contentHash: string; byteSize: number }): SessionTranscriptRecord {
    const { contentHash, byteSize } = file;
    // A size of 0 passes, while -1, 0.5 and NaN are refused. The check comes before `ensure`, so
    // bad input does not even create a record.
    if (!isSha256(contentHash) || !Number.isSafeInteger(byteSize) || byteSize < 0) {
      throw new Error('Session transcript file metadata is invalid');
    }
    this.ensure(sessionId);
    const { repository, now } = this.#dependencies;
    if (!repository.recordFile(sessionId, { contentHash, byteSize, timestamp: now() })) {
      throw new Error('Session transcript metadata update failed');
    }
    return this.get(sessionId);
  }

  moveToProject(sessionId: string, relativeLocator: string): SessionTranscriptRecord {
    const storage = this.getStorage(sessionId);
    // A record of scope 'runtime' can have a project root too, namely when the folder was bound
    // after the record was made. That is the case this move is for.
    if (storage.projectRoot === undefined) throw new Error('The current conversation has no bound Project directory');
    // The caller names the place it has used, and it must equal the one derived from the identity;
    // otherwise the record would point to another file.
    if (relativeLocator !== projectSessionTranscriptRelativeLocator(storage)) {
      throw new Error('Project conversation record does not match the current conversation');
    }
    const { repository, now } = this.#dependencies;
    const target = { layoutVersion: projectPackageVersion, relativeLocator, timestamp: now() };
    if (!repository.moveToProject(sessionId, target)) {
      throw new Error('Session transcript Project locator update failed');
    }
    return this.get(sessionId);
  }

  getStorage(sessionId: string): SessionTranscriptStorage {
    this.ensure(sessionId);
    const storage = this.#dependencies.repository.findStorage(sessionId);
    if (!storage) throw new Error('Conversation does not exist');
    // A changed row must not lead to another session's file, so the stored locator counts only if
    // it equals the derived one.
    if (storage.relativeLocator !== transcriptLocator(storage.storageScope, storage)) {
      throw new Error('Conversation record does not match the current conversation');
    }
    if (storage.storageScope === 'project' && storage.projectRoot === undefined) {
      throw new Error('Project conversation record is missing the Project directory');
    }
    return storage;
  }

  listSessionIds(): string[] {
    return this.#dependencies.repository.listSessionIds();
  }

  /**
   * Goes through `getStorage` for each session, so missing records are created on the way, and one
   * record that fails its checks makes the whole call throw.
   */
  listStorage(projectId?: string): SessionTranscriptStorage[] {
    return this.#dependencies.repository.listSessionIds(projectId).map((sessionId) => this.getStorage(sessionId));
  }
}
