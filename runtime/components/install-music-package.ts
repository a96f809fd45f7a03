/*
 * Brings the release that a manifest names into a folder called after its version, and then lets a
 * pointer file name that version. The archive goes into a part file, is unpacked in a staging
 * folder, checked, and renamed to its place; the pointer is written after that, and older versions
 * are removed last, so a failure before the pointer is written leaves the old choice standing. The
 * promise in `running` is the state that calls share: it keeps a process to one installation,
 * which the clearing of leftovers relies on. Nothing is tried again here, but a later call can go
 * on from a part file.
 */
import { createHash, type Hash, randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, mkdtemp, open, readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type MusicPackageTrack,
  musicCatalogPath,
  musicPackageName,
  musicPackagePointer,
  musicPackagesRoot,
  musicPackageVersionForm,
  trackPath,
} from '../../platform/installed-music-package.js';
import { rename } from '../../platform/rename.js';
import { writeStateFile } from '../../platform/state-file.js';
import type { ComponentUpdateSnapshot } from '../../shared/contracts/skills.js';
import { isRecord } from '../../shared/values/is-record.js';
import { isSha256 } from '../../shared/values/is-sha256.js';
import { endedBySilence } from '../infrastructure/network/ended-by-silence.js';
import type { FetchFunction } from '../infrastructure/network/network-functions.js';
import { extractZip } from './extract-zip.js';
import { musicPackageStatus } from './music-package-manager.js';

export interface MusicPackageInstallation {
  installed: true;
  version: string;
  /** False when it was there already. */
  updated: boolean;
}

export type MusicPackageProgress = NonNullable<ComponentUpdateSnapshot['musicPackage']['progress']>;

export interface MusicPackageSource {
  artifactRoot: string;
  manifestUrl: string;
  fetch?: FetchFunction;
  onProgress: (progress: MusicPackageProgress) => void;
}

interface MusicPackageManifest {
  version: string;
  archive: { sha256: string; bytes: number; url: URL };
}

/**
 * The time counts from one piece to the next, not over the whole transfer, so a slow answer may
 * take far longer than this.
 */
const manifestSilence = { ms: 30_000, message: 'Music Package release manifest request timed out' };
const archiveSilence = { ms: 120_000, message: 'Music Package download timed out' };
/**
 * Part files and staging folders both begin with this, and `removeLeftovers` knows them by it.
 */
const stagingPrefix = '.staging-';
let running: Promise<MusicPackageInstallation> | undefined;

/** Fetches the newest music and puts it in place as a whole. A second call joins the one that is under way. */
export function installLatestMusicPackage(source: MusicPackageSource): Promise<MusicPackageInstallation> {
  // A caller that joins gets the same promise, and its own `source` is ignored, `onProgress`
  // included. Clearing the field on failure too lets the next call start afresh.
  running ??= install(source).finally(() => {
    running = undefined;
  });
  return running;
}

async function install(source: MusicPackageSource): Promise<MusicPackageInstallation> {
  const { artifactRoot, onProgress } = source;
  onProgress({ phase: 'preparing' });
  const manifest = await fetchManifest(source);
  const { version } = manifest;
  // Read before the pointer changes, because `removeOthers` needs the version that was in use
  // until now. It is undefined when no usable package is there, and then even the same version is
  // installed again.
  const { version: earlier } = musicPackageStatus(artifactRoot);
  // Versions are compared for equality only, so a manifest that goes back to a lower version
  // installs that one.
  if (earlier === version) return { installed: true, version, updated: false };

  const root = musicPackagesRoot(artifactRoot);
  await mkdir(root, { recursive: true });
  const destination = join(root, version);
  // A folder gets its name only after the check, so one with a catalog needs no download. This
  // happens when a process ended before it wrote the pointer, or when the manifest returns to the
  // version kept from before.
  if (await exists(musicCatalogPath(join(destination, 'node_modules')))) onProgress({ phase: 'installing' });
  else await fetchPackage(source, manifest, destination);
  writeStateFile(musicPackagePointer(artifactRoot), `${JSON.stringify({ version })}\n`, { mode: 0o600 });
  await removeOthers(root, [version, earlier]);
  return { installed: true, version, updated: true };
}

