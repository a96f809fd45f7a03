import { mkdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { FetchFunction } from '../../infrastructure/network/network-functions.js';
import { stableExecutionKey } from './artifact-keys.js';
import type { ArtifactManifest, ArtifactManifestLifecycle } from './artifact-manifest.js';
import { deletePublishedFiles, holdsPublishedFiles, readPersistedManifest } from './artifact-publication.js';
import {
  type ArtifactExecutionOptions,
  type ArtifactExecutionResult,
  ArtifactWriteSession,
} from './artifact-write-session.js';
import { openStagingFolder, reconcileStagingFolders, type StagingReconciliation } from './staging-folders.js';

const DEFAULT_MAX_ARTIFACT_BYTES = 50 * 1024 ** 2;
const DEFAULT_MAX_EXECUTION_BYTES = 250 * 1024 ** 2;

export interface ArtifactWriterOptions {
  artifactRoot: string;
  /** 50 MiB unless given. */
  maxArtifactBytes?: number;
  /** The limit of all files of one execution together; 250 MiB unless given. */
  maxExecutionBytes?: number;
  manifestLifecycle?: ArtifactManifestLifecycle;
  /** Set when nobody uses yet what an earlier run may have left: then another content replaces it, and is no error. */
  replacesEarlierFiles?: boolean;
  /** Serves downloads that bring no function of their own. */
  fetchImpl?: FetchFunction;
}

/**
 * Puts what was made or fetched into the store of artifacts. The files of one execution appear there together when all of
 * them are complete, and none of them ever changes.
 */
export class ArtifactWriter {
  readonly #options: Required<Pick<ArtifactWriterOptions, 'artifactRoot' | 'maxArtifactBytes' | 'maxExecutionBytes'>> &
    ArtifactWriterOptions;

  constructor(options: ArtifactWriterOptions) {
    const { maxArtifactBytes = DEFAULT_MAX_ARTIFACT_BYTES, maxExecutionBytes = DEFAULT_MAX_EXECUTION_BYTES } = options;
    if (maxExecutionBytes < maxArtifactBytes) {
      throw new Error('maxExecutionBytes must not be smaller than maxArtifactBytes');
    }
    this.#options = { ...options, artifactRoot: resolve(options.artifactRoot), maxArtifactBytes, maxExecutionBytes };
  }

  async beginExecution({ executionId, signal }: ArtifactExecutionOptions): Promise<ArtifactWriteSession> {
    signal?.throwIfAborted();
    const executionKey = stableExecutionKey(executionId);
    const { artifactRoot } = this.#options;
    await mkdir(artifactRoot, { recursive: true });
    const stagingFolder = await openStagingFolder(artifactRoot, executionKey);
    return new ArtifactWriteSession({ ...this.#options, executionId, executionKey, stagingFolder, signal });
  }

  /** Publishes what the operation has written, or nothing when it fails. */
  async execute<T>(
    options: ArtifactExecutionOptions,
    operation: (session: ArtifactWriteSession) => Promise<T>,
  ): Promise<ArtifactExecutionResult<T>> {
    const session = await this.beginExecution(options);
    try {
      return await session.finalize(await operation(session));
    } catch (error) {
      await session.abort(error);
      throw error;
    }
  }

  /** What an earlier run of the execution has published, if it has. */
  async readPersistedManifest(executionId: string): Promise<ArtifactManifest | undefined> {
    return readPersistedManifest(this.#options.artifactRoot, stableExecutionKey(executionId));
  }

  /** Whether all files of an earlier run are there and sound. */
  holdsFiles(manifest: ArtifactManifest): Promise<boolean> {
    return holdsPublishedFiles(this.#options.artifactRoot, manifest);
  }

  resolveKey(relativeKey: string): string {
    return join(this.#options.artifactRoot, relativeKey);
  }

  /** Deletes the files of an execution, and nothing else. Only for one that nobody can use any more. */
  async quarantineManifest(manifest: ArtifactManifest): Promise<void> {
    await deletePublishedFiles(this.#options.artifactRoot, manifest);
  }

  /** Clears away what executions left half written when their process ended. */
  async reconcileStaging(options?: { maxAgeMs?: number; nowMs?: number }): Promise<StagingReconciliation> {
    await mkdir(this.#options.artifactRoot, { recursive: true });
    return reconcileStagingFolders(this.#options.artifactRoot, options);
  }
}
