/*
 * Runs removal and restoring on a canvas from the content fixture and checks the results on disk,
 * in the rows and in the history. Many cases end by comparing shown() with stored(), which must
 * agree if the published changes match what was written. The first group of tests follows cards
 * into the trash and back, the second looks at where and how a card returns: place, layer, group,
 * file name and artifact. Expected positions are exact numbers where the layout is settled, and
 * limits on overlap or distance where several places would do.
 */
import {
  existsSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { returnPrefix } from '../../../../shared/vevavi/history-entries.js';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import type { FixtureNode } from '../../../testing/vevavi-fixture.js';
import { boundsOf, overlapOf } from '../layout/rectangles.js';
import { nodeBounds } from './node-bounds.js';

/**
 * Adds shortcuts to the fixture that fill in the canvas id and unwrap the answered ids, so that
 * tests can pass and compare plain ids.
 */
function open(options?: Parameters<typeof openVevaviContent>[0]) {
  const canvas = openVevaviContent(options);
  const { trash, trashRestore, vevaviId, documents, workspace } = canvas;
  return {
    ...canvas,
    remove: (...nodeIds: string[]) => trash.remove(vevaviId, nodeIds).removedNodeIds,
    restore: (...nodeIds: string[]) => trashRestore.restore(vevaviId, nodeIds).restoredNodeIds,
    trashPathOf: (nodeId: string) => {
      // Undefined for a card that is not in the trash or has no file there. The stored path is
      // relative to the project folder, not to the canvas folder.
      const [node] = documents.listTrashNodes(vevaviId, [nodeId]);
      return node?.trashPath && join(workspace!.projectRoot, node.trashPath);
    },
  };
}

describe('the trash', () => {
  it('takes a card with its file, and gives both back', () => {
    const { addNodes, remove, restore, trashPathOf, files, node, undoReasons, shown, stored } = open();
    // Only "a" has a text and thus a file, so files() is empty as soon as it is gone, although "b"
    // is still on the canvas.
    addNodes({ id: 'a', text: 'One' }, { id: 'b', x: 500 });
    const before = node('a');
    // The id is named twice on purpose and must be answered once.
    expect(remove('a', 'a')).toEqual(['a']);
    expect(files()).toEqual({});
    expect(existsSync(trashPathOf('a')!)).toBe(true);
    expect(shown()).toEqual(stored());
    expect(restore('a')).toEqual(['a']);
    expect(files()).toEqual({ 'a.md': 'One' });
    expect(node('a')).toEqual(before);
    expect(shown()).toEqual(stored());
    // The latest entry comes first: the return of the card is a step of its own and does not erase
    // its removal.
    expect(undoReasons()).toEqual(['Restored 1 card from the trash', 'Moved 1 card to the trash']);
  });

  it('takes a link that somebody has put in the place of a file, and leaves alone what it leads to', () => {
    const { addNodes, remove, restore, files, workspace } = open();
    addNodes({ id: 'a', text: 'One' }, { id: 'b', text: 'Two', x: 500 });
    const { projectRoot, vevaviRoot } = workspace!;
    // The target lies in the project folder, outside the canvas folder, so that files() does not
    // count it.
    const [file, elsewhere] = [join(vevaviRoot, 'a.md'), join(projectRoot, 'elsewhere.md')];
    renameSync(file, elsewhere);
    symlinkSync(elsewhere, file);
    expect(remove('a', 'b')).toEqual(['a', 'b']);
    // The link itself has to move. Had its target been moved or deleted, reading elsewhere.md
    // would fail here.
    expect([files(), readFileSync(elsewhere, 'utf8')]).toEqual([{}, 'One']);
    restore('a', 'b');
    expect(readlinkSync(file)).toBe(elsewhere);
  });

  it('takes a group with its members, and fits those that only lost one', () => {
    const { addNodes, remove, node, lastChanges, shown, stored } = open();
    // The member is added ahead of its group, and "b" lies far to the right, so the group has
    // something to shrink from when "b" goes.
    addNodes({ id: 'a', groupId: 'group' }, { id: 'group', kind: 'group' }, { id: 'b', groupId: 'group', x: 900 });
    expect(remove('b')).toEqual(['b']);
    expect(node('group').data.groupMemberCount).toBe(1);
    // Two changes are published: the removal, and the group that now counts one member instead of
    // two.
    expect(lastChanges()).toMatchObject([{ type: 'nodes.trashed', nodeIds: ['b'] }, { node: { id: 'group' } }]);
    // Naming the group is enough: its remaining member follows, and the group comes first in the
    // answer.
    expect(remove('group')).toEqual(['group', 'a']);
    expect(shown()).toEqual(stored());
  });

  it('writes nothing for what lies in it already', () => {
    const { addNodes, remove, host, deltas, undoReasons } = open();
    addNodes({ id: 'a' });
    remove('a');
    // Counted after the first removal, so that the second one must add neither a published change
    // nor an entry for undo.
    const [published, undoable] = [deltas.length, undoReasons()];
    const persist = vi.spyOn(host, 'persistVevaviWorkspace');
    // The card is answered even though nothing is done, so a caller can repeat a removal without
    // an error.
    expect(remove('a')).toEqual(['a']);
    expect(persist).not.toHaveBeenCalled();
    expect([deltas.length, undoReasons()]).toEqual([published, undoable]);
  });

  it('keeps every file when names repeat', () => {
    const { addNodes, remove, bindFile, node, trashPathOf, workspace } = open();
    addNodes({ id: 'a', text: 'One' });
    remove('a');
    const first = trashPathOf('a')!;
    // A foreign file in the trash folder of "a" must neither stop the next removal nor be mixed up
    // with it.
    writeFileSync(join(workspace!.projectRoot, '.ambrel/trash/a/b.md'), 'Left from before');
    addNodes({ id: 'b' });
    bindFile('b', 'a.md', 'Two');
    remove('b');
    // Both cards had a.md and "b" keeps that name in its row. Only the paths in the trash differ,
    // as each card has a folder there named by its id.
    expect(node('b').file!.vevaviRelativePath).toBe('a.md');
    expect(trashPathOf('b')).not.toBe(first);
    expect(readdirSync(join(workspace!.projectRoot, '.ambrel/trash')).sort()).toEqual(['a', 'b']);
  });

  it('hides the way through a card of agent work, and shows it again', () => {
    const { addNodes, creations, vevaviId, remove, restore, shown, stored } = open();
    addNodes({ id: 'a' });
    const node = { sessionOrVevaviId: vevaviId, data: { title: '' } };
    // Builds the chain from "a" over the work to its result. The canvas shows it as one edge from
    // "a" to the result, which has no row of its own.
    const work = creations.addNodeWithSources({ ...node, kind: 'operation', sourceNodeIds: ['a'] });
    const result = creations.addNodeWithSources({ ...node, kind: 'artifact', sourceNodeIds: [work] });
    // With either the result or the work gone, the chain is broken and no edge may be shown. Each
    // is restored before the next is removed, so both are tested alone.
    for (const id of [result, work]) {
      remove(id);
      expect(shown().edges).toEqual([]);
      restore(id);
      expect(shown().edges).toMatchObject([{ source: 'a', target: result }]);
      expect(shown()).toEqual(stored());
    }
  });

  it.each(['remove', 'restore'] as const)('puts files and rows back when a change fails: %s', (operation) => {
    const { addNodes, remove, trash, trashRestore, unitOfWork, vevaviId, trashPathOf, files, stored } = open();
    addNodes({ id: 'a', text: 'One' }, { id: 'b', text: 'Two' });
    // To fail a restoring, the cards must first be in the trash. This removal runs outside the
    // failing unit of work and has to survive it.
    if (operation === 'restore') remove('a', 'b');
    // A card outside the trash has no path there. The empty string then stands in for one, and
    // existsSync answers false for it.
    const look = () => [files(), stored(), ['a', 'b'].map((id) => existsSync(trashPathOf(id) ?? ''))];
    const before = look();
    const fail = () => {
      if (operation === 'remove') trash.remove(vevaviId, ['a', 'b']);
      else trashRestore.restore(vevaviId, ['a', 'b']);
      // Thrown after the change has gone through, so files have already moved and the rollback
      // must move them back, not merely skip the writes.
      throw new Error('No');
    };
    expect(() => unitOfWork.run(fail)).toThrow('No');
    expect(look()).toEqual(before);
  });
});

describe('a card from the trash', () => {
  it('has an entry for undo that tells of its return', () => {
    const { addNodes, remove, restore, revisions, vevaviId } = open();
    // Returns are told from other entries by the prefix of their id. The newest entry is first, so
    // the restoring is true and the removal false.
    const returns = () => revisions.listHistory(vevaviId).map(({ id }) => id.startsWith(returnPrefix));
    addNodes({ id: 'a' });
    remove('a');
    restore('a');
    expect(returns()).toEqual([true, false]);
  });

  it('comes back to where it lay, half over a picture as well, and its group stays as it is', () => {
    const { addNodes, remove, restore, stored } = open();
    const frame = { title: '', width: 500, height: 400, groupMemberCount: 2 };
    const card = { width: 200, height: 150 };
    // The picture covers x 40 to 240 and y 60 to 210 inside a frame of 500 by 400.
    addNodes({ id: 'group', kind: 'group', data: frame }, { id: 'photo', groupId: 'group', x: 40, y: 60, data: card });
    const label = { width: 160, height: 60 };
    // The label covers x 120 to 280 and y 170 to 230. It shares 120 by 40 with the picture, 4800
    // of its 9600, which is exactly half. Such an overlap was there before and must not count as a
    // taken place.
    addNodes({ id: 'label', kind: 'instruction', groupId: 'group', x: 120, y: 170, data: label });
    const before = stored().nodes;
    remove('label');
    restore('label');
    expect(stored().nodes).toEqual(before);
  });

  it('lies on top of what was laid there since, and still below its own title', () => {
    const { addNodes, remove, restore, revisions, vevaviId, shown, stored } = open();
    const fromBelow = () => {
      expect(shown()).toEqual(stored());
      // A card without a layer counts as 0. The sort is stable, so cards on the same layer keep
      // the order in which shown() lists them.
      const cards = shown().nodes.toSorted((one, other) => (one.data.layer ?? 0) - (other.data.layer ?? 0));
      return cards.map(({ id }) => id).join(' ');
    };
    addNodes({ id: 'cup', x: 100, y: 100, data: { width: 120, height: 120, layer: 1 } });
    // The title overlaps the lower edge of the cup, y 190 to 220, and lies one layer above it.
    addNodes({ id: 'title', kind: 'instruction', x: 110, y: 190, data: { width: 100, height: 44, layer: 2 } });
    remove('cup');
    // The poster covers the places of both and shares layer 2 with the title. Raising the cup
    // alone would put it over its title, so the title must rise too.
    addNodes({ id: 'poster', data: { width: 600, height: 400, layer: 2 } });
    restore('cup');
    expect(fromBelow()).toBe('poster cup title');
    // Undo takes the cup away again and also takes back the raising of the title, which ends up
    // below the poster once more.
    revisions.restoreLatest(vevaviId, 'undo');
    expect(fromBelow()).toBe('title poster');
  });

  /** Lies in the place from which the others have been taken. */
  const since: [string, FixtureNode[]][] = [
    ['a group', [{ id: 'new', kind: 'group', data: { title: '', width: 600, height: 400 } }]],
    ['a picture', [{ id: 'new', x: 190, y: 180, data: { width: 100, height: 130 } }]],
    ['a text', [{ id: 'new', kind: 'instruction', x: 60, y: 280, data: { width: 90, height: 44 } }]],
  ];
  it.each(since)('goes to free room close by with its title if %s lies in its place by now', (_case, nodes) => {
    const { addNodes, remove, restore, documents, vevaviId } = open();
    const find = (id: string) => nodeBounds(documents.findActiveDocumentNode(vevaviId, id)!);
    // The poster ends at y 300 and the title starts at 308, so they form a block of 100 by 252
    // whose parts are 208 apart from top to top.
    addNodes({ id: 'poster', x: 100, y: 100, data: { width: 100, height: 200 } });
    addNodes({ id: 'title', kind: 'instruction', x: 100, y: 308, data: { width: 90, height: 44 } });
    // Nothing lies in its way, so it must return to exactly (900, 0) even while the other two
    // move.
    addNodes({ id: 'beside', x: 900 });
    remove('poster', 'title', 'beside');
    addNodes(...nodes);
    restore('poster', 'title', 'beside');
    const [poster, title, beside, other] = ['poster', 'title', 'beside', 'new'].map(find);
    const block = boundsOf([poster!, title!]);
    // The title keeps its offset of (0, 208) from the poster. In the case of the picture only the
    // poster is overlapped, by 10 by 120, and the title has to go along nevertheless.
    expect([title!.x - poster!.x, title!.y - poster!.y, beside!.x, beside!.y]).toEqual([0, 208, 900, 0]);
    expect(overlapOf(block, nodes[0]!.kind === 'group' ? { x: 0, y: 0, width: 600, height: 400 } : other!)).toBe(0);
    // Leaving the group takes at least 200, to the left, since the block starts at x 100 and is
    // 100 wide. Hence the wider limit of 540 there, against 180 for the small cards.
    expect(Math.hypot(block.x - 100, block.y - 100)).toBeLessThan(nodes[0]!.kind === 'group' ? 540 : 180);
  });

  it('stays in sight where it finds its place taken', () => {
    const { addNodes, remove, restore, node, host } = open();
    // Limits the part that the user sees, within which a new place has to be found.
    vi.spyOn(host, 'seenVevaviPart').mockReturnValue({ x: 0, y: 0, width: 800, height: 600 });
    const data = { width: 135, height: 135 };
    addNodes({ id: 'tea', x: 33, y: 450, data });
    remove('tea');
    // The stones cover x 58 to 193, the tea had 33 to 168, so 110 of its 135 are taken. Below it
    // only 15 are left before the seen part ends at 600.
    addNodes({ id: 'stones', x: 58, y: 450, data });
    restore('tea');
    const { x, y } = node('tea').position;
    // An overlap as large as the card itself means that it lies wholly within the seen part.
    expect(overlapOf({ x, y, ...data }, { x: 0, y: 0, width: 800, height: 600 })).toBe(135 * 135);
    expect(overlapOf({ x, y, ...data }, { x: 58, y: 450, ...data })).toBe(0);
  });

  // Serves both for the groups that are set up and for the frame expected in the end.
  type Frame = [x: number, y: number, width: number, height: number];
  const group = (id: string, [x, y, width, height]: Frame): FixtureNode => ({
    id,
    kind: 'group',
    x,
    y,
    data: { title: '', width, height },
  });
  // One starts 36 to the right of a frame 564 wide, the other 30 below a frame 200 high. They
  // block its growth to a width of 748 and to a height of 332.
  const [beside, below] = [group('beside', [600, 0, 400, 200]), group('below', [0, 230, 800, 200])];
  /** Three cards stand in a row, and a new one has taken the place of the second. */
  it.each<[string, { width: number; x?: number; others?: FixtureNode[] }, [x: number, y: number], Frame]>([
    ['in line with the others, if its frame has room', { width: 740 }, [560, 54], [0, 0, 740, 200]],
    ['in its frame, if that has gone elsewhere', { width: 740, x: 2_000 }, [2_560, 54], [2_000, 0, 740, 200]],
    ['behind the others, if the frame is full and grows', { width: 564 }, [560, 54], [0, 0, 748, 200]],
    ['below them, if another group stands beside', { width: 564, others: [beside] }, [212, 186], [0, 0, 564, 332]],
    ['beside its group, if that cannot grow', { width: 564, others: [beside, below] }, [212, -132], [0, 0, 564, 200]],
  ])('comes %s', (_case, { width, x = 0, others = [] }, place, frame) => {
    // The cards are 150 wide and 24 apart, so after the one at 386 the next place is 386 + 150 +
    // 24 = 560. It ends at 710, which fits into 740 but not into 564; the frame then grows by a
    // margin of 38 to 748.
    const { addNodes, remove, restore, node } = open();
    const card = (id: string, left: number): FixtureNode => ({
      id,
      groupId: 'group',
      x: left,
      y: 54,
      data: { width: 150, height: 108 },
    });
    // Here "b" stands at 212 without the shift by x. In the row with x 2000 its old place is
    // therefore far from the frame, and it has to follow to 2560.
    addNodes(group('group', [x, 0, width, 200]), ...others, card('b', 212));
    remove('b');
    // "new" takes the place that "b" had, while "a" and "c" complete the row around it.
    addNodes(card('a', x + 38), card('new', x + 212), card('c', x + 386));
    restore('b');
    const { position, data } = node('group');
    // Below the row means y 54 + 108 + 24 = 186, with the frame growing to 186 + 108 + 38 = 332.
    // Beside the group means y -132, so that the card ends 24 above the frame.
    expect([node('b').position.x, node('b').position.y]).toEqual(place);
    expect([position.x, position.y, data.width, data.height]).toEqual(frame);
    // Only the last row of the table has a negative y: there the card lies outside the frame and
    // no longer belongs to the group.
    expect(node('b').groupId).toBe(place[1] < 0 ? undefined : 'group');
  });

  it('finds its group where it was', () => {
    const { addNodes, remove, restore, node } = open();
    const frame = { title: '', width: 500, height: 400 };
    addNodes({ id: 'a', groupId: 'group', x: 100, y: 100 }, { id: 'group', kind: 'group', data: frame });
    const removed = remove('group');
    // The ids of the members are passed along with the group, because a group restored by itself
    // comes back without them.
    restore(...removed);
    expect(node('group')).toMatchObject({ position: { x: 0, y: 0 }, data: { width: 500, height: 400 } });
    expect(node('a').position).toEqual({ x: 100, y: 100 });
  });

  it('is listed as an artifact when it is a medium that never was', () => {
    const { addNodes, bindFile, remove, restore, node, recorded } = open();
    // "b" already has an item, so its picture must not be recorded a second time.
    const items = [{ id: 'known', name: 'Sky', kind: 'image' as const }];
    addNodes({ id: 'a' }, { id: 'b', data: { items } }, { id: 'c', text: 'One' });
    // The capital letters in the ending must not keep the file from being recognised as an image.
    bindFile('a', 'sky.PNG', 'picture');
    bindFile('b', 'sea.png', 'picture');
    remove('a', 'b', 'c');
    restore('a', 'b', 'c');
    expect(recorded).toMatchObject([{ id: 'Vevavies/Canvas/sky.PNG', name: 'sky.PNG', kind: 'image' }]);
    // The new item reaches the card, whose title becomes the file name, and the revision, which
    // gets the id of the item and its locator.
    expect(node('a')).toMatchObject({
      data: { title: 'sky.PNG', items: recorded },
      file: { revisions: [{ artifactItemId: 'Vevavies/Canvas/sky.PNG', locator: 'sky.PNG' }] },
    });
    // Neither the listed picture nor the text is touched: both keep their titles, and the text
    // gets no items.
    expect(node('b').data).toEqual({ title: 'b', items });
    expect(node('c').data).toEqual({ title: 'c' });
  });

  it('gets another name for its file when that is taken, by a file or by a card that misses its own', () => {
    const { addNodes, bindFile, remove, restore, workspace, textOf, node, files } = open();
    // Each card is removed before the next one is bound, so three files named a.md end up in the
    // trash, each holding the id of its card.
    for (const id of ['a', 'b', 'c']) {
      addNodes({ id });
      bindFile(id, 'a.md', id);
      remove(id);
    }
    writeFileSync(join(workspace!.vevaviRoot, 'a.md'), 'Other');
    addNodes({ id: 'missing' });
    // This card claims "a 2.md", but its file is deleted right after. The name has to stay
    // reserved all the same.
    bindFile('missing', 'a 2.md', '');
    rmSync(join(workspace!.vevaviRoot, 'a 2.md'));
    // With a.md taken on disk and "a 2.md" by a card, these two get "a 3.md" and "a 4.md", and "c"
    // gets "a 5.md" afterwards. The texts show that no file was swapped on the way.
    restore('b', 'a');
    restore('c');
    expect(['a', 'b', 'c'].map(textOf)).toEqual(['a', 'b', 'c']);
    expect(node('c').file).toMatchObject({ vevaviRelativePath: 'a 5.md', revisions: [{ locator: 'a 5.md' }] });
    expect(Object.keys(files()).sort()).toEqual(['a 3.md', 'a 4.md', 'a 5.md', 'a.md']);
  });

  it.each([
    ['before it was deleted', true],
    ['since', false],
  ])('comes also when its file was lost %s', (_time, isLostBefore) => {
    const { addNodes, remove, restore, trashPathOf, workspace, node, shown, stored } = open();
    addNodes({ id: 'a', text: 'One', data: { description: 'One' } });
    // In this case there is no file to move into the trash; in the other it is the copy in the
    // trash that vanishes. The card and its description must survive both.
    if (isLostBefore) rmSync(join(workspace!.vevaviRoot, 'a.md'));
    remove('a');
    if (!isLostBefore) rmSync(trashPathOf('a')!);
    restore('a');
    expect(node('a').data.description).toBe('One');
    expect(shown()).toEqual(stored());
  });

  it('belongs to its group only when that is on the canvas, and opens it', () => {
    const { addNodes, remove, restore, node, shown, stored } = open();
    const frame = { title: '', width: 500, height: 400, collapsed: true };
    addNodes({ id: 'closed', kind: 'group', data: frame }, { id: 'gone', kind: 'group', data: frame });
    addNodes({ id: 'a', groupId: 'closed' }, { id: 'b', groupId: 'gone' });
    remove('a');
    // Takes "b" along, so both cards are in the trash while only the group "closed" is still on
    // the canvas.
    remove('gone');
    restore('a', 'b');
    // The group of "b" is not restored with it, so the card comes back without one instead of
    // pointing into the trash.
    expect([node('a').groupId, node('b').groupId]).toEqual(['closed', undefined]);
    expect(node('closed').data.collapsed).toBe(false);
    expect(shown()).toEqual(stored());
  });

  /** Prepares the refusal; "a" and "b" are in the trash, "c" is not. Answers what else is asked for. */
  const refusals: [string, string, (canvas: ReturnType<typeof open>) => string | undefined][] = [
    ['is no longer there', 'Some Nodes are not in Trash or do not exist', () => 'c'],
    [
      'has a file, but the project no folder',
      'Project working directory is unavailable, so Node files cannot be restored',
      ({ host }) => void vi.spyOn(host, 'vevaviWorkspace').mockReturnValue(undefined),
    ],
  ];
  // Each case is refused before anything is written, so files and rows must be the same afterwards
  // for the cards that could have come back as well.
  it.each(refusals)('stays there with the others when one %s', (_case, message, prepare) => {
    const canvas = open();
    const { addNodes, remove, restore, files, stored } = canvas;
    addNodes({ id: 'a', text: 'One' }, { id: 'b', text: 'Two' }, { id: 'c' });
    remove('a', 'b');
    // A case either names a further id, which joins the request, or only alters the host; then the
    // empty list adds nothing.
    const further = prepare(canvas) ?? [];
    const before = [files(), stored()];
    expect(() => restore(...['b', 'a'].concat(further))).toThrow(message);
    expect([files(), stored()]).toEqual(before);
  });
});

// Both services return early for an empty list, and not even an empty change may be published.
it('answers an empty request without a change', () => {
  const { trash, trashRestore, vevaviId, deltas } = open();
  expect(trash.remove(vevaviId, [])).toEqual({ removedNodeIds: [] });
  expect(trashRestore.restore(vevaviId, [])).toEqual({ restoredNodeIds: [] });
  expect(deltas).toEqual([]);
});
