/*
 * Lays out below a given root what the readers of a music package look for: two track files, a
 * catalog that lists them and a pointer to the version. One version string goes into the folder
 * name, the catalog and the pointer, so the three agree.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { musicCatalogPath, musicPackagePointer, musicPackagesRoot } from '../../platform/installed-music-package.js';

/** For tests: an installed package with two tracks. */
export function installSampleMusic(artifactRoot: string): void {
  const version = '1.0.0';
  const packages = join(musicPackagesRoot(artifactRoot), version, 'node_modules');
  const write = (path: string, content: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  };
  const tracks = ['Rain', 'Wind'].map((title) => ({
    id: title.toLowerCase(),
    title,
    category: 'calm',
    packageName: 'ambrel-music-package-calm',
    packagePath: `${title}.ogg`,
  }));
  // The content is just the title, so Rain.ogg holds four bytes: enough to measure and hash, not
  // to play.
  for (const { packageName, packagePath, title } of tracks) write(join(packages, packageName, packagePath), title);
  write(musicCatalogPath(packages), JSON.stringify({ packageVersion: version, categories: ['calm'], tracks }));
  write(musicPackagePointer(artifactRoot), JSON.stringify({ version }));
}
