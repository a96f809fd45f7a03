import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { writeJsonStateFile } from '../../platform/state-file.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';

/** The folders of projects that are being deleted, by project id. */
type ProjectDeletions = Record<string, string>;

/** Written before the folder goes: whatever happens then, the project is not left without it. */
export function noteProjectDeletion(applicationDataRoot: string, projectId: string, directory: string): void {
  write(applicationDataRoot, { ...readProjectDeletions(applicationDataRoot), [projectId]: directory });
}

/** Never fails: it follows something that has happened, and the next start finds out that the note is old. */
export function forgetProjectDeletion(applicationDataRoot: string, projectId: string): void {
  const { [projectId]: noted, ...others } = readProjectDeletions(applicationDataRoot);
  if (noted === undefined) return;
  try {
    write(applicationDataRoot, others);
  } catch (error) {
    console.error(`[Projects] the note of the deletion of ${projectId} stays`, error);
  }
}

/** Whether an earlier attempt has moved this folder to the trash, and got no further. */
export function isProjectFolderInTrash(applicationDataRoot: string, projectId: string, directory: string): boolean {
  return readProjectDeletions(applicationDataRoot)[projectId] === directory && isGone(directory);
}

/**
 * At the start. A project whose folder has reached the trash is deleted as the user wanted; one whose folder is in its
 * place, or there again, stays.
 */
export async function finishProjectDeletions(applicationDataRoot: string, runtime: RuntimeLink): Promise<void> {
  for (const [projectId, directory] of Object.entries(readProjectDeletions(applicationDataRoot))) {
    // With its drive away, nobody can say where the folder is.
    if (!existsSync(dirname(directory))) continue;
    try {
      if (isGone(directory)) await deleteProject(runtime, projectId, directory);
      forgetProjectDeletion(applicationDataRoot, projectId);
    } catch (error) {
      console.error(`[Projects] the deletion of ${projectId} did not end; the next start tries again`, error);
    }
  }
}

async function deleteProject(runtime: RuntimeLink, projectId: string, directory: string): Promise<void> {
  const present = await runtime.query({ type: 'project.folder.resolve', projectId }).catch((error: unknown) => {
    if (error instanceof RuntimeFailureError && error.code === 'project_missing') return undefined;
    throw error;
  });
  if (present?.folder?.path !== directory) return;
  // Says that the folder was thrown away, and is not missed.
  await runtime.query({ type: 'project.deletion.inspect', projectId });
  await runtime.invoke({ type: 'project.delete', projectId });
}

/** The folder alone, and not the drive that it was on. */
function isGone(directory: string): boolean {
  return !existsSync(directory) && existsSync(dirname(directory));
}

function readProjectDeletions(applicationDataRoot: string): ProjectDeletions {
  try {
    const stored: object = JSON.parse(readFileSync(storePath(applicationDataRoot), 'utf8'));
    return Object.fromEntries(Object.entries(stored).filter(([, directory]) => typeof directory === 'string'));
  } catch {
    // None was ever noted, or the file is damaged: then the user deletes the project once more.
    return {};
  }
}

function write(applicationDataRoot: string, deletions: ProjectDeletions): void {
  writeJsonStateFile(storePath(applicationDataRoot), deletions, { mode: 0o600 });
}

function storePath(applicationDataRoot: string): string {
  return join(applicationDataRoot, 'state', 'project-deletions.v1.json');
}
