import { existsSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';

/** What the host leaves in every data folder since storage layout 5. */
const marker = join('state', 'storage-layout-v5.json');

/**
 * True for everything in a data folder of the application but the projects that it keeps there. Such a folder is known by
 * its marker, so that the data of other users and installations count too. Links are not resolved.
 */
export function isApplicationData(path: string): boolean {
  for (let folder = path; dirname(folder) !== folder; folder = dirname(folder)) {
    if (!existsSync(join(folder, marker))) continue;
    const [area, project] = relative(folder, path).split(sep);
    return area !== 'projects' || project === undefined;
  }
  return false;
}
