import {
  cpSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join, relative } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { temporaryFolder } from '../../../../platform/temporary-folder.js';
import { openSQLiteConnection } from '../../../infrastructure/sqlite/connection.js';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import { SQLiteVevaviDocumentRepository } from '../sqlite/sqlite-vevavi-document-repository.js';
import { recoverInterruptedFileMoves, VevaviFileMoves } from './vevavi-file-moves.js';
import { VevaviRevisionService } from './vevavi-revision-service.js';

vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return {
    ...fs,
    renameSync: vi.fn(fs.renameSync),
    lstatSync: vi.fn(fs.lstatSync),
    readFileSync: vi.fn(fs.readFileSync),
  };
});

afterEach(() => void vi.restoreAllMocks());

/** Locks the file at one of the moves, as another program does on Windows that has it open. */
function lockFileAtMove(number: number): void {
  const rename = vi.mocked(renameSync);
  const move = rename.getMockImplementation()!;
  for (let earlier = 1; earlier < number; earlier += 1) rename.mockImplementationOnce(move);
  rename.mockImplementationOnce(() => {
    throw new Error('EBUSY');
  });
}

/** The content of every file, journals included. */
function filesIn(folder: string): Record<string, string> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const paths = entries.map(({ parentPath, name }) => join(parentPath, name));
  return Object.fromEntries(paths.map((path) => [relative(folder, path), readFileSync(path, 'utf8')]));
}

/** "a.md" gives way to "b.md" in the change that makes revision 5. */
function openMoves() {
  const projectRoot = temporaryFolder();
  const path = (name: string) => join(projectRoot, name);
  mkdirSync(path('canvas'));
  mkdirSync(path('trash'));
  writeFileSync(path('canvas/a.md'), 'A');
  writeFileSync(path('trash/b.md'), 'B');
  const files = new VevaviFileMoves({ projectRoot, vevaviId: 'canvas', toRevision: 5 });
  return {
    path,
    files,
    apply: () =>
      files.apply([
        { source: path('canvas/a.md'), target: path('trash/a.md') },
        { source: path('trash/b.md'), target: path('canvas/a.md') },
      ]),
    start: (revision?: number) =>
      recoverInterruptedFileMoves({ projectRoots: ['/missing', projectRoot], documentRevision: () => revision }),
    present: () => filesIn(projectRoot),
  };
}

const before = { 'canvas/a.md': 'A', 'trash/b.md': 'B' };
const after = { 'canvas/a.md': 'B', 'trash/a.md': 'A' };

