/*
 * Checks that undo and redo change a card and its file on disk together, and which writes count as
 * a step. Edits come in by several ways: calls to the services, a plain write into the folder that
 * `read()` then takes over, and the same within `asAgent`. What the agent writes becomes a step of
 * the user's history, while a plain write from outside does not. Without a `read()` the write is
 * still unknown when the next step runs, and some tests depend on that.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { sha256Hex } from '../../../platform/sha256-hex.js';
import { openCanvasFolder } from '../../testing/canvas-folder-fixture.js';

/** A card whose text "One" became "Two". */
function openEditedText() {
  const canvas = openCanvasFolder();
  const nodeId = canvas.addText('Plan', 'One');
  canvas.describe(nodeId, 'Two');
  const { node, files } = canvas;
  return {
    ...canvas,
    nodeId,
    // Reads anew at each call, so one `look` serves before and after a step. The file name is
    // fixed because a new title does not rename the file.
    look: () => [node(nodeId).data.title, node(nodeId).data.description, files()['Plan.md']],
    hashes: () => node(nodeId).file!.revisions.map(({ contentHash }) => contentHash),
  };
}

it('takes back what an edit changed, in the file too, and loses no text', () => {
  const { services, vevaviId, nodeId, undo, redo, look, hashes } = openEditedText();
  services.vevaviNodeContentMutations.update({
    sessionOrVevaviId: vevaviId,
    updates: [{ nodeId, title: 'Idea' }],
  });
  // The heading stays "# Plan" after the title became "Idea": a change of the title alone does not
  // rewrite the file.
  const [one, two] = ['# Plan\n\nOne\n', '# Plan\n\nTwo\n'];
  expect(look()).toEqual(['Idea', 'Two', two]);
  undo();
  expect(look()).toEqual(['Plan', 'Two', two]);
  undo();
  expect(look()).toEqual(['Plan', 'One', one]);
  // Newest first. Going back to "One" used the revision that was there, so there are still two and
  // not three.
  expect(hashes()).toEqual([sha256Hex(two), sha256Hex(one)]);
  redo();
  expect(look()).toEqual(['Plan', 'Two', two]);
  redo();
  expect(look()).toEqual(['Idea', 'Two', two]);
});

it('takes back each text that the user has saved, and what the agent has written in its place', () => {
  const { fillText, services, vevaviId, nodeId, undo, redo, look } = openEditedText();
  fillText(nodeId, 'Three');
  fillText(nodeId, 'Four');
  // Runs the step and notes description and file after each run. The title is cut off.
  const texts = (steps: number, step: () => unknown) =>
    Array.from({ length: steps }, () => {
      step();
      return look().slice(1);
    });
  const [one, two, three] = [
    ['One', '# Plan\n\nOne\n'],
    ['Two', '# Plan\n\nTwo\n'],
    ['Three', 'Three\n'],
  ];
  // `fillText` replaces the whole file, heading included, so "Three" lies there bare while the two
  // older texts come back with "# Plan".
  expect(texts(3, undo)).toEqual([three, two, one]);
  expect(texts(3, redo)).toEqual([two, three, ['Four', 'Four\n']]);
  services.vevaviNodeContentMutations.fillText(vevaviId, { nodeId, text: 'Five', agentRunId: 'run' });
  const [four, five] = [
    ['Four', 'Four\n'],
    ['Five', 'Five\n'],
  ];
  // The undos run before the redos, as the array is filled from left to right. The text of the
  // agent is a step of its own: one undo leads from "Five" to "Four", and the next to "Three".
  expect([...texts(2, undo), ...texts(2, redo)]).toEqual([four, three, four, five]);
});

it('makes room in a group for a longer text of the agent alone, and gives that back', async () => {
  const { services, vevaviId, nodeId, node, addText, describe, undo, pathOf, read } = openEditedText();
  const { groupId } = services.vevaviGrouping.createGroup(vevaviId, {
    title: 'Plans',
    nodeIds: [nodeId, addText('More', 'One')],
  });
  const other = addText('Other', 'Below');
  const { position, data } = node(groupId);
  // Puts the other card 24 below the lower edge of the group, so that a growing group has to push
  // it down.
  const below = { nodeId: other, x: position.x, y: position.y + data.height! + 24 };
  services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions: [below] });
  const places = () => [node(groupId).data.height, node(other).position.y];
  const before = places();
  const longText = 'Two\n'.repeat(8);
  const writeFile = async () => {
    writeFileSync(pathOf('Plan.md'), longText);
    read();
  };
  // The same long text written by the user must leave the group alone. It is undone before the
  // agent writes it, so both start from "Two".
  describe(nodeId, longText);
  expect(places()).toEqual(before);
  undo();
  await services.vevaviFileScan.asAgent(vevaviId, writeFile);
  for (const [index, place] of places().entries()) expect(place).toBeGreaterThan(before[index]!);
  // One undo gives back the text and the room together.
  undo();
  expect(places()).toEqual(before);
});

it('keeps what somebody has just written into the file as a revision', () => {
  const { pathOf, undo, look, hashes } = openEditedText();
  // There is no `read()` here, so the undo itself comes upon the unknown text and has to keep it
  // before "One" replaces it.
  writeFileSync(pathOf('Plan.md'), 'By hand');
  undo();
  expect(look()).toEqual(['Plan', 'One', '# Plan\n\nOne\n']);
  expect(hashes()).toContain(sha256Hex('By hand'));
});

