import { cpSync, mkdirSync, renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { openCanvasFolder } from '../../testing/canvas-folder-fixture.js';

afterEach(() => void vi.restoreAllMocks());

const synchronized = 'Synchronized Vevavi directory files';

describe('a card whose file was changed outside', () => {
  it('shows the new text; what the file held before is history without content', () => {
    const { addText, read, pathOf, undoReasons, services, vevaviId } = openCanvasFolder();
    const id = addText('Plan', 'One');
    writeFileSync(pathOf('Plan.md'), 'Two');
    read();
    writeFileSync(pathOf('Plan.md'), 'Three');
    const [card] = read().nodes;
    expect(card).toMatchObject({ id, kind: 'instruction', data: { title: 'Plan.md', description: 'Three' } });
    expect(card!.file!.revisions).toMatchObject([
      { number: 3, origin: 'external', availability: 'workspace', locator: 'Plan.md', byteSize: 5 },
      { number: 2, origin: 'external', availability: 'metadata_only', byteSize: 3 },
      { number: 1, origin: 'user', availability: 'managed' },
    ]);
    expect(undoReasons().filter((reason) => reason === synchronized)).toHaveLength(2);
    expect(services.vevaviFileScan.scan(vevaviId)).toBe(false);
  });

  it('shows a new medium as the next version of the old one', () => {
    const { importFile, read, pathOf } = openCanvasFolder();
    const id = importFile('sky.png', 'blue');
    const [before] = read().nodes[0]!.data.items!;
    writeFileSync(pathOf('sky.png'), 'black');
    const [card] = read().nodes;
    expect(card).toMatchObject({ id, kind: 'artifact', data: { description: 'Local file' } });
    expect(card!.data.items).toMatchObject([
      { name: 'sky.png', version: 2, versionFamilyId: before!.versionFamilyId, parentItemIds: [before!.id], size: 5 },
    ]);
  });

  it('stays as it is when only the time is new', () => {
    const { addText, read, pathOf, services, vevaviId } = openCanvasFolder();
    addText('Plan', 'One');
    const before = read();
    utimesSync(pathOf('Plan.md'), 1, 1);
    expect(read()).toEqual(before);
    expect(services.vevaviDocuments.listFileScanNodes(vevaviId)).toMatchObject([{ fileMtimeMs: 1000 }]);
  });

  it('is marked once as having lost its file, and takes it back', () => {
    const { addText, read, pathOf, folder, undoReasons, services, vevaviId, fillText } = openCanvasFolder();
    const id = addText('Plan', 'One');
    writeFileSync(pathOf('Plan.md'), 'Two');
    read();
    renameSync(pathOf('Plan.md'), join(folder, 'Plan.md'));
    const [revision] = read().nodes[0]!.file!.revisions;
    expect(revision).toMatchObject({ number: 2, availability: 'metadata_only' });
    const reasons = undoReasons();
    expect(services.vevaviFileScan.scan(vevaviId)).toBe(false);

    renameSync(join(folder, 'Plan.md'), pathOf('Plan.md'));
    expect(read().nodes).toMatchObject([{ id, data: { description: 'Two' } }]);
    expect(undoReasons()).toEqual(reasons);
    // The only copy is the file again, so it is kept before another text comes.
    fillText(id, 'Three');
    expect(read().nodes[0]!.file!.revisions[1]).toMatchObject({ origin: 'external', availability: 'managed' });
  });
});

describe('a file that somebody has renamed', () => {
  it('stays the file of its card, whose title follows where it was the name', () => {
    const { addText, importFile, read, pathOf, services, vevaviId, undoReasons, undo, files } = openCanvasFolder();
    const plan = addText('Plan', 'One');
    const idea = addText('Idea', 'Two');
    services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: vevaviId,
      updates: [{ nodeId: idea, title: 'My idea' }],
    });
    const sky = importFile('sky.png', 'blue');
    writeFileSync(pathOf('sea.png'), 'green');
    const before = read().nodes;
    for (const [from, to] of [
      ['Plan.md', 'Night plan.md'],
      ['Idea.md', 'b.md'],
      ['sky.png', 'night.png'],
      ['sea.png', 'lake.png'],
    ]) {
      renameSync(pathOf(from!), pathOf(to!));
    }
    const { nodes } = read();
    expect(nodes.map(({ id, data, file }) => [id, data.title, file?.vevaviRelativePath])).toEqual([
      [plan, 'Night plan', 'Night plan.md'],
      [idea, 'My idea', 'b.md'],
      [sky, 'night.png', 'night.png'],
      [before[3]!.id, 'lake.png', 'lake.png'],
    ]);
    expect(nodes.map(({ position }) => position)).toEqual(before.map(({ position }) => position));
    expect(nodes[3]).toMatchObject({
      data: { items: [{ name: 'lake.png', localPath: pathOf('lake.png') }] },
      file: { revisions: [{ availability: 'workspace', locator: 'lake.png' }] },
    });
    const [item] = nodes[3]!.data.items!;
    expect(services.artifactVersionReads.get(item!.id)!.item).toMatchObject({ localPath: pathOf('lake.png') });
    expect(undoReasons().filter((reason) => reason === synchronized)).toHaveLength(2);
    expect(services.vevaviFileScan.scan(vevaviId)).toBe(false);

    undo();
    expect(Object.keys(files())).toEqual(['Night plan.md', 'b.md', 'lake.png', 'night.png']);
    expect(read().nodes[0]).toMatchObject({ data: { title: 'Plan' }, file: { vevaviRelativePath: 'Night plan.md' } });
  });

  it('is a new one when it was copied', () => {
    const { addText, read, pathOf } = openCanvasFolder();
    addText('Plan', 'One');
    cpSync(pathOf('Plan.md'), pathOf('Plan 2.md'), { preserveTimestamps: true });
    expect(read().nodes.map(({ data }) => data.title)).toEqual(['Plan', 'Plan 2.md']);
  });
});

