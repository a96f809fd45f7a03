/*
 * Checks what a delivery of generated pictures, tracks or crops does to the cards, files and
 * history of a canvas, above all what undo and redo take away and what they leave. Each test opens
 * a canvas with a note and an empty draft, changes cards, delivers, and reads the canvas anew
 * after each press. An undo can answer with keepsContent, which says that generated content stays,
 * and a later press then goes on to earlier steps. The order of moves, orders and arrivals is
 * therefore what the tests are about, and changing it changes what they prove.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { ArtifactItem } from '../../shared/contracts/assets.js';
import { vevaviNodeGeometryKey } from '../../shared/vevavi/vevavi-node-geometry.js';
import type { PlacedCollection } from '../modules/artifact-delivery/pi-artifact-collection-delivery-service.js';
import { estimateVevaviNodeSize } from '../modules/vevavi/layout/vevavi-node-size.js';
import { fileContentIdentity } from '../project-folder/atomic-files.js';
import { openWiredServices } from './wired-services-fixture.js';

/** A canvas with a draft and a note, and the agent with pictures that it has just got. */
function openStudio() {
  const { services, folder, deltas, startAgain } = openWiredServices();
  const { vevaviId, sessionId } = services.workspaceCreation.createManagedProject('Film');
  // This message is where the recipe of a delivered picture gets its prompt from; the delivery
  // itself does not carry these words.
  services.conversationTimeline.addMessage({ sessionId, role: 'user', kind: 'message', content: 'A boat, please' });
  const note = services.vevaviNodeCreations.addNode({
    sessionOrVevaviId: vevaviId,
    kind: 'instruction',
    data: { eyebrow: '', title: 'Mood', description: 'Calm' },
  });
  const draft = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  // Size and hash are measured when the picture is made, so a file that is changed afterwards no
  // longer agrees with its item. The id is part of the content, which gives different pictures
  // different bytes.
  const picture = (id: string): ArtifactItem => {
    const localPath = join(folder, `${id}.png`);
    writeFileSync(localPath, `picture ${id}`);
    const { byteSize: size, contentHash } = fileContentIdentity(localPath);
    return { id, name: `${id}.png`, kind: 'image', localPath, size, contentHash };
  };
  const { vevaviRoot, projectRoot } = services.vevaviWorkspacePersistence.get(vevaviId)!;
  // Emptying the array in place keeps the one that the fixture has handed out and drops what the
  // setup has put into it, so a test counts its own changes alone.
  deltas.length = 0;
  return {
    services,
    startAgain,
    deltas,
    vevaviId,
    sessionId,
    note,
    draft,
    picture,
    vevaviRoot,
    projectRoot,
    canvas: () => services.vevaviStateReads.getVevavi(vevaviId),
    // The options come last and can replace the title, description, provider or event. The
    // callback is handed on as it is, so that a test can make a delivery fail before it is
    // committed.
    deliver: (items: ArtifactItem[], options: object = {}, beforeCommit?: (delivery: PlacedCollection) => void) =>
      services.piArtifactCollectionDelivery.deliver(
        sessionId,
        { title: 'Boat', description: 'A boat', provider: 'ambrel.cli.kling', items, event: 'It is here', ...options },
        beforeCommit,
      ),
  };
}

it('fills the card that asked, in one step, with files for people and other programs', async () => {
  const { services, deltas, vevaviId, note, draft, picture, vevaviRoot, projectRoot, canvas, deliver } = openStudio();
  const delivery = await deliver([picture('one')], { targetNodeId: draft, sourceNodeIds: [note] });
  expect(delivery).toMatchObject({ nodeId: draft, nodeIds: [draft], connectedSourceNodeIds: [note] });
  const card = canvas().nodes.find(({ id }) => id === draft)!;
  expect(card).toMatchObject({
    kind: 'artifact',
    data: { title: 'Boat', contentKind: 'image', items: [{ id: 'one' }] },
  });
  // The card must stop being a draft, or it would still count as waiting for a picture that it
  // already shows.
  expect(card.data.draft).toBeUndefined();
  expect(card.file?.revisions.at(-1)).toMatchObject({ origin: 'agent', recipe: { prompt: 'A boat, please' } });
  expect(readFileSync(join(vevaviRoot, card.file!.vevaviRelativePath), 'utf8')).toBe('picture one');
  // The picture now lies in two places with the same bytes: in the folder of the canvas and at a
  // path within the project.
  const [projectFile] = delivery.projectFiles;
  expect(readFileSync(join(projectRoot, projectFile!.relativePath), 'utf8')).toBe('picture one');

  // Filling the card, connecting the note and adding the file must reach listeners as one change.
  expect(deltas).toHaveLength(1);
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // The relation to the note came with the delivery and goes with the undo, while the picture
  // stays.
  expect(canvas().edges).toEqual([]);
  // What a file holds has a history of its own, so nothing that was paid for goes with an undo.
  expect(canvas().nodes.find(({ id }) => id === draft)?.data.items).toHaveLength(1);
});

it('lets the second undo go on to the step before, as the first one says that a picture stays', async () => {
  const { services, vevaviId, draft, picture, canvas, deliver } = openStudio();
  const positions = [{ nodeId: draft, x: 700, y: 300 }];
  // This move is the step that the second undo has to reach.
  services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions });
  const card = () => canvas().nodes.find(({ id }) => id === draft)!;
  const measure = (width: number, height: number) => {
    // The key is worked out from the card as it is now, so a size measured before the delivery
    // cannot be reported for the card after it. The check for acceptance makes sure that the
    // report has not been dropped.
    const size = { nodeId: draft, geometryKey: vevaviNodeGeometryKey(card()), width, height };
    expect(services.vevaviGeometryMeasurements.report(vevaviId, [size]).acceptedNodeIds).toEqual([draft]);
  };
  measure(144, 144);
  await deliver([picture('one')], { targetNodeId: draft });
  // The new content has another measured size. Reporting it must not become a step, or the next
  // undo would take that back instead of speaking of the picture.
  measure(117, 155);
  expect(services.vevaviRevisions.restoreLatest(vevaviId, 'undo')).toMatchObject({ keepsContent: true });
  expect(card().position).toEqual({ x: 700, y: 300 });
  // The first undo has left the card at 700, 300; this second one takes back the move.
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect(card().position).not.toEqual({ x: 700, y: 300 });
  // Redo goes through the same two steps the other way round: first the move, then the press that
  // only speaks of the picture, after which nothing is left to redo.
  services.vevaviRevisions.restoreLatest(vevaviId, 'redo');
  expect(card().position).toEqual({ x: 700, y: 300 });
  expect(card().data.items).toHaveLength(1);
  expect(services.vevaviRevisions.restoreLatest(vevaviId, 'redo')).toMatchObject({ keepsContent: true });
  expect(canvas().vevaviHistory.redoAvailable).toBe(false);
});

