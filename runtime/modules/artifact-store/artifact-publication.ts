import { link, lstat, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { artifactManifestKey } from './artifact-keys.js';
import type { ArtifactManifest } from './artifact-manifest.js';
import { ArtifactCollisionError, ArtifactWriterError } from './artifact-writer-error.js';
import {
  errorCode,
  hashExistingFile,
  readSmallFile,
  retryBusy,
  syncDirectory,
  writeDurableFile,
} from './durable-file.js';
import { normalizeArtifactReachabilityManifest } from './normalize-artifact-reachability-manifest.js';
import { ensureStoreFolder } from './staging-folders.js';

const maxManifestBytes = 1024 ** 2;

export interface StagedFile {
  stagingPath: string;
  relativeKey: string;
  size: number;
  sha256: string;
}

/**
 * Gives a staged file its name in the store. That is a second name for the same bytes, so it costs nothing whatever their
 * number, and unlike a rename it never replaces what stands there.
 */
export async function finalizeFile(
  artifactRoot: string,
  { stagingPath, relativeKey, size, sha256 }: StagedFile,
): Promise<{ absolutePath: string; reused: boolean }> {
  const absolutePath = join(artifactRoot, relativeKey);
  const folder = dirname(absolutePath);
  await ensureStoreFolder(artifactRoot, folder);
  let reused = false;
  try {
    await retryBusy(() => link(stagingPath, absolutePath));
    await syncDirectory(folder);
    await syncDirectory(dirname(folder));
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
    // An earlier try of the same execution got this far.
    if ((await retryBusy(() => hashExistingFile(absolutePath, size))) !== sha256) {
      throw new ArtifactCollisionError(relativeKey);
    }
    reused = true;
  }
  return { absolutePath, reused };
}

/** Beside the files, so that whoever asks for the same execution again finds them. Gives the key. */
export async function persistManifest(
  artifactRoot: string,
  stagingFolder: string,
  manifest: ArtifactManifest,
): Promise<string> {
  const stagingPath = join(stagingFolder, 'manifest.partial');
  const text = `${JSON.stringify(normalizeArtifactReachabilityManifest(manifest), null, 2)}\n`;
  const identity = await writeDurableFile(stagingPath, [Buffer.from(text)], { maxBytes: maxManifestBytes });
  const relativeKey = artifactManifestKey(manifest.executionKey);
  await finalizeFile(artifactRoot, { stagingPath, relativeKey, ...identity });
  return relativeKey;
}

/** Nothing when the execution has published none. */
export async function readPersistedManifest(
  artifactRoot: string,
  executionKey: string,
): Promise<ArtifactManifest | undefined> {
  const bytes = await readSmallFile(join(artifactRoot, artifactManifestKey(executionKey)), maxManifestBytes);
  if (!bytes) return undefined;
  let stored: unknown;
  try {
    stored = JSON.parse(bytes.toString('utf8'));
  } catch (cause) {
    throw new ArtifactWriterError('Artifact filesystem manifest JSON is corrupted', { cause });
  }
  const manifest = normalizeArtifactReachabilityManifest(stored);
  if (manifest.executionKey !== executionKey) {
    throw new ArtifactWriterError('Artifact filesystem manifest identity does not match');
  }
  return manifest;
}

/** The manifest goes last: until then, whoever tries again knows what is still to be deleted. */
export async function deletePublishedFiles(artifactRoot: string, unchecked: ArtifactManifest): Promise<void> {
  const manifest = normalizeArtifactReachabilityManifest(unchecked);
  for (const { relativeKey, size, sha256 } of manifest.items) {
    const path = join(artifactRoot, relativeKey);
    if (!(await exists(path))) continue;
    if ((await hashExistingFile(path, size)) !== sha256) {
      throw new ArtifactWriterError('Artifact quarantine object identity does not match');
    }
    await deleteFile(path);
  }
  const stored = await readPersistedManifest(artifactRoot, manifest.executionKey);
  if (!stored) return;
  if (JSON.stringify(stored) !== JSON.stringify(manifest)) {
    throw new ArtifactWriterError('Artifact quarantine filesystem manifest identity does not match');
  }
  await deleteManifest(artifactRoot, manifest.executionKey);
}

/** Gives whether all files are there as they were published. */
export async function deleteDamagedFiles(artifactRoot: string, { items }: ArtifactManifest): Promise<boolean> {
  let isWhole = true;
  for (const { relativeKey, size, sha256 } of items) {
    const path = join(artifactRoot, relativeKey);
    if ((await hashExistingFile(path, size)) === sha256) continue;
    isWhole = false;
    if (await exists(path)) await deleteFile(path);
  }
  return isWhole;
}

export async function deleteManifest(artifactRoot: string, executionKey: string): Promise<void> {
  await deleteFile(join(artifactRoot, artifactManifestKey(executionKey)));
}

async function deleteFile(path: string): Promise<void> {
  await retryBusy(() => rm(path, { force: true }));
  await syncDirectory(dirname(path));
}

async function exists(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
