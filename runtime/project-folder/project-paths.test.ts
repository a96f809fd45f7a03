import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  availableVevaviDirectory,
  ensureProjectWorkspace,
  isVevaviDirectory,
  managedRevisionPath,
  moveNodeFileToTrash,
  projectRelativePath,
  resolveProjectEntry,
  resolveProjectPath,
  resolveVevaviPath,
  safePathComponent,
  stableVevaviDirectory,
  uniqueNodeFileName,
  vevaviRelativePath,
} from './project-paths.js';

let folder: string;
let projectRoot: string;

beforeEach(() => {
  folder = mkdtempSync(join(realpathSync(tmpdir()), 'ambrel-project-'));
  projectRoot = join(folder, 'project');
  ensureProjectWorkspace(projectRoot);
});
afterEach(() => rmSync(folder, { recursive: true }));

describe('a name for the file system', () => {
  it.each([
    ['a/b:c', 'a-b-c'],
    ['tab\there', 'tab-here'],
    ['  two \u3000 spaces ', 'two spaces'],
    ['end. . ..', 'end'],
    ['Ｆｕｌｌ　ｗｉｄｔｈ', 'Full width'],
    ['．．', 'fallback'],
    [' \u00a0 ', 'fallback'],
    ['con', 'con-'],
    ['COM¹.txt', 'COM1.txt-'],
    ['com10', 'com10'],
    ['x'.repeat(85), 'x'.repeat(80)],
    [`${'x'.repeat(79)}😀`, 'x'.repeat(79)],
    [`${'x'.repeat(79)}. end`, `${'x'.repeat(79)}.`],
  ])('%j becomes %j', (title, name) => {
    expect(safePathComponent(title, 'fallback')).toBe(name);
  });

  it('takes no time over a hostile title', () => {
    const start = performance.now();
    safePathComponent(`a${'. '.repeat(50_000)}b`, 'fallback');
    expect(performance.now() - start).toBeLessThan(1000);
  });
});

describe('a path of the project', () => {
  it('accepts both separators and returns to the stored form', () => {
    const path = resolveProjectPath(projectRoot, 'Vevavies\\Poster/a..b.png');
    expect(path).toBe([projectRoot, 'Vevavies', 'Poster', 'a..b.png'].join(sep));
    expect(projectRelativePath(projectRoot, path)).toBe('Vevavies/Poster/a..b.png');
  });

  it.each(['', '/etc', 'a//b', 'a/', 'a/./b', 'a/../b', '..\\b', '\\\\server\\share', 'a\0b'])('refuses %j', (path) => {
    expect(() => resolveProjectPath(projectRoot, path)).toThrow('Project relative path is invalid');
    expect(() => resolveVevaviPath(projectRoot, path)).toThrow('Vevavi relative path is invalid');
  });

  it('refuses files outside, also beside a folder whose name begins the same', () => {
    for (const path of [projectRoot, `${projectRoot}-copy/a.png`, join(projectRoot, '..', 'a.png')]) {
      expect(() => projectRelativePath(projectRoot, path)).toThrow('File must be inside the Project root');
      expect(() => vevaviRelativePath(projectRoot, path)).toThrow('File must be inside the Vevavi directory');
    }
  });

  it('never passes a link inside the project, and does not care for links above it', () => {
    symlinkSync(folder, join(projectRoot, 'out'));
    symlinkSync(join(projectRoot, 'Vevavies'), join(projectRoot, 'back'));
    for (const path of ['out', 'out/missing', 'back/a.png']) {
      expect(() => resolveProjectPath(projectRoot, path)).toThrow('Project path must not traverse a symbolic link');
    }
    expect(resolveProjectEntry(projectRoot, 'out')).toBe(join(projectRoot, 'out'));
    expect(() => resolveProjectEntry(projectRoot, 'out/project')).toThrow('must not traverse');

    const alias = join(folder, 'alias');
    symlinkSync(projectRoot, alias);
    expect(resolveProjectPath(alias, 'Vevavies')).toBe(join(alias, 'Vevavies'));
    expect(resolveProjectEntry(alias, 'Vevavies')).toBe(join(alias, 'Vevavies'));
  });
});