it('takes and lists as one step what a paid tool has made on a card of its own', async () => {
  const { services, vevaviId, note, picture, canvas, deliver } = openStudio();
  const { vevaviNodeCreations, vevaviNodeGeometryMutations, vevaviRevisions } = services;
  const x = () => canvas().nodes.find(({ id }) => id === note)!.position.x;
  const before = x();
  // This is the step before the paid tool, which the second undo of each round has to take back.
  vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId: note, x: 700, y: 0 }] });
  const targetNodeId = vevaviNodeCreations.addDraft({
    sessionOrVevaviId: vevaviId,
    requestedKind: 'image',
    apiTool: { kind: 'remove-background', sourceVersionId: 'version' },
    shape: { width: 960, height: 1_200, cardWidth: 300 },
  });
  // The picture has the size that the draft was made for.
  await deliver([{ ...picture('one'), width: 960, height: 1_200 }], { targetNodeId, externalExecutionId: 'order' });
  const listed = (direction: 'undo' | 'redo') =>
    canvas().vevaviHistory.entries.filter((entry) => entry.direction === direction);
  // The count is taken after the delivery, and the results below are differences from it: -1 means
  // that one entry fewer can be undone.
  const count = listed('undo').length;
  // The three values are whether the step only said that content stays, where the note is, and how
  // the number of undo entries has changed.
  const said = (step: object) => ['keepsContent' in step, x(), listed('undo').length - count];
  const press = (direction: 'undo' | 'redo') => said(vevaviRevisions.restoreLatest(vevaviId, direction));
  // Choosing the first listed entry must do the same as pressing the button, so the list has to
  // begin with the step that is next in turn.
  const choose = (direction: 'undo' | 'redo') =>
    said(vevaviRevisions.restoreHistoryRevision(vevaviId, listed(direction)[0]!.id, direction));
  // Each round ends where it began, with the note at 700 and the full count, so the second round
  // can repeat it with presses alone.
  for (const first of [choose, press]) {
    // The elements are worked out from left to right, so this is also the order of the presses:
    // the picture stays and the note is still at 700, then the note goes back. Making the card and
    // filling it count as one entry.
    expect([first('undo'), press('undo')]).toEqual([
      [true, 700, -1],
      [false, before, -2],
    ]);
    // On the way back the move comes first and the picture last, which brings the count back to
    // where it was.
    expect([press('redo'), first('redo')]).toEqual([
      [false, 700, -1],
      [true, 700, 0],
    ]);
  }
});

it('takes the mask away with the undo that says that the picture made with it stays', async () => {
  const { services, sessionId, note, picture, canvas, deliver } = openStudio();
  const { vevaviNodeCreations, vevaviRevisions } = services;
  const { localPath = '', size = 0 } = picture('mask');
  // The mask is a card of its own that has been made from the note.
  const mask = vevaviNodeCreations.addImportedAssets({
    sessionId,
    assets: [{ id: 'mask', name: 'mask.png', kind: 'image', localPath, size }],
    sourceNodeIds: [note],
    isMask: true,
  })!;
  // The same sources are given to the draft and to the delivery, so the picture is related to the
  // note and the mask from the start.
  const sources = { sourceNodeIds: [note, mask] };
  const made = vevaviNodeCreations.addDraft({ sessionOrVevaviId: sessionId, requestedKind: 'image', ...sources });
  await deliver([picture('one')], { targetNodeId: made, externalExecutionId: 'order', ...sources });
  const shown = () => [note, mask, made].map((nodeId) => canvas().nodes.some(({ id }) => id === nodeId));
  // One press does both: it says that the picture stays and takes away the mask, which has no use
  // without a new order. Note, mask and picture are then shown as true, false, true.
  expect(vevaviRevisions.restoreLatest(sessionId, 'undo')).toMatchObject({ keepsContent: true });
  expect(shown()).toEqual([true, false, true]);
  vevaviRevisions.restoreLatest(sessionId, 'redo');
  expect(shown()).toEqual([true, true, true]);
});

it.each([
  ['the user has ordered at a card', true],
  ['the agent has made', false],
])(
  'takes back with redo press for press what undo has taken, also where a picture stays that %s',
  async (_by, isStepOfUser) => {
    // The two services are variables because the test starts again halfway. The press helper looks
    // them up at each call and so goes on with the new ones.
    const { services, vevaviId, note, draft, picture, deliver, startAgain } = openStudio();
    let { vevaviRevisions, vevaviStateReads } = services;
    const move = (x: number) => {
      const positions = [{ nodeId: note, x, y: 2_000 }];
      services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions });
    };
    // One id serves as run, execution and picture, so each call counts as an order of its own, and
    // both go to the same draft.
    const bring = (id: string, orderedAt: string) =>
      deliver([picture(id)], { agentRunId: id, externalExecutionId: id, isStepOfUser, orderedAt, targetNodeId: draft });
    // Times in this form have steps of a millisecond. Waiting until the clock shows another one
    // makes sure that what follows is later than the time returned here.
    const later = async () => {
      const time = new Date().toISOString();
      await expect.poll(() => new Date().toISOString()).not.toBe(time);
      return time;
    };
    /** Where the note is after each press, and whether that has only said that a picture stays. */
    const press = (...directions: ('undo' | 'redo')[]) =>
      directions.map((direction) => {
        const step = vevaviRevisions.restoreLatest(vevaviId, direction);
        const x = vevaviStateReads.getVevavi(vevaviId).nodes.find(({ id }) => id === note)?.position.x;
        return 'keepsContent' in step ? `${x}, a picture stays` : x;
      });
    move(100);
    // The order is timed between the move to 100 and the move to 200, although its picture arrives
    // after both.
    const orderedAt = await later();
    move(200);
    services.vevaviNodeTrash.remove(vevaviId, [note]);
    // The note comes back from the trash at 200, and its removal now waits for redo. The arrival
    // of the pictures must not lose it.
    expect(press('undo')).toEqual([200]);
    await bring('one', orderedAt);
    // The first undo takes back the move to 200, since that was made after the order. The next
    // three presses go back and forth over the picture, and the note stays at 100.
    expect(press('undo', 'undo', 'redo', 'undo')).toEqual([100, ...Array(3).fill('100, a picture stays')]);
    // The second picture arrives while the move to 200 and the removal of the note both wait for
    // redo.
    await bring('two', orderedAt);
    // The card shows its earlier picture again.
    expect(press('undo', 'redo')).toEqual([100, 100]);
    // From here on the steps are read by newly started services, so undo and redo have to go on
    // from where the earlier ones stopped.
    ({ vevaviRevisions, vevaviStateReads } = startAgain().services);
    // The third redo removes the note again, so it has no place from then on and the result is
    // undefined.
    expect(press('redo', 'redo', 'redo', 'redo')).toEqual(['100, a picture stays', 200, undefined, undefined]);
    // The same steps come back in turn: the note out of the trash, its move, and then the word
    // about the picture.
    expect(press('undo', 'undo', 'undo')).toEqual([200, 100, '100, a picture stays']);
  },
);

