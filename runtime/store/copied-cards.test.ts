/*
 * Exercises copying, pasting, exporting and importing cards through the real services of a store
 * that `openCanvases` sets up. In most tests a canvas is opened and filled, `copy` yields a
 * clipboard id, and `paste` resolves with the ids of the new cards. The result is then read back
 * as nodes, edges, history entries and files on disk. Between copy and paste the tests change,
 * damage or delete the source, to pin down what a paste may still depend on. Others check that a
 * refused or failed paste leaves the target canvas as it was.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { VevaviNode } from '../../shared/contracts/vevavi.js';
import { promptReferenceToken } from '../../shared/generation/prompt-references.js';
import { boundsOf, overlapOf } from '../modules/vevavi/layout/rectangles.js';
import { estimateVevaviNodeSize, resolveVevaviNodeSize } from '../modules/vevavi/layout/vevavi-node-size.js';
import { bindItem } from '../testing/bind-item.js';
import { openCanvases } from './canvases-fixture.js';

it('puts cards with files, relations and groups of their own on another canvas, in one step of undo', async () => {
  const { services, deltas, open, copy, paste } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const note = tea.write('Brief', 'One jar.');
  const [picture, gone] = tea.importFiles(['jar.png', 'gone.png']) as [string, string];
  services.vevaviRelations.connect(tea.vevaviId, [{ source: note, target: picture }]);
  const { groupId: group } = services.vevaviGrouping.createGroup(tea.vevaviId, {
    nodeIds: [note, picture, gone],
    title: 'Act one',
  });
  // The card is removed after it joined the group, so the copied group must bring two cards and
  // not three.
  services.vevaviNodeTrash.remove(tea.vevaviId, [gone]);
  const original = tea.read();
  const originalFiles = tea.files();

  const clipboardId = copy(tea, [group]);
  // Emptying the array in place drops the changes recorded during setup but keeps the same array
  // in use, so the next check counts what the paste alone announces.
  deltas.length = 0;
  const pasted = await paste(film, clipboardId);
  const { nodes, edges, documentRevision, vevaviHistory } = film.read();
  // One delta ending at the current document revision means that the whole paste was announced at
  // once and nothing changed after it.
  expect(deltas).toMatchObject([{ vevaviId: film.vevaviId, toRevision: documentRevision }]);
  expect(vevaviHistory.entries).toHaveLength(1);
  expect(pasted.nodeIds.toSorted()).toEqual(nodes.map(({ id }) => id).toSorted());
  expect(pasted.groupIds).toHaveLength(1);

  const node = (title: string) => nodes.find(({ data }) => data.title === title)!;
  // The group is a node too, which makes three in all. It has no `groupId` itself, while both
  // cards point to the id of the new group, not to that of the original. Sorting both sides keeps
  // the order of nodes out of the comparison.
  expect(nodes.map(({ data, groupId }) => [data.title, groupId]).toSorted()).toEqual(
    [
      ['Act one', undefined],
      ['Brief', pasted.groupIds[0]],
      ['jar.png', pasted.groupIds[0]],
    ].toSorted(),
  );
  expect(edges).toMatchObject([{ source: node('Brief').id, target: node('jar.png').id }]);
  expect(film.files()).toEqual({ 'Brief.md': originalFiles['Brief.md'], 'jar.png': 'pixels of jar.png' });
  expect(node('jar.png').data).toMatchObject({ eyebrow: 'REFERENCE SET · 1 ASSET', badge: 'Reused reference' });
  // Looks among the pasted nodes unless another list is given, so the width of the pasted group
  // can be compared with that of the original.
  const size = (title: string, all = nodes) => all.find(({ data }) => data.title === title)!.data.width;
  expect(size('Act one')).toBe(size('Act one', original.nodes));

  expect(tea.read()).toEqual(original);
  expect(tea.files()).toEqual(originalFiles);
  // Equal data would not show that the file behind the original is still there, so it is resolved
  // through its own session and read.
  const [item] = original.nodes.find(({ id }) => id === picture)!.data.items!;
  const access = services.runtimeAssetAccess.resolveArtifactAccess(tea.sessionId, item!.id, item!.assetRef!);
  expect(readFileSync(access.runtimeLocator, 'utf8')).toBe('pixels of jar.png');

  // A single undo has to take away the files along with the cards. Redo then restores three
  // titles: the group, the text and the picture.
  services.vevaviRevisions.restoreLatest(film.vevaviId, 'undo');
  expect([film.titles(), film.files()]).toEqual([[], {}]);
  services.vevaviRevisions.restoreLatest(film.vevaviId, 'redo');
  expect(film.titles()).toHaveLength(3);
});

it('lets a copy be made anew like its original, from the copies of what that was made from', async () => {
  const { services, open, copy, paste } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const [jar, poster] = tea.importFiles(['jar.png', 'poster.png']) as [string, string];
  services.vevaviRelations.connect(tea.vevaviId, [{ source: jar, target: poster }]);
  // The id of the source occurs twice in a recipe, in `sourceNodeIds` and inside the token of the
  // written prompt. Both must change together when a copy is to refer to a copied source.
  const made = (sourceNodeId: string) => ({
    provider: 'ambrel.cli',
    parameters: {
      args: ['generate-image', '--prompt', 'A poster of image 1'],
      sourceNodeIds: [sourceNodeId],
      writtenPrompt: `A poster of ${promptReferenceToken(sourceNodeId)}`,
    },
  });
  const [item] = tea.read().nodes.find(({ id }) => id === poster)!.data.items!;
  const { sessionId } = tea;
  // `made` has no execution id, and `toMatchObject` ignores additional keys, so the checks below
  // say nothing about whether a copy carries one.
  const recipe = { ...made(jar), externalExecutionId: 'order' };
  bindItem(services, { sessionId, nodeId: poster, item: item!, origin: 'agent', recipe });

  // Gives the newest revision of each card, in the order of the ids asked for and not in that of
  // the canvas.
  const revisionsOf = ({ read }: typeof tea, nodeIds: readonly string[]) =>
    nodeIds.map((nodeId) => read().nodes.find(({ id }) => id === nodeId)!.file!.revisions[0]);
  // Here the source stays out of the selection but is on the same canvas. The recipe therefore
  // keeps naming the original jar, and the copy gets a line of its own from it.
  const alone = await paste(tea, copy(tea, [poster]));
  expect(revisionsOf(tea, alone.nodeIds)).toMatchObject([{ origin: 'agent', recipe: made(jar) }]);
  expect(tea.read().edges.map(({ source, target }) => [source, target])).toEqual([
    [jar, poster],
    [jar, alone.nodeIds[0]],
  ]);
  // Only the original was paid for, which undo would leave.
  services.vevaviRevisions.restoreLatest(tea.vevaviId, 'undo');
  expect(tea.read().nodes.map(({ id }) => id)).toEqual([jar, poster]);
  // Now the source is copied along, so the recipe must name its copy, `nodeIds[0]`. The jar keeps
  // the origin `import`.
  const both = await paste(film, copy(tea, [jar, poster]));
  expect(revisionsOf(film, both.nodeIds)).toMatchObject([
    { origin: 'import' },
    { origin: 'agent', recipe: made(both.nodeIds[0]!) },
  ]);

  const clipboardId = copy(tea, [jar, poster]);
  // With the source project gone, the recipe still has to arrive and be rewritten to the newly
  // pasted jar.
  services.projectDeletion.delete(tea.projectId);
  const late = await paste(film, clipboardId);
  expect(revisionsOf(film, late.nodeIds)[1]).toMatchObject({ origin: 'agent', recipe: made(late.nodeIds[0]!) });
});

it('draws no second line to the copy of a photo that somebody has joined to another', async () => {
  const { services, open, copy, paste } = openCanvases();
  const tea = open('Tea');
  const [jar, ferry] = tea.importFiles(['jar.png', 'ferry.png']) as [string, string];
  services.vevaviRelations.connect(tea.vevaviId, [{ source: jar, target: ferry }]);
  await paste(tea, copy(tea, [ferry]));
  // The ferry was imported and has no recipe that names the jar. The line between them was drawn
  // by hand, so a copy of the ferry alone gets none and the count stays at one.
  expect(tea.read().edges).toHaveLength(1);
  await paste(tea, copy(tea, [jar, ferry]));
  // Copied together, the two bring along the line between them: one original and one copied make
  // two.
  expect(tea.read().edges).toHaveLength(2);
});

it('gives texts of one title files of their own, and leaves nothing behind when they cannot be stored', async () => {
  const { services, open, copy, paste } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const clipboardId = copy(
    tea,
    ['One', 'Two', 'Three'].map((text) => tea.write('Note', text)),
  );
  // Only the first insertion fails; later calls reach the real method. The paste thus breaks off
  // when storing has already begun, which is where leftovers could arise.
  const store = vi.spyOn(services.vevaviDocuments, 'insertNode').mockImplementationOnce(() => {
    throw new Error('The disk is full');
  });
  // Searches the project's `.ambrel` directory at any depth for regular files whose names start
  // with one of the three prefixes. It returns bare names without directories, so equal names may
  // occur several times.
  const ownFiles = () =>
    readdirSync(join(film.projectRoot, '.ambrel'), { recursive: true, withFileTypes: true }).flatMap((entry) =>
      entry.isFile() && /^(?:text|Note|file-writes)/.test(entry.name) ? entry.name : [],
    );
  await expect(paste(film, clipboardId)).rejects.toThrow('The disk is full');
  expect([film.titles(), film.files(), ownFiles()]).toEqual([[], {}, []]);
  store.mockRestore();

  // The same clipboard id is used again, so a failed paste must not use up or spoil what was
  // copied.
  await paste(film, clipboardId);
  // The first file takes the plain title and the next ones get 2 and 3. In the sorted list
  // `Note.md` comes last because a space sorts before a dot.
  expect(Object.keys(film.files()).sort()).toEqual(['Note 2.md', 'Note 3.md', 'Note.md']);
  // In the project's own store the three texts have the same file name, so they must lie in
  // different directories to avoid replacing one another.
  expect(ownFiles()).toEqual(['text.md', 'text.md', 'text.md']);
  for (const { file } of film.read().nodes)
    expect(file!.revisions).toMatchObject([{ contentHash: expect.any(String) }]);
});

it('copies within a canvas, again and again, and keeps the originals readable', async () => {
  const { services, open, copy, paste } = openCanvases();
  const tea = open('Tea');
  const [picture] = tea.importFiles(['jar.png']) as [string];
  const clipboardId = copy(tea, [picture]);
  const first = await paste(tea, clipboardId);
  // This copies the copy, not the original again. One original, its copy and the copy of that make
  // three files.
  await paste(tea, copy(tea, first.nodeIds));
  expect(Object.keys(tea.files())).toHaveLength(3);
  // With the original in the trash, the two cards left must still resolve to readable pixels.
  services.vevaviNodeTrash.remove(tea.vevaviId, [picture]);
  for (const { data } of tea.read().nodes) {
    const [item] = data.items!;
    const file = services.runtimeAssetAccess.resolveArtifactAccess(tea.sessionId, item!.id, item!.assetRef!);
    expect(readFileSync(file.runtimeLocator, 'utf8')).toBe('pixels of jar.png');
  }
});

it('copies a draft with all that it asks for: on its own canvas from the same cards, elsewhere by their names', async () => {
  const { services, open, copy, paste } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const [jar, ferry] = [tea.write('Jar', 'Green'), tea.write('Ferry', 'Red')];
  const generation = { kind: 'image', model: 'z-image', parameters: { 'aspect-ratio': '16:9' } } as const;
  // The sources are given as ferry, then jar, against the order in which the cards were written.
  // The checks below can therefore tell whether a copy keeps the given order.
  const draft = services.vevaviNodeCreations.addDraft({
    sessionOrVevaviId: tea.vevaviId,
    sourceNodeIds: [ferry, jar],
    requestedKind: 'image',
    generation,
    initial: { title: 'Poster', prompt: `Put ${promptReferenceToken(jar)} on deck` },
  });
  // Joins the draft's own data with the ids of the cards that lead to it, in edge order, so that
  // one `toEqual` compares a draft with its copy completely.
  const read = ({ nodes, edges }: ReturnType<typeof tea.read>, nodeId: string) => ({
    ...nodes.find(({ id }) => id === nodeId)!.data.draft,
    sources: edges.filter(({ target }) => target === nodeId).map(({ source }) => source),
  });
  const original = read(tea.read(), draft);
  expect(original).toMatchObject({ generation, sources: [ferry, jar] });
  // On the same canvas the references still lead to existing cards, so the copy has the same
  // prompt token and the same sources as the original.
  const [beside] = (await paste(tea, copy(tea, [draft]))).nodeIds;
  expect(read(tea.read(), beside!)).toEqual(original);

  // The jar is not on this canvas, so its token becomes the plain title: "Put Jar on deck". No
  // sources are left either.
  const [alone] = (await paste(film, copy(tea, [draft]))).nodeIds;
  expect(read(film.read(), alone!)).toEqual({ ...original, prompt: 'Put Jar on deck', sources: [] });
  // With its sources copied along, the draft refers to their copies. The order stays ferry, then
  // jar, although the selection names the jar first.
  const together = await paste(film, copy(tea, [jar, draft, ferry]));
  // The canvas already holds the poster pasted alone, so the title by itself is ambiguous. The
  // search is limited to the cards of this last paste.
  const idOf = (title: string) =>
    film.read().nodes.find(({ id, data }) => together.nodeIds.includes(id) && data.title === title)!.id;
  expect(read(film.read(), idOf('Poster'))).toEqual({
    ...original,
    prompt: `Put ${promptReferenceToken(idOf('Jar'))} on deck`,
    sources: [idOf('Ferry'), idOf('Jar')],
  });
});

it('shows an earlier version of a picture in every conversation of the canvas, where it can be copied too', async () => {
  const { services, open, copy, paste } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const [nodeId] = tea.importFiles(['jar.png']) as [string];
  writeFileSync(join(services.vevaviWorkspacePersistence.get(tea.vevaviId)!.vevaviRoot, 'jar.png'), 'edited');
  // Revisions are listed newest first, so the last one is the import, with the pixels from before
  // the file was edited.
  const first = tea.read().nodes[0]!.file!.revisions!.at(-1)!;
  services.vevaviNodeCurrentRevisions.setCurrent({ sessionId: tea.sessionId, nodeId, revisionId: first.id });

  // The version was chosen through the first conversation. This second one on the same canvas must
  // see the same choice, and the copy below is made from it.
  const sessionId = services.sessionCreation.create({ vevaviId: tea.vevaviId });
  const [item] = tea.read().nodes[0]!.data.items!;
  const file = services.runtimeAssetAccess.resolveArtifactAccess(sessionId, item!.id, item!.assetRef!);
  expect(readFileSync(file.runtimeLocator, 'utf8')).toBe('pixels of jar.png');
  await paste(film, copy({ sessionId }, [nodeId]));
  expect(film.files()).toEqual({ 'jar.png': 'pixels of jar.png' });
});

it('gives a copy back the text it came with, although it is called otherwise by now', async () => {
  const { services, open, copy, paste } = openCanvases();
  const { write, read, ...tea } = open('Tea');
  const { vevaviNodeContentMutations, vevaviNodeCurrentRevisions } = services;
  const cards = [write('Brief', 'One jar.'), write('Plan', 'No jar.')];
  // The text differs from the one the card was written with, so the copy has to come with this
  // later text and not with "No jar.".
  vevaviNodeContentMutations.fillText(tea.vevaviId, { nodeId: cards[1]!, text: '# Shots\n\nTwo jars.' });
  const { nodeIds } = await paste(tea, copy(tea, cards));
  // Both the titles and the texts of the copies change, so the first text can no longer be found
  // under the current title.
  const updates = nodeIds.map((nodeId, index) => ({ nodeId, title: `Copy ${index}`, description: 'Three jars.' }));
  vevaviNodeContentMutations.update({ sessionOrVevaviId: tea.vevaviId, updates });
  const copies = () => read().nodes.filter(({ id }) => nodeIds.includes(id));
  for (const { id: nodeId, file } of copies()) {
    // The last revision is the oldest, which for a copy is the one it was pasted with.
    const revisionId = file!.revisions.at(-1)!.id;
    vevaviNodeCurrentRevisions.setCurrent({ sessionId: tea.sessionId, nodeId, revisionId });
  }
  const texts = copies().map(({ data }) => data.description!.trim());
  expect(texts.toSorted()).toEqual(['# Shots\n\nTwo jars.', 'One jar.']);
});

it('lays copies of a group in sight, beside one another as long as there is room', async () => {
  const { services, open, copy } = openCanvases();
  const { vevaviId, sessionId, ...tea } = open('Tea');
  const visibleBounds = { x: 0, y: 0, width: 1_300, height: 900 };
  services.vevaviNodePlacement.see(sessionId, { visibleBounds, zoom: 1 });
  const nodeIds = [80, 220].map((y) => tea.write('Brief', 'One jar.', { x: 40, y }));
  const { groupId } = services.vevaviGrouping.createGroup(vevaviId, { nodeIds, title: 'Act one' });
  tea.write('Plan', 'No jar.', { x: 700, y: 300 });
  const clipboardId = copy({ sessionId }, [groupId]);
  // The same clipboard is pasted eight times into the same view, so each paste must take account
  // of the copies already lying there.
  for (let count = 0; count < 8; count += 1) {
    await services.vevaviClipboard.paste(sessionId, clipboardId, { type: 'viewport', visibleBounds });
  }
  // Cards inside groups are left out, since they lie within their frame. The ten places left are
  // the original group, the plan and eight copied groups; the first two are skipped to get the
  // copies.
  const outer = tea.read().nodes.filter((node) => !node.groupId);
  const places = outer.map((node) => ({ ...node.position, ...resolveVevaviNodeSize(node) }));
  const [, , ...copies] = places;
  expect(copies).toHaveLength(8);
  // For want of room, a card beside another may leave the view by a third.
  const seen = copies.map((place) => overlapOf(place, visibleBounds) / (place.width * place.height));
  expect(Math.min(...seen)).toBeGreaterThanOrEqual(2 / 3);
  // Only the first four copies must be free of overlap, checked against the two originals and one
  // another, which are the first six places. Each place overlaps itself, so the expected result is
  // the place alone and not an empty list.
  for (const place of copies.slice(0, 4)) {
    expect(places.slice(0, 6).filter((other) => overlapOf(place, other) > 0)).toEqual([place]);
  }
});

it('pastes what was there when it was copied, although the cards have changed or gone since', async () => {
  const { services, open, copy, paste } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const note = tea.write('Brief', 'One jar.');
  const [picture] = tea.importFiles(['jar.png']) as [string];
  // The clipboard must hold the state of this moment: the text is replaced and both cards are
  // trashed before the paste, yet the first text is expected.
  const clipboardId = copy(tea, [note, picture]);
  services.vevaviNodeContentMutations.fillText(tea.vevaviId, { nodeId: note, text: 'Two jars.' });
  services.vevaviNodeTrash.remove(tea.vevaviId, [note, picture]);
  await paste(film, clipboardId);
  expect(film.files()).toMatchObject({
    'Brief.md': expect.stringContaining('One jar.'),
    'jar.png': 'pixels of jar.png',
  });
});

it('gives a text from outside a file of its own, whether that of the original comes along or not', async () => {
  const { services, open, copy, paste } = openCanvases();
  const [tea, film, book] = [open('Tea'), open('Film'), open('Book')];
  // The file is written past the services, straight into the directory of the canvas. The next
  // `read` finds it and makes a card of it.
  const file = join(services.vevaviWorkspacePersistence.get(tea.vevaviId)!.vevaviRoot, 'plan.md');
  writeFileSync(file, 'One jar.');
  const [plan] = tea.read().nodes;
  const clipboardId = copy(tea, [plan!.id]);
  await paste(film, clipboardId);
  // A document carries the text itself, and the import writes a file from it that ends with a line
  // break. The paste keeps the content as it was, without one.
  await services.vevaviTransfers.importDocument(book.sessionId, services.vevaviTransfers.exportDocument(tea.sessionId));
  expect([film.files(), book.files()]).toEqual([{ 'plan.md': 'One jar.' }, { 'plan.md': 'One jar.\n' }]);

  // The file changes outside once more, and `read` lets the canvas take notice. The clipboard
  // still has to give the text from the time of copying, under the next free name because
  // `plan.md` is taken.
  writeFileSync(file, 'Two jars, or three.');
  tea.read();
  await paste(film, clipboardId);
  expect(film.files()).toEqual({ 'plan.md': 'One jar.', 'plan 2.md': 'One jar.' });
});

it('changes nothing when a file is lost, the copy is old or the data are damaged', async () => {
  const { services, folder, open, copy, paste, database } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  // The copy made two lines below takes the place of this one, so its id is refused with a code of
  // its own instead of pasting the newer cards.
  const old = copy(tea, [tea.write('Brief', 'One jar.')]);
  const [first, second] = tea.importFiles(['a.png', 'b.png']) as [string, string];
  const clipboardId = copy(tea, [first, second]);
  await expect(paste(film, old)).rejects.toMatchObject({ code: 'vevavi_clipboard_replaced' });

  const { items } = tea.read().nodes.find(({ id }) => id === second)!.data;
  const file = services.runtimeAssetAccess.resolveArtifactAccess(tea.sessionId, items![0]!.id, items![0]!.assetRef!);
  const content = readFileSync(file.runtimeLocator);
  // Flipping the lowest bit of each byte keeps the length of the file, so only a comparison of the
  // content can reveal the damage.
  writeFileSync(
    file.runtimeLocator,
    content.map((byte) => byte ^ 1),
  );
  await expect(paste(film, clipboardId)).rejects.toThrow('does not match');
  // The first picture is intact and could have been copied before the second failed. No revision
  // file of it may remain.
  const kept = readdirSync(join(film.projectRoot, '.ambrel', 'revisions'), { recursive: true, withFileTypes: true });
  expect([film.titles(), film.files(), kept.filter((entry) => entry.isFile())]).toEqual([[], {}, []]);
  expect(film.read().vevaviHistory.entries).toEqual([]);

  // Both the source project and the `own` folder go, so neither picture can be found any more and
  // the paste as a whole is refused.
  for (const lost of [tea.projectRoot, join(folder, 'own')]) rmSync(lost, { recursive: true });
  await expect(paste(film, clipboardId)).rejects.toMatchObject({ code: 'vevavi_clipboard_source_lost' });
  // The three cases break different things: the JSON syntax, the type of a node, and an edge whose
  // ends are not among the copied cards. The last two remain valid JSON, so parsing alone does not
  // catch them.
  for (const damage of [
    (text: string) => text.slice(1),
    (text: string) => text.replace('"nodes":[', '"nodes":[7,'),
    (text: string) => text.replace('"edges":[', '"edges":[{"sourceNodeId":"a","targetNodeId":"b"}'),
  ]) {
    const key = 'vevavi_clipboard_fragment_v1';
    const stored = services.workspaceCatalog.getMetadata(key)!;
    database.prepare('UPDATE metadata SET value = ? WHERE key = ?').run(damage(stored), key);
    await expect(paste(film, clipboardId)).rejects.toMatchObject({ code: 'vevavi_clipboard_unreadable' });
    // The intact text is put back after each case, so that every damage is tried by itself.
    services.workspaceCatalog.setMetadata(key, stored);
  }
  expect(film.titles()).toEqual([]);
});

it('pastes the other cards when the file of one is gone, and names that one', async () => {
  const { services, open, copy, paste } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const [lost, there] = tea.importFiles(['a.png', 'b.png']) as [string, string];
  services.vevaviRelations.connect(tea.vevaviId, [{ source: lost, target: there }]);
  const clipboardId = copy(tea, [lost, there]);
  const { items } = tea.read().nodes.find(({ id }) => id === lost)!.data;
  const { versionId } = items![0]!.assetRef!;
  // A version may have several replicas. All available ones are removed, or the paste could still
  // take the picture from another place.
  for (const { runtimeLocator } of services.assetFabric.listAvailableReplicas(tea.sessionId, versionId)) {
    rmSync(runtimeLocator, { force: true });
  }
  expect(await paste(film, clipboardId)).toMatchObject({ nodeIds: { length: 1 }, lostTitles: ['a.png'] });
  expect(film.files()).toEqual({ 'b.png': 'pixels of b.png' });
});

it.each([true, false])(
  'pastes pictures of a canvas that was deleted since, with its files: %s',
  async (deleteWorkspaceDirectory) => {
    const { services, open, copy, paste } = openCanvases();
    const [tea, film] = [open('Tea'), open('Film')];
    // A second canvas in the same project outlives the first and serves as the target while the
    // project still exists.
    const { vevaviId, sessionId } = services.workspaceCreation.createVevavi('Board', tea.projectId);
    const { vevaviFileScan, cardCopies, workspaceVevaviDeletion, projectDeletion } = services;
    const clipboardId = copy(tea, tea.importFiles(['jar.png']));
    await vevaviFileScan.keepContents(tea.vevaviId);
    // Called while the canvas still exists, this returns the function that does the deleting. It
    // runs after the canvas is gone, and only in the case where the directory goes too.
    const deleteCopies = cardCopies.ofVevavi(tea.vevaviId, tea.projectRoot);
    workspaceVevaviDeletion.delete(tea.vevaviId, { deleteWorkspaceDirectory });
    if (deleteWorkspaceDirectory) await deleteCopies();
    expect(await paste({ sessionId }, clipboardId)).toMatchObject({ nodeIds: { length: 1 } });
    expect(services.vevaviStateReads.getVevavi(vevaviId).nodes).toHaveLength(1);

    // Now the rest of the project goes as well, and the same clipboard must still supply the
    // picture to a canvas of another project.
    projectDeletion.delete(tea.projectId);
    expect(await paste(film, clipboardId)).toMatchObject({ nodeIds: { length: 1 } });
    expect(film.files()).toEqual({ 'jar.png': 'pixels of jar.png' });
  },
);

it('copies a card from the library beside itself', async () => {
  const { services, database, open, copy, paste } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  tea.importFiles(['jar.png']);
  // `pluck` yields the bare ids instead of row objects. One picture was imported, so the first id
  // belongs to it.
  const [versionId] = database.prepare<[], string>('SELECT id FROM asset_fabric_versions').pluck().all();
  const { nodeId } = await services.materialProjections.projectVersion(film.sessionId, versionId!);
  await paste(film, copy(film, [nodeId]));
  expect(Object.values(film.files())).toEqual(['pixels of jar.png', 'pixels of jar.png']);
});

it('writes a canvas into a document and reads it, with the texts and what a library here has of its media', async () => {
  const { services, database, open, deltas } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const note = tea.write('Brief', 'One jar.');
  const [picture, gone] = tea.importFiles(['jar.png', 'gone.png']) as [string, string];
  services.vevaviRelations.connect(tea.vevaviId, [{ source: note, target: picture }]);
  services.vevaviGrouping.createGroup(tea.vevaviId, { nodeIds: [note, picture], title: 'Act one' });
  services.vevaviNodeTrash.remove(tea.vevaviId, [gone]);
  // The round trip through JSON leaves what a saved file would hold: no `undefined` values and no
  // objects shared with the store.
  const document = JSON.parse(JSON.stringify(services.vevaviTransfers.exportDocument(tea.sessionId)));
  expect(JSON.stringify(document)).not.toContain(tea.projectRoot);

  deltas.length = 0;
  const imported = await services.vevaviTransfers.importDocument(film.sessionId, document);
  const { importedNodeIds, missingFileCount } = imported;
  expect(deltas).toHaveLength(1);
  expect(film.read().vevaviHistory.entries).toHaveLength(1);
  // Lists titles with positions and takes `shift` off both coordinates. With a shift of 80, a card
  // at 180 compares as 100.
  const places = (canvas: typeof tea, shift = 0) =>
    canvas
      .read()
      .nodes.map(({ data, position }) => [data.title, position.x - shift, position.y - shift])
      .toSorted();
  expect(places(film)).toEqual(places(tea));
  expect(film.read().edges).toHaveLength(1);
  // Its files are still in a library here.
  expect(missingFileCount).toBe(0);
  expect(film.files()).toEqual({ 'Brief.md': tea.files()['Brief.md'], 'jar.png': 'pixels of jar.png' });

  // Replacing every hexadecimal value of 64 digits cuts the tie to the media held here. The
  // picture then counts as missing, while the text still arrives.
  const fromElsewhere = JSON.parse(JSON.stringify(document).replace(/[0-9a-f]{64}/g, '0'.repeat(64)));
  // Cards of early releases may hold several files.
  const { items } = fromElsewhere.nodes.find(({ data }: VevaviNode) => data.items).data;
  // Missing files are counted by item and not by card, so the one picture card with two items
  // gives 2.
  items.push({ ...items[0], id: 'another' });
  const far = open('Far');
  const lost = await services.vevaviTransfers.importDocument(far.sessionId, fromElsewhere);
  expect([lost.missingFileCount, Object.keys(far.files())]).toEqual([2, ['Brief.md']]);
  const notices = database.prepare('SELECT content FROM messages WHERE session_id = ?').all(far.sessionId);
  expect(notices).toEqual([]);

  services.vevaviRevisions.restoreLatest(film.vevaviId, 'undo');
  await services.vevaviTransfers.importDocument(film.sessionId, document);
  // The canvas is empty again after the undo, yet the cards land 80 further right and down than in
  // the document.
  expect(places(film, 80)).toEqual(places(tea));
  await services.vevaviTransfers.importDocument(film.sessionId, document);
  // The cards of the earlier import come first in the list, so cutting it at the length of one
  // import separates the two. Their bounds as a whole must not overlap.
  const frames = film.read().nodes.map((node) => ({ ...node.position, ...estimateVevaviNodeSize(node) }));
  const [first, second] = [
    boundsOf(frames.slice(0, importedNodeIds.length)),
    boundsOf(frames.slice(importedNodeIds.length)),
  ];
  expect(overlapOf(first, second)).toBe(0);
  services.vevaviRevisions.restoreLatest(film.vevaviId, 'undo');
  // The document already leads from the note to the picture. This edge leads back and closes a
  // circle, which the import refuses.
  const circle = { ...document, edges: [...document.edges, { source: picture, target: note }] };
  // The 2,001 nodes are empty slots, yet the answer concerns their number and not their content.
  for (const [refused, code] of [
    [circle, 'vevavi_file_unreadable'],
    [{ title: 'Tea' }, 'vevavi_file_unreadable'],
    [{ ...document, nodes: Array(2_001) }, 'vevavi_file_too_large'],
  ] as const) {
    const importing = () => services.vevaviTransfers.importDocument(film.sessionId, refused);
    await expect(importing()).rejects.toMatchObject({ code });
  }
  // The second import was undone above and the refused ones added nothing, so the cards of one
  // import remain.
  expect(film.read().nodes).toHaveLength(importedNodeIds.length);
});

it('is done once it is stored, although somebody cannot be told of it', async () => {
  const { open, copy, paste, deltas } = openCanvases();
  const [tea, film] = [open('Tea'), open('Film')];
  const clipboardId = copy(tea, tea.importFiles(['jar.png']));
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Replacing `push` on the shared array makes each announcement of a change throw. The paste and
  // the import after it are each logged once, and both still take effect.
  deltas.push = () => {
    throw new Error('Nobody listens');
  };
  expect((await paste(film, clipboardId)).nodeIds).toHaveLength(1);
  film.importFiles(['cup.png']);
  expect(log).toHaveBeenCalledTimes(2);
  log.mockRestore();
  expect(film.titles()).toEqual(['jar.png', 'cup.png']);
});

it('tells other programs each file once, under the title of its card, and what is written on cards', async () => {
  const { services, open, copy } = openCanvases();
  const tea = open('Tea');
  const [picture, shot] = tea.importFiles(['ambrel-1.png', 'ambrel-2.png']) as [string, string];
  const note = tea.write('Brief', 'One jar.');
  services.vevaviNodeContentMutations.update({
    sessionOrVevaviId: tea.vevaviId,
    updates: [
      { nodeId: picture, title: 'Hero.final.jpg' },
      { nodeId: shot, title: 'Shot 2. The market' },
    ],
  });
  const [imported] = tea.importFiles(['notes.md'], 'Text') as [string];
  const clipboardId = copy(tea, [picture, shot, note, imported]);
  const { files, text } = services.vevaviClipboard.resolveFiles(tea.sessionId, clipboardId);
  expect(text.split('\n\n').sort()).toEqual(['One jar.', 'Text of notes.md']);
  // The extension follows the actual file, so the title `Hero.final.jpg` becomes `Hero.final.png`.
  // What follows the dot in "Shot 2. The market" is part of the title and stays. The written note
  // appears only in the text, while the imported one is in both.
  expect(files).toMatchObject([
    { name: 'Hero.final.png', sessionId: tea.sessionId },
    { name: 'Shot 2. The market.png' },
    { name: 'notes.md' },
  ]);
  // This call goes by the card and not by a clipboard id, so it fails as soon as the card is in
  // the trash, whatever was copied before.
  expect(services.vevaviClipboard.resolveNodeFile(tea.sessionId, picture).runtimeLocator).toContain(tea.projectRoot);
  services.vevaviNodeTrash.remove(tea.vevaviId, [picture]);
  expect(() => services.vevaviClipboard.resolveNodeFile(tea.sessionId, picture)).toThrow('unavailable');
});

it('still knows a picture of the user in a copy of a copy', async () => {
  const { services, open, copy, paste } = openCanvases();
  const [tea, film, poster] = [open('Tea'), open('Film'), open('Poster')];
  const { nodeIds } = await paste(film, copy(tea, tea.importFiles(['jar.png'])));
  await paste(poster, copy(film, nodeIds));
  const { items } = services.materialLibraryQueries.list(poster.sessionId);
  const sources = items.map(({ sourceLabel }) => sourceLabel);
  // One entry is expected for each of the three canvases. All have the label of a local import, so
  // the origin must be passed on through both pastes.
  expect(sources).toEqual(Array(3).fill(services.workspaceCopy('asset.source.localImport')));
});