it('passes over what another program wrote', () => {
  const { addText, pathOf, read, undo, redo, look, node, files } = openEditedText();
  const other = addText('Other', 'One');
  writeFileSync(pathOf('Plan.md'), 'By hand');
  writeFileSync(pathOf('New.md'), 'New');
  read();
  const edited = ['Plan', 'By hand', 'By hand'];
  undo();
  // The first undo meets the adding of "Other", the last thing the user did. "New.md" stays, since
  // it came from outside.
  expect([node(other).trashedAt, Object.keys(files()).sort()]).toEqual([expect.any(String), ['New.md', 'Plan.md']]);
  undo();
  // The next step back would be "Two" to "One", but the card holds a foreign text by now, which
  // stays.
  expect(look()).toEqual(edited);
  redo();
  redo();
  expect([node(other).trashedAt, look()]).toEqual([undefined, edited]);
});

it('takes back what the agent wrote into files, and never the step of the user before it', async () => {
  const { addText, pathOf, read, undo, redo, look, node, files, services, vevaviId, importFile } = openEditedText();
  const page = importFile('Menu.html', '<p>Soup 4</p>');
  const other = addText('Other', 'Of the user');
  await services.vevaviFileScan.asAgent(vevaviId, async () => {
    // This file comes and goes within one run of the agent, with a scan in between.
    writeFileSync(pathOf('Frame.md'), 'For a moment');
    read();
    rmSync(pathOf('Frame.md'));
    writeFileSync(pathOf('Plan.md'), 'By the agent');
    writeFileSync(pathOf('Menu.html'), '<p>Soup 5</p>');
    writeFileSync(pathOf('New.md'), 'New');
    read();
  });
  const menu = () => files()[node(page).file!.vevaviRelativePath];
  const made = () => [look()[2], menu(), files()['New.md'], node(other).trashedAt];
  const [before, after] = [
    ['# Plan\n\nTwo\n', '<p>Soup 4</p>', undefined, undefined],
    ['By the agent', '<p>Soup 5</p>', 'New', undefined],
  ];
  expect(made()).toEqual(after);
  undo();
  // A single undo takes back three files at once. "Other" is not in the trash, so the step before
  // was not touched.
  expect(made()).toEqual(before);
  redo();
  expect(made()).toEqual(after);
});

it('can bring back each text that another program has written', () => {
  const { pathOf, read, look, nodeId, node, files, setCurrent } = openEditedText();
  for (const text of ['By hand', 'By hand, longer']) {
    writeFileSync(pathOf('Plan.md'), text);
    writeFileSync(pathOf('New.md'), text);
    read();
  }
  // "One" and "Two" are the revisions 1 and 2, so "By hand" is 3 and the longer text 4.
  setCurrent(nodeId, 3);
  expect(look()).toEqual(['Plan', 'By hand', 'By hand']);
  const added = read().nodes.find(({ id }) => id !== nodeId)!;
  // The present text has a copy too, not just the one before it.
  expect(node(added.id).file!.revisions.map(({ availability }) => availability)).toEqual(['managed', 'managed']);
  setCurrent(added.id, 1);
  expect(files()['New.md']).toBe('By hand');
});

it('takes back what was written over the text of another program, in its own file', () => {
  const { pathOf, read, describe, undo, redo, look, nodeId, node, hashes } = openEditedText();
  writeFileSync(pathOf('Plan.md'), '# By hand');
  read();
  describe(nodeId, 'Three');
  expect(look()).toEqual(['Plan', 'Three', 'Three\n']);
  expect(node(nodeId).data.items).toBeUndefined();
  // A scan after the card's own write must not take it for a foreign one.
  read();
  expect(look()).toEqual(['Plan', 'Three', 'Three\n']);
  undo();
  // Comes back without a line break at the end, exactly as the other program wrote it.
  expect(look()).toEqual(['Plan', '# By hand', '# By hand']);
  redo();
  expect(look()).toEqual(['Plan', 'Three', 'Three\n']);
  expect(hashes()).toContain(sha256Hex('# By hand'));
});

it('takes back the text also when somebody has deleted the copies', () => {
  const { projectRoot, undo, look } = openEditedText();
  rmSync(join(projectRoot, '.ambrel/revisions'), { recursive: true });
  undo();
  expect(look()).toEqual(['Plan', 'One', '# Plan\n\nOne\n']);
});

it('keeps the present text when the earlier one is lost', () => {
  const { projectRoot, undo, look, pathOf, read, describe, nodeId } = openEditedText();
  // The card does not say how its file was encoded.
  writeFileSync(pathOf('Plan.md'), '\uFEFFBy hand');
  read();
  // Replaces a file that began with a byte order mark, which the text of the card cannot tell.
  describe(nodeId, 'Two');
  rmSync(join(projectRoot, '.ambrel/revisions'), { recursive: true });
  undo();
  expect(look()).toEqual(['Plan', 'Two', 'Two\n']);
});

it('goes back to a text from before the project had a folder', () => {
  const { services, vevaviId, describe, undo, node, files } = openCanvasFolder();
  const data = { title: 'Plan', description: 'One' };
  // Goes straight into the documents, so the card has no file until `describe` writes one.
  services.vevaviDocuments.insertNode({ id: 'card', vevaviId, kind: 'instruction', x: 0, y: 0, data });
  describe('card', 'Two');
  undo();
  expect([node('card').data.description, files()]).toEqual(['One', { 'Plan.md': '# Plan\n\nOne\n' }]);
});
