import { readFileSync, realpathSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { InstalledMusicCategory } from '../shared/contracts/desktop.js';
import { isNativePathInside } from './native-path.js';

/** A track as the package lists it; the types are what its maker promises. */
export interface MusicPackageTrack {
  id: string;
  title: string;
  category: string;
  durationSeconds: number;
  license: string;
  aiGenerated: boolean;
  /** The package beside this one that holds the file, and the file's path in it. */
  packageName: string;
  packagePath: string;
}

export interface MusicPackageCatalog {
  version: string;
  categories: InstalledMusicCategory[];
  tracks: MusicPackageTrack[];
  /** Holds this package and those of its tracks. */
  packagesFolder: string;
}

export const musicPackageName = 'ambrel-music-package';
/** The form of a version. It also keeps the name from leading out of the folder that it stands for. */
export const musicPackageVersionForm = /^\d+\.\d+\.\d+(?:[-+][0-9A-Za-z.-]+)?$/;

export const musicPackagesRoot = (artifactRoot: string): string => join(artifactRoot, 'music-packages');
export const musicPackagePointer = (artifactRoot: string): string =>
  join(musicPackagesRoot(artifactRoot), 'current.json');
export const musicCatalogPath = (packagesFolder: string): string =>
  join(packagesFolder, musicPackageName, 'catalog', 'music.json');

/** The catalog that was read last: a player asks for its track in parts, and each part begins here. */
let latest: { path: string; modifiedNs: bigint; size: bigint; content: unknown } | undefined;

/** Fails when no package is installed, or none that can be used. */
export function readInstalledMusicPackage(artifactRoot: string): MusicPackageCatalog {
  const { version } = JSON.parse(readFileSync(musicPackagePointer(artifactRoot), 'utf8'));
  if (typeof version !== 'string' || !musicPackageVersionForm.test(version)) {
    throw new Error('Music Package installation pointer is invalid');
  }
  const packagesFolder = join(musicPackagesRoot(artifactRoot), version, 'node_modules');
  const { packageVersion, categories, tracks } = readCatalog(musicCatalogPath(packagesFolder));
  if (packageVersion !== version || !Array.isArray(categories) || !Array.isArray(tracks)) {
    throw new Error('Music Package Catalog is invalid');
  }
  return { version, categories, tracks, packagesFolder };
}

/** Where the file of a track really lies: inside the track's own package, whatever the catalog says. */
export function findMusicTrack(
  { tracks, packagesFolder }: MusicPackageCatalog,
  trackId: string,
): { track: MusicPackageTrack; path: string } {
  const track = tracks.find(({ id }) => id === trackId);
  if (!track || !/^ambrel-music-package-[a-z0-9-]+$/.test(track.packageName)) {
    throw new Error('Music track does not exist');
  }
  return { track, path: trackPath(packagesFolder, track) };
}

export function trackPath(packagesFolder: string, { packageName, packagePath }: MusicPackageTrack): string {
  try {
    const folder = realpathSync(resolve(packagesFolder, packageName));
    const path = realpathSync(resolve(folder, packagePath));
    if (isNativePathInside(folder, path, { allowRoot: false })) return path;
  } catch {
    // Missing files are as useless as those that lie elsewhere.
  }
  throw new Error('Music file is invalid');
}

function readCatalog(path: string): Record<string, unknown> {
  const { mtimeNs: modifiedNs, size } = statSync(path, { bigint: true });
  if (latest?.path !== path || latest.modifiedNs !== modifiedNs || latest.size !== size) {
    latest = { path, modifiedNs, size, content: JSON.parse(readFileSync(path, 'utf8')) };
  }
  return latest.content as Record<string, unknown>;
}