describe('the folder of a canvas', () => {
  it('has an accepted form', () => {
    const accepted = ['Vevavies/Poster', 'Vevavies\\Poster', 'Poster', 'vevavies'];
    const refused = ['', '.ambrel', 'Vevavies', 'Vevavies/a/b', 'other/Poster', '../Poster', 'Vevavies/..', 'Poster/'];
    expect([...accepted, ...refused].filter((directory) => isVevaviDirectory(directory, 'linux'))).toEqual(accepted);
    expect(['vevavies', '.Ambrel'].some((directory) => isVevaviDirectory(directory, 'darwin'))).toBe(false);
  });

  it('is numbered when the name is taken, on disk or by another canvas', () => {
    const available = (input = {}) => availableVevaviDirectory({ projectRoot, title: 'Foo', ...input });
    expect(available()).toBe('Vevavies/Foo');
    expect(available({ reservedDirectories: ['Vevavies\\foo'] })).toBe('Vevavies/Foo 2');
    expect(stableVevaviDirectory({ projectRoot, title: 'Foo' })).toBe('Vevavies/Foo');
    expect(stableVevaviDirectory({ projectRoot, title: 'Foo', reservedDirectories: ['Vevavies/Foo 2'] })).toBe(
      'Vevavies/Foo 3',
    );
    expect(available({ currentDirectory: 'Vevavies/Foo', reservedDirectories: ['Vevavies/Foo'] })).toBe('Vevavies/Foo');
    expect(available({ currentDirectory: 'Vevavies/Missing' })).toBe('Vevavies/Foo 2');
  });

  it('is not made behind a link', () => {
    rmSync(join(projectRoot, 'Vevavies'), { recursive: true });
    symlinkSync(folder, join(projectRoot, 'Vevavies'));
    expect(() => stableVevaviDirectory({ projectRoot, title: 'Foo' })).toThrow('must not traverse a symbolic link');
  });
});

describe('the file of a node', () => {
  it.each([
    [{ title: 'notes.md' }, 'notes 2.md'],
    [{ title: 'backup', sourceName: 'archive.tar.gz' }, 'backup.gz'],
    [{ title: 'Read', sourceName: 'README' }, 'Read.bin'],
    [{ title: 'new', sourceName: 'y.png', currentFileName: 'x.PNG' }, 'x.PNG'],
    [{ title: 'new', sourceName: 'y.png', currentFileName: 'x.jpg' }, 'new.png'],
    [{ title: '.env' }, '.md'],
    [{ title: 'con.txt' }, 'con-.md'],
    [{ title: 'x'.repeat(70) }, `${'x'.repeat(60)}.md`],
    [{ title: 'shot', sourceName: 'a.png:evil\\..\\b' }, sep === '/' ? 'shot.-b' : 'shot.bin'],
  ])('%j is called %j', (input, name) => {
    writeFileSync(join(projectRoot, 'notes.md'), '');
    expect(uniqueNodeFileName({ vevaviRoot: projectRoot, ...input })).toBe(name);
  });

  it('goes to the trash without covering what is there', () => {
    const trash = (content: string) => {
      const filePath = join(projectRoot, 'Vevavies', 'a.md');
      writeFileSync(filePath, content);
      return moveNodeFileToTrash(projectRoot, '../node', filePath);
    };
    const [first, second] = [trash('first'), trash('second')];
    expect(first).toBe(join(projectRoot, '.ambrel', 'trash', '..-node', 'a.md'));
    expect(second).toMatch(/[0-9a-f-]{36}-a\.md$/);
    expect([first, second].map((path) => readFileSync(path, 'utf8'))).toEqual(['first', 'second']);
  });

  it('keeps older contents under safe names, without making their folders', () => {
    const pathOf = (fileName: string) =>
      projectRelativePath(projectRoot, managedRevisionPath({ projectRoot, nodeId: '..', revisionId: 'a/b', fileName }));
    expect(pathOf('')).toBe('.ambrel/revisions/node/a-b/content.bin');
    // Without its ending nobody would know what the file holds.
    expect(pathOf(`${'a'.repeat(100)}.png`)).toBe(`.ambrel/revisions/node/a-b/${'a'.repeat(76)}.png`);
    expect(pathOf('con.md')).toBe('.ambrel/revisions/node/a-b/con.md-');
    expect(existsSync(join(projectRoot, '.ambrel', 'revisions', 'node'))).toBe(false);
  });
});

it('keeps a prepared project as it is', () => {
  mkdirSync(join(projectRoot, '.ambrel', 'trash', 'node'));
  ensureProjectWorkspace(projectRoot);
  expect(existsSync(join(projectRoot, '.ambrel', 'trash', 'node'))).toBe(true);
});