it('leaves a picture at the corner of its draft, whatever undo and redo take', async () => {
  const { services, vevaviId, note, draft, picture, canvas, deliver } = openStudio();
  const move = (nodeId: string, x: number) => {
    const positions = [{ nodeId, x, y: 300 }];
    services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions });
  };
  move(note, 800);
  move(draft, 600);
  const leftEnd = () => canvas().nodes.find(({ id }) => id === draft)!.position.x;
  const before = leftEnd();
  // The picture has a shape of its own, 1,600 by 900, so the card may change its size as it is
  // filled.
  const wide = { ...picture('one'), width: 1_600, height: 900 };
  const order = { targetNodeId: draft, sourceNodeIds: [note], agentRunId: 'run', externalExecutionId: 'one' };
  const orderedAt = new Date().toISOString();
  // The move to 500 has to be later than the order, and the clock could otherwise still show the
  // same millisecond.
  await expect.poll(() => new Date().toISOString()).not.toBe(orderedAt);
  move(draft, 500);
  await deliver([wide], { ...order, orderedAt });
  // The draft stood at 600 when the order was made and at 500 when the picture came, so the left
  // end is at 600 - 100 = 500: the delivery keeps the corner where the user has put it last.
  expect(leftEnd()).toBe(before - 100);
  // This takes back the move to 500, which is later than the order. The card may then stand at 600
  // or further right, but not further left.
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  const after = leftEnd();
  expect(after).toBeGreaterThanOrEqual(before);
  // A new step on another card gives undo and redo something to work on while the picture has to
  // stay where it is.
  move(note, 900);
  for (const direction of ['undo', 'undo', 'redo', 'redo'] as const) {
    services.vevaviRevisions.restoreLatest(vevaviId, direction);
    expect(leftEnd()).toBe(after);
  }
});

it('leaves pictures in their row when undo goes on to the settings and the move of their draft', async () => {
  const { services, vevaviId, note, draft, picture, canvas, deliver } = openStudio();
  const { vevaviNodeContentMutations, vevaviNodeGeometryMutations, vevaviRevisions } = services;
  // Each call is a step of its own, which is why the draft is moved twice below: the second move,
  // from 500 to 600, is the one that undo has to find.
  const move = (nodeId: string, x: number, y: number) =>
    vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId, x, y }] });
  const place = (nodeId = draft) => canvas().nodes.find(({ id }) => id === nodeId)!.position;
  move(note, 600, 480);
  move(draft, 500, 300);
  move(draft, 600, 300);
  // This is the step between the move and the delivery. A card that shows a picture no longer
  // shows these settings, so undo must not spend a press on them.
  vevaviNodeContentMutations.updateDraftIntent(vevaviId, { nodeId: draft, prompt: 'A boat', requestedKind: 'image' });
  // The pictures are 900 wide and 2,100 high, so they are taller than wide whatever the constant
  // is called.
  const wide = ['one', 'two', 'three'].map((id) => ({ ...picture(id), width: 900, height: 2_100 }));
  const order = { targetNodeId: draft, sourceNodeIds: [note], agentRunId: 'run', externalExecutionId: 'order' };
  const { nodeIds } = await deliver(wide, order);
  const row = nodeIds.map(place);
  const [{ x, y }] = row as [{ x: number; y: number }];
  // It would have grown over the note below it.
  expect(y).toBeLessThan(300);
  expect(vevaviRevisions.restoreLatest(vevaviId, 'undo')).toMatchObject({ keepsContent: true });
  expect(nodeIds.map(place)).toEqual(row);
  // The settings are seen no more, so this takes back the move.
  vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // The first picture stands in place of the draft, so it alone goes back by 100, from 600 to 500.
  // It keeps the height that it got with the delivery, and the other two stay where they are.
  expect(nodeIds.map(place)).toEqual([{ x: x - 100, y }, ...row.slice(1)]);
  vevaviRevisions.restoreLatest(vevaviId, 'redo');
  expect(nodeIds.map(place)).toEqual(row);
});

it('leaves what was generated its relations, also those that have come with it', async () => {
  const { services, vevaviId, note, picture, canvas, deliver } = openStudio();
  const { vevaviNodeCreations, vevaviRevisions } = services;
  // Both drafts and the relation between them are made as steps of the agent, and the callback's
  // result is handed through.
  const [shot, film] = vevaviRevisions.asAgent(() => {
    const sourceId = vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
    const sourceNodeIds = [sourceId];
    return [sourceId, vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, sourceNodeIds })];
  });
  // The relation from the first draft is there already, and the one from the note is added by the
  // delivery. The sources are therefore expected in that order.
  const order = { targetNodeId: film, sourceNodeIds: [shot, note], agentRunId: 'run', externalExecutionId: 'order' };
  await deliver([picture('one')], order);
  const sources = () => canvas().edges.flatMap(({ source, target }) => (target === film ? [source] : []));
  expect(sources()).toEqual([shot, note]);
  expect(vevaviRevisions.restoreLatest(vevaviId, 'undo')).toMatchObject({ keepsContent: true });
  // The relation to the note came with the picture, and it has to stay as long as the picture
  // does.
  expect(sources()).toContain(note);
});

it('says of an undo that brings an earlier text back no more than that', () => {
  const { services, vevaviId, note, canvas } = openStudio();
  services.vevaviNodeContentMutations.fillText(vevaviId, { nodeId: note, text: 'Loud' });
  const undone = services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // The comparison covers the whole answer, so a keepsContent with a value would fail it: a text
  // is really taken back, and nothing needs to be said about what stays.
  expect(undone).toEqual({ restored: true, reason: 'Changed a text', direction: 'undo' });
  expect(canvas().nodes.find(({ id }) => id === note)?.data.description).toBe('Calm');
});

