import { randomUUID } from 'node:crypto';
import { fstatSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { cutToBytes } from '../../platform/file-names.js';
import { openWithoutLink } from '../../platform/open-in-place.js';
import { renameSync } from '../../platform/rename.js';
import { withOpenFile } from '../project-folder/identify-file.js';
import { removeTemporaryFile } from '../project-folder/remove-temporary-file.js';
import { isSameProjectFile, type PersistedProjectFileIdentity, projectFileIdentity } from './project-file-identity.js';

/** A name in a folder, and the way to the names of that folder. */
export interface FilePlace {
  at(name: string): string;
  name: string;
}

/** The temporary files of this process. What else looks like one of them was left by a killed process. */
const temporaryNames = new Set<string>();

/** Nothing when there is none. */
export function identityAt({ at, name }: FilePlace): PersistedProjectFileIdentity | undefined {
  const status = lstatSync(at(name), { bigint: true, throwIfNoEntry: false });
  if (status?.isSymbolicLink()) throw new Error('Project write path must not traverse a symbolic link');
  if (status && !status.isFile()) throw new Error('Project write target is not a regular file');
  return status && projectFileIdentity(status);
}

export function holdsContent(
  { at, name }: FilePlace,
  identity: PersistedProjectFileIdentity,
  content: Buffer,
): boolean {
  if (identity.size !== String(content.length)) return false;
  return withOpenFile(openWithoutLink(at(name)), (descriptor) => {
    const isSame = readFileSync(descriptor).equals(content);
    if (isSameProjectFile(projectFileIdentity(fstatSync(descriptor, { bigint: true })), identity)) return isSame;
    throw new Error('Project write target changed during replay validation');
  });
}

/**
 * Writes the whole file under a name of its own and moves it over the target, so that readers find the old content or
 * the new one. `before` is the target as it was looked at; `confirm` may still refuse once everything is written.
 */
export async function replaceProjectFile(
  place: FilePlace,
  replacement: { content: Buffer; before: PersistedProjectFileIdentity | undefined; confirm(): void },
): Promise<void> {
  const { at, name } = place;
  const { content, before, confirm } = replacement;
  // A name may have 255 bytes, and ours adds 49 to that of the target.
  const prefix = `.${cutToBytes(name, 200)}.ambrel-tmp-`;
  removeLeftOvers(at, prefix);
  const temporaryName = prefix + randomUUID();
  temporaryNames.add(temporaryName);
  try {
    const mode = before ? Number(before.mode) & 0o777 : 0o666;
    await writeFile(at(temporaryName), content, { flag: 'wx', mode, flush: true });
    confirm();
    if (!isSameProjectFile(identityAt(place), before)) {
      throw new Error('Project write target changed before commit; overwrite was rejected');
    }
    renameSync(at(temporaryName), at(name));
  } catch (error) {
    removeTemporaryFile(at(temporaryName));
    throw error;
  } finally {
    temporaryNames.delete(temporaryName);
  }
}

/** A process that is killed leaves its copy of the content behind. */
function removeLeftOvers(at: FilePlace['at'], prefix: string): void {
  for (const name of readdirSync(at(''))) {
    if (name.startsWith(prefix) && !temporaryNames.has(name)) removeTemporaryFile(at(name));
  }
}