it('lays a collection of files out in rows, in the order of their names', () => {
  const { read, pathOf } = openCanvasFolder();
  for (let number = 1; number <= 23; number += 1) writeFileSync(pathOf(`${number}.png`), `${number}`);
  const { nodes } = read();
  expect(nodes.map(({ data }) => data.title)).toEqual(nodes.map((_, index) => `${index + 1}.png`));
  const [first, , , , , , , , , tenth, eleventh, twelfth] = nodes.map(({ position }) => position);
  expect(tenth!.y).toBe(first!.y);
  expect(eleventh!.x).toBe(first!.x);
  expect(eleventh!.y).toBeGreaterThan(first!.y + 96);
  expect(twelfth!.y).toBe(eleventh!.y);
  expect(new Set(nodes.map(({ position }) => position.y)).size).toBe(3);
});

describe('a file that is new in the folder', () => {
  it('becomes a card, to the right of all others', () => {
    const { read, pathOf, files, services, sessionId, undoReasons } = openCanvasFolder();
    for (const name of ['a.png', 'b.png', 'c.png']) writeFileSync(pathOf(name), name);
    const { nodes } = read();
    const [first, second, third] = nodes.map(({ position }) => position);
    expect(first).toEqual({ x: 170, y: 140 });
    expect(second!.x - first!.x).toBeGreaterThan(96);
    expect(third).toEqual({ x: 2 * second!.x - first!.x, y: 140 });
    expect(nodes[0]).toMatchObject({
      kind: 'source',
      file: { vevaviRelativePath: 'a.png', revisions: [{ number: 1, origin: 'external', availability: 'workspace' }] },
      data: { eyebrow: 'NODE FILE', title: 'a.png', description: 'Workspace file', badge: 'Workspace' },
    });
    expect(undoReasons()).toEqual([synchronized]);

    services.vevaviRevisions.restoreLatest(sessionId, 'undo');
    expect(files()).toEqual({});
    expect(read().nodes).toEqual([]);
  });

  it('is shown as text up to one mebibyte', () => {
    const { read, pathOf } = openCanvasFolder();
    const text = 'x'.repeat(1024 ** 2);
    writeFileSync(pathOf('a.TXT'), text);
    writeFileSync(pathOf('b.txt'), `${text}x`);
    writeFileSync(pathOf('c.pdf'), 'pdf');
    expect(read().nodes.map(({ kind, data }) => [kind, data.title, data.description])).toEqual([
      ['instruction', 'a.TXT', text],
      ['instruction', 'b.txt', 'Workspace file'],
      ['instruction', 'c.pdf', 'Workspace file'],
    ]);
  });

  it('is the card that has it, however the file system spells its name', () => {
    const { read, pathOf, services, vevaviId, addText } = openCanvasFolder();
    const nodeId = addText('Café', 'One');
    const before = read();
    // As on a drive from a Mac.
    renameSync(pathOf('Café.md'), pathOf('Cafe\u0301.md'));
    expect(read()).toEqual(before);
    const [row] = services.vevaviDocuments.listFileScanNodes(vevaviId);
    expect(row).toMatchObject({ id: nodeId, fileMtimeMs: expect.any(Number) });
  });

  it('is ignored when it is hidden, transient, linked or in a folder', () => {
    const { read, pathOf, folder } = openCanvasFolder();
    writeFileSync(join(folder, 'secret.txt'), 'secret');
    symlinkSync(join(folder, 'secret.txt'), pathOf('link.txt'));
    mkdirSync(pathOf('folder'));
    const foreign = ['~$Plan.docx', 'Plan.md~', 'Thumbs.db', 'desktop.ini'];
    for (const name of ['.notes.md', 'folder/a.md', `a.md.tmp-${crypto.randomUUID()}`, ...foreign])
      writeFileSync(pathOf(name), '');
    expect(read().nodes).toEqual([]);
  });
});

