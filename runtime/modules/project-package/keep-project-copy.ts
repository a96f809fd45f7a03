import { existsSync, linkSync, lstatSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { renameSync } from '../../../platform/rename.js';
import { isRecord } from '../../../shared/values/is-record.js';
import { parseJson } from '../../../shared/values/parse-json.js';
import { writeJsonAtomic } from '../../project-folder/atomic-files.js';
import { makeFolder } from '../../project-folder/flush-names.js';
import { copyFile, readFile } from '../../project-folder/project-files.js';
import {
  keptFilesRelativePath,
  projectManifestRelativePath,
  vevaviManifestFileName,
} from '../../project-folder/project-package.js';
import { resolveProjectPath } from '../../project-folder/project-paths.js';
import type { ProjectManifestWithPackage } from '../../project-folder/project-state-reader.js';
import type { PortableProject } from './portable-project.js';

/** What Ambrel itself has in the folder of a project, without what it has set aside there. */
const ownEntries = ['project.json', 'project-state.sqlite', 'assets', 'sessions', 'revisions', 'trash'];
/** Programs write into small files in place. To copy large ones would hold up everybody, so these get a second name. */
const mostCopiedBytes = 1024 ** 2;

/**
 * Keeps a project as another workspace has it, in a folder that can be opened as a project. There is one for each
 * workspace; one that somebody has opened stays beside it. Gives its path.
 */
export function keepProjectCopy(project: PortableProject, manifest: ProjectManifestWithPackage): string {
  const { projectRoot, vevavies, assets } = project;
  const folder = freeFolder(projectRoot, manifest);
  const next = `${folder}.next`;
  rmSync(next, { recursive: true, force: true });
  const entries = [
    ...ownEntries.map((name) => `.ambrel/${name}`),
    ...vevavies.map(({ directory }) => directory),
    ...assets.map(({ replica }) => replica.relativeLocator),
  ];
  for (const entry of entries) keep(join(projectRoot, entry), join(next, entry));
  // Those in the folder may say what is on the canvases here.
  for (const { directory, manifest: vevavi } of vevavies) {
    writeJsonAtomic(join(next, directory, vevaviManifestFileName), vevavi);
  }
  rmSync(folder, { recursive: true, force: true });
  renameSync(next, folder);
  return folder;
}

function freeFolder(projectRoot: string, { id, package: { writtenBy = 'other' } }: ProjectManifestWithPackage): string {
  const path = resolveProjectPath(projectRoot, keptFilesRelativePath(writtenBy));
  for (let count = 1; ; count += 1) {
    const folder = count === 1 ? path : `${path}-${count}`;
    if (!existsSync(folder) || isUnopened(folder, id)) return folder;
  }
}

function isUnopened(folder: string, projectId: string): boolean {
  try {
    const manifest = parseJson(readFile(join(folder, projectManifestRelativePath)).toString());
    return isRecord(manifest) && manifest.id === projectId && manifest.openedAs === undefined;
  } catch {
    return false;
  }
}

/** Follows no links. */
function keep(from: string, to: string): void {
  const status = lstatSync(from, { throwIfNoEntry: false });
  if (status?.isDirectory()) {
    makeFolder(to);
    for (const name of readdirSync(from)) keep(join(from, name), join(to, name));
  } else if (status?.isFile() && !existsSync(to)) {
    makeFolder(dirname(to));
    if (status.size > mostCopiedBytes && hasSecondName(from, to)) return;
    copyFile(from, to);
  }
}

function hasSecondName(from: string, to: string): boolean {
  try {
    linkSync(from, to);
    return true;
  } catch {
    // Some drives know no second names.
    return false;
  }
}
