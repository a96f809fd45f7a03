import { readFile, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { isApplicationData } from '../../platform/application-data.js';
import { isNativePathInside } from '../../platform/native-path.js';
import { ProjectFolderUnavailableError } from './project-folder-unavailable-error.js';
import { regularEntry } from './regular-entry.js';

const maxManifestBytes = 16 * 1024 ** 2;
const manifestSchemas = ['ambrel.project.v1', 'ambrel.project.v2'];

/**
 * Gives the real folder of the project, if it may go to the trash. The binding can be old or damaged, so the folder
 * itself must say that it is this project's, and may hold nothing of the user's that is more than a project.
 */
export async function validateProjectTrashTarget({
  projectId,
  directory,
  protectedDirectories,
}: {
  projectId: string;
  directory: string;
  protectedDirectories: readonly string[];
}): Promise<string> {
  if (!(await regularEntry(resolve(directory), 'folder'))) {
    throw new ProjectFolderUnavailableError('Bound Project directory is not a deletable regular directory');
  }
  const folder = await realpath(directory);
  const protectedFolders = await Promise.all(protectedDirectories.map(canonicalPath));
  if (dirname(folder) === folder || protectedFolders.some((inner) => isNativePathInside(folder, inner))) {
    throw new Error('Bound Project directory is too broad for Ambrel to move to Trash');
  }
  if (isApplicationData(folder)) throw new Error('Bound Project directory holds data of Ambrel itself');
  await assertManifest(folder, projectId);
  return folder;
}

function canonicalPath(path: string): Promise<string> {
  return realpath(path).catch(() => resolve(path));
}

/** What a project in this folder was called when it was open last. */
export async function projectNameIn(folder: string): Promise<string | undefined> {
  try {
    const { name } = (await readManifest(folder)) ?? {};
    return typeof name === 'string' && name.trim() ? name.trim() : undefined;
  } catch {
    // Without a readable one the folder is called by its own name. Opening it says what is wrong.
    return undefined;
  }
}

async function assertManifest(folder: string, projectId: string): Promise<void> {
  const manifest = await readManifest(folder);
  if (!manifestSchemas.includes(manifest?.schema as string) || manifest?.id !== projectId) {
    throw new Error('Project directory does not match the current Project identity');
  }
}

async function readManifest(folder: string): Promise<ReturnType<typeof parseManifest>> {
  const path = join(folder, '.ambrel', 'project.json');
  const file = (await regularEntry(dirname(path), 'folder')) && (await regularEntry(path, 'file'));
  if (!file || file.size < 2 || file.size > maxManifestBytes) {
    throw new Error('Project directory is missing a trusted Ambrel manifest');
  }
  return parseManifest(await readFile(path, 'utf8'));
}

function parseManifest(text: string): { schema?: unknown; id?: unknown; name?: unknown } | null {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error('Project directory contains an invalid Ambrel manifest');
  }
}
