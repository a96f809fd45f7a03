/*
 * Changes files in a canvas folder the way users and other programs would, then checks what the
 * cards show. The tests go through real services: a read or a direct call of the scan takes over
 * what happened in the folder, and the cards, revisions, undo reasons, deltas or database rows are
 * compared afterwards. Small files are taken over within the read itself. Large files and very
 * many files arrive later, so those tests wait and poll. Each test opens its own canvas, and only
 * the spies reach beyond a single test.
 */
import { randomBytes } from 'node:crypto';
import {
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import type { VevaviNode } from '../../../shared/contracts/vevavi.js';
import { openCanvasFolder } from '../../testing/canvas-folder-fixture.js';
import { startCanvasServices } from '../../testing/canvas-services.js';

// The console is one object for all tests here. A spy left on it would keep later warnings silent.
afterEach(() => void vi.restoreAllMocks());

describe('a card whose file was changed outside', () => {
  it('shows the new text, and keeps what the file held before', () => {
    const { addText, read, pathOf, undoReasons, services, vevaviId, deltas } = openCanvasFolder();
    const id = addText('Plan', 'One');
    const reasons = undoReasons();
    // The read after this write is what makes "Two" a version of its own. Without it, "Three"
    // would overwrite a text that no scan had ever seen, and there would be two revisions instead
    // of three.
    writeFileSync(pathOf('Plan.md'), 'Two');
    read();
    writeFileSync(pathOf('Plan.md'), 'Three');
    const [card] = read().nodes;
    expect(card).toMatchObject({ id, kind: 'instruction', data: { title: 'Plan', description: 'Three' } });
    // Newest first: "Three" has 5 bytes and "Two" has 3. The second must be managed by now,
    // because the file that held it has been written over.
    expect(card!.file!.revisions).toMatchObject([
      { number: 3, origin: 'external', availability: 'managed', byteSize: 5 },
      { number: 2, origin: 'external', availability: 'managed', byteSize: 3 },
      { number: 1, origin: 'user', availability: 'managed' },
    ]);
    // The scan takes over changes from outside without an undo step, unless an agent is at work on
    // the canvas.
    expect(undoReasons()).toEqual(reasons);
    expect(deltas.at(-1)!.changes[0]).toMatchObject({ type: 'node.upsert', node: { id, file: card!.file } });
    // Nothing is left to find after the read. A scan that kept answering true would change the
    // canvas at every read.
    expect(services.vevaviFileScan.scan(vevaviId)).toBe(false);
  });

  it('has another version at once for whoever wants to write over the one before', () => {
    const { addText, read, pathOf, services, vevaviId } = openCanvasFolder();
    const nodeId = addText('Plan', 'One');
    const { currentRevisionId: seen } = read().nodes[0]!.file!;
    // The check scans the folder before it compares revisions, so the write below counts at once,
    // with no read in between.
    expect(services.vevaviFileScan.isCurrent(vevaviId, nodeId, seen!)).toBe(true);
    writeFileSync(pathOf('Plan.md'), 'Two');
    expect(services.vevaviFileScan.isCurrent(vevaviId, nodeId, seen!)).toBe(false);
    expect(read().nodes[0]!.data.description).toBe('Two');
  });

  it('keeps the title that somebody has given it', () => {
    const { addText, read, pathOf, services, vevaviId } = openCanvasFolder();
    const nodeId = addText('Plan', 'One');
    const updates = [{ nodeId, title: 'Launch' }];
    services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates });
    writeFileSync(pathOf('Plan.md'), 'Two');
    expect(read().nodes[0]!.data).toMatchObject({ title: 'Launch', description: 'Two' });
  });

  it('stays a text card, with the title that stands in its file', () => {
    const { addText, read, pathOf, setCurrent, services, vevaviId } = openCanvasFolder();
    const nodeId = addText('Plan', 'One');
    // Writes the whole file, reads the canvas, and checks on the way that the card has remained a
    // text card. The calls build on each other: each adds a revision, and the title carries over
    // to the next one.
    const cardWith = (content: string) => {
      writeFileSync(pathOf('Plan.md'), content);
      const { data, file } = read().nodes[0]!;
      expect([data.items, file!.revisions[0]!.contentKind]).toEqual([undefined, 'text']);
      return [data.title, data.description];
    };
    // A heading that becomes the title is cut from the description, and so are the line ends
    // around the text, whether they are CRLF or LF.
    expect(cardWith('# Plan\r\n\r\nTwo\r\n')).toEqual(['Plan', 'Two']);
    expect(cardWith('# Plan\n\nThree\n')).toEqual(['Plan', 'Three']);
    expect(cardWith('# Idea\n\nFour\n')).toEqual(['Idea', 'Four']);
    services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, title: 'Launch' }] });
    // The title given by hand stays. "Plan" was once the title of this card, so its heading is
    // still recognised and left out of the description.
    expect(cardWith('# Plan\n\nFive\n')).toEqual(['Launch', 'Five']);
    // Not a title that the card has ever had.
    expect(cardWith('# Other\n\nSix')).toEqual(['Launch', '# Other\n\nSix']);
    // "One" was revision 1 and "Two" revision 2, so 3 brings back "Three". The title does not go
    // back with it.
    setCurrent(nodeId, 3);
    expect(read().nodes[0]!.data).toMatchObject({ title: 'Launch', description: 'Three' });
  });

  it('is a text card again where an earlier version has made a file of it', () => {
    const { addText, read, pathOf, database } = openCanvasFolder();
    addText('Plan', 'One');
    // What is too long for a card is a file, as every text from outside was once.
    writeFileSync(pathOf('Plan.md'), 'x'.repeat(1024 ** 2 + 1));
    expect(read().nodes[0]!.data.items).toHaveLength(1);
    // The long text has no content kind, unlike the revision before it. The next write has to turn
    // such a card back into text.
    expect(database.prepare('SELECT content_kind FROM node_revisions').pluck().all()).toEqual(['text', null]);
    writeFileSync(pathOf('Plan.md'), '# Plan\n\nTwo\n');
    const [{ data, file }] = read().nodes as [VevaviNode];
    expect(data).toMatchObject({ title: 'Plan', description: 'Two' });
    expect([data.items, file!.revisions[0]!.contentKind]).toEqual([undefined, 'text']);
  });

  it('shows a new medium as the next version of the old one', () => {
    const { importFile, read, pathOf } = openCanvasFolder();
    const id = importFile('sky.png', 'blue');
    // The item has to be taken before the file is written over, since the new version must name it
    // as its parent and share its family.
    const [before] = read().nodes[0]!.data.items!;
    writeFileSync(pathOf('sky.png'), 'black');
    const [card] = read().nodes;
    expect(card).toMatchObject({ id, kind: 'artifact', data: { description: 'Local file' } });
    expect(card!.data.items).toMatchObject([
      { name: 'sky.png', version: 2, versionFamilyId: before!.versionFamilyId, parentItemIds: [before!.id], size: 5 },
    ]);
  });

  it('is written where it lies, also when its accents stand apart', () => {
    const { addText, read, pathOf, services, vevaviId } = openCanvasFolder();
    const nodeId = addText('Été', 'One');
    // In the decomposed form each accent is a character of its own after its letter. Where the
    // file system tells the two spellings apart, writing by the old name would make a second file.
    renameSync(pathOf('Été.md'), pathOf('Été.md'.normalize('NFD')));
    read();
    services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: vevaviId,
      updates: [{ nodeId, description: 'Two' }],
    });
    expect(read().nodes).toMatchObject([{ id: nodeId, data: { description: 'Two' } }]);
    expect(readFileSync(pathOf('Été.md'.normalize('NFD')), 'utf8')).toContain('Two');
  });

  it('stays as it is when only the time is new', () => {
    const { addText, read, pathOf, database } = openCanvasFolder();
    addText('Plan', 'One');
    const before = read();
    // The time is given in seconds and stored in milliseconds, hence 1000 below. The content hash
    // is the same, so the scan records only the new time and adds no revision.
    utimesSync(pathOf('Plan.md'), 1, 1);
    expect(read()).toEqual(before);
    expect(database.prepare('SELECT file_mtime_ms FROM vevavi_nodes').pluck().all()).toEqual([1000]);
  });

  it('follows its file when that gets another name', () => {
    const { addText, importFile, read, pathOf, files, describe, setCurrent } = openCanvasFolder();
    const ids = [addText('Plan', 'One'), importFile('sky.png', 'blue')];
    // This file comes from outside, and the read below makes it a card. Had it been renamed before
    // that, it would simply be a new file.
    writeFileSync(pathOf('song.mp3'), 'la');
    const before = read().nodes;
    const names = { 'Plan.md': 'Idea.md', 'sky.png': 'sea.png', 'song.mp3': 'tune.mp3' };
    // The scan pairs a lost card with a new file by content hash. That works here because no two
    // of the three files hold the same, and none is empty.
    for (const [name, next] of Object.entries(names)) renameSync(pathOf(name), pathOf(next));
    const { nodes } = read();
    expect(nodes.map(({ id, position }) => [id, position])).toEqual(before.map(({ id, position }) => [id, position]));
    expect(nodes.map(({ data, file }) => [data.title, file!.vevaviRelativePath])).toEqual([
      ['Idea', 'Idea.md'],
      [expect.stringMatching(/^sea/), 'sea.png'],
      ['tune.mp3', 'tune.mp3'],
    ]);
    describe(ids[0]!, 'Two');
    writeFileSync(pathOf('tune.mp3'), 'lala');
    read();
    // Writing after the rename goes to the new names. An old name in this list would mean that a
    // card had still written to its former path.
    expect(Object.keys(files()).sort()).toEqual(['Idea.md', 'sea.png', 'tune.mp3']);
    setCurrent(ids[1]!, 1);
  });

  it('is marked once as having lost its file, and takes it back', () => {
    const { addText, read, pathOf, folder, undoReasons, services, vevaviId, fillText } = openCanvasFolder();
    const id = addText('Plan', 'One');
    writeFileSync(pathOf('Plan.md'), 'Two');
    read();
    renameSync(pathOf('Plan.md'), join(folder, 'Plan.md'));
    // The file now lies outside the canvas folder. The card can still show "Two" because that
    // revision was kept as a managed copy.
    const [revision] = read().nodes[0]!.file!.revisions;
    expect(revision).toMatchObject({ number: 2, availability: 'managed' });
    const reasons = undoReasons();
    // The read above has already noted the loss. A card without a file time whose revision is not
    // held by the folder alone is no longer reported as missing.
    expect(services.vevaviFileScan.scan(vevaviId)).toBe(false);

    renameSync(join(folder, 'Plan.md'), pathOf('Plan.md'));
    expect(read().nodes).toMatchObject([{ id, data: { description: 'Two' } }]);
    expect(undoReasons()).toEqual(reasons);
    fillText(id, 'Three');
    expect(read().nodes[0]!.file!.revisions[1]).toMatchObject({ origin: 'external', availability: 'managed' });
  });
});