it('gives a card its earlier picture back when undo takes back a new one, and keeps that as a version', async () => {
  const { services, vevaviId, vevaviRoot, draft, picture, canvas, deliver } = openStudio();
  await deliver([picture('one')], { targetNodeId: draft, title: 'one' });
  const card = () => canvas().nodes.find(({ id }) => id === draft)!;
  // Content, file name, title and item names are compared together, so a card that got back its
  // picture under a wrong name would be noticed.
  const shown = () => {
    const { file, data } = card();
    const name = file!.vevaviRelativePath;
    return [readFileSync(join(vevaviRoot, name), 'utf8'), name, data.title, data.items?.map((item) => item.name)];
  };
  const before = shown();
  // The card keeps its name, and the new picture has one of its own.
  await deliver([picture('two')], { targetNodeId: draft, title: 'Golden hour' });
  const after = shown();
  // The second delivery was called "Golden hour", yet the card is still called "one", as nothing
  // asked for its title to be replaced.
  expect([before[0], after[0], after[2]]).toEqual(['picture one', 'picture two', 'one']);
  for (const [direction, expected] of [
    ['undo', before],
    ['redo', after],
    ['undo', before],
  ] as const) {
    services.vevaviRevisions.restoreLatest(vevaviId, direction);
    expect(shown()).toEqual(expected);
  }
  // The last press was an undo, so the card shows the first picture, and the second one is still
  // among its revisions.
  expect(card().file!.revisions).toHaveLength(2);
});

it('says that the other pictures of an order stay when undo gives a card its earlier one back', async () => {
  const { services, vevaviId, draft, picture, canvas, deliver } = openStudio();
  const order = { targetNodeId: draft, agentRunId: 'run' };
  await deliver([picture('one')], { ...order, externalExecutionId: 'first' });
  // The first of the three goes to the card that already has a picture, and the other two get
  // cards of their own.
  const versions = ['two', 'three', 'four'].map(picture);
  const { nodeIds } = await deliver(versions, { ...order, externalExecutionId: 'second' });
  const undo = () => services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  const shown = () => nodeIds.map((nodeId) => canvas().nodes.find(({ id }) => id === nodeId)?.data.items?.[0]?.id);
  expect(undo()).toMatchObject({ keepsContent: true });
  // The undo has changed the first card, from "two" back to "one". It still says that content
  // stays, because "three" and "four" are left on the canvas.
  expect(shown()).toEqual(['one', 'three', 'four']);
});

it('gives back the empty draft when undo takes back a free track, and the track with redo, also once another has come', async () => {
  const { services, vevaviId, vevaviRoot, draft, picture, canvas, deliver } = openStudio();
  // The file is written as for a picture, and name and kind make a track of it. Its content is
  // therefore still "picture calm" or "picture tense".
  const track = (id: string): ArtifactItem => ({ ...picture(id), name: `${id}.mp3`, kind: 'audio' });
  // The track comes from another provider than the default above and asks to replace the title.
  // Undo takes such a delivery back whole, with the title.
  const use = (id: string) =>
    deliver([track(id)], { targetNodeId: draft, title: id, provider: 'local.music-package', replaceTargetTitle: true });
  const shown = () => {
    const { data, file, kind } = canvas().nodes.find(({ id }) => id === draft)!;
    // An empty draft has no file, so its content stays undefined instead of failing on the path.
    const content = file && readFileSync(join(vevaviRoot, file.vevaviRelativePath), 'utf8');
    return [kind, data.title, data.draft, data.items?.map(({ name }) => name), data.contentKind, content];
  };
  // The states are numbered by how many tracks have come: 0 is the empty draft, 1 is "calm" and 2
  // is "tense".
  const states = [shown()];
  for (const id of ['calm', 'tense']) {
    await use(id);
    states.push(shown());
  }
  expect(states.at(-1)).toEqual(['artifact', 'tense', undefined, ['tense.mp3'], 'audio', 'picture tense']);
  // The presses start from state 2, so the first undo leads to 1 and the second to 0. Each state
  // has to be met again whole, from either side.
  for (const [direction, state] of [
    ['undo', 1],
    ['undo', 0],
    ['redo', 1],
    ['undo', 0],
    ['redo', 1],
    ['redo', 2],
  ] as const) {
    expect(services.vevaviRevisions.restoreLatest(vevaviId, direction).restored).toBe(true);
    expect(shown()).toEqual(states[state]);
    // One track lies in the folder while the card has one, and none while it is a draft. The file
    // of a track that is not shown must not stay behind among the files of the user.
    expect(readdirSync(vevaviRoot).filter((name) => name.endsWith('.mp3'))).toHaveLength(state ? 1 : 0);
  }
});

it('leaves the frame of a group as it is when a card in it gets a picture of another shape', async () => {
  const { services, vevaviId, sessionId, note, draft, picture, deliver } = openStudio();
  const { vevaviDocuments, vevaviGrouping, vevaviNodeCurrentRevisions, vevaviRevisions } = services;
  // The card is filled before it is grouped, so the frame is made around a tall picture, 1,000 by
  // 2,000.
  await deliver([{ ...picture('tall'), width: 1_000, height: 2_000 }], { targetNodeId: draft });
  const { groupId } = vevaviGrouping.createGroup(vevaviId, { title: 'Boats', nodeIds: [note, draft] });
  // The values are taken from the stored record of the group, which holds the place and size that
  // the frame has been given.
  const frame = () => {
    const { position, data } = vevaviDocuments.findNodeRecord(vevaviId, groupId)!;
    return [position, data.width, data.height];
  };
  const place = () => vevaviDocuments.findNodeRecord(vevaviId, draft)!.position;
  const before = [frame(), place()];
  // The new picture has the opposite shape, 2,000 by 1,000, so a frame that followed its cards
  // would change here.
  await deliver([{ ...picture('wide'), width: 2_000, height: 1_000 }], { targetNodeId: draft });
  expect(frame()).toEqual(before[0]);
  // Undo also has to put the card itself back where it was, so both are compared.
  vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect([frame(), place()]).toEqual(before);
  const [wide] = vevaviDocuments.listNodeRevisions([draft]).get(draft)!;
  // Choosing a revision by hand is another way to change the shape of the card, and the frame must
  // hold there, too.
  vevaviNodeCurrentRevisions.setCurrent({ sessionId, nodeId: draft, revisionId: wide!.id });
  expect(frame()).toEqual(before[0]);
});

