import { constants } from 'node:fs';
import { access, readFile, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { writeJsonStateFile } from '../../platform/state-file.js';
import { isRecord } from '../../shared/values/is-record.js';

/** The folder into which the user saved last, or the other one when that is gone. */
export async function artifactExportDirectory(applicationDataRoot: string, fallbackFolder: string): Promise<string> {
  const { version, directory } = await readPreference(applicationDataRoot);
  const isStored = version === 1 && typeof directory === 'string' && (await isUsable(directory));
  return isStored ? directory : fallbackFolder;
}

/** Never fails: the file is saved, whatever becomes of the preference. */
export async function rememberArtifactExportDirectory(applicationDataRoot: string, directory: string): Promise<void> {
  const { version = 1 } = await readPreference(applicationDataRoot);
  // A later release writes more into it than this one would keep.
  const isOurs = version === 1;
  if (!isOurs || !(await isUsable(directory))) return;
  try {
    writeJsonStateFile(preferenceFile(applicationDataRoot), { version: 1, directory }, { mode: 0o600, compact: true });
  } catch {
    // The next dialog begins in the folder before, which does no harm.
  }
}

const preferenceFile = (applicationDataRoot: string) =>
  join(applicationDataRoot, 'state', 'artifact-export-preferences.v1.json');

async function readPreference(applicationDataRoot: string): Promise<Record<string, unknown>> {
  try {
    const preference: unknown = JSON.parse(await readFile(preferenceFile(applicationDataRoot), 'utf8'));
    return isRecord(preference) ? preference : {};
  } catch {
    return {};
  }
}

async function isUsable(directory: string): Promise<boolean> {
  if (!isAbsolute(directory) || directory.includes('\0')) return false;
  try {
    await access(directory, constants.W_OK);
    return (await stat(directory)).isDirectory();
  } catch {
    return false;
  }
}
