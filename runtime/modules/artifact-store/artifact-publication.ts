import { link, lstat, rename, rm } from 'node:fs/promises';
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
 * Gives a staged file its name in the store. That costs nothing whatever its length. Another content that has the name
 * already stays, and the file is refused, unless it `replaces` what an earlier run has left.
 */
export async function finalizeFile(
  artifactRoot: string,
  { stagingPath, relativeKey, size, sha256 }: StagedFile,
  { replaces }: { replaces: boolean },
): Promise<{ absolutePath: string; reused: boolean }> {
  const absolutePath = join(artifactRoot, relativeKey);
  const folder = dirname(absolutePath);
  await ensureStoreFolder(artifactRoot, folder);
  if (replaces) await retryBusy(() => rename(stagingPath, absolutePath));
  else if (!(await placeNewFile(stagingPath, absolutePath))) {
    // An earlier try of the same execution got this far.
    if ((await retryBusy(() => hashExistingFile(absolutePath, size))) === sha256) return { absolutePath, reused: true };
    throw new ArtifactCollisionError(relativeKey);
  }
  await syncDirectory(folder);
  await syncDirectory(dirname(folder));
  return { absolutePath, reused: false };
}

/** False when the name is taken. */
async function placeNewFile(stagingPath: string, path: string): Promise<boolean> {
  try {
    // Unlike a rename, a second name for the same bytes never replaces what stands there.
    await retryBusy(() => link(stagingPath, path));
  } catch {
    if (await exists(path)) return false;
    // A drive without links, or one that cannot take the file in this way either, and says why.
    await retryBusy(() => rename(stagingPath, path));
  }
  return true;
}

/**
 * Writes the manifest beside the files, so that whoever asks for the same execution again finds them. Gives the key.
 */
export async function persistManifest(
  artifactRoot: string,
  stagingFolder: string,
  manifest: ArtifactManifest,
  options: { replaces: boolean },
): Promise<string> {
  const stagingPath = join(stagingFolder, 'manifest.partial');
  const text = `${JSON.stringify(normalizeArtifactReachabilityManifest(manifest), null, 2)}\n`;
  const identity = await writeDurableFile(stagingPath, [Buffer.from(text)], { maxBytes: maxManifestBytes });
  const relativeKey = artifactManifestKey(manifest.executionKey);
  await finalizeFile(artifactRoot, { stagingPath, relativeKey, ...identity }, options);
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
  await deleteFile(join(artifactRoot, artifactManifestKey(manifest.executionKey)));
}

/** Whether all files are there as they were published. */
export async function holdsPublishedFiles(artifactRoot: string, { items }: ArtifactManifest): Promise<boolean> {
  for (const { relativeKey, size, sha256 } of items) {
    // One that cannot be read is as good as lost.
    const found = await hashExistingFile(join(artifactRoot, relativeKey), size).catch(() => undefined);
    if (found !== sha256) return false;
  }
  return true;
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