/** A track of the package that has just been replaced may still be playing, so that one goes with the next update. */
async function removeOthers(root: string, kept: readonly (string | undefined)[]): Promise<void> {
  // The pointer file lies in the same folder and has to stay, so only directories are looked at.
  const folders = (await readdir(root, { withFileTypes: true })).filter((entry) => entry.isDirectory());
  for (const { name } of folders) {
    if (!kept.includes(name)) await rm(join(root, name), { recursive: true, force: true }).catch(() => {}); // later
  }
}

async function fetchManifest({
  manifestUrl,
  fetch = globalThis.fetch,
}: MusicPackageSource): Promise<MusicPackageManifest> {
  const headers = { Accept: 'application/json' };
  const response = await endedBySilence(fetch, manifestSilence)(manifestUrl, { headers, cache: 'no-store' });
  if (!response.ok) throw new Error(`Music Package release manifest request failed (HTTP ${response.status})`);
  const manifest: unknown = await response.json();
  // Anything that is not an object becomes an empty one, so its fields are undefined and it fails
  // the check below with the same message.
  const { schema, version, archive } = isRecord(manifest) ? manifest : {};
  const { format, sha256, bytes, url } = isRecord(archive) ? archive : {};
  // The version becomes a folder name, so its form is checked before any path is built from it.
  const isValid =
    schema === 'ambrel.music-package.v1' &&
    typeof version === 'string' &&
    musicPackageVersionForm.test(version) &&
    format === 'zip' &&
    isSha256(sha256) &&
    Number.isSafeInteger(bytes) &&
    Number(bytes) >= 1 &&
    typeof url === 'string' &&
    URL.canParse(url, manifestUrl);
  if (!isValid) throw new Error('Music Package release manifest is invalid');
  // A relative address counts from the manifest: `releases/music.zip` beside
  // `/ambrel-music-package/latest.json` becomes `/ambrel-music-package/releases/music.zip`. The
  // path is compared after it is resolved, with any `..` already worked out.
  const { protocol, origin, pathname } = new URL(url, manifestUrl);
  if (
    protocol !== 'https:' ||
    origin !== new URL(manifestUrl).origin ||
    !pathname.startsWith(`/${musicPackageName}/releases/`)
  ) {
    throw new Error('Music Package download URL is not trusted');
  }
  return { version, archive: { sha256, bytes: Number(bytes), url: new URL(url, manifestUrl) } };
}

/** A version appears at its place only by this last rename, once all of it is there and checked. */
async function fetchPackage(
  source: MusicPackageSource,
  manifest: MusicPackageManifest,
  destination: string,
): Promise<void> {
  const root = musicPackagesRoot(source.artifactRoot);
  const { bytes, sha256 } = manifest.archive;
  // With the checksum in its name, a part is continued only for the same archive. The part of
  // another release counts as a leftover.
  const archiveName = `${stagingPrefix}${sha256}.zip`;
  await removeLeftovers(root, archiveName);
  const archivePath = join(root, archiveName);
  await download(source, manifest, archivePath);
  // Staging lies beside the destination, so the renames below stay within one file system.
  const staging = await mkdtemp(join(root, stagingPrefix));
  try {
    source.onProgress({ phase: 'installing', downloadedBytes: bytes, totalBytes: bytes });
    const extracted = join(staging, 'extracted');
    await extractZip(archivePath, extracted);
    await checkPackage(join(extracted, 'node_modules'), manifest.version);
    // A folder without its catalog would be in the way for ever.
    if (await exists(destination)) await rename(destination, join(staging, `broken-${randomUUID()}`));
    await rename(extracted, destination);
  } finally {
    // This also removes the archive when unpacking or checking fails, so the next call downloads
    // it from the start. A broken download fails before the `try` and keeps its part.
    for (const path of [staging, archivePath]) await rm(path, { recursive: true, force: true, maxRetries: 10 });
  }
}

