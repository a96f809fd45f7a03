import { existsSync, lstatSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { fileContentIdentity } from '../../project-folder/atomic-files.js';
import type { PortableVevaviNode } from '../../project-folder/portable-manifests.js';
import { ReadingBudget } from '../../project-folder/reading-budget.js';
import type { PortableProject } from './portable-project.js';

/**
 * Missing files of a package that may still come. Another one somebody may have renamed while no application was open: the
 * folder has its content under a name that neither the package nor this workspace knows. A name that this workspace knows is
 * that of an earlier file, which has not gone yet.
 */
export function filesOnTheirWay(
  { projectRoot, vevavies }: PortableProject,
  missing: readonly string[],
  knownPaths: readonly string[],
): string[] {
  // The place of a renamed file is empty. Where an earlier version stands, the next one will come.
  const isEmpty = new Set(missing.filter((path) => !existsSync(join(projectRoot, path))));
  const budget = new ReadingBudget();
  const renamed = vevavies.flatMap(({ directory, manifest: { nodes } }) => {
    const placeOf = ({ path, trashedAt }: PortableVevaviNode) => (path && !trashedAt ? `${directory}/${path}` : '');
    const wanted = nodes.filter((node) => isEmpty.has(placeOf(node)));
    if (wanted.length === 0) return [];
    const known = new Set([...knownPaths, ...nodes.map(placeOf)]);
    const others = filesIn(projectRoot, directory).filter(({ path }) => !known.has(path));
    return wanted.filter((node) => others.some((file) => isFileOf(node, file, budget))).map(placeOf);
  });
  return missing.filter((path) => !renamed.includes(path));
}

interface FoundFile {
  /** Relative to the project. */
  path: string;
  place: string;
  size: number;
}

function filesIn(projectRoot: string, directory: string): FoundFile[] {
  const folder = join(projectRoot, directory);
  // The folder of a new canvas may be on its way, too.
  if (!existsSync(folder)) return [];
  return readdirSync(folder).flatMap((name) => {
    const path = `${directory}/${name}`;
    const place = join(projectRoot, path);
    const status = lstatSync(place, { throwIfNoEntry: false });
    return status?.isFile() ? { path, place, size: status.size } : [];
  });
}

function isFileOf(
  { revisions = [], currentRevisionId }: PortableVevaviNode,
  { place, size }: FoundFile,
  budget: ReadingBudget,
): boolean {
  const current = revisions.find(({ id }) => id === currentRevisionId);
  const mayBe = size > 0 && current?.byteSize === size && budget.take(size);
  return mayBe && fileContentIdentity(place).contentHash === current.contentHash;
}