describe('moves of files', () => {
  it('last when they are committed, and are undone when they are not', () => {
    const committed = openMoves();
    committed.apply();
    committed.files.commit();
    expect(committed.present()).toEqual(after);
    const failed = openMoves();
    failed.apply();
    failed.files.rollback();
    expect(failed.present()).toEqual(before);
  });

  it.each([
    ['are undone by the next start when the process ended before the commit', 4, before],
    ['last when the process ended after it', 5, after],
    ['are undone when the canvas is not known', undefined, before],
  ])('%s', (_case, revision, expected) => {
    const { apply, start, present } = openMoves();
    apply();
    start(revision);
    expect(present()).toEqual(expected);
  });

  it('come from journals that are files, and not links to anything', () => {
    const { path, files, apply, start, present } = openMoves();
    apply();
    const [journal = ''] = readdirSync(path('.ambrel'));
    renameSync(path(`.ambrel/${journal}`), path('elsewhere'));
    symlinkSync(path('elsewhere'), path(`.ambrel/${journal}`));
    start();
    expect(present()).toMatchObject(after);
    files.commit();
  });

  it('never replace a file', () => {
    const { apply, files, path, present } = openMoves();
    writeFileSync(path('trash/a.md'), 'Other');
    expect(apply).toThrow('A file already exists where "a.md" belongs');
    files.rollback();
    expect(present()).toEqual({ ...before, 'trash/a.md': 'Other' });
  });

  it('are undone later when a file cannot go back at once, whatever the canvas has become since', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { apply, files, start, present } = openMoves();
    apply();
    lockFileAtMove(1);
    files.rollback();
    expect(log).toHaveBeenCalledOnce();
    expect(present()).toMatchObject(after);
    start(9);
    expect(present()).toEqual(before);
  });

  it.each([
    ['a folder on the way has become a file', 'canvas/a.md/b.md'],
    ['a name is too long', `canvas/${'b'.repeat(300)}.md`],
    ['nobody may look there', 'closed/b.md'],
  ])('are all undone that can be when %s', (_case, target) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    const { path, files, start, present } = openMoves();
    writeFileSync(path('canvas/c.md'), 'C');
    mkdirSync(path('closed'));
    vi.mocked(lstatSync).mockImplementation(((place: string, options?: { throwIfNoEntry: false }) => {
      if (place.startsWith(path('closed/'))) throw Object.assign(new Error('EACCES'), { code: 'EACCES' });
      return statSync(place, options);
    }) as typeof lstatSync);
    const moves = [
      { source: path('canvas/c.md'), target: path('trash/c.md') },
      { source: path('trash/b.md'), target: path(target) },
    ];
    expect(() => files.apply(moves)).toThrow();
    files.rollback();
    expect(present()).toMatchObject({ ...before, 'canvas/c.md': 'C' });
    start(9);
    expect(present()).toMatchObject({ ...before, 'canvas/c.md': 'C' });
    log.mockRestore();
  });

  it('wait for a journal that cannot be read now', () => {
    const { path, apply, start, present } = openMoves();
    apply();
    const journal = path(`.ambrel/${readdirSync(path('.ambrel'))[0]}`);
    vi.mocked(readFileSync).mockImplementationOnce(() => {
      throw new Error('EIO');
    });
    expect(start(4)).toEqual([{ item: journal, error: new Error('EIO') }]);
    expect(start(4)).toEqual([]);
    expect(present()).toEqual(before);
  });

  it.each([
    ['leads out of the project', { vevaviId: 'canvas', moves: [{ source: '../out.md', target: 'canvas/a.md' }] }],
    ['was cut off', '{"vevaviId":"can'],
    ['says something else', { vevaviId: 'canvas', moves: [null] }],
  ])('are left alone when their journal %s', (_case, journal) => {
    const { path, start, present } = openMoves();
    mkdirSync(path('.ambrel'));
    writeFileSync(path('.ambrel/file-moves-1.json'), typeof journal === 'string' ? journal : JSON.stringify(journal));
    start(4);
    expect(present()).toEqual(before);
  });
});

describe('undo', () => {
  function open() {
    const canvas = openVevaviContent();
    const { vevaviId, addNodes, trash, workspace, documents } = canvas;
    const revisions = new VevaviRevisionService(canvas);
    addNodes({ id: 'a', text: 'A' }, { id: 'b', text: 'B' });
    trash.remove(vevaviId, ['a', 'b']);
    return {
      ...canvas,
      projectRoot: workspace!.projectRoot,
      undo: () => revisions.restoreLatest(vevaviId, 'undo'),
      look: () => [filesIn(workspace!.projectRoot), documents.findDocumentNodes(vevaviId, ['a', 'b'])],
    };
  }

  it('moves nothing and changes no row when one file cannot move', () => {
    const { undo, look } = open();
    const before = look();
    lockFileAtMove(2);
    expect(undo).toThrow('EBUSY');
    expect(look()).toEqual(before);
  });

  it('leaves rows and files together when the process is killed between the moves and the commit', () => {
    const { undo, look, host, folder } = open();
    const before = look();
    // What is on the disk at that moment is what the next start finds.
    const disk = join(temporaryFolder(), 'copy');
    vi.spyOn(host, 'reconcileRestoredVevaviOperations').mockImplementation(() =>
      cpSync(folder, disk, { recursive: true }),
    );
    undo();
    expect(look()).not.toEqual(before);

    const database = openSQLiteConnection(join(disk, 'workspace.sqlite'));
    const documents = new SQLiteVevaviDocumentRepository(database);
    const projectRoot = join(disk, 'Project');
    expect(filesIn(projectRoot)).not.toEqual(before[0]);
    recoverInterruptedFileMoves({
      projectRoots: [projectRoot],
      documentRevision: (vevaviId) => documents.getDocumentRevision(vevaviId),
    });
    expect([filesIn(projectRoot), documents.findDocumentNodes('project/canvas', ['a', 'b'])]).toEqual(before);
    database.close();
  });
});
