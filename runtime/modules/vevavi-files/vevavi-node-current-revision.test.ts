/*
 * Checks what becomes of a card, its file on disk and its list of revisions when an earlier
 * revision is made the current one. Each test opens a canvas folder of its own, records revisions
 * by importing, binding or writing, and then switches, mostly by number. Numbers count up from 1
 * in the order of recording, while the revisions array has the newest first, so of two revisions
 * number 1 is at index 1. Some tests damage copies or database rows in between, to see where the
 * content is then found or which error comes.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { openCanvasFolder } from '../../testing/canvas-folder-fixture.js';

it('gives a card back its picture, under a name that suits it', () => {
  const { importFile, bind, setCurrent, node, files, deltas, undo, redo, services, vevaviId } = openCanvasFolder();
  const nodeId = importFile('sky.png', 'blue');
  // Makes the black picture revision 2 and takes sky.png out of the folder, so the switch below
  // has to bring back a name as well as content.
  bind(nodeId, 'sky.jpg', 'black');
  expect(files()).toEqual({ 'sky.jpg': 'black' });
  const { title } = node(nodeId).data;
  expect(setCurrent(nodeId, 1)).toMatchObject({ nodeId, revisionNumber: 1 });
  expect(files()).toEqual({ 'sky.png': 'blue' });
  const card = node(nodeId);
  expect(card).toMatchObject({ kind: 'artifact', data: { title: 'sky.png', contentKind: 'image' } });
  // A switch goes back to a recorded revision and adds none.
  expect(card.file!.revisions).toHaveLength(2);
  // toMatchObject also compares the length of arrays, so a third change in this delta would fail
  // here.
  expect(deltas.at(-1)!.changes).toMatchObject([
    { type: 'node.upsert', node: { id: nodeId, kind: 'artifact' } },
    { type: 'history.replaced' },
  ]);
  undo();
  expect(files()).toEqual({ 'sky.jpg': 'black' });
  redo();
  expect(files()).toEqual({ 'sky.png': 'blue' });
  // The list of steps leads there as well.
  services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, title: 'Sky' }] });
  // Skips the newest step, the new title, and takes the one before it, the switch. Restoring that
  // goes back behind both, so the file and the title are as they were before.
  const [, chosen] = services.vevaviRevisions.listHistory(vevaviId).filter(({ direction }) => direction === 'undo');
  services.vevaviRevisions.restoreHistoryRevision(vevaviId, chosen!.id, 'undo');
  expect([files(), node(nodeId).data.title]).toEqual([{ 'sky.jpg': 'black' }, title]);
});

// A title that is the name of the current file, with or without its ending, follows the file:
// sky.jpg becomes sea.png, and sky becomes sea. Any other title stays.
it.each([
  ['sky.jpg', 'sea.png'],
  ['sky', 'sea'],
  ['The opening', 'The opening'],
])('a card called %s is called %s with an earlier picture', (title, expected) => {
  const { importFile, bind, setCurrent, node, services, vevaviId } = openCanvasFolder();
  const nodeId = importFile('sea.png', 'blue');
  bind(nodeId, 'sky.jpg', 'black');
  // Goes to the blue picture and back to the black one, so that the title is given while sky.jpg
  // is current.
  for (const number of [1, 2]) setCurrent(nodeId, number);
  const updates = [{ nodeId, title }];
  services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates });
  setCurrent(nodeId, 1);
  expect(node(nodeId).data.title).toBe(expected);
});

it('names a card by its text again, as long as nobody has given it a title', () => {
  const { addText, fillText, setCurrent, node } = openCanvasFolder();
  const [unnamed, named] = [addText('', 'Zero'), addText('Plan', 'Zero')];
  const titles = () => [unnamed, named].map((nodeId) => node(nodeId).data.title);
  // Zero is revision 1, One is 2 and Two is 3, so the switch to 2 below must show One on the card
  // without a title.
  for (const text of ['One', 'Two']) for (const nodeId of [unnamed, named]) fillText(nodeId, text);
  expect(titles()).toEqual(['Two', 'Plan']);
  for (const nodeId of [unnamed, named]) setCurrent(nodeId, 2);
  expect(titles()).toEqual(['One', 'Plan']);
});

it('leaves a title alone that somebody has given, whatever its texts and files were called', () => {
  const { addText, fillText, setCurrent, read, node, pathOf, services, vevaviId } = openCanvasFolder();
  const nodeId = addText('Fog', 'Fog');
  const title = () => read().nodes[0]!.data.title;
  // Each switch starts from the state that the one before it has left, so the order of the numbers
  // matters.
  const titlesOf = (numbers: number[]) =>
    numbers.map((number) => {
      setCurrent(nodeId, number);
      return title();
    });
  writeFileSync(pathOf('Fog.md'), 'Rain');
  expect(title()).toBe('Rain');
  expect(titlesOf([1, 2])).toEqual(['Fog', 'Rain']);
  // What somebody calls the card may be what an earlier text begins with,
  services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, title: 'Fog' }] });
  // Rain is current when the title Fog is given. Switching to 1 makes title and text agree, and
  // the switch back to 2 must still not take that title for one derived from the text.
  expect(titlesOf([1, 2])).toEqual(['Fog', 'Fog']);
  // and files from outside have the name that the card had then.
  renameSync(pathOf('Fog.md'), pathOf('Take.md'));
  expect(title()).toBe('Take');
  writeFileSync(pathOf('Take.md'), 'Snow is falling');
  // Nobody reads the folder between the write and this switch. Number 3 exists because the snow is
  // recorded before revision 2 replaces the file.
  expect(titlesOf([2, 1, 3])).toEqual(['Take', 'Take', 'Take']);
  fillText(nodeId, 'Sun');
  expect(node(nodeId).data.title).toBe('Take');
});

it('brings the words with a picture from which that was made, and leaves those that nobody has sent yet', () => {
  const { importFile, bind, setCurrent, node, undo, services, vevaviId } = openCanvasFolder();
  const nodeId = importFile('sky.png', 'blue');
  bind(nodeId, 'sky.png', 'black', 'The sky at night');
  const generation = { kind: 'image', model: 'gpt-image-2', parameters: { batch: '2' } } as const;
  // Leaves words and settings on the card for a next picture. What goes in as generation is found
  // in the card's data as nextGeneration.
  const ask = (prompt: string) =>
    services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: vevaviId,
      updates: [{ nodeId, prompt, generation }],
    });
  // The same words that the black picture was bound with, so they count as belonging to revision
  // 2.
  ask('The sky at night');
  const ordered = { prompt: 'The sky at night', nextGeneration: generation };
  expect(node(nodeId).data).toMatchObject(ordered);
  setCurrent(nodeId, 1);
  // The blue picture was imported without words, so those of revision 2 leave the card together
  // with its picture.
  expect(node(nodeId).data).not.toHaveProperty('prompt');
  expect(node(nodeId).data).not.toHaveProperty('nextGeneration');
  undo();
  expect(node(nodeId).data).toMatchObject(ordered);
  // No picture was made from these words. A switch that cleared them would lose what the user has
  // just typed.
  ask('The sky at dawn');
  setCurrent(nodeId, 1);
  expect(node(nodeId).data.prompt).toBe('The sky at dawn');
});

it('gives a picture back in every conversation of the canvas', () => {
  const { importFile, setCurrent, read, files, pathOf, node, services, vevaviId } = openCanvasFolder();
  const nodeId = importFile('sky.png', 'blue');
  writeFileSync(pathOf('sky.png'), 'black');
  // Records the black content from outside as revision 2; the blue one is then at index 1.
  read();
  const sessionId = services.sessionCreation.create({ vevaviId });
  const revisionId = node(nodeId).file!.revisions[1]!.id;
  // Calls the service with a conversation that was created after both revisions, instead of going
  // through the fixture.
  services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId });
  expect(files()).toEqual({ 'sky.png': 'blue' });
  setCurrent(nodeId, 2);
  expect(files()).toEqual({ 'sky.png': 'black' });
});

it('puts the present content back when its file was deleted', () => {
  const { addText, importFile, setCurrent, read, files, pathOf } = openCanvasFolder();
  const [text, picture] = [addText('Plan', 'One'), importFile('sky.png', 'blue')];
  const missing = () => read().nodes.map(({ file }) => file!.isMissing);
  for (const name of ['Plan.md', 'sky.png']) rmSync(pathOf(name));
  expect(missing()).toEqual([true, true]);
  // Revision 1 is already the current one of both cards. With its file missing, the switch must
  // write it all the same, and must not count that as a new revision.
  for (const nodeId of [text, picture]) setCurrent(nodeId, 1);
  expect(missing()).toEqual([undefined, undefined]);
  expect(files()).toEqual({ 'Plan.md': '# Plan\n\nOne\n', 'sky.png': 'blue' });
  expect(read().nodes.map(({ file }) => file!.revisions.length)).toEqual([1, 1]);
});

it('takes whichever copy still holds what was recorded', () => {
  const { importFile, bind, setCurrent, node, files, projectRoot, folder, services, sessionId } = openCanvasFolder();
  const nodeId = importFile('sky.png', 'blue');
  bind(nodeId, 'sky.png', 'black');
  const copies = join(projectRoot, '.ambrel/revisions', nodeId, node(nodeId).file!.revisions[1]!.id);
  // contentOf tries every file in this folder and passes over those whose hash differs from the
  // recorded one, so a stray file must not make the switch fail.
  writeFileSync(join(copies, '.DS_Store'), 'of the Finder');
  setCurrent(nodeId, 1);
  expect(files()).toEqual({ 'sky.png': 'blue' });
  const { versionId } = node(nodeId).data.items![0]!.assetRef!;
  const runtimeLocator = join(folder, 'in the library');
  writeFileSync(runtimeLocator, 'blue');
  services.assetFabric.recordAvailableFileReplica(sessionId, versionId, { connectorId: 'test', runtimeLocator });
  // Moves away from the blue picture first, so that the next switch to 1 has content to look for.
  setCurrent(nodeId, 2);
  // Now no file in the folder of copies has the recorded hash. contentOf goes on to the replicas
  // of the library, among them the one registered above, which holds the blue content.
  writeFileSync(join(copies, 'sky.png'), 'damaged');
  setCurrent(nodeId, 1);
  expect(files()).toEqual({ 'sky.png': 'blue' });
});

it('gives a text back, also one from outside', () => {
  const { addText, fillText, setCurrent, read, files, pathOf } = openCanvasFolder();
  const nodeId = addText('Plan', 'One');
  writeFileSync(pathOf('Plan.md'), 'By hand');
  read();
  fillText(nodeId, 'Three');
  // The third value is what the card shows, by default the whole text of the file. Revision 1
  // differs: its file opens with the card's title as a heading, which the description leaves out.
  for (const [number, text, description = text] of [
    [1, '# Plan\n\nOne\n', 'One'],
    [2, 'By hand'],
    [3, 'Three\n'],
  ] as const) {
    setCurrent(nodeId, number);
    expect(files()).toEqual({ 'Plan.md': text });
    const [card] = read().nodes;
    expect(card).toMatchObject({ kind: 'instruction', data: { description } });
    expect(card!.file!.revisions).toHaveLength(3);
  }
});

it('shows each version of a text as it was, whoever wrote those before it', () => {
  const { addText, fillText, describe, setCurrent, node, database } = openCanvasFolder();
  const nodeId = addText('Plan', 'One');
  fillText(nodeId, '# Shots\n\nTwo');
  describe(nodeId, '# Shots\n\nThree');
  setCurrent(nodeId, 1);
  // Written while revision 1 is current, this becomes number 4 and leaves 2 and 3 as they were.
  describe(nodeId, 'Four');
  const shown = () => node(nodeId).data.description!.trim();
  // setCurrent returns an object, so && goes on to the text shown after that switch.
  const texts = () => [1, 2, 3, 4].map((number) => setCurrent(nodeId, number) && shown());
  const written = ['One', '# Shots\n\nTwo', '# Shots\n\nThree', 'Four'];
  expect(texts()).toEqual(written);
  // What became of a damaged value when the project was read from its folder.
  database.exec("UPDATE node_revisions SET recipe_json = '{}' WHERE recipe_json IS NULL");
  expect(texts()).toEqual(written);
  // Rows without a recipe hold {} by now, so this cuts off the JSON of the others. The texts must
  // come out the same with an empty recipe and with one that cannot be parsed.
  database.exec(`UPDATE node_revisions SET recipe_json = '{"output' WHERE recipe_json <> '{}'`);
  expect(texts()).toEqual(written);
});

// One name has no ending, and its card shows a general description instead of the text. The other
// has 251 characters, close to the 255 that common file systems allow, which leaves little room to
// add anything to it.
it.each([
  ['notes', 'Workspace file'],
  [`${'n'.repeat(248)}.md`, 'One'],
])('says what the file holds again, however it is called: %s', (name, description) => {
  const { read, pathOf, fillText, setCurrent } = openCanvasFolder();
  writeFileSync(pathOf(name), 'One');
  const [card] = read().nodes;
  fillText(card!.id, 'Two');
  setCurrent(card!.id, 1);
  // The array has one element, so a second card for the same file would fail as well.
  expect(read().nodes).toMatchObject([{ kind: 'instruction', data: { description } }]);
});

it('leaves the card as it is when the revision is current, gone, damaged or unknown', () => {
  const { addText, fillText, setCurrent, services, sessionId, read, files, pathOf, projectRoot, database } =
    openCanvasFolder();
  const nodeId = addText('Plan', 'One');
  writeFileSync(pathOf('Plan.md'), 'Two');
  read();
  writeFileSync(pathOf('Plan.md'), 'Three');
  read();
  // As earlier releases have left it.
  database.exec("UPDATE node_revisions SET availability = 'metadata_only', locator = NULL WHERE revision_number = 2");
  // Taken after the row was changed, so that the comparison at the end shows the effect of the
  // failed switches alone.
  const before = read();
  const { revisions } = before.nodes[0]!.file!;
  // Asking for the current revision is no error: it gives the same answer as a switch.
  expect(setCurrent(nodeId, 3)).toEqual({ nodeId, revisionId: revisions[0]!.id, revisionNumber: 3 });
  expect(() => setCurrent(nodeId, 2)).toThrow('This Revision retains metadata only and cannot restore content');
  // Index 2 of three is the oldest, revision 1, which has the text One.
  const copies = join(projectRoot, '.ambrel/revisions', nodeId, revisions[2]!.id);
  writeFileSync(join(copies, 'Plan.md'), 'Changed');
  expect(() => setCurrent(nodeId, 1)).toThrow('Revision content integrity validation failed');
  // The folder of copies is still there but empty, so the error is now about a missing file and no
  // longer about a different hash.
  rmSync(join(copies, 'Plan.md'));
  expect(() => setCurrent(nodeId, 1)).toThrow('Revision content file is unavailable');
  const other = addText('Other', '');
  const revisionId = services.vevaviDocuments.listNodeRevisions([other]).get(other)![0]!.id;
  // Without further input this pairs the first card with a revision of the other one, which must
  // not be found.
  const switchTo = (input: object) =>
    services.vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId, revisionId, ...input });
  expect(() => switchTo({})).toThrow('Revision does not exist');
  // Also takes the other card off the canvas, so that the nodes can equal those from before it was
  // added.
  services.vevaviNodeTrash.remove(sessionId, [other]);
  expect(() => switchTo({ nodeId: other })).toThrow('Node has no file content that can switch revisions');
  expect(read().nodes).toEqual(before.nodes);
  expect(files()).toEqual({ 'Plan.md': 'Three' });
  // After all those failures the card must still accept a new text; it is enough that this does
  // not throw.
  fillText(nodeId, 'Four');
});

it('shows a picture whose version is no longer listed, and drops a description that was one', () => {
  const { importFile, bind, setCurrent, node, database, services, vevaviId } = openCanvasFolder();
  const nodeId = importFile('sky.png', 'blue');
  bind(nodeId, 'sky.png', 'black');
  const { data } = node(nodeId);
  // Puts the opening bytes of a WebP file where a text belongs, and keeps the rest of the card's
  // data.
  services.vevaviDocuments.updateNodeData(vevaviId, nodeId, { ...data, description: 'RIFF\0\0\0\0WEBP' });
  // Without these rows there is no recorded item to return, so vevaviItem builds one from the
  // version in the library. Its size is the byte count of that version: 4 for the content blue.
  database.exec('DELETE FROM artifact_versions');
  setCurrent(nodeId, 1);
  const { items, description } = node(nodeId).data;
  expect(items).toMatchObject([{ name: 'sky.png', kind: 'image', size: 4, assetRef: { shape: 'file' } }]);
  expect(description).toBeUndefined();
});
