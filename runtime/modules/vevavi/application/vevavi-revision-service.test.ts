/*
 * Checks undo and redo on a canvas, first as two stacks of entries and then by their effect on
 * files, trash, view and pages. The first group moves one card along x, so its place tells which
 * state is present and the reasons tell what each stack holds. The second group uses a fixture
 * with real files, where a restored card may find its name taken or its file gone. The last group
 * covers what undo must leave alone and what pages are told. Comparing shown with stored checks
 * that the published deltas lead to the same canvas as a fresh read.
 */
import { existsSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { madeAt } from '../../../../shared/vevavi/history-entries.js';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';
import { openVevavi } from '../../../testing/vevavi-fixture.js';
import { changedVevaviNodeUpserts } from './changed-vevavi-node-upserts.js';
import { VevaviNodeGeometryMutationService } from './vevavi-node-geometry-mutation-service.js';

/** A card "a" whose place tells how many changes were made: 1, 2 and so on. */
function openWithChanges(count: number) {
  const canvas = openVevavi();
  const { vevaviId, documents, revisions, addNodes, change } = canvas;
  addNodes({ id: 'a' });
  // The callback writes the row and returns the change to publish. The reason carries the same
  // number as the place, so Change 2 is the step that led from 1 to 2, and undoing it gives place
  // 1.
  const moveTo = (x: number) => {
    const place = { nodeId: 'a', x, y: 0 };
    change(
      () => {
        documents.updateNodePositions(vevaviId, [place]);
        return [place];
      },
      { reason: `Change ${x}` },
    );
  };
  for (let number = 1; number <= count; number += 1) moveTo(number);
  /** The newest first. */
  const entries = (direction: 'undo' | 'redo') =>
    revisions.listHistory(vevaviId).filter((entry) => entry.direction === direction);
  // The helpers read the canvas again at each call, so they can be used after any step.
  return {
    ...canvas,
    moveTo,
    entries,
    place: () => documents.findDocumentNode(vevaviId, 'a')!.x,
    reasons: (direction: 'undo' | 'redo') => entries(direction).map(({ reason }) => reason),
    undo: () => revisions.restoreLatest(vevaviId, 'undo'),
    redo: () => revisions.restoreLatest(vevaviId, 'redo'),
  };
}

describe('the stacks of undo and redo', () => {
  it('exchange the present state with the newest entry, as one revision and one delta', () => {
    const { undo, redo, place, reasons, deltas, documents, vevaviId } = openWithChanges(2);
    const revision = documents.getDocumentRevision(vevaviId);
    const published = deltas.length;
    expect(undo()).toEqual({ restored: true, reason: 'Change 2', direction: 'undo' });
    // The entry that was undone changes stacks and keeps its reason, so the same words describe it
    // in both directions.
    expect([place(), reasons('undo'), reasons('redo')]).toEqual([1, ['Change 1'], ['Change 2']]);
    expect(deltas.slice(published)).toEqual([
      {
        vevaviId,
        fromRevision: revision,
        toRevision: revision + 1,
        changes: [
          { nodeId: 'a', x: 1, y: 0 },
          { type: 'history.replaced', vevaviHistory: documents.readHistory(vevaviId) },
        ],
      },
    ]);
    // Redo takes the same path backwards: the entry returns to the top of the undo stack and the
    // redo stack is empty again.
    expect(redo()).toEqual({ restored: true, reason: 'Change 2', direction: 'redo' });
    expect([place(), reasons('undo'), reasons('redo')]).toEqual([2, ['Change 2', 'Change 1'], []]);
  });

  it('know when a change was made, however often it is undone and redone', () => {
    const { undo, redo, entries } = openWithChanges(1);
    const [first] = entries('undo');
    // Ends with a redo, so that the entry is on the undo stack again when it is read.
    for (const step of [undo, redo, undo, redo]) step();
    const [entry] = entries('undo');
    // Each exchange stores the entry with a later creation time, so createdAt alone cannot tell
    // when the change was made. The time from madeAt stays that of the first entry.
    expect([madeAt(entry!), entry!.createdAt > first!.createdAt]).toEqual([first!.createdAt, true]);
  });

  it('change nothing when they are empty', () => {
    const { redo, host, deltas, documents, vevaviId } = openWithChanges(1);
    const persist = vi.spyOn(host, 'persistVevaviWorkspace');
    const before = [documents.getDocumentRevision(vevaviId), deltas.length];
    // An empty stack is an ordinary answer, not an error. Nothing is counted, published or written
    // to the folder.
    expect(redo()).toEqual({ restored: false });
    expect([documents.getDocumentRevision(vevaviId), deltas.length]).toEqual(before);
    expect(persist).not.toHaveBeenCalled();
  });

  it('lose what could be redone with the next change', () => {
    const { undo, moveTo, reasons } = openWithChanges(2);
    undo();
    moveTo(5);
    // Change 2 had been undone when the card moved to 5, so it is gone from both stacks.
    expect([reasons('undo'), reasons('redo')]).toEqual([['Change 5', 'Change 1'], []]);
  });

  it('lose it also with what was ordered since the undo, but not with what was ordered before', () => {
    const { revisions, addNodes, documents, vevaviId, change, now, undo, reasons } = openWithChanges(3);
    addNodes({ id: 'b' });
    const arrive = (x: number, orderedAt: string) => {
      const place = { nodeId: 'b', x, y: 0 };
      const write = () => {
        documents.updateNodePositions(vevaviId, [place]);
        return [place];
      };
      // The agent's change carries the time of its order, which may lie well before the moment at
      // which it is written.
      revisions.asAgent(() => change(write, { reason: 'Arrival' }), orderedAt);
    };
    undo();
    // This time falls between the two undos: Change 3 was undone before it and Change 2 after it.
    const orderedAt = now();
    undo();
    arrive(1, orderedAt);
    // The arrival drops Change 3, which was undone before the order was given, but keeps Change 2,
    // which the user undid while the work was under way. The next arrival is ordered after both
    // undos and clears the stack.
    expect(reasons('redo')).toEqual(['Change 2']);
    arrive(2, now());
    expect(reasons('redo')).toEqual([]);
  });

  it('go over several changes at once, each of which can then be taken alone', () => {
    const { revisions, vevaviId, entries, place, reasons, undo, redo } = openWithChanges(4);
    // The newest entry comes first, so the third one is Change 2. Going back to it undoes 4, 3 and
    // 2, which makes three steps and leaves the card at 1.
    const [, , second] = entries('undo');
    expect(revisions.restoreHistoryRevision(vevaviId, second!.id, 'undo')).toEqual({
      restored: true,
      revisionId: second!.id,
      direction: 'undo',
      stepCount: 3,
      reason: 'Change 2',
    });
    expect([place(), reasons('undo')]).toEqual([1, ['Change 1']]);
    // The three changes arrive on the redo stack one by one, with the next to be redone on top.
    // Stored as a single entry, they could not be taken alone afterwards.
    expect(reasons('redo')).toEqual(['Change 2', 'Change 3', 'Change 4']);
    redo();
    expect(place()).toBe(2);

    // The last entry is the furthest away. Change 2 has just been redone, so two steps remain, 3
    // and 4.
    const fourth = entries('redo').at(-1)!;
    expect(revisions.restoreHistoryRevision(vevaviId, fourth.id, 'redo')).toMatchObject({ stepCount: 2 });
    expect([place(), reasons('undo')]).toEqual([4, ['Change 4', 'Change 3', 'Change 2', 'Change 1']]);
    undo();
    expect(place()).toBe(3);
  });

  it('go over all that the agent has done for one order, up to what the user has done between', () => {
    const { revisions, moveTo, now, place, undo, redo, reasons } = openWithChanges(1);
    const work = (orderedAt: string, ...places: number[]) => {
      for (const x of places) revisions.asAgent(() => moveTo(x), orderedAt);
    };
    work(now(), 2, 3);
    // One order time is used on both sides of the user's move to 6, to show that the shared time
    // alone does not join the steps.
    const orderedAt = now();
    work(orderedAt, 4, 5);
    moveTo(6);
    work(orderedAt, 7, 8, 9);
    const walk = (step: typeof undo) => {
      const places: number[] = [];
      // Walks until a step reports that nothing was restored, which is how an empty stack answers.
      while (step().restored) places.push(place());
      return places;
    };
    // The second round shows that the steps stay joined after they have passed through both
    // stacks.
    for (const _time of [1, 2]) {
      // From 9 the first undo takes back 9, 8 and 7 together and lands on 6. The user's move goes
      // alone, then 5 and 4, then 3 and 2, and last the first change. Redo visits the same borders
      // upwards and ends at 9.
      expect(walk(undo)).toEqual([6, 5, 3, 1, 0]);
      expect(walk(redo)).toEqual([1, 3, 5, 6, 9]);
    }
    // Each of them can still be chosen in the list of changes.
    expect(reasons('undo')).toHaveLength(9);
  });

  it('keep all that the agent has done for one order, or nothing of it', () => {
    const { revisions, moveTo, now, place, undo, reasons } = openWithChanges(1);
    const work = (from: number, to: number) => {
      const orderedAt = now();
      for (let x = from; x <= to; x += 1) revisions.asAgent(() => moveTo(x), orderedAt);
    };
    // The first order makes 39 steps and the second 29. The limit of 30 entries falls within the
    // first order, which is therefore kept whole, and two undos lead back to 1.
    work(2, 40);
    work(41, 69);
    undo();
    undo();
    expect([place(), reasons('undo')]).toEqual([1, ['Change 1']]);
    work(2, 40);
    // The second order now has 30 steps. Together with the first order and Change 1 that would be
    // 70 entries, but 31 remain, fewer than the first order alone had, so it was dropped as a
    // whole.
    work(41, 70);
    expect(reasons('undo')).toHaveLength(31);
  });

  it('refuse an entry of the other stack', () => {
    const { revisions, vevaviId, entries } = openWithChanges(1);
    // The direction must match the stack that holds the entry. An entry of the other stack is
    // treated like one that does not exist.
    expect(() => revisions.restoreHistoryRevision(vevaviId, entries('undo')[0]!.id, 'redo')).toThrow(
      'Vevavi History checkpoint does not exist',
    );
  });

  it('hold 30 entries, and stay in order when the clock is set back', () => {
    const { clock, moveTo, entries, reasons, undo, place } = openWithChanges(31);
    // The 31st change pushes out the oldest, so the last reason left is Change 2.
    expect(entries('undo')).toHaveLength(30);
    expect(reasons('undo').at(-1)).toBe('Change 2');
    // The next entry gets an earlier time than those before it and must still come out on top, so
    // the order of the stack cannot rest on the clock alone.
    clock.time = 0;
    moveTo(32);
    expect(reasons('undo').slice(0, 2)).toEqual(['Change 32', 'Change 31']);
    expect(undo()).toMatchObject({ reason: 'Change 32' });
    expect(place()).toBe(31);
  });
});

/** Undoes all changes after `change` at once, so that files and rows go over several states. */
function undoTo({ revisions, vevaviId }: ReturnType<typeof openVevaviContent>, steps: number): void {
  // The list starts with the newest entry, so a count of 1 means the latest change and a count of
  // 3 takes back three. The count must not exceed the entries there are.
  const entries = revisions.listHistory(vevaviId).filter(({ direction }) => direction === 'undo');
  revisions.restoreHistoryRevision(vevaviId, entries[steps - 1]!.id, 'undo');
}

describe('undo of a card with a file', () => {
  it('is redone after the agent has written, but for cards that have grown with their texts since', () => {
    const canvas = openVevaviContent();
    const { creations, content, vevaviId, revisions, node } = canvas;
    const geometry = new VevaviNodeGeometryMutationService(canvas);
    const [note, list] = ['Note', 'List'].map((title) =>
      creations.addNode({ sessionOrVevaviId: vevaviId, kind: 'instruction', data: { title, description: title } }),
    ) as [string, string];
    const move = (nodeId: string) =>
      geometry.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId, x: 900, y: 900 }] });
    const places = () => [note, list].map((id) => node(id).position.x === 900);
    for (const nodeId of [note, list]) move(nodeId);
    // The list was moved last and is undone first. The loop variable just names the card that each
    // step concerns.
    for (const _step of [list, note]) revisions.restoreLatest(vevaviId, 'undo');
    const updates = [{ nodeId: list, description: 'Milk\n'.repeat(20) }];
    // The agent's change is made without an order time, and the undone moves can still be redone
    // after it. Twenty lines of text make the card of the list grow.
    revisions.asAgent(() => content.update({ sessionOrVevaviId: vevaviId, updates }));
    const { height } = node(list).data;
    for (const _step of [note, list]) revisions.restoreLatest(vevaviId, 'redo');
    // The note returns to 900. The list stays where it is and keeps its new height, because the
    // stored state belongs to the card as it was before its text grew.
    expect(places()).toEqual([true, false]);
    expect(node(list).data.height).toBe(height);
  });

  it('brings back its size, but leaves the first text of a draft', () => {
    const canvas = openVevaviContent();
    const { addNodes, content, vevaviId, textOf, node } = canvas;
    const geometry = new VevaviNodeGeometryMutationService(canvas);
    addNodes({ id: 'a', kind: 'instruction', data: { draft: {}, width: 200, height: 100 } });
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'a', width: 400, height: 300 });
    // The text arrives after the resize, yet one step back still undoes the resize and leaves the
    // text in place.
    content.fillText(vevaviId, { nodeId: 'a', text: 'Two', agentRunId: 'run' });
    const { width, height, ...written } = node('a').data;
    expect([width, height]).toEqual([400, 300]);
    undoTo(canvas, 1);
    expect(node('a')).toMatchObject({ kind: 'instruction', size: { width: 200, height: 100 } });
    // Apart from width and height, the data must be what the text left behind, so the card does
    // not turn back into a draft.
    expect(node('a').data).toEqual({ ...written, width: 200, height: 100 });
    expect(textOf('a')).toBe('Two\n');
  });

  it('leaves no step behind that changes only how many cards a group has', () => {
    const canvas = openVevaviContent();
    const { addNodes, change, content, creations, node, nodeRevisions, revisions, shown, stored, vevaviId } = canvas;
    addNodes({ id: 'group', kind: 'group', data: { width: 900, height: 600, groupMemberCount: 0 } }, { id: 'photo' });
    content.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId: 'photo', title: 'The lake' }] });
    const imageTransform = { mode: 'crop', sourceVersionId: 'version' } as const;
    const place = { position: { x: 100, y: 100 }, isByUser: true };
    // The draft is placed inside the group, which raises the group's count to 1. Its picture is
    // recorded in a change of its own.
    const cropped = creations.addDraft({ sessionOrVevaviId: vevaviId, ...place, imageTransform });
    change(() => {
      const picture = { contentKind: 'image', availability: 'workspace', locator: 'cropped.jpg' } as const;
      nodeRevisions.record(vevaviId, cropped, { id: 'first', origin: 'user', ...picture });
      return changedVevaviNodeUpserts(canvas.documents, vevaviId, [cropped]);
    });
    const seen = () => [node('group').data.groupMemberCount, node('photo').data.title];
    expect(seen()).toEqual([1, 'The lake']);
    // The first undo takes the cropped picture away and the count with it. The second must reach
    // the title: an entry that changed nothing but the count would use it up and leave The lake
    // standing.
    revisions.restoreLatest(vevaviId, 'undo');
    expect(seen()).toEqual([0, 'The lake']);
    revisions.restoreLatest(vevaviId, 'undo');
    expect(seen()).toEqual([0, 'photo']);
    expect(shown()).toEqual(stored());
  });

  it('gives its file another name when it comes back and another card has taken it', () => {
    const { addNodes, bindFile, trash, vevaviId, revisions, workspace, documents, node, textOf } = openVevaviContent();
    const { vevaviRoot } = workspace!;
    // The item names the card's file by its full path and by its path within the project, so both
    // have to follow when the file is renamed.
    const item = {
      id: 'item',
      name: 'Note',
      kind: 'file' as const,
      localPath: join(vevaviRoot, 'a.md'),
      projectFile: { cwdId: 'folder', projectRelativePath: 'Vevavies/Canvas/a.md' },
    };
    addNodes({ id: 'a', text: 'One', data: { items: [item] } }, { id: 'b' });
    trash.remove(vevaviId, ['a']);
    // While a lies in the trash, b takes the name that a had.
    bindFile('b', 'a.md', 'Two');
    revisions.restoreLatest(vevaviId, 'undo');
    expect([textOf('a'), textOf('b')]).toEqual(['One', 'Two']);
    // The name must change wherever it is stored: on the card, in its revisions and in its items.
    // A place left out would show the text of b for a.
    expect(node('a').file).toMatchObject({ vevaviRelativePath: 'a 2.md', revisions: [{ locator: 'a 2.md' }] });
    expect(documents.findNodeFileState(vevaviId, 'a')!.data.items).toEqual([
      {
        ...item,
        localPath: join(vevaviRoot, 'a 2.md'),
        projectFile: { cwdId: 'folder', projectRelativePath: 'Vevavies/Canvas/a 2.md' },
      },
    ]);
  });

  it('does not mind what has become of the files that it leaves alone', () => {
    const { addNodes, trash, vevaviId, revisions, workspace, node } = openVevaviContent();
    addNodes({ id: 'a', text: 'One' }, { id: 'b', text: 'Two' });
    trash.remove(vevaviId, ['a']);
    const other = join(workspace!.vevaviRoot, 'b.md');
    rmSync(other);
    // Puts a link to a folder where the file of b was. Undo concerns a alone, so it must not fail
    // over what it finds there.
    symlinkSync(workspace!.projectRoot, other);
    revisions.restoreLatest(vevaviId, 'undo');
    expect(node('a').trashedAt).toBeUndefined();
  });

  it('does not let it take the file of another card when its own is lost', () => {
    const { addNodes, bindFile, trash, vevaviId, revisions, workspace, node } = openVevaviContent();
    addNodes({ id: 'a', text: 'One' }, { id: 'b' });
    trash.remove(vevaviId, ['a']);
    // Removes what the trash held for a, so undo has no file to bring back.
    rmSync(join(workspace!.projectRoot, '.ambrel/trash/a'), { recursive: true });
    bindFile('b', 'a.md', 'Two');
    revisions.restoreLatest(vevaviId, 'undo');
    // The card still returns and gets a free name. Had it kept a.md, it would show and later
    // overwrite the text of b. The folder holds one file, as none is made up for a.
    expect(node('a').file!.vevaviRelativePath).toBe('a 2.md');
    expect(readdirSync(workspace!.vevaviRoot)).toEqual(['a.md']);
  });

  it('first takes away the files whose names others return to', () => {
    const canvas = openVevaviContent();
    const { addNodes, creations, host, bindFile, trash, vevaviId, node, textOf, files } = canvas;
    // Lets the new card take the name a.md, which became free when the first card went to the
    // trash.
    vi.spyOn(host, 'bindInstructionFile').mockImplementation(({ nodeId }) => bindFile(nodeId, 'a.md', 'Two'));
    addNodes({ id: 'a', text: 'One' });
    trash.remove(vevaviId, ['a']);
    const newer = creations.addNode({ sessionOrVevaviId: vevaviId, kind: 'instruction', data: { title: 'New' } });
    // Going back two steps removes the new card and restores the old one at once. The new file has
    // to leave first, or the old card would find its name taken and come back as a 2.md.
    undoTo(canvas, 2);
    expect([textOf('a'), node('a').file!.vevaviRelativePath]).toEqual(['One', 'a.md']);
    expect(node(newer).trashedAt).toBeDefined();
    expect(Object.keys(files())).toEqual(['a.md']);
  });

  it('knows where in the trash it was last put', () => {
    const canvas = openVevaviContent();
    const { addNodes, trash, trashRestore, bindFile, vevaviId, documents, workspace, node } = canvas;
    addNodes({ id: 'a', text: 'One' }, { id: 'b' });
    trash.remove(vevaviId, ['a']);
    trash.remove(vevaviId, ['b']);
    trashRestore.restore(vevaviId, ['a']);
    // The second trip to the trash happens under another name, so the file does not lie where the
    // first trip put it.
    bindFile('a', 'renamed.md', 'Two');
    trash.remove(vevaviId, ['a']);
    // Four steps were stored: a removed, b removed, a restored, a removed again. Taking back three
    // returns to the moment when just a was in the trash.
    undoTo(canvas, 3);
    expect([node('a').trashedAt, node('b').trashedAt]).toEqual([expect.any(String), undefined]);
    const [trashed] = documents.listTrashNodes(vevaviId, ['a']);
    // The row must point to where the file lies now. The path from the first removal belongs to
    // that older state and would lead nowhere.
    expect(existsSync(join(workspace!.projectRoot, trashed!.trashPath!))).toBe(true);
  });
});

