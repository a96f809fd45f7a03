/*
 * Pins down how card files are named, what an item's version is read from, and that content
 * written from outside survives being replaced. The tests work on a real canvas folder and compare
 * its whole listing, so a file too many fails them as well as a wrong one.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { bindItem } from '../../testing/bind-item.js';
import { openCanvasFolder } from '../../testing/canvas-folder-fixture.js';

describe('the file of a card', () => {
  it('is named after the title of a text, and keeps its name when that changes', () => {
    const { addText, fillText, files, services, vevaviId } = openCanvasFolder();
    const first = addText('Report: Q1/Q2', 'One');
    addText('Report: Q1/Q2', 'Two');
    // An empty title falls back to "Node.md", and the empty text is still written as one line
    // break.
    addText('', '');
    // "CON" is a reserved name on Windows. It gets into the heading alone, because the file keeps
    // its first name.
    services.vevaviNodeContentMutations.update({
      sessionOrVevaviId: vevaviId,
      updates: [{ nodeId: first, title: 'CON', description: 'Three' }],
    });
    expect(files()).toEqual({
      'Report- Q1-Q2.md': '# CON\n\nThree\n',
      'Report- Q1-Q2 2.md': '# Report: Q1/Q2\n\nTwo\n',
      'Node.md': '\n',
    });
    fillText(first, 'Four');
    expect(files()['Report- Q1-Q2.md']).toBe('Four\n');
  });

  // The new name counts for its extension: "sky.PNG" and "sky" leave "x.png" as it is, while
  // "sky.jpg" asks for "x.jpg". That one is taken by the other file, so it becomes "x 2.jpg" and
  // "x.png" goes.
  it.each([
    ['sky.PNG', 'x.png'],
    ['sky', 'x.png'],
    ['sky.jpg', 'x 2.jpg'],
  ])('takes an item "%s" as "%s"', (name, fileName) => {
    const { importFile, bind, files, pathOf } = openCanvasFolder();
    const nodeId = importFile('x.png', 'one');
    writeFileSync(pathOf('x.jpg'), 'other');
    bind(nodeId, name, 'two');
    expect(files()).toEqual({ 'x.jpg': 'other', [fileName]: 'two' });
  });

  it('never takes the name of a card that misses its file', () => {
    const { addText, files, pathOf, node } = openCanvasFolder();
    const first = addText('Plan', 'One');
    rmSync(pathOf('Plan.md'));
    // Differs from "Plan" in case only and still gets a number, so the first card can have its
    // file back.
    const second = addText('plan', 'Two');
    expect(files()).toEqual({ 'plan 2.md': '# plan\n\nTwo\n' });
    expect([first, second].map((id) => node(id).file!.vevaviRelativePath)).toEqual(['Plan.md', 'plan 2.md']);
  });

  it('belongs to the version that its item stands for, also after the card has other content', () => {
    const { importFile, fillText, node, services, sessionId } = openCanvasFolder();
    const nodeId = importFile('sky.png', 'blue');
    const [item] = node(nodeId).data.items!;
    expect(item).toMatchObject({
      projectFile: { projectRelativePath: expect.stringMatching(/^Vevavies\/.*\/sky.png$/) },
    });
    // Overwrites the card's file, so "blue" can now come only from the copy of the revision.
    fillText(nodeId, 'Two');
    const { runtimeLocator } = services.assetFabric.resolveReplicaForRuntime(sessionId, item!.assetRef!.versionId);
    expect(readFileSync(runtimeLocator, 'utf8')).toBe('blue');
    expect(services.artifactVersionReads.get(item!.id)!.item).toMatchObject({ localPath: runtimeLocator });
  });
});

it('stays as it is when an item is not the one that was announced, or cannot be found', () => {
  const { importFile, services, sessionId, files, node, folder } = openCanvasFolder();
  const nodeId = importFile('sky.png', 'blue');
  const before = node(nodeId);
  const item = { id: 'item', name: 'sky.png', kind: 'image' as const };
  const bind = (found: object) =>
    bindItem(services, { sessionId, nodeId, item: { ...item, ...found }, origin: 'import' });
  writeFileSync(join(folder, 'other.png'), 'other');
  // The file exists, but its content does not have the announced hash.
  expect(() => bind({ localPath: join(folder, 'other.png'), contentHash: 'a'.repeat(64) })).toThrow(
    'Node file does not match the immutable Artifact content',
  );
  // A relative path without an asset leads nowhere, which is passed over without an error.
  bind({ localPath: 'sky.png' });
  expect(files()).toEqual({ 'sky.png': 'blue' });
  expect(node(nodeId)).toEqual(before);
});

describe('an edit from outside that nobody has seen yet', () => {
  it('can be brought back after the card got another text', () => {
    const { addText, fillText, setCurrent, node, files, pathOf } = openCanvasFolder();
    const nodeId = addText('Plan', 'One');
    // No scan runs before the next change, so `fillText` itself has to notice this text and record
    // it as number 2.
    writeFileSync(pathOf('Plan.md'), 'By hand');
    fillText(nodeId, 'Two');
    expect(node(nodeId).file!.revisions).toMatchObject([
      { number: 3, origin: 'user' },
      { number: 2, origin: 'external', availability: 'managed' },
      { number: 1, origin: 'user' },
    ]);
    setCurrent(nodeId, 2);
    expect(files()).toEqual({ 'Plan.md': 'By hand' });
    expect(node(nodeId).data.description).toBe('By hand');
  });

  it('can be brought back after the card got another picture', () => {
    const { importFile, bind, setCurrent, node, files, pathOf } = openCanvasFolder();
    const nodeId = importFile('sky.png', 'blue');
    writeFileSync(pathOf('sky.png'), 'painted');
    bind(nodeId, 'night.png', 'black');
    expect(files()).toEqual({ 'sky.png': 'black' });
    // Number 1 is "blue", 2 is "painted" and 3 is "black".
    setCurrent(nodeId, 2);
    expect(files()).toEqual({ 'sky.png': 'painted' });
    // The item that comes back is named after the card's file, not after "night.png".
    expect(node(nodeId)).toMatchObject({ kind: 'artifact', data: { items: [{ name: 'sky.png', kind: 'image' }] } });
  });
});
