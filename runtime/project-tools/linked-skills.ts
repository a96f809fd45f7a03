import { lstatSync, readdirSync, readlinkSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { canonicalPath } from '../../platform/canonical-path.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { foldersOfSkills, isClosedToWriting } from './protected-paths.js';

/** Skills are looked for in no more. */
const mostFolders = 2_000;

/**
 * The places elsewhere in the project to which links in its folders of skills lead, by real paths. Whoever writes there
 * writes a skill, which the agent would follow in later conversations.
 */
export function linkedSkillPlaces(projectRoot: string): string[] {
  const root = canonicalPath(projectRoot);
  const visited = new Set<string>();
  const places = new Set<string>();

  function visit(folder: string): void {
    if (visited.has(folder) || visited.size >= mostFolders) return;
    visited.add(folder);
    for (const entry of entriesOf(folder)) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) visit(path);
      else if (entry.isSymbolicLink()) follow(realPlace(path), entry.name);
    }
  }

  function follow(place: string, name: string): void {
    // Nobody looks for skills in the folder around them.
    if (isNativePathInside(place, root)) return;
    const status = lstatSync(place, { throwIfNoEntry: false });
    // A skill may share its other files with the project.
    if (status?.isFile() && name !== 'SKILL.md') return;
    if (isNativePathInside(root, place) && !isClosedToWriting(relative(root, place).split(sep))) places.add(place);
    if (status?.isDirectory()) visit(place);
  }

  for (const name of foldersOfSkills) {
    const folder = join(root, name);
    const place = realPlace(folder);
    if (place === folder) visit(folder);
    else follow(place, name);
  }
  return [...places];
}

/** Where a path leads, also when nothing is there yet. */
function realPlace(path: string, linksLeft = 10): string {
  const place = canonicalPath(path);
  let existing = place;
  while (!lstatSync(existing, { throwIfNoEntry: false })) existing = dirname(existing);
  if (linksLeft === 0 || !lstatSync(existing).isSymbolicLink()) return place;
  const target = resolve(dirname(existing), readlinkSync(existing));
  return realPlace(join(target, relative(existing, place)), linksLeft - 1);
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return []; // there are no skills, or none that can be read
  }
}