/** Only one installation runs at a time, so whatever lies there belongs to a process that has ended. */
async function removeLeftovers(root: string, kept: string): Promise<void> {
  for (const name of await readdir(root)) {
    if (name === kept || !name.startsWith(stagingPrefix)) continue;
    await rm(join(root, name), { recursive: true, force: true, maxRetries: 10 });
  }
}

/** Goes on with what an earlier installation has got, and leaves what it gets itself when the connection breaks. */
async function download(
  { fetch = globalThis.fetch, onProgress }: MusicPackageSource,
  { archive: { url, sha256, bytes: totalBytes } }: MusicPackageManifest,
  path: string,
): Promise<void> {
  // The checksum covers the whole archive, so the bytes already on disk are hashed again before
  // new ones are added.
  let { hash, bytes: downloadedBytes } = await readPart(path);
  onProgress({ phase: 'downloading', downloadedBytes, totalBytes });
  // A complete part needs no request. One that is too long skips it as well and fails the check at
  // the end.
  if (downloadedBytes < totalBytes) {
    const headers: HeadersInit = downloadedBytes ? { Range: `bytes=${downloadedBytes}-` } : {};
    const response = await endedBySilence(fetch, archiveSilence)(url, { headers, cache: 'no-store' });
    if (!response.ok || !response.body) throw new Error(`Music Package download failed (HTTP ${response.status})`);
    const isRest = response.status === 206;
    // A server may ignore the range and send everything with status 200. Count and hash then start
    // again, and the flag `w` empties the file.
    if (!isRest) [hash, downloadedBytes] = [createHash('sha256'), 0];
    let percent = 0;
    const file = await open(path, isRest ? 'a' : 'w', 0o600);
    try {
      for await (const chunk of response.body) {
        downloadedBytes += chunk.length;
        // The count stays above the total, so the check below fails, and the surplus is never
        // written.
        if (downloadedBytes > totalBytes) break;
        hash.update(chunk);
        await file.appendFile(chunk);
        const reached = Math.floor((downloadedBytes / totalBytes) * 100);
        // Reports come only when the whole percent changes, however small the chunks are.
        if (reached !== percent) onProgress({ phase: 'downloading', downloadedBytes, totalBytes });
        percent = reached;
      }
    } catch (error) {
      if ((error as NodeJS.ErrnoException).syscall === 'write') await rm(path, { force: true }); // a full disk needs the room
      throw error;
    } finally {
      await file.close();
    }
  }
  if (downloadedBytes !== totalBytes || hash.digest('hex') !== sha256) {
    // If the part stayed, the next call would go on from the same wrong bytes and fail again.
    await rm(path, { force: true });
    throw new Error('Music Package download integrity validation failed');
  }
}

async function readPart(path: string): Promise<{ hash: Hash; bytes: number }> {
  const hash = createHash('sha256');
  let bytes = 0;
  if (await exists(path)) {
    for await (const chunk of createReadStream(path)) {
      hash.update(chunk);
      bytes += chunk.length;
    }
  }
  return { hash, bytes };
}

async function checkPackage(packagesFolder: string, version: string): Promise<void> {
  const read = async (path: string): Promise<Record<string, unknown>> => JSON.parse(await readFile(path, 'utf8'));
  const { name, version: ownVersion } = await read(join(packagesFolder, musicPackageName, 'package.json'));
  const { packageVersion, trackCount, tracks } = await read(musicCatalogPath(packagesFolder));
  if (
    name !== musicPackageName ||
    ownVersion !== version ||
    packageVersion !== version ||
    !Array.isArray(tracks) ||
    trackCount !== tracks.length
  ) {
    throw new Error('Music Package directory structure or version validation failed');
  }
  // `trackPath` is called only because it throws for a track whose file cannot be used; its result
  // is not needed.
  for (const track of tracks as MusicPackageTrack[]) {
    try {
      trackPath(packagesFolder, track);
    } catch {
      throw new Error(`Music Package is missing audio file: ${track.id}`);
    }
  }
}

/**
 * Any error of `stat` counts as absent, not just a missing file.
 */
const exists = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  );
