/*
 * Runs the content service on a fixture canvas and checks three things together: the rows and
 * files after a change, the delta that pages get, and the steps that undo and redo take. The first
 * groups of tests cover `update`, `updateDraftIntent` and `fillText`, with undo driven through
 * `revisions`. The last one writes texts beside neighbours at fixed places and compares exact
 * sizes, so its numbers depend on the layout's estimates and clearances. Where `shown()` is
 * compared with `stored()`, the delta alone must have brought pages to the state of the database.
 */
import { describe, expect, it, vi } from 'vitest';
import type { VevaviNode } from '../../../../shared/contracts/vevavi.js';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import type { FixtureNode } from '../../../testing/vevavi-fixture.js';
import { estimateVevaviNodeSize } from '../layout/vevavi-node-size.js';
import { VevaviNodeGeometryMutationService } from './vevavi-node-geometry-mutation-service.js';

/** Opens a canvas with the text card "plan", which has a file. */
function openWithPlan(options?: Parameters<typeof openVevaviContent>[0]) {
  const canvas = openVevaviContent(options);
  const data = { title: 'Plan', description: 'One' };
  // Without a folder there is no workspace, so the card gets its description but no file.
  const text = canvas.workspace && '# Plan\n\nOne\n';
  canvas.addNodes({ id: 'plan', kind: 'instruction', x: 5, y: 6, data, ...(text && { text }) });
  return {
    ...canvas,
    update: (update: { title?: string; description?: string; badge?: string }, nodeId = 'plan') =>
      canvas.content.update({ sessionOrVevaviId: canvas.vevaviId, updates: [{ nodeId, ...update }] }),
  };
}