it('calls a card that has had one of several pictures after those that follow, and leaves its place in its group', async () => {
  const { services, vevaviId, note, draft, picture, deliver } = openStudio();
  // The ids hold the title and a number, so two orders with different titles bring four different
  // files.
  const order = (title: string) => {
    const pictures = [1, 2].map((number) => ({ ...picture(`${title} ${number}`), width: 900, height: 900 }));
    // Agents begin a title with a capital.
    return deliver(pictures, { targetNodeId: draft, title, description: title.toLowerCase() });
  };
  await order('A boat');
  const { groupId } = services.vevaviGrouping.createGroup(vevaviId, { title: 'Boats', nodeIds: [note, draft] });
  const cardOf = (nodeId: string) => services.vevaviDocuments.findNodeRecord(vevaviId, nodeId)!;
  const frame = () => [cardOf(groupId).position, cardOf(groupId).data.width, cardOf(groupId).data.height];
  const { x, y } = cardOf(draft).position;
  // The card is moved within the group before the frame is noted, so the second order meets a card
  // that is not where grouping has left it.
  services.vevaviNodeGeometryMutations.move({
    sessionOrVevaviId: vevaviId,
    positions: [{ nodeId: draft, x: x + 40, y: y + 40 }],
  });
  const before = frame();
  await order('A ship');
  // The card was "A boat 1" and is one of two again, so it takes the new title with its number and
  // stays in the group.
  expect(cardOf(draft)).toMatchObject({ groupId, data: { title: 'A ship 1' } });
  expect(frame()).toEqual(before);
});

it.each([
  ['open', false],
  ['folded', true],
])(
  'makes results of one order as large as the card that has the first one, in a row within its %s group',
  async (_how, collapsed) => {
    const { services, vevaviId, note, draft, picture, canvas, deliver } = openStudio();
    const { vevaviGrouping, vevaviNodeGeometryMutations: geometry } = services;
    // Fixed places leave room between the two cards, whatever the setup has chosen for them.
    const positions = [
      { nodeId: note, x: 200, y: 200 },
      { nodeId: draft, x: 200, y: 400 },
    ];
    geometry.move({ sessionOrVevaviId: vevaviId, positions });
    const shot = (id: string) => ({ ...picture(id), width: 300, height: 200 });
    await deliver([shot('earlier')], { targetNodeId: draft });
    const { groupId } = vevaviGrouping.createGroup(vevaviId, { title: 'Boats', nodeIds: [note, draft] });
    // Three cards of 300 with two gaps of 64 need 1,028, so a group 1,400 wide has room for the
    // whole row.
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: draft, width: 300, height: 200 });
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: groupId, width: 1_400, height: 700 });
    // The group is folded after the sizes have been set, so both cases start from the same cards
    // and the same frame.
    vevaviGrouping.setCollapsed(vevaviId, [{ groupId, collapsed }]);
    const { nodeIds } = await deliver([shot('one'), shot('two'), shot('three')], {
      targetNodeId: draft,
      isOfCard: true,
    });
    const cards = nodeIds.map((nodeId) => canvas().nodes.find(({ id }) => id === nodeId)!);
    const { x, y } = cards[0]!.position;
    // Each card begins 300 + 64 = 364 to the right of the one before, which gives 0, 364 and 728
    // at the same height.
    expect(cards.map(({ position }) => [position.x - x, position.y - y])).toEqual(
      [0, 364, 728].map((right) => [right, 0]),
    );
    expect(cards.map((card) => estimateVevaviNodeSize(card))).toEqual(Array(3).fill({ width: 300, height: 200 }));
    // The new cards join the group even while it is folded and shows none of them.
    expect(cards.map((card) => card.groupId)).toEqual(Array(3).fill(groupId));
  },
);

it('goes on to the step before once undo has taken back a cropped picture', async () => {
  const { services, vevaviId, note, picture, canvas, deliver } = openStudio();
  const place = () => canvas().nodes.find(({ id }) => id === note)!.position.x;
  const before = place();
  // This is the step before the crop, which the second undo has to reach.
  services.vevaviNodeGeometryMutations.move({
    sessionOrVevaviId: vevaviId,
    positions: [{ nodeId: note, x: 700, y: 0 }],
  });
  const imageTransform = { mode: 'crop', sourceVersionId: 'version' } as const;
  const crop = services.vevaviNodeCreations.addDraft({
    sessionOrVevaviId: vevaviId,
    imageTransform,
    sourceNodeIds: [note],
  });
  // With undoneWith, the picture goes with the step that made its card: one undo takes away both,
  // and no press is spent on saying that something stays.
  await deliver([picture('one')], { targetNodeId: crop, undoneWith: 'crop' });
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect(canvas().nodes.some(({ id }) => id === crop)).toBe(false);
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect(place()).toBe(before);
});

it.each(['cropped', 'restored', 'redone'])(
  'says that a picture stays before undo takes a %s photo away',
  async (how) => {
    const { services, vevaviId, picture, canvas, deliver } = openStudio();
    const { vevaviNodeCreations, vevaviNodeTrash, vevaviTrashRestore, vevaviRevisions } = services;
    const imageTransform = { mode: 'crop', sourceVersionId: 'version' } as const;
    const photo = vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, imageTransform });
    await deliver([picture('photo')], { targetNodeId: photo, undoneWith: 'crop' });
    // Removing and restoring leaves the photo on the canvas, but with two newer steps than the one
    // that made it.
    if (how === 'restored') {
      vevaviNodeTrash.remove(vevaviId, [photo]);
      vevaviTrashRestore.restore(vevaviId, [photo]);
    }
    if (how === 'redone') for (const step of ['undo', 'redo'] as const) vevaviRevisions.restoreLatest(vevaviId, step);
    const ordered = vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
    // This picture comes from an order, so it stays, unlike the crop below it in the history.
    await deliver([picture('one')], { targetNodeId: ordered, externalExecutionId: 'order' });
    const shownAfterUndo = () => {
      vevaviRevisions.restoreLatest(vevaviId, 'undo');
      return [photo, ordered].map((nodeId) => canvas().nodes.some(({ id }) => id === nodeId));
    };
    // The first press only says that the ordered picture stays, so both are still shown. The
    // second one takes away the photo and leaves the ordered one.
    expect([shownAfterUndo(), shownAfterUndo()]).toEqual([
      [true, true],
      [false, true],
    ]);
  },
);

