import { createHash, randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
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
  timeouts?: { manifestMs?: number; archiveMs?: number };
}

interface MusicPackageManifest {
  version: string;
  archive: { sha256: string; bytes: number; url: URL };
}

const stagingPrefix = '.staging-';
let running: Promise<MusicPackageInstallation> | undefined;

/** Fetches the newest music and puts it in place as a whole. A second call joins the one that is under way. */
export function installLatestMusicPackage(source: MusicPackageSource): Promise<MusicPackageInstallation> {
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
  const { version: earlier } = musicPackageStatus(artifactRoot);
  if (earlier === version) return { installed: true, version, updated: false };

  const root = musicPackagesRoot(artifactRoot);
  await mkdir(root, { recursive: true });
  const destination = join(root, version);
  if (await exists(musicCatalogPath(join(destination, 'node_modules')))) onProgress({ phase: 'installing' });
  else await fetchPackage(source, manifest, destination);
  writeStateFile(musicPackagePointer(artifactRoot), `${JSON.stringify({ version })}\n`, { mode: 0o600 });
  await removeOthers(root, [version, earlier]);
  return { installed: true, version, updated: true };
}

/** A track of the package that has just been replaced may still be playing, so that one goes with the next update. */
async function removeOthers(root: string, kept: readonly (string | undefined)[]): Promise<void> {
  const folders = (await readdir(root, { withFileTypes: true })).filter((entry) => entry.isDirectory());
  for (const { name } of folders) {
    if (!kept.includes(name)) await rm(join(root, name), { recursive: true, force: true }).catch(() => {}); // later
  }
}

async function fetchManifest({
  manifestUrl,
  fetch = globalThis.fetch,
  timeouts,
}: MusicPackageSource): Promise<MusicPackageManifest> {
  const response = await withinTime(
    timeouts?.manifestMs ?? 30_000,
    'Music Package release manifest request timed out',
    async (signal) => {
      const answer = await fetch(manifestUrl, { headers: { Accept: 'application/json' }, cache: 'no-store', signal });
      if (!answer.ok) throw new Error(`Music Package release manifest request failed (HTTP ${answer.status})`);
      return answer.json();
    },
  );
  const { schema, version, archive } = isRecord(response) ? response : {};
  const { format, sha256, bytes, url } = isRecord(archive) ? archive : {};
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
  await removeLeftovers(root);
  const staging = await mkdtemp(join(root, stagingPrefix));
  try {
    const archivePath = join(staging, 'package.zip');
    await download(source, manifest, archivePath);
    const { bytes } = manifest.archive;
    source.onProgress({ phase: 'installing', downloadedBytes: bytes, totalBytes: bytes });
    const extracted = join(staging, 'extracted');
    await extractZip(archivePath, extracted);
    await checkPackage(join(extracted, 'node_modules'), manifest.version);
    // A folder without its catalog would be in the way for ever.
    if (await exists(destination)) await rename(destination, join(staging, `broken-${randomUUID()}`));
    await rename(extracted, destination);
  } finally {
    await rm(staging, { recursive: true, force: true, maxRetries: 10 });
  }
}

/** Only one installation runs at a time, so whatever lies there belongs to a process that has ended. */
async function removeLeftovers(root: string): Promise<void> {
  for (const name of await readdir(root)) {
    if (name.startsWith(stagingPrefix)) await rm(join(root, name), { recursive: true, force: true, maxRetries: 10 });
  }
}

async function download(
  { fetch = globalThis.fetch, onProgress, timeouts }: MusicPackageSource,
  { archive: { url, sha256, bytes: totalBytes } }: MusicPackageManifest,
  path: string,
): Promise<void> {
  const hash = createHash('sha256');
  let [downloadedBytes, percent] = [0, 0];
  onProgress({ phase: 'downloading', downloadedBytes, totalBytes });
  await withinTime(timeouts?.archiveMs ?? 3_600_000, 'Music Package download timed out', async (signal) => {
    const response = await fetch(url, { cache: 'no-store', signal });
    if (!response.ok || !response.body) throw new Error(`Music Package download failed (HTTP ${response.status})`);
    await pipeline(
      response.body,
      async function* count(chunks: AsyncIterable<Uint8Array>) {
        for await (const chunk of chunks) {
          downloadedBytes += chunk.length;
          if (downloadedBytes > totalBytes) break;
          hash.update(chunk);
          const reached = Math.floor((downloadedBytes / totalBytes) * 100);
          if (reached !== percent) onProgress({ phase: 'downloading', downloadedBytes, totalBytes });
          percent = reached;
          yield chunk;
        }
      },
      createWriteStream(path, { flags: 'wx', mode: 0o600 }),
    );
  });
  if (downloadedBytes !== totalBytes || hash.digest('hex') !== sha256) {
    throw new Error('Music Package download integrity validation failed');
  }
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
  for (const track of tracks as MusicPackageTrack[]) {
    try {
      trackPath(packagesFolder, track);
    } catch {
      throw new Error(`Music Package is missing audio file: ${track.id}`);
    }
  }
}

async function withinTime<T>(ms: number, message: string, operation: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const signal = AbortSignal.timeout(ms);
  try {
    return await operation(signal);
  } catch (error) {
    throw signal.aborted ? new Error(message, { cause: error }) : error;
  }
}

const exists = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  );
