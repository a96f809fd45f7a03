import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** As the package lists it; the types are what its maker promises. */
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

export interface InstalledMusicPackage {
  version: string;
  categories: unknown[];
  tracks: MusicPackageTrack[];
  /** Holds this package and those of its tracks. */
  packagesFolder: string;
}

const versionForm = /^\d+\.\d+\.\d+(?:[-+][0-9A-Za-z.-]+)?$/;

/** The catalog that was read last: a player asks for its track in parts, and each part begins here. */
let latest: { path: string; modifiedNs: bigint; size: bigint; content: unknown } | undefined;

export async function readInstalledMusicPackage(artifactRoot: string): Promise<InstalledMusicPackage> {
  const root = join(artifactRoot, 'music-packages');
  const { version } = JSON.parse(await readFile(join(root, 'current.json'), 'utf8'));
  if (typeof version !== 'string' || !versionForm.test(version)) {
    throw new Error('Music Package installation pointer is invalid');
  }
  const packagesFolder = join(root, version, 'node_modules');
  const catalog = await readCatalog(join(packagesFolder, 'ambrel-music-package', 'catalog', 'music.json'));
  const { packageVersion, categories, tracks } = catalog as Record<string, unknown>;
  if (packageVersion !== version || !Array.isArray(categories) || !Array.isArray(tracks)) {
    throw new Error('Music Package Catalog is invalid');
  }
  return { version, categories, tracks, packagesFolder };
}

async function readCatalog(path: string): Promise<unknown> {
  const { mtimeNs: modifiedNs, size } = await stat(path, { bigint: true });
  if (latest?.path !== path || latest.modifiedNs !== modifiedNs || latest.size !== size) {
    latest = { path, modifiedNs, size, content: JSON.parse(await readFile(path, 'utf8')) };
  }
  return latest.content;
}