it('leaves to the user what can be redone, and thirty steps to take back, whatever arrives', async () => {
  const { services, vevaviId, note, picture, canvas, deliver } = openStudio();
  const place = () => canvas().nodes.find(({ id }) => id === note)!.position.x;
  const before = place();
  // After two moves and one undo the note is at 700, and the move to 800 waits for redo.
  for (const x of [700, 800]) {
    services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId: note, x, y: 0 }] });
  }
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // Thirty-two deliveries are more than the thirty steps in the title, so they would push out the
  // moves of the user if they were counted among them. They must not clear what waits for redo
  // either.
  for (let count = 0; count < 32; count += 1) await deliver([picture(`${count}`)], { agentRunId: 'run' });
  services.vevaviRevisions.restoreLatest(vevaviId, 'redo');
  expect(place()).toBe(800);
  // The check within the loop also ends it: once nothing is left to take back, it fails instead of
  // going round for ever.
  while (place() !== before) expect(services.vevaviRevisions.restoreLatest(vevaviId, 'undo').restored).toBe(true);
});

it('does not take a new card away with the picture that was paid for, nor the others of the same order', async () => {
  const { services, vevaviId, note, draft, picture, canvas, deliver } = openStudio();
  // The relation is there before the delivery, and the delivery names the same source again. The
  // edges compared at the end show that it is not doubled.
  services.vevaviRelations.connect(vevaviId, [{ source: note, target: draft }]);
  const position = { x: 700, y: 300 };
  services.vevaviNodeGeometryMutations.move({
    sessionOrVevaviId: vevaviId,
    positions: [{ nodeId: note, ...position }],
  });
  const pictures = ['one', 'two', 'three'].map(picture);
  const { nodeIds } = await deliver(pictures, { targetNodeId: draft, sourceNodeIds: [note] });
  // Two presses are enough to get past the delivery and take back the move of the note.
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect(canvas().nodes.find(({ id }) => id === note)?.position).not.toEqual(position);
  // All three cards keep their relation to the note, also the two that were added by the delivery.
  expect(canvas().edges.map(({ target }) => target)).toEqual(nodeIds);
  expect(
    canvas()
      .nodes.filter(({ data }) => data.items)
      .map(({ id }) => id),
  ).toEqual(nodeIds);
});

it('leaves what was generated for points when undo comes to the step that made its card, and goes on to the one before', async () => {
  const { services, vevaviId, picture, canvas, deliver } = openStudio();
  const shown = () => canvas().nodes.map(({ id }) => id);
  const before = shown();
  // The first draft is never filled, so undo can take it away. The second is the one that the
  // order is for.
  const photo = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId });
  const card = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  const pictures = ['one', 'two', 'three'].map(picture);
  const { nodeIds } = await deliver(pictures, { targetNodeId: card, externalExecutionId: 'order' });
  // This delivery names no card, so it gets one of its own, and it has to stay as well.
  const { nodeIds: ofAgent } = await deliver([picture('four')], { agentRunId: 'run', externalExecutionId: 'other' });
  const paid = [...nodeIds, ...ofAgent];
  // The first says that they stay.
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect(shown()).toEqual([...before, photo, ...paid]);
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // The step that made the filled card comes first in turn, but its card stays. The same press
  // therefore goes on to the draft before it.
  expect(shown()).toEqual([...before, ...paid]);
  // Redo brings the empty draft back to its former place in the order of the nodes.
  services.vevaviRevisions.restoreLatest(vevaviId, 'redo');
  expect(shown()).toEqual([...before, photo, ...paid]);
});

it('leaves what a tool has made from an enlarged picture as large as that', async () => {
  const { services, vevaviId, picture, canvas, deliver } = openStudio();
  // The card is to be 340 wide, whatever the width of the picture that it gets.
  const shape = { width: 1_600, height: 900, cardWidth: 340 };
  const card = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image', shape });
  await deliver([picture('one')], { targetNodeId: card, externalExecutionId: 'order' });
  for (const direction of ['undo', 'undo', 'redo'] as const) {
    services.vevaviRevisions.restoreLatest(vevaviId, direction);
    // The card has to be there after each press, and its width has to be that of its shape, also
    // where undo has come to the step that made it.
    expect(canvas().nodes.find(({ id }) => id === card)?.data.width).toBe(340);
  }
});

it('leaves what was generated also where undo and redo have been at the cards before', async () => {
  const { services, vevaviId, picture, canvas, deliver } = openStudio();
  const before = canvas().nodes.map(({ id }) => id);
  // Only the cards that the test has added are returned, so the note and the draft of the setup do
  // not get in the way.
  const shownAfter = (direction: 'undo' | 'redo') => {
    services.vevaviRevisions.restoreLatest(vevaviId, direction);
    return canvas().nodes.flatMap(({ id }) => (before.includes(id) ? [] : [id]));
  };
  const photo = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId });
  const card = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  // Both cards have been taken away and brought back before the picture comes, so the steps that
  // made them have been through undo and redo already.
  for (const direction of ['undo', 'undo', 'redo', 'redo'] as const) shownAfter(direction);
  await deliver([picture('one')], { targetNodeId: card, externalExecutionId: 'order' });
  // The first press leaves both, and the second takes the empty draft, while the card with the
  // picture stays.
  expect([shownAfter('undo'), shownAfter('undo')]).toEqual([[photo, card], [card]]);
  // Removing the card by hand is a step like others: undo shows it again, and redo takes it away
  // although its content was paid for.
  services.vevaviNodeTrash.remove(vevaviId, [card]);
  expect([shownAfter('undo'), shownAfter('redo')]).toEqual([[card], []]);
});

it('leaves a text that the user has ordered, and takes one that the agent has written on a card of its own', () => {
  const { services, vevaviId, canvas } = openStudio();
  const before = canvas().nodes.map(({ id }) => id);
  // Each call makes a card and then fills it, under the same run, so the two calls differ only in
  // who made the card.
  const write = () => {
    const nodeId = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'text' });
    services.vevaviNodeContentMutations.fillText(vevaviId, { nodeId, text: 'Three slogans', agentRunId: 'run' });
    return nodeId;
  };
  const ordered = write();
  // Here the card itself is a step of the agent, so undo may take away the text with it.
  services.vevaviRevisions.asAgent(write);
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // After two presses the card of the agent is gone, and the text on the card that the user has
  // made is still there.
  expect(canvas().nodes.map(({ id }) => id)).toEqual([...before, ordered]);
});