describe('a canvas stays readable, and takes over the rest,', () => {
  it.each<[string, (path: string, folder: string) => void]>([
    ['a link', (path, folder) => symlinkSync(folder, path)],
    ['a folder', (path) => mkdirSync(path)],
    ['a link into nowhere', (path, folder) => symlinkSync(join(folder, 'nowhere'), path)],
  ])('when %s stands in the place of a file', (_name, replace) => {
    const { addText, read, pathOf, folder } = openCanvasFolder();
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    addText('Plan', 'One');
    rmSync(pathOf('Plan.md'));
    replace(pathOf('Plan.md'), folder);
    writeFileSync(pathOf('new.md'), 'Two');
    expect(read().nodes.map(({ data }) => data.description)).toEqual(['One', 'Two']);
    read();
    expect(warn).toHaveBeenCalledOnce();
  });

  it('when a file cannot be read', () => {
    const { read, pathOf, services } = openCanvasFolder();
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const candidate = vi.spyOn(services.projectArtifactDeliveryService, 'createProjectFileArtifactCandidate');
    candidate.mockImplementationOnce(() => {
      throw new Error('EACCES: permission denied');
    });
    for (const name of ['a.md', 'b.md']) writeFileSync(pathOf(name), name);
    expect(read().nodes).toHaveLength(1);
    expect(warn).toHaveBeenCalledOnce();
    expect(read().nodes).toHaveLength(2);
  });

  it('when its folder cannot be written', () => {
    const { read, pathOf, services } = openCanvasFolder();
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    vi.spyOn(services.vevaviWorkspacePersistence, 'persist').mockImplementation(() => {
      throw new Error('EROFS: read-only file system');
    });
    writeFileSync(pathOf('a.md'), 'One');
    expect(read().nodes).toHaveLength(1);
    services.vevaviWorkspacePersistence.flush();
    expect(log).toHaveBeenCalledOnce();
  });
});
