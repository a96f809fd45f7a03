/*
 * Checks the way from stored relative paths to absolute ones and back, with the refusals on both.
 * The project lies one level below the temporary folder, which leaves room for files, links and an
 * alias outside it. Canvas functions get the same input as project functions, because they wrap
 * them and change only the message of most errors.
 */
import { symlinkSync } from 'node:fs';
import { join, sep } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { ensureProjectWorkspace } from './project-folders.js';
import {
  projectRelativePath,
  resolveProjectEntry,
  resolveProjectPath,
  resolveVevaviPath,
  vevaviRelativePath,
} from './project-paths.js';

let folder: string;
let projectRoot: string;

beforeEach(() => {
  folder = temporaryFolder();
  projectRoot = join(folder, 'project');
  ensureProjectWorkspace(projectRoot);
});

describe('a path of the project', () => {
  it('accepts both separators and returns to the stored form', () => {
    // Two dots within a name are no ".." segment, so this one passes.
    const path = resolveProjectPath(projectRoot, 'Vevavies\\Poster/a..b.png');
    expect(path).toBe([projectRoot, 'Vevavies', 'Poster', 'a..b.png'].join(sep));
    expect(projectRelativePath(projectRoot, path)).toBe('Vevavies/Poster/a..b.png');
  });

  // Backslashes are turned before the path is split: "..\\b" is seen as "../b", and "/etc" fails
  // by its empty first segment.
  it.each(['', '/etc', 'a//b', 'a/', 'a/./b', 'a/../b', '..\\b', '\\\\server\\share', 'a\0b'])('refuses %j', (path) => {
    expect(() => resolveProjectPath(projectRoot, path)).toThrow('Project relative path is invalid');
    expect(() => resolveVevaviPath(projectRoot, path)).toThrow('Vevavi relative path is invalid');
  });

  it('refuses files outside, also beside a folder whose name begins the same', () => {
    // The root must be followed by a separator, which rules out both the root itself and the
    // "-copy" folder.
    for (const path of [projectRoot, `${projectRoot}-copy/a.png`, join(projectRoot, '..', 'a.png')]) {
      expect(() => projectRelativePath(projectRoot, path)).toThrow('File must be inside the Project root');
      expect(() => vevaviRelativePath(projectRoot, path)).toThrow('File must be inside the Vevavi directory');
    }
  });

  it('never passes a link inside the project, and does not care for links above it', () => {
    symlinkSync(folder, join(projectRoot, 'out'));
    // Leads back into the project and is refused all the same: being a link counts, not where it
    // leads.
    symlinkSync(join(projectRoot, 'Vevavies'), join(projectRoot, 'back'));
    for (const path of ['out', 'out/missing', 'back/a.png']) {
      expect(() => resolveProjectPath(projectRoot, path)).toThrow('Project path must not traverse a symbolic link');
    }
    // Only the folders above an entry are checked here, so "out" may be a link itself but not be
    // passed through.
    expect(resolveProjectEntry(projectRoot, 'out')).toBe(join(projectRoot, 'out'));
    expect(() => resolveProjectEntry(projectRoot, 'out/project')).toThrow('must not traverse');

    const alias = join(folder, 'alias');
    symlinkSync(projectRoot, alias);
    // The walk starts below the root, so the alias is not looked at, and the result keeps it
    // instead of the real path.
    expect(resolveProjectPath(alias, 'Vevavies')).toBe(join(alias, 'Vevavies'));
    expect(resolveProjectEntry(alias, 'Vevavies')).toBe(join(alias, 'Vevavies'));
  });
});