it('takes one thing back at a time on both sides of a picture that stays, and loses nothing for redo', async () => {
  const { services, vevaviId, picture, canvas, deliver } = openStudio();
  const add = () => services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId });
  const before = canvas().nodes.map(({ id }) => id);
  // The two empty drafts stand in for an older card and an import; both are made before the card
  // that is ordered.
  const [older, imported] = [add(), add()];
  const card = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  await deliver([picture('one')], { targetNodeId: card, externalExecutionId: 'order' });
  const names = new Map([
    [older, 'older'],
    [imported, 'import'],
    [card, 'picture'],
  ]);
  // The result lists by name what is on the canvas after the press, which shows at once what it
  // has taken or brought.
  const after = (direction: 'undo' | 'redo') => {
    services.vevaviRevisions.restoreLatest(vevaviId, direction);
    const shown = canvas().nodes.filter(({ id }) => !before.includes(id));
    return shown.map(({ id }) => names.get(id)).join(', ');
  };
  // This one says that the picture stays.
  expect(after('undo')).toBe('older, import, picture');
  // A new card is made after the first undo. It has to be taken back first, and the picture must
  // not be spoken of again on the way.
  names.set(add(), 'note');
  // The presses take the note, the import and the older card, one at a time, and the picture is
  // there after each of them.
  expect([after('undo'), after('undo'), after('undo')]).toEqual([
    'older, import, picture',
    'older, picture',
    'picture',
  ]);
  // Redo brings them back in the opposite order, so nothing has been lost by going past the
  // picture.
  expect([after('redo'), after('redo'), after('redo')]).toEqual([
    'older, picture',
    'older, import, picture',
    'older, import, picture, note',
  ]);
});

it('says once that a picture stays, also when something was done between its order and its arrival', async () => {
  const { services, vevaviId, note, picture, canvas, deliver } = openStudio();
  const place = () => canvas().nodes.find(({ id }) => id === note)!.position.x;
  const move = (x: number) =>
    services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId: note, x, y: 0 }] });
  move(700);
  const ordered = services.vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  // This move lies between the order and the arrival, so the step that made the card is no longer
  // the last one when the picture comes.
  move(800);
  await deliver([picture('one')], { targetNodeId: ordered, externalExecutionId: 'order' });
  const placesAfterUndo = [1, 2, 3].map(() => {
    services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
    return place();
  });
  // The first press leaves the note at 800, as it only says that the picture stays, and the second
  // takes back the move to 800.
  expect(placesAfterUndo.slice(0, 2)).toEqual([800, 700]);
  // Between the two moves lies the step that made the card. It must not use up a press or speak of
  // the picture a second time, so the third press already takes back the move to 700.
  expect(placesAfterUndo[2]).not.toBe(700);
});

it('takes back what the user has done since the order before the picture that it has brought', async () => {
  const { services, vevaviId, note, draft, picture, canvas, deliver } = openStudio();
  await deliver([picture('one')], { targetNodeId: draft, externalExecutionId: 'one' });
  // The state holds the place of the note, the place of the card and the id of its picture, so
  // each press can be seen to change one of them.
  const state = () => {
    const cards = [note, draft].map((id) => canvas().nodes.find((node) => node.id === id)!);
    return [...cards.map(({ position }) => position.x), cards[1]!.data.items?.[0]?.id];
  };
  const before = state();
  // The time is taken after the first picture has come and before the two moves, and the wait
  // makes both moves later than the order.
  const orderedAt = new Date().toISOString();
  await expect.poll(() => new Date().toISOString()).not.toBe(orderedAt);
  const move = (nodeId: string, x: number) => {
    const positions = [{ nodeId, x, y: 900 }];
    services.vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions });
  };
  move(note, 700);
  move(draft, 1_500);
  await deliver([picture('two')], { targetNodeId: draft, agentRunId: 'run', externalExecutionId: 'two', orderedAt });
  const after = (direction: 'undo' | 'redo') => {
    services.vevaviRevisions.restoreLatest(vevaviId, direction);
    return state();
  };
  // The picture came last but was ordered before the moves. Undo therefore takes the move of the
  // card, then that of the note, and only then puts "one" back in place of "two".
  const states = [[700, 1_500, 'two'], [700, before[1], 'two'], [before[0], before[1], 'two'], before];
  expect([state(), after('undo'), after('undo'), after('undo')]).toEqual(states);
  // Redo starts from the state before the order and goes through the same states the other way
  // round, ending with both moves and "two".
  expect([after('redo'), after('redo'), after('redo')]).toEqual(states.slice(0, 3).reverse());
});

it.each([
  ['draft', {}],
  ['photo', {}],
  ['photo', { isStepOfUser: true }],
])('lets the user redo all else after a picture has come to a %s, %o', async (kind, author) => {
  const { services, vevaviId, note, picture, canvas, deliver } = openStudio();
  const { vevaviNodeCreations, vevaviNodeGeometryMutations, vevaviRevisions } = services;
  const place = () => canvas().nodes.find(({ id }) => id === note)?.position.x;
  const card = vevaviNodeCreations.addDraft({ sessionOrVevaviId: vevaviId, requestedKind: 'image' });
  const order = { targetNodeId: card, agentRunId: 'run', ...author };
  // In the other case the card is still an empty draft when the undos begin, so there is no
  // picture that could keep it.
  if (kind === 'photo') await deliver([picture('photo')], { ...order, externalExecutionId: 'photo' });
  const positions = [{ nodeId: note, x: 700, y: 0 }];
  vevaviNodeGeometryMutations.move({ sessionOrVevaviId: vevaviId, positions });
  // Undo takes the draft away, too, but never a photo that was paid for.
  for (const _step of ['move', 'draft']) vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // The picture arrives while there are steps that wait for redo, and it must not throw them away.
  await deliver([picture('one')], { ...order, externalExecutionId: 'one' });
  expect(place()).not.toBe(700);
  // This only says that the picture stays, or shows the photo before it.
  vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // The loop goes on until nothing can be redone, as the number of presses differs between the
  // cases.
  while (canvas().vevaviHistory.redoAvailable) vevaviRevisions.restoreLatest(vevaviId, 'redo');
  expect(place()).toBe(700);
  // Going through all of redo must end with the new picture on the card, not with the photo or the
  // empty draft.
  expect(canvas().nodes.find(({ id }) => id === card)?.data.items).toMatchObject([{ name: 'one.png' }]);
});

