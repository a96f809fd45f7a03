import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { rememberSha256 } from '../../../platform/known-content.js';
import type { FetchFunction } from '../../infrastructure/network/network-functions.js';
import { artifactObjectKey, safeExtension, stableArtifactIdentity } from './artifact-keys.js';
import {
  ARTIFACT_MANIFEST_SCHEMA,
  type ArtifactManifest,
  type ArtifactManifestItem,
  type ArtifactManifestLifecycle,
} from './artifact-manifest.js';
import { finalizeFile, persistManifest } from './artifact-publication.js';
import { ArtifactLimitError, ArtifactWriterError } from './artifact-writer-error.js';
import { openDownload } from './download-artifact.js';
import { writeDurableFile } from './durable-file.js';
import { normalizeArtifactReachabilityManifest } from './normalize-artifact-reachability-manifest.js';
import { closeStagingFolder } from './staging-folders.js';

export interface ArtifactExecutionOptions {
  /** The id of the execution: the same one gives the same files again. */
  executionId: string;
  signal?: AbortSignal;
}

export interface ArtifactWriteInput {
  /** The place of the file in its execution, from 0. By the end there are no gaps. */
  ordinal: number;
  extension?: string;
  mediaType?: string;
  maxBytes?: number;
}

export interface ArtifactExecutionResult<T> {
  value: T;
  manifest: ArtifactManifest;
  manifestKey: string;
  /** The files in the order of their ordinals. `reused`: an earlier run had published the same bytes. */
  files: (ArtifactManifestItem & { absolutePath: string; reused: boolean })[];
}

export interface ArtifactWriteSessionOptions extends ArtifactExecutionOptions {
  artifactRoot: string;
  executionKey: string;
  stagingFolder: string;
  maxArtifactBytes: number;
  maxExecutionBytes: number;
  manifestLifecycle?: ArtifactManifestLifecycle;
  replacesEarlierFiles?: boolean;
  fetchImpl?: FetchFunction;
}

interface StagedArtifact extends ArtifactManifestItem {
  stagingPath: string;
}

/** One execution that writes its files one after another, and publishes all of them or none. */
export class ArtifactWriteSession {
  readonly #options: ArtifactWriteSessionOptions;
  readonly #abortion = new AbortController();
  readonly #staged = new Map<number, StagedArtifact>();
  /** Every write that was asked for. Never fails itself. */
  #writes: Promise<unknown> = Promise.resolve();
  #publication?: Promise<unknown>;
  #closing?: Promise<void>;
  #isOpen = true;
  #executionBytes = 0;

