import { existsSync, readdirSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';

/** What the host leaves in every data folder since storage layout 5. */
const marker = join('state', 'storage-layout-v5.json');
const projects = 'projects';

/**
 * True for everything in a data folder of the application but the projects that it keeps there. Such a folder is known by
 * its marker, so that the data of other users and installations count too. Links are not resolved.
 */
export function isApplicationData(path: string): boolean {
  const folder = applicationDataFolder(path);
  if (folder === undefined) return false;
  const [area, project] = relative(folder, path).split(sep);
  return area !== projects || project === undefined;
}

/** All that lies in the data folder around the path, with the projects that the application keeps there. */
export function applicationDataAreas(path: string): string[] {
  const folder = applicationDataFolder(path);
  if (folder === undefined) return [];
  const entries = readdirSync(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory() || entry.isFile()).map(({ name }) => join(folder, name));
}

function applicationDataFolder(path: string): string | undefined {
  for (let folder = path; dirname(folder) !== folder; folder = dirname(folder)) {
    if (existsSync(join(folder, marker))) return folder;
  }
  return undefined;
}