describe('update', () => {
  it('writes the text of a card into its file as a new revision', () => {
    const { update, textOf, node, lastChanges, shown, stored, undoReasons } = openWithPlan();
    // The description is the same as before, but giving one at all is what makes `update` write
    // the file. The new title alone would have left it untouched.
    expect(update({ title: ' New  plan ', description: 'One' })).toEqual({ updatedNodeIds: ['plan'] });
    expect(textOf('plan')).toBe('# New plan\n\nOne\n');
    expect(node('plan').file!.revisions).toHaveLength(2);
    // The patch names only what differs, so the unchanged description is not in it. The card with
    // its new file revision follows as a second change.
    expect(lastChanges()[0]).toEqual({ nodeId: 'plan', x: 5, y: 6, dataPatch: { set: { title: 'New plan' } } });
    expect(shown()).toEqual(stored());
    expect(undoReasons()).toEqual(['Changed 1 card']);
  });

  it('leaves files alone without a new description, and those of drafts and media; writes on no card in the trash', () => {
    const { addNodes, update, trash, vevaviId, node, files, lastChanges } = openWithPlan();
    // Three reasons not to write a file: a draft has none yet, a card with items uses its
    // description for something else, and a card in the trash refuses the text.
    addNodes(
      { id: 'draft', kind: 'instruction', data: { draft: {} } },
      { id: 'media', kind: 'instruction', data: { items: [{ id: 'item', name: 'sky.png', kind: 'image' }] } },
      { id: 'gone', kind: 'instruction' },
    );
    trash.remove(vevaviId, ['gone']);
    const before = files();
    update({ title: 'New title' });
    for (const id of ['draft', 'media']) {
      update({ description: 'Two' }, id);
      // The array has to match in length too: one patch and no second change, which a rewritten
      // file would have added.
      expect(lastChanges()).toMatchObject([{ nodeId: id, dataPatch: { set: { description: 'Two' } } }]);
      expect(node(id).data.description).toBe('Two');
    }
    expect(() => update({ description: 'Two' }, 'gone')).toThrow('This card is in the trash');
    expect(files()).toEqual(before);
  });

  it('writes nothing when nothing changes', () => {
    const { update, deltas, undoReasons } = openWithPlan();
    const published = deltas.length;
    // The same title gives a plan that leaves the revision as it is, so the change ends before
    // `write`: no delta, no undo entry.
    expect(update({ title: 'Plan' })).toEqual({ updatedNodeIds: [] });
    expect([deltas.length, undoReasons()]).toEqual([published, []]);
  });

  it('lets what is first asked of a new draft go with it, and come back', () => {
    const { creations, content, revisions, vevaviId, node, undoReasons } = openVevaviContent();
    const ask = (nodeId: string, prompt: string) =>
      content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, prompt }] });
    const draft = creations.addDraft({ sessionOrVevaviId: vevaviId });
    ask(draft, 'A cloud');
    // Adding the draft and its first prompt count as one step, so a single undo puts the draft in
    // the trash.
    expect(undoReasons()).toHaveLength(1);
    revisions.restoreLatest(vevaviId, 'undo');
    expect(node(draft).trashedAt).toBeTruthy();
    revisions.restoreLatest(vevaviId, 'redo');
    expect([node(draft).trashedAt, node(draft).data.draft?.prompt]).toEqual([undefined, 'A cloud']);
    // The draft has a prompt by now, so this is no first entry and gets a step of its own.
    ask(draft, 'Two clouds');
    expect(undoReasons()).toHaveLength(2);

    const earlier = creations.addDraft({ sessionOrVevaviId: vevaviId });
    creations.addDraft({ sessionOrVevaviId: vevaviId });
    ask(earlier, 'The sea');
    // Another draft was added before the first prompt of `earlier`, so that prompt does not join
    // the step that added its card: 2 steps from above, 2 new drafts and 1 prompt make 5.
    expect(undoReasons()).toHaveLength(5);
  });

  it('keeps all that can be undone and redone when undo has taken words back in the prompt of a draft', () => {
    const { addNodes, content, revisions, vevaviId, node, undoReasons } = openVevaviContent();
    addNodes({ id: 'draft', kind: 'instruction', data: { draft: { requestedKind: 'image', prompt: 'A boat' } } });
    const ask = (prompt: string, isSteppedTo?: boolean) =>
      content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId: 'draft', prompt }], isSteppedTo });
    for (const prompt of ['A red boat', 'A blue boat']) ask(prompt);
    revisions.restoreLatest(vevaviId, 'undo');
    const reasons = undoReasons();
    // With `isSteppedTo` there is no reason for the list, so the coordinator writes without
    // recording. The undo entries stay as they were, and the redo step to "A blue boat" survives
    // although the prompt has changed in between.
    ask('', true);
    expect([node('draft').data.draft?.prompt, undoReasons()]).toEqual(['', reasons]);
    revisions.restoreLatest(vevaviId, 'redo');
    expect(node('draft').data.draft?.prompt).toBe('A blue boat');
  });

  it('takes back what was ordered at a text that stayed as it was, and nothing before it', () => {
    const { content, revisions, vevaviId, node } = openWithPlan();
    const ask = (prompt: string, isSteppedTo?: boolean) =>
      content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId: 'plan', prompt }], isSteppedTo });
    content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId: 'plan', title: 'The plan' }] });
    ask('', true);
    ask('Make it shorter');
    revisions.restoreLatest(vevaviId, 'undo');
    // Undo returns to the empty prompt that was there just before the order, although no step was
    // recorded for it. The title from the earlier step stays.
    expect(node('plan').data).toMatchObject({ title: 'The plan', prompt: '' });
    revisions.restoreLatest(vevaviId, 'redo');
    expect(node('plan').data.prompt).toBe('Make it shorter');
  });

  it('takes back alone what is entered at a card that the user had left', () => {
    const { creations, groups, content, revisions, vevaviId, node, textOf, files, shown, stored } = openVevaviContent();
    const update = (update: { nodeId: string; title?: string; prompt?: string }) =>
      content.update({ sessionOrVevaviId: vevaviId, updates: [update] });
    const step = (direction: 'undo' | 'redo') => revisions.restoreLatest(vevaviId, direction);
    const { groupId } = groups.createGroup(vevaviId, { title: 'Untitled group', nodeIds: [], isUnnamed: true });
    // Leaving a card ends the time in which a first entry joins its creation. The calls here
    // therefore make five steps: group, its name, draft, prompt, text.
    revisions.leaveNode(groupId);
    update({ nodeId: groupId, title: 'The house' });
    const draft = creations.addDraft({ sessionOrVevaviId: vevaviId });
    revisions.leaveNode(draft);
    update({ nodeId: draft, prompt: 'A poem' });
    content.fillText(vevaviId, { nodeId: draft, text: 'The sea' });

    step('undo');
    // Only the text goes: the card is a draft with its prompt again, and the file written for the
    // text is no longer in the folder.
    expect([node(draft).data.draft?.prompt, node(draft).trashedAt, files()]).toEqual(['A poem', undefined, {}]);
    step('undo');
    expect([node(draft).data.draft?.prompt, node(draft).trashedAt]).toEqual([undefined, undefined]);
    step('undo');
    expect(node(draft).trashedAt).toBeTruthy();
    step('undo');
    expect([node(groupId).data.title, node(groupId).trashedAt]).toEqual(['Untitled group', undefined]);
    // Four steps were undone, so four lead back to the end. The creation of the group was never
    // undone.
    for (let steps = 0; steps < 4; steps += 1) step('redo');
    expect([node(groupId).data.title, textOf(draft)]).toEqual(['The house', 'The sea\n']);
    expect(shown()).toEqual(stored());
  });

  it('lets the first name of a new group go with it, and come back', () => {
    const { groups, content, revisions, vevaviId, documents, undoReasons } = openVevaviContent();
    const { groupId } = groups.createGroup(vevaviId, { title: 'Untitled group', nodeIds: [], isUnnamed: true });
    const name = (title: string) =>
      content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId: groupId, title }] });
    const title = () => documents.findActiveDocumentNode(vevaviId, groupId)?.data.title;
    name('The house');
    revisions.restoreLatest(vevaviId, 'undo');
    // The name went together with the group: no active node is left to read a title from, and
    // nothing more to undo.
    expect([title(), undoReasons()]).toEqual([undefined, []]);
    revisions.restoreLatest(vevaviId, 'redo');
    expect(title()).toBe('The house');
    // A second name is a change of its own, so undo goes back to the first one and keeps the
    // group.
    name('The hotel');
    revisions.restoreLatest(vevaviId, 'undo');
    expect(title()).toBe('The house');
  });

  it('puts the earlier file back when the change fails', () => {
    const { update, unitOfWork, textOf, files, stored } = openWithPlan();
    const before = [files(), stored()];
    // Both changes rewrite the same file within one unit of work. Putting back must end at "One",
    // the text from before the first of them, and not at "Two". The check in between makes sure
    // that the file really had been written when the error came.
    const fail = () => {
      update({ description: 'Two' });
      update({ description: 'Three' });
      expect(textOf('plan')).toBe('# Plan\n\nThree\n');
      throw new Error('No');
    };
    expect(() => unitOfWork.run(fail)).toThrow('No');
    expect([files(), stored()]).toEqual(before);
  });
});