it('lists what the user has done with a picture tool as one change, and says what it was', async () => {
  const { services, vevaviId, picture, canvas, deliver } = openStudio();
  const listed = () => canvas().vevaviHistory.entries.map(({ direction, reason }) => [direction, reason]);
  const before = listed();
  const card = services.vevaviNodeCreations.addDraft({
    sessionOrVevaviId: vevaviId,
    requestedKind: 'image',
    imageTransform: { mode: 'crop', sourceVersionId: 'photo' },
  });
  // The reasons are looked up with the same copy function that the services hold, so the test does
  // not depend on the wording.
  const copy = services.workspaceCopy;
  const added = copy('vevavi.reason.createNode', { kind: copy('vevavi.kind.image') });
  // Until the picture arrives, the card is listed as a new picture card and not yet as a crop.
  expect(listed()).toEqual([['undo', added], ...before]);
  // The tool may fail, and then the card is still there to be taken back, and to be brought back.
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  expect(listed()).toEqual([['redo', added], ...before]);
  services.vevaviRevisions.restoreLatest(vevaviId, 'redo');

  await deliver([picture('one')], { targetNodeId: card, agentRunId: 'run', isStepOfUser: true });
  const cropped = copy('vevavi.reason.picture.crop');
  const isShown = () => canvas().nodes.some(({ id }) => id === card);
  // The delivery adds no second entry: the one for the new card is replaced by one that names the
  // crop.
  expect(listed()).toEqual([['undo', cropped], ...before]);
  services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
  // The card goes with its picture in one press, and the same entry is then listed for redo.
  expect([isShown(), listed()]).toEqual([false, [['redo', cropped], ...before]]);
  services.vevaviRevisions.restoreLatest(vevaviId, 'redo');
  expect([isShown(), listed()]).toEqual([true, [['undo', cropped], ...before]]);
});

it('gives everything cards of their own when the one that asked is gone', async () => {
  const { services, vevaviId, note, draft, picture, canvas, deliver } = openStudio();
  // The draft is in the trash when the pictures come. This delivery carries no execution id, and
  // it does not bring the draft back.
  services.vevaviNodeTrash.remove(vevaviId, [draft]);
  const { nodeIds, connectedSourceNodeIds } = await deliver([picture('one'), picture('two')], {
    targetNodeId: draft,
    sourceNodeIds: [note],
  });
  expect(connectedSourceNodeIds).toEqual([note]);
  const cards = canvas().nodes.filter(({ id }) => nodeIds.includes(id));
  // The cards are named after their files and not "Boat", which was the title for the whole
  // delivery.
  expect(cards.map(({ data }) => [data.title, data.items?.[0]?.name])).toEqual([
    ['one', 'one.png'],
    ['two', 'two.png'],
  ]);
  const [one, two] = cards.map((card) => ({ ...card.position, ...estimateVevaviNodeSize(card) }));
  // The second card stands to the right of the first at the same height, with a gap of 64 between
  // them.
  expect(two).toMatchObject({ x: one!.x + one!.width + 64, y: one!.y });
  expect(canvas().edges.map(({ source, target }) => [source, target])).toEqual(nodeIds.map((id) => [note, id]));
});

it.each(['removed', 'undone'])(
  'brings back a draft that was %s for what was ordered for it, and undo leaves it',
  async (how) => {
    const { services, vevaviId, draft, picture, canvas, deliver } = openStudio();
    const undo = () => services.vevaviRevisions.restoreLatest(vevaviId, 'undo');
    // In the other case undo takes away the draft, as making it was the last step of the setup.
    if (how === 'removed') services.vevaviNodeTrash.remove(vevaviId, [draft]);
    else undo();
    const { nodeIds } = await deliver([picture('one')], { targetNodeId: draft, externalExecutionId: 'order' });
    // The picture has to come to the very same card, so the draft is brought back under its old
    // id.
    expect(nodeIds).toEqual([draft]);
    const shown = () => canvas().nodes.find(({ id }) => id === draft)?.data.items?.length;
    expect(shown()).toBe(1);
    expect(undo()).toMatchObject({ keepsContent: true });
    // The second press goes on to earlier steps and must not come to the one that made the draft
    // and take the picture with it.
    undo();
    expect(shown()).toBe(1);
  },
);

it('puts a picture beside a card on which somebody has written meanwhile', async () => {
  const { services, vevaviId, draft, picture, canvas, deliver } = openStudio();
  // The text makes the card one that has content of its own, so the order no longer finds an empty
  // draft there.
  services.vevaviNodeContentMutations.fillText(vevaviId, { nodeId: draft, text: 'My words' });
  const { nodeIds } = await deliver([picture('one')], { targetNodeId: draft, externalExecutionId: 'order' });
  expect(nodeIds).not.toContain(draft);
  expect(canvas().nodes.find(({ id }) => id === draft)?.data.description).toBe('My words');
});

it('leaves nothing behind when it cannot be finished', async () => {
  const { deltas, draft, picture, vevaviRoot, canvas, deliver } = openStudio();
  const before = [canvas(), readdirSync(vevaviRoot)];
  // Passed as beforeCommit, this stops a delivery at the last moment, when there is already
  // something to clear away.
  const fail = () => {
    throw new Error('Not now');
  };
  await expect(deliver([picture('one')], { targetNodeId: draft }, fail)).rejects.toThrow('Not now');
  // Size and hash are those of the first content, so the item no longer agrees with its file, and
  // the delivery has to refuse it.
  const changed = picture('two');
  writeFileSync(changed.localPath!, 'painted over');
  await expect(deliver([changed])).rejects.toThrow();
  // The canvas and the folder are compared after both failures, so neither a card nor a copied
  // file may be left from either of them.
  expect([canvas(), readdirSync(vevaviRoot)]).toEqual(before);
  expect(deltas).toEqual([]);
  await expect(deliver([])).rejects.toThrow('No Artifacts are available for delivery');
});

it('keeps the cards when their copy in the project folder fails', async () => {
  const { projectRoot, picture, canvas, deliver } = openStudio();
  // A plain file with this name takes the place where the project needs a folder for its copies,
  // so that part of the delivery fails.
  writeFileSync(join(projectRoot, 'outputs'), 'in the way');
  await expect(deliver([picture('one')])).rejects.toThrow('Project working-directory delivery did not complete');
  // The error comes after the cards have been made, and it must not take them back: the picture is
  // on the canvas although the call was rejected.
  expect(canvas().nodes.some(({ data }) => data.items?.[0]?.id === 'one')).toBe(true);
  // What was in the way is still there and has not been cleared for the sake of the copy.
  expect(existsSync(join(projectRoot, 'outputs'))).toBe(true);
});
