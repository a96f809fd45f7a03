/*
 * Runs the way out of a damaged or emptied database against real files in temporary data roots:
 * telling damage from other trouble, choosing a backup, putting it in place and starting again.
 * Most cases begin with openDamaged, which makes the backups first and then ruins the database.
 * The backups get their ages through file times, as findLastBackup goes by those. The start that
 * follows a repair is part of the check, because the state noted by an earlier start decides
 * whether the restored data are accepted.
 */
import { copyFileSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { setSilent } from '../../platform/silent-folders.js';
import { resolveDesktopStorageLayout } from '../data-root/desktop-storage-layout.js';
import { copyWorkspaceDaily } from './daily-copies.js';
import { findLastBackup, isWorkspaceDamaged, replaceDamagedWorkspace } from './damaged-workspace.js';
import { findLostWorkspace, setWorkspaceAside } from './start-anew.js';
import { dataRoot, prepare, startRuntime, writeWorkspaceDatabase } from './testing/data-root.js';

/** Data whose database was overwritten in its middle, with backups of these ages in days. */
function openDamaged(backups: Record<string, number>) {
  const root = dataRoot();
  const layout = resolveDesktopStorageLayout(root);
  const { databasePath, stateRoot } = layout;
  const folder = join(stateRoot, 'backups');
  mkdirSync(folder, { recursive: true });
  // The copies have to be made while the database is still whole; it is overwritten only after
  // this loop.
  for (const [name, age] of Object.entries(backups)) {
    const path = join(folder, `workspace-before-${name}.sqlite`);
    if (name.startsWith('damaged')) writeFileSync(path, 'no database');
    else copyFileSync(databasePath, path);
    // utimes takes seconds, so an age of 3 sets the file back by 259,200.
    const time = Date.now() / 1_000 - age * 86_400;
    utimesSync(path, time, time);
  }
  // The fill runs from byte 4,096 to the end. The SQLite header at the very start survives, so the
  // file still passes for a database until its pages are read.
  const damaged = readFileSync(databasePath).fill(0xa5, 4_096);
  writeFileSync(databasePath, damaged);
  return { root, layout, damaged };
}

it('finds the newest backup that is whole', async () => {
  const { layout } = openDamaged({ old: 9, new: 3, 'damaged-newest': 1 });
  writeFileSync(join(layout.stateRoot, 'backups/notes.txt'), '');
  // What a full disk has left is no backup.
  writeFileSync(join(layout.stateRoot, 'backups/workspace-before-empty.sqlite'), '');
  expect(await isWorkspaceDamaged(layout)).toBe(true);
  // By age the empty file comes first, then "damaged-newest"; both fail the verification, and
  // "new" with its 3 days is the first that passes. The text file is left out by its name before
  // anything is read.
  expect(await findLastBackup(layout)).toBe('backups/workspace-before-new.sqlite');
  expect(await findLastBackup(openDamaged({}).layout)).toBeUndefined();
});

it('tells a database that nobody can open from a damaged one', async () => {
  const { layout } = openDamaged({});
  writeFileSync(layout.databasePath, 'no database');
  expect(await isWorkspaceDamaged(layout)).toBe(true);
  // A folder at this path exists, so the check goes on to open it. The error it gets is neither
  // SQLITE_CORRUPT nor SQLITE_NOTADB, and a backup must not take the place of such data.
  rmSync(layout.databasePath);
  mkdirSync(layout.databasePath);
  expect(await isWorkspaceDamaged(layout)).toBe(false);
});

it('starts with the backup again, and keeps the damaged database', async () => {
  const { root, layout, damaged } = openDamaged({ last: 1 });
  await expect(prepare(root)).rejects.toMatchObject({ code: 'data_unavailable' });
  await expect(replaceDamagedWorkspace(layout, 'backups/workspace-before-none.sqlite')).rejects.toThrow();
  // The failed attempt has removed its own dated folder again, as the database was still in place.
  // The parent folder stays, and is empty.
  expect(readdirSync(join(layout.stateRoot, 'damaged'))).toEqual([]);
  const kept = await replaceDamagedWorkspace(layout, 'backups/workspace-before-last.sqlite');
  expect(readFileSync(join(kept, 'workspace.sqlite'))).toEqual(damaged);
  // The backup is copied and not moved, so it can serve a second time.
  expect(readdirSync(join(layout.stateRoot, 'backups'))).toEqual(['workspace-before-last.sqlite']);
  expect(await isWorkspaceDamaged(layout)).toBe(false);
  // What the backup lacks is taken over by the next start.
  expect(findLostWorkspace(layout)).toEqual({ projectFolders: [], damagedDatabase: join(kept, 'workspace.sqlite') });
  startRuntime(await prepare(root));
});

it('offers the last backup in place of a database that was emptied', async () => {
  const root = dataRoot();
  const layout = resolveDesktopStorageLayout(root);
  // This start has to complete. Without a completed state, a database without tables counts as a
  // new one and not as an emptied one.
  startRuntime(await prepare(root));
  const database = readFileSync(layout.databasePath);
  const empty = () => writeFileSync(layout.databasePath, '');
  empty();
  mkdirSync(join(layout.stateRoot, 'backups'), { recursive: true });
  writeFileSync(join(layout.stateRoot, 'backups/workspace-before-last.sqlite'), database);
  await expect(prepare(root)).rejects.toMatchObject({ code: 'data_unavailable' });
  expect(await isWorkspaceDamaged(layout)).toBe(true);
  await replaceDamagedWorkspace(layout, 'backups/workspace-before-last.sqlite');
  expect(readFileSync(layout.databasePath).length).toBe(database.length);
  startRuntime(await prepare(root));
});

it('starts although a power cut has emptied what it noted of the data', async () => {
  const root = dataRoot();
  const { stateRoot } = resolveDesktopStorageLayout(root);
  startRuntime(await prepare(root));
  for (const name of ['desktop-upgrade-state.json', 'storage-layout-v5.json', 'webview-data-layout-v1.json']) {
    // Each file is emptied on its own with the others whole, and the start has to write it again
    // with its content.
    writeFileSync(join(stateRoot, name), '');
    startRuntime(await prepare(root));
    expect(readFileSync(join(stateRoot, name), 'utf8')).toContain('"schema"');
  }
});

it('takes an older backup although the start of this version has failed on the damaged data', async () => {
  const root = dataRoot();
  const layout = resolveDesktopStorageLayout(root);
  const backup = 'backups/workspace-before-last.sqlite';
  mkdirSync(join(layout.stateRoot, 'backups'));
  writeWorkspaceDatabase(join(layout.stateRoot, backup), { schema: 10 });
  (await prepare(root)).fail(new Error('The runtime met a damaged page'));
  await replaceDamagedWorkspace(layout, backup);
  const { state } = await prepare(root);
  // The replacement has forgotten the failed plan, so a new one takes schema 10 as its source.
  // Under the old plan, 10 would lie below the source version and the start would be refused.
  expect(state).toMatchObject({ status: 'prepared', sourceVersions: { workspaceSchema: 10 } });
});

it('sets a damaged database without a backup aside, and knows which projects to open again', async () => {
  const { root, layout, damaged } = openDamaged({});
  const folder = join(layout.managedProjectsRoot, 'Herons');
  mkdirSync(join(folder, '.ambrel'), { recursive: true });
  writeFileSync(join(folder, '.ambrel/project.json'), '{}');
  // Without .ambrel/project.json this folder is no project, and must be missing from the list
  // expected below.
  mkdirSync(join(layout.managedProjectsRoot, 'Holiday'));
  // The runtime had not heard of the folder yet when it met the damage.
  setSilent(folder, true);
  const kept = setWorkspaceAside(layout);
  setSilent(folder, false);
  expect(readFileSync(join(kept, 'workspace.sqlite'))).toEqual(damaged);
  startRuntime(await prepare(root));
  expect(findLostWorkspace(layout)).toEqual({
    projectFolders: [folder],
    damagedDatabase: join(kept, 'workspace.sqlite'),
  });
});

it('copies the database once a day in a quiet moment, and keeps three copies that are whole', async () => {
  const { layout } = openDamaged({ upgrade: 9 });
  const copies = () => readdirSync(join(layout.stateRoot, 'backups')).filter((name) => name.includes('daily'));
  const day = 86_400_000;
  // The extra hour takes the moment past the quiet minute after the last write. Only the clock
  // given to the function moves; the files keep their real times.
  const later = (days: number) => Date.now() + days * day + 3_600_000;
  await expect(copyWorkspaceDaily(layout, later(0))).rejects.toThrow();
  await replaceDamagedWorkspace(layout, 'backups/workspace-before-upgrade.sqlite');
  // There is no daily copy yet, so one is due, but the backup has only just been put in place and
  // the quiet minute has not passed.
  expect(await copyWorkspaceDaily(layout)).toBe(false);
  // These are functions and not promises, so that the loop can run them one after another and each
  // sees the copies made before it.
  const made = [0, 0.5, 1, 2, 3].map((days) => async () => copyWorkspaceDaily(layout, later(days)));
  const answers: boolean[] = [];
  for (const copy of made) answers.push(await copy());
  // Half a day on, the first copy is 13 hours old and none is due; one day on, it is 25 hours old.
  // Four copies are made in all, and the fourth removes the first.
  expect(answers).toEqual([true, false, true, true, true]);
  expect(copies()).toHaveLength(3);
  expect(await findLastBackup(layout)).toBe(`backups/${copies().at(-1)}`);
});
