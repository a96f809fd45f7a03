/*
 * Checks how project folders are prepared, closed to other users and allotted to canvases, against
 * a real file system. Each test gets a project of its own that is already prepared, so what a test
 * creates or links cannot reach the next one.
 */
import { chmodSync, existsSync, mkdirSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import {
  availableVevaviDirectory,
  ensureProjectWorkspace,
  isVevaviDirectory,
  stableVevaviDirectory,
} from './project-folders.js';

let projectRoot: string;

beforeEach(() => {
  projectRoot = join(temporaryFolder(), 'project');
  ensureProjectWorkspace(projectRoot);
});

it('keeps a prepared project as it is', () => {
  // Not recursive, so this also fails if the setup did not make the trash folder.
  mkdirSync(join(projectRoot, '.ambrel', 'trash', 'node'));
  ensureProjectWorkspace(projectRoot);
  expect(existsSync(join(projectRoot, '.ambrel', 'trash', 'node'))).toBe(true);
});

it.skipIf(process.platform === 'win32')('shows its conversations only to those who may write in the project', () => {
  // With 0o775 the group may write but others may not, so only 0o007 is taken away and 0o777
  // becomes 0o770.
  for (const [rights, expected] of [
    [0o755, 0o700],
    [0o775, 0o770],
    [0o777, 0o777],
  ] as const) {
    const folder = join(projectRoot, '.ambrel');
    chmodSync(projectRoot, rights);
    // Opened again in each round, because the code only takes rights away: the 0o700 of the first
    // round would otherwise remain.
    chmodSync(folder, 0o777);
    ensureProjectWorkspace(projectRoot);
    expect(statSync(folder).mode & 0o777).toBe(expected);
  }
});

describe('the folder of a canvas', () => {
  it('has an accepted form', () => {
    const accepted = ['Vevavies/Poster', 'Vevavies\\Poster', 'Poster', 'vevavies'];
    const refused = ['', '.ambrel', 'Vevavies', 'Vevavies/a/b', 'other/Poster', '../Poster', 'Vevavies/..', 'Poster/'];
    expect([...accepted, ...refused].filter((directory) => isVevaviDirectory(directory, 'linux'))).toEqual(accepted);
    expect(['vevavies', '.Ambrel'].some((directory) => isVevaviDirectory(directory, 'darwin'))).toBe(false);
  });

  it('is numbered when the name is taken, on disk or by another canvas', () => {
    // Creates no canvas folder, so the name is still free until stableVevaviDirectory takes it.
    // The expectations below depend on that order.
    const available = (input = {}) => availableVevaviDirectory({ projectRoot, title: 'Foo', ...input });
    expect(available()).toBe('Vevavies/Foo');
    expect(available({ reservedDirectories: ['Vevavies\\foo'] })).toBe('Vevavies/Foo 2');
    expect(stableVevaviDirectory({ projectRoot, title: 'Foo' })).toBe('Vevavies/Foo');
    expect(stableVevaviDirectory({ projectRoot, title: 'Foo', reservedDirectories: ['Vevavies/Foo 2'] })).toBe(
      'Vevavies/Foo 3',
    );
    expect(available({ currentDirectory: 'Vevavies/Foo', reservedDirectories: ['Vevavies/Foo'] })).toBe('Vevavies/Foo');
    // A current folder that is missing cannot be the same as Foo, which is on disk by now. Foo 2
    // was only reserved in an earlier call and never created, so it is free.
    expect(available({ currentDirectory: 'Vevavies/Missing' })).toBe('Vevavies/Foo 2');
  });

  it('is not made behind a link', () => {
    // The link needs the name for itself. The error then comes while the workspace is prepared,
    // before any name is tried.
    rmSync(join(projectRoot, 'Vevavies'), { recursive: true });
    symlinkSync(temporaryFolder(), join(projectRoot, 'Vevavies'));
    expect(() => stableVevaviDirectory({ projectRoot, title: 'Foo' })).toThrow('must not traverse a symbolic link');
  });
});
