import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { renameSync } from '../../platform/rename.js';
import { readJsonStateFile, writeJsonStateFile } from '../../platform/state-file.js';
import { keptDatabaseFolders, readWorkspaceDatabase } from '../../platform/workspace-database.js';
import type { DesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { forgetState } from './desktop-upgrade-state.js';
import { databaseFiles } from './restore-workspace-backup.js';

/**
 * The last way out when the database is damaged and there is no copy of it: the next start makes a new one, and opens the
 * projects again from their folders. The damaged database is kept. Gives its folder.
 */
export function setWorkspaceAside(layout: DesktopStorageLayout, now = new Date()): string {
  const kept = join(damagedRoot(layout), now.toISOString().replace(/[:.]/g, '-'));
  // Before anything moves: without the note, a start after a crash would show an empty workspace.
  noteLostWorkspace(layout);
  mkdirSync(kept, { recursive: true });
  forgetState(layout);
  // The database goes last: where it is still in its place, the next start offers the same way out.
  for (const ending of databaseFiles.toReversed()) {
    const file = layout.databasePath + ending;
    if (existsSync(file)) renameSync(file, join(kept, basename(file)));
  }
  return kept;
}

/** Has the next start open all projects again, and take over what only the damaged database knows. */
export function noteLostWorkspace(layout: DesktopStorageLayout): void {
  writeJsonStateFile(notePath(layout), findProjectFolders(layout));
}

/**
 * What a workspace may lack whose damaged database was replaced: the folders of its projects, and what only that database
 * knows.
 */
export function findLostWorkspace(
  layout: DesktopStorageLayout,
): { projectFolders: string[]; damagedDatabase: string } | undefined {
  const projectFolders = readJsonStateFile(notePath(layout), readFolders);
  const [last] = existsSync(damagedRoot(layout)) ? readdirSync(damagedRoot(layout)).sort().slice(-1) : [];
  if (!projectFolders || last === undefined) return undefined;
  // Only now: while the damage was met, a folder may have counted as away for a moment.
  const present = projectFolders.filter((folder) => existsSync(join(folder, '.ambrel', 'project.json')));
  return { projectFolders: present, damagedDatabase: join(damagedRoot(layout), last, basename(layout.databasePath)) };
}

export function forgetLostWorkspace(layout: DesktopStorageLayout): void {
  rmSync(notePath(layout), { force: true });
}

/** Notes where all projects are, for when the database cannot tell it any more. */
export function noteProjectFolders(layout: DesktopStorageLayout): void {
  const folders = readProjectFolders(layout.databasePath);
  if (folders && !isDeepStrictEqual(folders, readNotedFolders(layout))) {
    writeJsonStateFile(knownFoldersPath(layout), folders);
  }
}

/**
 * Folders of projects. Those that the application has made lie in one place; where the others are, the database may
 * still tell, or else the last note.
 */
function findProjectFolders(layout: DesktopStorageLayout): string[] {
  const { managedProjectsRoot, databasePath } = layout;
  const managed = existsSync(managedProjectsRoot)
    ? readdirSync(managedProjectsRoot).map((name) => join(managedProjectsRoot, name))
    : [];
  const known = readProjectFolders(databasePath) ?? readNotedFolders(layout) ?? [];
  return [...new Set([...managed, ...known])];
}

function readProjectFolders(databasePath: string): string[] | undefined {
  try {
    return readWorkspaceDatabase(databasePath, (database) =>
      database.prepare<[], string>('SELECT canonical_path FROM project_folder_bindings ORDER BY rowid').pluck().all(),
    );
  } catch {
    return undefined; // the damage is there too
  }
}

const damagedRoot = ({ stateRoot }: DesktopStorageLayout) => join(stateRoot, keptDatabaseFolders.damaged);
const readNotedFolders = (layout: DesktopStorageLayout) => readJsonStateFile(knownFoldersPath(layout), readFolders);
const knownFoldersPath = ({ stateRoot }: DesktopStorageLayout) => join(stateRoot, 'project-folders.json');
const notePath = ({ stateRoot }: DesktopStorageLayout) => join(stateRoot, 'projects-to-reopen.json');

function readFolders(stored: unknown): string[] | undefined {
  return Array.isArray(stored) && stored.every((path) => typeof path === 'string') ? stored : undefined;
}