describe('updateDraftIntent', () => {
  it('changes the draft once', () => {
    const { addNodes, content, vevaviId, node, undoReasons, shown, stored } = openVevaviContent();
    const apiTool = { kind: 'expand-image', sourceVersionId: 'version' } as const;
    addNodes({ id: 'draft', kind: 'instruction', data: { draft: { apiTool } } }, { id: 'a' });
    const intent = { nodeId: 'draft', prompt: ' A cloud ', requestedKind: 'image' as const };
    expect(content.updateDraftIntent(vevaviId, intent)).toEqual({ changed: true });
    expect(node('draft').data.draft).toEqual({ apiTool, prompt: 'A cloud', requestedKind: 'image' });
    // The same intent once more changes nothing, so `changed` is false and the list below still
    // has one entry.
    expect(content.updateDraftIntent(vevaviId, intent)).toEqual({ changed: false });
    expect(undoReasons()).toEqual(['Changed a prompt']);
    expect(shown()).toEqual(stored());
    expect(() => content.updateDraftIntent(vevaviId, { ...intent, nodeId: 'a' })).toThrow('not a Draft Node');
  });
});

describe('fillText', () => {
  it('tells pages of the newest revisions, which then know them all', () => {
    const { content, vevaviId, node, lastChanges, shown, stored } = openWithPlan();
    for (let count = 0; count < 15; count += 1) content.fillText(vevaviId, { nodeId: 'plan', text: `Text ${count}` });
    const [change] = lastChanges() as { node: VevaviNode }[];
    // The card starts with 1 revision and 15 texts follow, which makes 16 in the database. The
    // change carries only 10 of them, so pages have to keep the older ones they already know.
    expect([change!.node.file!.revisions.length, node('plan').file!.revisions.length]).toEqual([10, 16]);
    expect(shown()).toEqual(stored());
  });

  it('makes a text card with a file of a draft', () => {
    const { addNodes, content, vevaviId, node, textOf, undoReasons, shown, stored } = openVevaviContent();
    addNodes({ id: 'draft', kind: 'instruction', data: { title: '', draft: { prompt: 'A plan' } } });
    const filled = content.fillText(vevaviId, { nodeId: 'draft', text: ' # Plan\n\nOne ' });
    expect(filled).toEqual({ nodeId: 'draft', status: 'filled' });
    // The draft is gone from the data, the title comes from the heading, and `fitsWords` is set
    // because the user, not an agent, has filled a draft. No size is stored as long as the text
    // keeps its own.
    expect(node('draft').data).toEqual({
      eyebrow: 'NODE FILE',
      title: 'Plan',
      contentKind: 'text',
      description: '# Plan\n\nOne',
      fitsWords: true,
    });
    expect(textOf('draft')).toBe('# Plan\n\nOne\n');
    expect(undoReasons()).toEqual(['Wrote a text']);
    expect(shown()).toEqual(stored());
  });

  it('can be undone where no file keeps the earlier text', () => {
    // The project has no folder, so the earlier text has to come back from the recorded row
    // instead of a file.
    const { content, revisions, vevaviId, node, undoReasons } = openWithPlan({ hasFolder: false });
    content.fillText(vevaviId, { nodeId: 'plan', text: 'Two' });
    expect(undoReasons()).toEqual(['Changed a text']);
    revisions.restoreLatest(vevaviId, 'undo');
    expect(node('plan').data.description).toBe('One');
  });

  // The cards have a description but no file. `#keepText` must bind the old text before the new
  // one is written, or the history would begin with "Two". A draft is only filled here, since
  // `update` writes no file for one.
  it.each([
    ['fill', {}],
    ['fill', { draft: {} }],
    ['update', {}],
  ])('keeps a text that is in no file yet as the first revision: %s %o', (kind, data) => {
    const { addNodes, content, host, vevaviId, node } = openVevaviContent();
    addNodes({ id: 'old', kind: 'instruction', data: { title: 'Old', description: 'One', ...data } });
    const bindTextNodeFile = vi.spyOn(host, 'bindTextNodeFile');
    if (kind === 'fill') content.fillText(vevaviId, { nodeId: 'old', text: 'Two' });
    else content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId: 'old', description: 'Two' }] });
    expect(bindTextNodeFile.mock.calls[0]![0]).toMatchObject({ content: '# Old\n\nOne\n', origin: 'user' });
    expect(node('old').file!.revisions).toHaveLength(2);
  });
});

