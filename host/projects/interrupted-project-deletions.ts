import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { changeJsonStateFile, readJsonStateFile } from '../../platform/state-file.js';
import { isRecord } from '../../shared/values/is-record.js';
import { RuntimeFailureError } from '../asset-access/runtime-failure-error.js';
import type { RuntimeLink } from '../asset-access/runtime-link.js';

/** The folders of projects that are being deleted, by project id. */
type ProjectDeletions = Record<string, string>;

/** Written before the folder goes: whatever happens then, the project is not left without it. */
export function noteProjectDeletion(applicationDataRoot: string, projectId: string, directory: string): void {
  change(applicationDataRoot, (deletions) => ({ ...deletions, [projectId]: directory }));
}

/** Never fails: it follows something that has happened, and the next start finds out that the note is old. */
export function forgetProjectDeletion(applicationDataRoot: string, projectId: string): void {
  try {
    if (readProjectDeletions(applicationDataRoot)[projectId] === undefined) return;
    change(applicationDataRoot, ({ [projectId]: _noted, ...others }) => others);
  } catch (error) {
    console.error(`[Projects] the note of the deletion of ${projectId} stays`, error);
  }
}

/** Whether an earlier attempt has moved this folder to the trash, and got no further. */
export function isProjectFolderInTrash(applicationDataRoot: string, projectId: string, directory: string): boolean {
  return readProjectDeletions(applicationDataRoot)[projectId] === directory && isGone(directory);
}

/**
 * Ends at the start what a deletion has left. A project whose folder has reached the trash is deleted as the user
 * wanted; one whose folder is in its place, or there again, stays.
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
  return readJsonStateFile(storePath(applicationDataRoot), readDeletions) ?? {};
}

function change(applicationDataRoot: string, changed: (deletions: ProjectDeletions) => ProjectDeletions): void {
  changeJsonStateFile(storePath(applicationDataRoot), {
    read: readDeletions,
    change: (deletions = {}) => changed(deletions),
    mode: 0o600,
  });
}

function readDeletions(stored: unknown): ProjectDeletions | undefined {
  if (!isRecord(stored)) return undefined;
  return Object.fromEntries(
    Object.entries(stored).flatMap(([projectId, directory]) =>
      typeof directory === 'string' ? [[projectId, directory]] : [],
    ),
  );
}

function storePath(applicationDataRoot: string): string {
  return join(applicationDataRoot, 'state', 'project-deletions.v1.json');
}
