/*
 * Checks the names of node files, the move to the trash and the paths of older contents, using
 * real folders. Before each test a new project root is prepared by ensureProjectWorkspace, which
 * has to make the Vevavies folder that the trash test writes into.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join, sep } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { temporaryFolder } from '../../platform/temporary-folder.js';
import { managedRevisionPath, moveNodeFileToTrash, uniqueNodeFileName } from './node-file-places.js';
import { ensureProjectWorkspace } from './project-folders.js';
import { projectRelativePath } from './project-paths.js';

let projectRoot: string;

beforeEach(() => {
  projectRoot = join(temporaryFolder(), 'project');
  ensureProjectWorkspace(projectRoot);
});

describe('the file of a node', () => {
  // Without a source name the ending is .md, and a source without an ending gives .bin. Endings
  // are compared without regard to case, so x.PNG stays for a png source while x.jpg gives way to
  // new.png.
  it.each([
    [{ title: 'notes.md' }, 'notes 2.md'],
    [{ title: 'backup', sourceName: 'archive.tar.gz' }, 'backup.gz'],
    [{ title: 'Read', sourceName: 'README' }, 'Read.bin'],
    [{ title: 'new', sourceName: 'y.png', currentFileName: 'x.PNG' }, 'x.PNG'],
    [{ title: 'new', sourceName: 'y.png', currentFileName: 'x.jpg' }, 'new.png'],
    [{ title: '.env' }, 'Node.md'],
    [{ title: 'Shot 2. The market' }, 'Shot 2. The market.md'],
    [{ title: 'Version 1.5', sourceName: 'a.m4a' }, 'Version 1.5.m4a'],
    [{ title: 'con.txt' }, 'con-.md'],
    [{ title: 'x'.repeat(70) }, `${'x'.repeat(60)}.md`],
    [{ title: 'shot', sourceName: 'a.png:evil\\..\\b' }, sep === '/' ? 'shot.-b' : 'shot.bin'],
  ])('%j is called %j', (input, name) => {
    // Takes the first choice of the first row: notes.md loses its ending, gets .md again, is found
    // taken and becomes "notes 2.md".
    writeFileSync(join(projectRoot, 'notes.md'), '');
    expect(uniqueNodeFileName({ vevaviRoot: projectRoot, ...input })).toBe(name);
  });

  it('goes to the trash without covering what is there', () => {
    const trash = (content: string) => {
      const filePath = join(projectRoot, 'Vevavies', 'a.md');
      writeFileSync(filePath, content);
      return moveNodeFileToTrash(projectRoot, '../node', filePath);
    };
    // The order matters: the first file gets the plain name, the second finds it taken and gets a
    // UUID in front.
    const [first, second] = [trash('first'), trash('second')];
    // The slash in the node's id becomes a dash, so the id stays one folder name inside the trash.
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
    // The added dash makes the name longer than the one given, so safeCopyName returns it without
    // adding .md again.
    expect(pathOf('con.md')).toBe('.ambrel/revisions/node/a-b/con.md-');
    expect(existsSync(join(projectRoot, '.ambrel', 'revisions', 'node'))).toBe(false);
  });
});
