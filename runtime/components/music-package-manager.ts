/*
 * Answers from the music package on disk whether one is installed, which tracks fit a search, and
 * which local file stands behind a track id. Searching and resolving both pass through
 * requireMusicPackage, which turns a missing or unreadable package into a DomainError that tells
 * how to get one. No catalog is held here between calls, so a newly installed package needs no
 * reset.
 */
import { randomUUID } from 'node:crypto';
import { extname } from 'node:path';
import {
  findMusicTrack,
  type MusicPackageCatalog,
  type MusicPackageTrack,
  readInstalledMusicPackage,
} from '../../platform/installed-music-package.js';
import type { LocalAssetImport } from '../../shared/contracts/assets.js';
import { DomainError } from '../kernel/domain-error.js';
import { fileContentIdentity } from '../project-folder/atomic-files.js';

export interface MusicPackageStatus {
  installed: boolean;
  version?: string;
}

export interface MusicTrackQuery {
  query?: string;
  category?: string;
  limit?: number;
}

export interface InstalledMusicTracks {
  version: string;
  categories: unknown[];
  tracks: Omit<MusicPackageTrack, 'packageName' | 'packagePath'>[];
}

const usualLimit = 40;
const mostTracks = 100;

export function musicPackageStatus(artifactRoot: string): MusicPackageStatus {
  try {
    return { installed: true, version: readInstalledMusicPackage(artifactRoot).version };
  } catch {
    return { installed: false }; // a broken installation counts as none, and can be replaced
  }
}

export function listInstalledMusicTracks(
  artifactRoot: string,
  { query = '', category, limit }: MusicTrackQuery,
): InstalledMusicTracks {
  const { version, categories, tracks } = requireMusicPackage(artifactRoot);
  const words = query.trim().toLocaleLowerCase();
  // The words are sought as one piece in title and category together: "rain calm" finds Rain in
  // calm, "calm rain" does not. An empty query fits every track.
  const found = tracks.filter(
    (track) =>
      (!category || track.category === category) &&
      `${track.title} ${track.category}`.toLocaleLowerCase().includes(words),
  );
  // The limit counts matches, as the cut follows the filter. A missing limit or 0 gives 40, -5
  // gives 1 and 500 gives 100.
  return {
    version,
    categories,
    tracks: found
      .slice(0, Math.min(Math.max(limit || usualLimit, 1), mostTracks))
      .map(({ packageName: _package, packagePath: _path, ...track }) => track),
  };
}

/** The track as a file that can be put on a canvas. */
export function installedMusicTrackAsset(artifactRoot: string, trackId: string): LocalAssetImport {
  const { track, path } = findMusicTrack(requireMusicPackage(artifactRoot), trackId);
  const { byteSize, contentHash } = fileContentIdentity(path);
  // The id is new on each call, so using one track twice gives two assets with the same path.
  return {
    id: `music-track-${randomUUID()}`,
    name: `${track.title}${extname(path)}`,
    kind: 'audio',
    localPath: path,
    size: byteSize,
    contentHash,
  };
}

function requireMusicPackage(artifactRoot: string): MusicPackageCatalog {
  if (musicPackageStatus(artifactRoot).installed) return readInstalledMusicPackage(artifactRoot);
  throw new DomainError(
    'music_package_missing',
    'Music package is not installed. Use [Open Music Package Settings](#ambrel-settings-music-package) and download the music package before using music_search.',
  );
}