describe('undo', () => {
  it('works on the rows alone when the project has no folder', () => {
    // Without a folder there are no files to move, and the card must come back all the same.
    const { addNodes, trash, vevaviId, revisions, node } = openVevaviContent({ hasFolder: false });
    addNodes({ id: 'a' });
    trash.remove(vevaviId, ['a']);
    revisions.restoreLatest(vevaviId, 'undo');
    expect(node('a').trashedAt).toBeUndefined();
  });

  it('leaves the view where the user has it, and other cards as they are', () => {
    const { undo, documents, vevaviId, moveTo, stored, addNodes } = openWithChanges(1);
    addNodes({ id: 'b' });
    const view = { background: 'lines' as const, viewport: { x: 1, y: 2, zoom: 0.5 } };
    documents.writeView(vevaviId, view);
    moveTo(2);
    // Written straight to the rows, so no undo step knows of the new size. Two undos bring a back
    // to 0, and neither may reset b or remove it.
    documents.updateStoredNodeGeometry({ vevaviId, nodeId: 'b', width: 300, height: 200 });
    undo();
    undo();
    expect(stored().vevaviView).toEqual(view);
    expect(stored().nodes).toMatchObject([{ position: { x: 0 } }, { id: 'b', size: { width: 300 } }]);
  });

  it('takes back steps that an earlier release has stored with the whole canvas', () => {
    // Starts without changes, so the rows read next are the state before the first move, with a at
    // 0.
    const { undo, redo, history, vevaviId, moveTo, place, addNodes, shown, stored, database } = openWithChanges(0);
    const rows = history.readRows(vevaviId);
    const whole = {
      view: { background: 'dots' },
      nodes: [...rows.nodes.values()],
      edges: [...rows.edges.values()],
    };
    moveTo(1);
    // Replaces the stored snapshot with the whole canvas, view included, instead of what the
    // change touched.
    database.prepare('UPDATE vevavi_revisions SET snapshot_json = ?').run(JSON.stringify(whole));
    addNodes({ id: 'b' });
    const before = stored();
    undo();
    // The snapshot knows nothing of b, which was added later, so undo puts it in the trash rather
    // than deleting it. Redo then has a card to bring back, and the nodes equal those from before.
    expect([place(), stored().trash]).toMatchObject([0, [{ id: 'b' }]]);
    expect(shown()).toEqual(stored());
    redo();
    expect([place(), stored().nodes]).toEqual([1, before.nodes]);
    expect(shown()).toEqual(stored());
  });

  it('tells pages also when the canvas folder cannot be written, and logs that', () => {
    const { undo, host, shown, stored, place } = openWithChanges(1);
    vi.spyOn(host, 'persistVevaviWorkspace').mockImplementation(() => {
      throw new Error('Disk is full');
    });
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    // The rows are already restored when writing the folder fails. The error is logged once and
    // goes no further, and pages still get the delta, or they would show the old place.
    undo();
    expect(log).toHaveBeenCalledOnce();
    expect(place()).toBe(0);
    expect(shown()).toEqual(stored());
  });

  it('gives pages the relations that lead through agent work, and not its cards', () => {
    const { undo, documents, host, vevaviId, change, addNodes, deltas, shown, stored } = openWithChanges(0);
    addNodes({ id: 'work', kind: 'operation' }, { id: 'b' });
    // Neither edge can be shown by itself, as one end of each is agent work. Together they make
    // the relation a→b.
    host.insertEdge(vevaviId, 'a', 'work');
    host.insertEdge(vevaviId, 'work', 'b');
    const trashedAt = '2030-01-01T00:00:00.000Z';
    change(() => {
      documents.markNodesTrashed(vevaviId, [{ id: 'b' }, { id: 'work' }], trashedAt);
      return [{ type: 'nodes.trashed', nodeIds: ['b', 'work'], trashedAt }];
    });
    undo();
    // Undo brings b and the work back, but the relation must reach pages under its projected id.
    // Sending the stored edges would point to a card that pages do not have.
    expect(deltas.at(-1)!.changes).toContainEqual({
      type: 'edge.upsert',
      edge: { id: 'projected:a:b', source: 'a', target: 'b' },
    });
    expect(shown()).toEqual(stored());
  });
});