  constructor(options: ArtifactWriteSessionOptions) {
    this.#options = options;
    const { signal } = options;
    if (signal?.aborted) this.#cancel(signal.reason);
    else signal?.addEventListener('abort', this.#onCallerAborts, { once: true });
  }

  readonly #onCallerAborts = () => this.#cancel(this.#options.signal?.reason);

  /** Stops what the caller does on the way. Fires when the execution is cancelled or one of its writes has failed. */
  get signal(): AbortSignal {
    return this.#abortion.signal;
  }

  writeBytes({ bytes, ...input }: ArtifactWriteInput & { bytes: Uint8Array }): Promise<ArtifactManifestItem> {
    return this.writeStream({ ...input, stream: [bytes] });
  }

  writeStream({
    stream,
    ...input
  }: ArtifactWriteInput & {
    stream: AsyncIterable<Uint8Array> | Iterable<Uint8Array>;
  }): Promise<ArtifactManifestItem> {
    return this.#enqueue(() => this.#write(input, stream));
  }

  download({
    url,
    headers,
    fetchImpl = this.#options.fetchImpl ?? fetch,
    ...input
  }: ArtifactWriteInput & {
    url: string;
    headers?: Record<string, string>;
    fetchImpl?: FetchFunction;
  }): Promise<ArtifactManifestItem> {
    return this.#enqueue(async () => {
      const maxBytes = this.#fileLimit(input);
      const { stream, ...found } = await openDownload({ url, headers, fetchImpl, maxBytes, signal: this.signal });
      return this.#write({ ...found, ...input }, stream);
    });
  }

  /** Publishes the files. Call it once, after the last write. */
  async finalize<T>(value: T): Promise<ArtifactExecutionResult<T>> {
    this.signal.throwIfAborted();
    if (!this.#isOpen) throw new ArtifactWriterError('Artifact execution cannot be finalized');
    this.#isOpen = false;
    const publication = this.#publish();
    this.#publication = publication;
    let published: Awaited<typeof publication>;
    try {
      published = await publication;
    } finally {
      await this.#close();
    }
    // Whoever delivers a video now need not read it again.
    for (const { absolutePath, sha256 } of published.files) {
      rememberSha256(await stat(absolutePath, { bigint: true }), sha256);
    }
    return { value, ...published };
  }

  /** What was published before stays published. Every call waits until nothing is left of the rest. */
  async abort(reason: unknown = new ArtifactWriterError('Artifact execution was cancelled')): Promise<void> {
    this.#cancel(reason);
    await this.#writes;
    await this.#publication?.catch(() => {});
    await this.#close();
  }

  #enqueue(write: () => Promise<ArtifactManifestItem>): Promise<ArtifactManifestItem> {
    if (!this.#isOpen) {
      return Promise.reject(new ArtifactWriterError('Artifact execution is no longer accepting writes'));
    }
    const result = this.#writes.then(() => {
      this.signal.throwIfAborted();
      return write();
    });
    // One that fails ends the execution, since its files belong together.
    this.#writes = result.catch((error) => void this.abort(error));
    return result;
  }

  async #write(
    input: ArtifactWriteInput,
    stream: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  ): Promise<ArtifactManifestItem> {
    const { ordinal, mediaType } = input;
    const { executionId, stagingFolder, maxExecutionBytes } = this.#options;
    const { itemId, fileId } = stableArtifactIdentity(executionId, ordinal);
    if (this.#staged.has(ordinal)) throw new ArtifactWriterError(`Artifact ordinal is duplicated: ${ordinal}`);
    const extension = safeExtension(input.extension);
    const stagingPath = join(stagingFolder, `${fileId}.partial`);
    const identity = await writeDurableFile(stagingPath, stream, {
      maxBytes: this.#fileLimit(input),
      signal: this.signal,
      onBytes: (count) => {
        if (this.#executionBytes + count > maxExecutionBytes) throw new ArtifactLimitError(maxExecutionBytes);
        this.#executionBytes += count;
      },
    });
    const item: ArtifactManifestItem = {
      ordinal,
      itemId,
      fileId,
      relativeKey: artifactObjectKey(fileId),
      ...identity,
      ...(extension && { extension }),
      ...(mediaType !== undefined && { mediaType }),
    };
    this.#staged.set(ordinal, { ...item, stagingPath });
    return item;
  }

  #fileLimit({ maxBytes = Infinity }: ArtifactWriteInput): number {
    return Math.min(this.#options.maxArtifactBytes, maxBytes);
  }

  async #publish(): Promise<Omit<ArtifactExecutionResult<unknown>, 'value'>> {
    const { artifactRoot, executionId, executionKey, stagingFolder, manifestLifecycle } = this.#options;
    const replaces = this.#options.replacesEarlierFiles ?? false;
    await this.#writes;
    this.signal.throwIfAborted();
    const staged = [...this.#staged.values()].sort((a, b) => a.ordinal - b.ordinal);
    if (staged.length === 0) throw new ArtifactWriterError('Artifact execution has no files to finalize');
    const manifest = normalizeArtifactReachabilityManifest({
      schema: ARTIFACT_MANIFEST_SCHEMA,
      executionId,
      executionKey,
      items: staged,
    });
    await manifestLifecycle?.prepare(manifest);
    const files: ArtifactExecutionResult<unknown>['files'] = [];
    for (const [index, item] of manifest.items.entries()) {
      this.signal.throwIfAborted();
      files.push({ ...item, ...(await finalizeFile(artifactRoot, staged[index]!, { replaces })) });
    }
    const manifestKey = await persistManifest(artifactRoot, stagingFolder, manifest, { replaces });
    await manifestLifecycle?.markPublished(manifest);
    return { manifest, manifestKey, files };
  }

  #cancel(reason: unknown): void {
    this.#isOpen = false;
    this.#abortion.abort(reason);
  }

  /** Removes the folder only once: the next run of the execution has one of the same name. */
  #close(): Promise<void> {
    this.#options.signal?.removeEventListener('abort', this.#onCallerAborts);
    this.#closing ??= closeStagingFolder(this.#options.stagingFolder);
    return this.#closing;
  }
}
