import { randomUUID } from 'node:crypto';
import { constants, existsSync, mkdirSync, readdirSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { copyFolder } from '../../../platform/copy-folder.js';
import { numberedNames } from '../../../platform/file-names.js';
import { renameSync } from '../../../platform/rename.js';
import { readPortableProjectManifest } from '../../project-folder/portable-manifests.js';
import { SAMPLE_PROJECT_FOLDER_NAME, sampleReleaseFile } from './sample-project.js';

/** The sample as the application carries it. */
export interface SampleTemplate {
  folder: string;
  projectId: string;
  release: string;
}

/** Nothing when the application came without one. */
export function readSampleTemplate(root: string | undefined): SampleTemplate | undefined {
  if (root === undefined || !existsSync(join(root, sampleReleaseFile))) return undefined;
  const folder = join(root, SAMPLE_PROJECT_FOLDER_NAME);
  const manifest = readPortableProjectManifest(folder);
  if (!manifest) throw new Error('Bundled sample Project Template is invalid');
  return { folder, projectId: manifest.id, release: readFileSync(join(root, sampleReleaseFile), 'utf8').trim() };
}

/** How the names of folders begin that lie beside the projects and are no projects yet, or no longer. */
const passingPrefix = '.sample-project-';

/** Where the sample lies while another takes its place. */
export function asideOf(folder: string): string {
  return join(dirname(folder), `${passingPrefix}previous`);
}

/** A process may end, or the disk be full, while the sample is copied or replaced. */
export function removeSampleLeftovers(managedProjectsRoot: string): void {
  if (!existsSync(managedProjectsRoot)) return;
  const leftovers = readdirSync(managedProjectsRoot).filter((name) => name.startsWith(passingPrefix));
  for (const name of leftovers) rmSync(join(managedProjectsRoot, name), { recursive: true, force: true });
}

/**
 * Gives the folder in which the sample opens. One of the sample that is there and belongs to nobody is taken as it is: the
 * user may have worked in it. Any other folder of the name is left alone.
 */
export function installSampleProjectTemplate(
  { folder, projectId }: SampleTemplate,
  managedProjectsRoot: string,
  isTaken: (path: string) => boolean,
): { path: string; isNew: boolean } {
  mkdirSync(managedProjectsRoot, { recursive: true });
  const root = realpathSync.native(managedProjectsRoot);
  for (const name of numberedNames(SAMPLE_PROJECT_FOLDER_NAME)) {
    const path = join(root, name);
    if (!existsSync(path)) {
      copyWhole(folder, path, root);
      return { path, isNew: true };
    }
    if (!isTaken(path) && projectIdIn(path) === projectId) return { path, isNew: false };
  }
  throw new Error('Could not allocate a unique directory for the sample Project');
}

function projectIdIn(folder: string): string | undefined {
  try {
    return readPortableProjectManifest(folder)?.id;
  } catch {
    // Whatever it is, it is not the sample.
    return undefined;
  }
}

/** Copies the sample; under its name it is complete. */
function copyWhole(source: string, target: string, root: string): void {
  const staging = join(root, `${passingPrefix}${randomUUID()}`);
  try {
    // The times tell the cards that their files are unchanged.
    copyFolder(source, staging, { preserveTimestamps: true, mode: constants.COPYFILE_FICLONE });
    renameSync(staging, target);
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
}