describe('a file that is new in the folder', () => {
  it('becomes a card, to the right of all others', () => {
    const { read, pathOf, undoReasons } = openCanvasFolder();
    for (const name of ['a.png', 'b.png', 'c.png']) writeFileSync(pathOf(name), name);
    const { nodes } = read();
    const [first, second, third] = nodes.map(({ position }) => position);
    expect(first).toEqual({ x: 170, y: 140 });
    expect(second!.x - first!.x).toBeGreaterThan(96);
    // The three stand in one row at equal distances, so the third is as far from the second as the
    // second is from the first.
    expect(third).toEqual({ x: 2 * second!.x - first!.x, y: 140 });
    expect(nodes[0]).toMatchObject({
      kind: 'source',
      file: { vevaviRelativePath: 'a.png', revisions: [{ number: 1, origin: 'external', availability: 'workspace' }] },
      data: { eyebrow: 'NODE FILE', title: 'a.png', description: 'Workspace file', badge: 'Workspace' },
    });
    expect(undoReasons()).toEqual([]);
  });

  it('joins the canvas in the order of its number', () => {
    const { read, pathOf } = openCanvasFolder();
    // All three hold the same text, so only the names can decide the order. Compared letter by
    // letter, "Shot 10" would come before "Shot 2".
    for (const shot of [1, 2, 10]) writeFileSync(pathOf(`Shot ${shot}.md`), 'A lamp');
    expect(read().nodes.map(({ data }) => data.title)).toEqual(['Shot 1.md', 'Shot 2.md', 'Shot 10.md']);
  });

  it('leaves its card no old text when it becomes too long to be shown', () => {
    const { addText, read, pathOf } = openCanvasFolder();
    addText('Plan', 'One');
    // The embedded image alone has 1024 ** 2 characters, so the text around it takes the file over
    // the limit. The card must then drop "One" as well.
    writeFileSync(pathOf('Plan.md'), `Two ![photo](data:image/png;base64,${'A'.repeat(1024 ** 2)})`);
    expect(read().nodes).toMatchObject([{ data: { title: 'Plan', description: 'Workspace file' } }]);
  });

  it('is shown as text up to one mebibyte', () => {
    const { read, pathOf } = openCanvasFolder();
    // Each x is one byte, so this is exactly the limit, and the file with one more is over it. The
    // PDF is tiny but is not shown as text either.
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
    const { read, pathOf, database, addText } = openCanvasFolder();
    const nodeId = addText('Café', 'One');
    const before = read();
    // As on a drive from a Mac.
    renameSync(pathOf('Café.md'), pathOf('Cafe\u0301.md'));
    // Both sides are brought to composed accents, so that the spelling of the path makes no
    // difference. The way through JSON also drops undefined fields on both.
    const composed = JSON.parse(JSON.stringify(read()).normalize());
    expect(composed).toEqual(JSON.parse(JSON.stringify(before)));
    const known = database.prepare('SELECT id FROM vevavi_nodes WHERE file_mtime_ms IS NOT NULL').pluck();
    expect(known.all()).toEqual([nodeId]);
  });

  it.skipIf(process.platform === 'win32')('gets a name that every system takes', () => {
    const { read, pathOf, services, vevaviId } = openCanvasFolder();
    writeFileSync(pathOf('a-b.md'), 'First');
    // Both forbidden characters become a hyphen. As "a-b.md" is taken, the second file gets "a-b
    // 2.md". The separate accent is allowed and stays as it is.
    for (const [name, text] of Object.entries({ 'a\\b.md': 'Second', 'c:notes.md': 'Third', 'Cafe\u0301.png': 'x' })) {
      writeFileSync(pathOf(name), text);
    }
    const cards = read().nodes.map(({ file, data }) => [file!.vevaviRelativePath, data.description]);
    expect(Object.fromEntries(cards)).toEqual({
      'a-b.md': 'First',
      'a-b 2.md': 'Second',
      'c-notes.md': 'Third',
      'Cafe\u0301.png': 'Workspace file',
    });
    expect(services.vevaviFileScan.scan(vevaviId)).toBe(false);
  });

  it.each([
    ['', false],
    [' after a restart', true],
  ])('takes its card along when it goes again%s, unless somebody has touched that', (_, isRestarted) => {
    // Within this test, describe is the helper that writes the text of a card, not the function
    // that groups tests.
    const { read, pathOf, services, vevaviId, describe, undoReasons, database, folder } = openCanvasFolder();
    const names = ['frame-1.md', 'frame-2.md', 'moved.md', 'written.md'];
    for (const name of names) writeFileSync(pathOf(name), name);
    const idOf = (name: string) => read().nodes.find(({ file }) => file!.vevaviRelativePath === name)!.id;
    const [moved, written] = [idOf('moved.md'), idOf('written.md')];
    services.vevaviNodeGeometryMutations.move({
      sessionOrVevaviId: vevaviId,
      positions: [{ nodeId: moved, x: 2_000, y: 0 }],
    });
    describe(written, 'Mine');
    const reasons = undoReasons();
    for (const name of names) rmSync(pathOf(name));
    // New services on the same database and folder have nothing in memory. Whether a card is still
    // as the scan made it must therefore follow from what is stored.
    const { vevaviFileScan } = isRestarted ? startCanvasServices(database, folder).services : services;
    vevaviFileScan.scan(vevaviId);
    expect(read().nodes.map(({ id }) => id)).toEqual([moved, written]);
    expect(undoReasons()).toEqual(reasons);
    expect(vevaviFileScan.scan(vevaviId)).toBe(false);
  });

  it('joins the canvas in parts when there are very many, which stand in rows all the same', async () => {
    const { read, pathOf } = openCanvasFolder();
    for (let number = 0; number < 300; number += 1) writeFileSync(pathOf(`${number}.md`), 'Text');
    writeFileSync(pathOf('big.png'), randomBytes(9 * 1024 ** 2));
    // One change takes at most 128 new files, cut down to whole rows. With rows of 18 that is 7 *
    // 18 = 126, and the rest follows in later turns of the event loop.
    expect(read().nodes.length).toBeLessThan(200);
    await vi.waitFor(() => expect(read().nodes).toHaveLength(301), { timeout: 20_000 });
    const texts = read().nodes.filter(({ kind }) => kind === 'instruction');
    const heights = texts.map(({ position }) => position.y);
    const rowLengths = [...new Set(heights)].map((row) => heights.filter((height) => height === row).length);
    // 16 * 18 + 12 = 300: only the last row is short, although the cards came in several parts.
    // The picture is left out, as it joins whenever it has been read.
    expect(rowLengths).toEqual([...Array(16).fill(18), 12]);
    expect(new Set(texts.map(({ position }) => position.x)).size).toBe(18);
  });

  it('is ignored when it is hidden, there for a moment, linked or in a folder', () => {
    const { read, pathOf, folder } = openCanvasFolder();
    writeFileSync(join(folder, 'secret.txt'), 'secret');
    symlinkSync(join(folder, 'secret.txt'), pathOf('link.txt'));
    mkdirSync(pathOf('folder'));
    const passing = [`a.md.tmp-${crypto.randomUUID()}`, 'a.md.tmp', 'a.md~', '~$a.docx', 'film.mp4.crdownload'];
    for (const name of ['.notes.md', 'folder/a.md', ...passing]) writeFileSync(pathOf(name), '');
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
    // A path is reported once for as long as the service lives, so the second read adds no
    // warning.
    expect(warn).toHaveBeenCalledOnce();
  });

  it('when a file cannot be read', () => {
    const { read, pathOf, services } = openCanvasFolder();
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    const candidate = vi.spyOn(services.projectArtifactDeliveryService, 'createProjectFileArtifactCandidate');
    // Fails for the first file only. The other one must still become a card, and the next read
    // tries the failed one again, now with the real method.
    candidate.mockImplementationOnce(() => {
      throw new Error('EACCES: permission denied');
    });
    for (const name of ['a.md', 'b.md']) writeFileSync(pathOf(name), name);
    expect(read().nodes).toHaveLength(1);
    expect(warn).toHaveBeenCalledOnce();
    expect(read().nodes).toHaveLength(2);
  });

  it('when a file claims to be endless and holds nothing', () => {
    const { read, pathOf } = openCanvasFolder();
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    writeFileSync(pathOf('film.mp4'), '');
    // This sets a length of 4 TiB without writing data. The scan refuses files above 64 GiB that
    // occupy less than a hundredth of their size, since reading one would take hours.
    truncateSync(pathOf('film.mp4'), 4 * 1024 ** 4);
    writeFileSync(pathOf('new.md'), 'Two');
    expect(read().nodes).toHaveLength(1);
    expect(warn).toHaveBeenCalledExactlyOnceWith(expect.any(String), new Error('It claims far more than it holds'));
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
    // The failed write ends up in the log and not in the caller: neither the read nor the flush
    // throws.
    expect(log).toHaveBeenCalledOnce();
  });
});

it('lets a large file join the canvas when it has been read, and holds up nobody until then', async () => {
  const { read, pathOf, deltas } = openCanvasFolder();
  writeFileSync(pathOf('film.mp4'), randomBytes(9 * 1024 ** 2));
  expect(read().nodes).toEqual([]);
  // A second read while the file is still being read neither shows it nor starts reading it again.
  expect(read().nodes).toEqual([]);
  // Looks at the deltas and not at a read, to show that the card arrives by itself: the service
  // scans again once it has read the file.
  const latest = () => deltas.at(-1)?.changes[0];
  await expect.poll(latest).toMatchObject({ node: { data: { title: 'film.mp4' } } });
  expect(read().nodes).toHaveLength(1);
  // The size is the same but the bytes are new, so the hash differs. This is read aside too, and
  // version 2 appears only after that.
  writeFileSync(pathOf('film.mp4'), randomBytes(9 * 1024 ** 2));
  await expect.poll(() => read().nodes[0]!.data.items).toMatchObject([{ version: 2 }]);
});