describe('a text that needs more room', () => {
  const long = Array(8).fill('The ferry leaves at night, as always.').join('\n\n');
  const note: FixtureNode = { id: 'note', x: 155, y: 150 };
  // Writes the long text twice, first with `fillText` and then with `update`, and returns the
  // height after each. The second text is a little longer, since an equal one would change
  // nothing. Both ways have to end at the same height.
  const write = (below = note, agentRunId?: string, orderedAtNodeId?: string) => {
    const { addNodes, content, vevaviId, documents } = openWithPlan();
    addNodes({ kind: 'instruction', ...below, data: { title: 'Note', description: 'Mine', ...below.data } });
    if (below.kind === 'group') documents.setNodeGroup(vevaviId, 'plan', below.id);
    const find = (id: string) => documents.findActiveDocumentNode(vevaviId, id)!;
    const origin = agentRunId ? ('agent' as const) : ('user' as const);
    const heights = [
      () => content.fillText(vevaviId, { nodeId: 'plan', text: long, agentRunId, orderedAtNodeId }),
      () =>
        content.update({
          sessionOrVevaviId: vevaviId,
          updates: [{ nodeId: 'plan', description: `${long}\n\nAgain.` }],
          revision: { origin, agentRunId },
          orderedAtNodeId,
        }),
    ].map((change) => {
      change();
      return estimateVevaviNodeSize(find('plan')).height;
    });
    return heights;
  };

  it.each([undefined, 'run'])('ends above the title of what lies below, whoever has written it: %s', (agentRunId) => {
    // The card starts at y 6 and ends at 6 + 120 = 126, which is 24 above the note at y 150. With
    // the note at y 268 it ends at 6 + 238 = 244, again 24 above.
    expect(write(note, agentRunId)).toEqual([120, 120]);
    // Only its title would be covered.
    expect(write({ ...note, y: 268 }, agentRunId)).toEqual([238, 238]);
  });

  it('stays in the frame of its group when the user has written it, or ordered it there', () => {
    // The frame ends at -40 + 200 = 160 and the card at 6 + 142 = 148, so 12 stay free below it.
    // An agent's text at the card where the user ordered it counts as written by hand, so the
    // frame does not grow for it either.
    const group: FixtureNode = { id: 'group', kind: 'group', x: -40, y: -40, data: { width: 600, height: 200 } };
    for (const heights of [write(group), write(group, 'run', 'plan')]) expect(heights).toEqual([142, 142]);
  });

  const openWithCaption = (...neighbours: FixtureNode[]) => {
    const canvas = openVevaviContent();
    // The caption begins as an empty draft, so the first `write` places a first text and later
    // ones correct it.
    canvas.addNodes({ id: 'caption', kind: 'instruction', data: { title: '', draft: {} } }, ...neighbours);
    const write = (text: string) => {
      canvas.content.fillText(canvas.vevaviId, { nodeId: 'caption', text });
      const { width, height } = estimateVevaviNodeSize(canvas.node('caption'));
      return [width, height];
    };
    return { ...canvas, write };
  };
  const long60 = '贴在店门口'.repeat(12);

  // A correction never makes the card narrower: "方案 A" keeps the 106 of the longer first text. A
  // width of 176 ends 24 before the neighbour at x 200, which costs height, 144 instead of 104. A
  // height of 76 ends 24 above the card at y 100, so there the text is not seen whole.
  it.each<[string, correction: string, size: [number, number], neighbour?: FixtureNode]>([
    ['as wide as its words', '方案 A · 晴雪，贴在店门口', [184, 44]],
    ['as wide as it was with fewer words', '方案 A', [106, 44]],
    ['higher where it would be too wide', long60, [220, 104]],
    ['no wider than it has room', long60, [176, 144], { id: 'beside', x: 200 }],
    ['wider rather than cut off', long60, [220, 76], { id: 'below', y: 100 }],
  ])('is %s when it is corrected', (_case, correction, size, ...neighbours) => {
    const { write, shown, stored } = openWithCaption(...neighbours.flatMap((neighbour) => neighbour ?? []));
    // The third text swaps one character at most, so the size must stay: a card may not grow a
    // little with each correction.
    expect([write('方案 A · 晴雪'), write(correction), write(correction.replace('贴', '挂'))]).toEqual([
      [106, 44],
      size,
      size,
    ]);
    expect(shown()).toEqual(stored());
  });

  const group: FixtureNode = { id: 'group', kind: 'group', y: -20, data: { width: 600, height: 300 } };

  // A draft may already reach over a group, but growth is measured from `shortTextSize` and not
  // from the draft, so the group still stops the text: 110 ends 24 before x 134. The picture is no
  // obstacle, and the text gets the same 220 by 104 as with no neighbour.
  it.each<[string, size: [number, number], neighbour: FixtureNode]>([
    ['ends before a group, and is higher for that', [176, 144], { ...group, x: 200 }],
    ['ends before a group over which its draft has reached', [110, 224], { ...group, x: 134 }],
    ['ends above the title of what lies below', [220, 76], { id: 'below', y: 100 }],
    ['may lie on a picture', [220, 104], { id: 'ground', x: 20, y: -20 }],
  ])('%s as a first text', (_case, size, neighbour) => {
    const { write, shown, stored } = openWithCaption(neighbour);
    expect(write(long60)).toEqual(size);
    expect(shown()).toEqual(stored());
  });

  const shortText = '她又来了。这次没有带伞。';
  const caption = { kind: 'instruction', data: { description: shortText, width: 160, height: 44 } } as const;

  // The usual distance of 24 would cut these texts, so closer ones are tried. A height of 44
  // leaves 6 above the row at y 50, and a width of 180 leaves 10 before the caption at x 190. With
  // that caption at x 170, the text keeps 24 from it at a width of 146 and takes 48 in height
  // instead, 2 above the pictures.
  it.each<[string, text: string, size: [number, number], nextRow: number, beside?: number]>([
    ['reaches over the next picture below', shortText, [180, 44], 50],
    ['comes close to the next caption', shortText, [180, 44], 70, 190],
    ['takes a second line above the next picture', shortText, [146, 48], 50, 170],
    ['shows two lines of a longer text', long60, [220, 48], 50],
  ])('%s as a caption between two rows', (_case, text, size, y, x) => {
    const pictures = [-140, 150].map((left) => ({ id: `below ${left}`, x: left, y }));
    const { write } = openWithCaption(...pictures, ...(x ? [{ ...caption, id: 'beside', x }] : []));
    expect(write(text)).toEqual(size);
  });

  it('stays as wide as the user has made it', () => {
    const { write, shown, stored, ...canvas } = openWithCaption();
    write('方案 A · 晴雪');
    const size = { width: 120, height: 44 };
    new VevaviNodeGeometryMutationService(canvas).resize({
      sessionOrVevaviId: canvas.vevaviId,
      nodeId: 'caption',
      ...size,
    });
    // Without the resize this text would be 184 wide and 44 high. The user's 120 holds, so only
    // the height grows, to 64.
    expect(write('方案 A · 晴雪，贴在店门口')).toEqual([120, 64]);
    expect(shown()).toEqual(stored());
  });
});
