/*
 * Plays through the life of groups on a canvas from the shared fixture: made, joined, left,
 * folded, dissolved, brought back and fitted. Expected frames are written as left, top, width and
 * height. Most tests end by comparing `shown` with `stored`, which catches a service that changes
 * a node without publishing it, and count the undo reasons to see that one gesture makes one step.
 */
import { describe, expect, it } from 'vitest';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';

/**
 * Adds short forms of the service's calls to the fixture, bound to its canvas. A `groupId` of null
 * takes a card out of its group.
 */
function open() {
  const canvas = openVevaviGeometry();
  const { groups, vevaviId } = canvas;
  return {
    ...canvas,
    group: (...nodeIds: string[]) => groups.createGroup(vevaviId, { title: 'Group', nodeIds }).groupId,
    assign: (nodeId: string, groupId: string | null) => groups.setGroups(vevaviId, [{ nodeId, groupId }]),
    drop: (nodeId: string, groupId: string | null, x: number, y: number) =>
      groups.dropNode(vevaviId, { nodeId, groupId, position: { x, y } }),
    collapse: (groupId: string, collapsed: boolean) => groups.setCollapsed(vevaviId, [{ groupId, collapsed }]),
  };
}

describe('a new group', () => {
  it('is drawn around its members, wherever it was asked to be', () => {
    const { addCard, groups, vevaviId, node, frameOf, lastChanges, undoReasons, shown, stored } = open();
    addCard('a', 100, 100);
    addCard('b', 400, 100);
    addCard('c', 100, 300);
    // Untidy on purpose: the title has stray white space, `a` comes twice, and the position is far
    // from all members. The answer keeps the order given, with `a` once.
    const wanted = { title: ' My\n group ', nodeIds: ['c', 'a', 'b', 'a'], position: { x: 9_000, y: 0 } };
    const { groupId, memberNodeIds } = groups.createGroup(vevaviId, wanted);
    expect(memberNodeIds).toEqual(['c', 'a', 'b']);
    // The frame starts 38 left of and 54 above the outermost cards: 100 − 38 = 62 and 100 − 54 =
    // 46. The wanted 9,000 plays no part.
    expect(frameOf(groupId)).toEqual([62, 46, 576, 392]);
    const description = 'Organize and move these Vevavi Nodes as a unit';
    expect(node(groupId).data).toMatchObject({ title: 'My group', description, groupMemberCount: 3, collapsed: false });
    // Pages hear of the members and then of the group, not in the order `c`, `a`, `b` of the
    // request.
    expect(lastChanges()).toMatchObject(['a', 'b', 'c', groupId].map((id) => ({ type: 'node.upsert', node: { id } })));
    expect(undoReasons()).toEqual(['Grouped cards']);
    expect(shown()).toEqual(stored());
  });

  it('may be empty: then it stays where it was put', () => {
    const { groups, vevaviId, frameOf } = open();
    const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: [], position: { x: 100, y: 100 } });
    // Without members the position counts, and the frame has a size of its own.
    expect(frameOf(groupId)).toEqual([100, 100, 520, 300]);
  });

  it('leaves the pictures around it in their rows', () => {
    const { addCard, group, placeOf } = open();
    const ids = Array.from({ length: 9 }, (_, at) => `${at}`);
    // Three columns 220 apart and rows 130 apart: card 5 has column 2 and row 1, so it lies at
    // 440, 130.
    const places = ids.map((_, at) => [(at % 3) * 220, Math.floor(at / 3) * 130]);
    for (const [at, id] of ids.entries()) addCard(id, places[at]![0]!, places[at]![1]!);
    // The frame starts at 182, 76, outside its two members and among their neighbours, and still
    // none of those makes way.
    group('4', '5');
    expect(ids.map(placeOf)).toEqual(places);
  });
});

describe('members', () => {
  it('join a group in one step with what was dragged along, which keeps its own', () => {
    const { addCard, group, groups, vevaviId, node, placeOf, revisions, undoReasons, shown, stored } = open();
    for (const [index, id] of ['a', 'b', 'c', 'd'].entries()) addCard(id, index * 300, 0);
    const groupId = group('a', 'b');
    const before = stored();
    // Without a `groupId` of its own, `d` is merely moved along and joins nothing.
    const others = [{ nodeId: 'd', x: 3_000, y: 50 }];
    groups.dropNode(vevaviId, { nodeId: 'c', groupId, position: { x: 50, y: 300 }, others });
    expect([node('c').groupId, node('d').groupId, placeOf('d')]).toEqual([groupId, undefined, [3_000, 50]]);
    // One step for making the group and one for the drop, although two cards moved. So a single
    // undo below takes both back.
    expect(undoReasons()).toHaveLength(2);
    expect(shown()).toEqual(stored());
    revisions.restoreLatest(vevaviId, 'undo');
    expect(stored()).toMatchObject({ nodes: before.nodes });
    expect(shown()).toEqual(stored());
  });

  it('join and leave together when several are dragged, in one step', () => {
    const { addCard, group, groups, vevaviId, node, placeOf, frameOf, revisions, undoReasons, shown, stored } = open();
    for (const [index, id] of ['a', 'b', 'c', 'd', 'e'].entries()) addCard(id, index * 300, 0);
    const groupId = group('a', 'b');
    const before = stored();
    // Puts the cards below each other, 150 apart. The first is the node that is dropped and the
    // rest go along as `others`, each with the group it is to join.
    const drop = (ids: string[], joined: string | null, x: number) => {
      const [first, ...others] = ids.map((nodeId, row) => ({ nodeId, x, y: row * 150, groupId: joined }));
      groups.dropNode(vevaviId, { ...first!, position: first!, others });
    };
    drop(['c', 'd', 'e'], groupId, 50);
    expect(['c', 'd', 'e'].map((id) => [node(id).groupId, ...placeOf(id)])).toEqual([
      [groupId, 50, 0],
      [groupId, 50, 150],
      [groupId, 50, 300],
    ]);
    drop(['d', 'e'], null, 3_000);
    expect([node('d').groupId, node('e').groupId, placeOf('e')]).toEqual([undefined, undefined, [3_000, 150]]);
    // The frame has not been stretched towards the cards that were dropped at 3,000.
    expect(frameOf(groupId)[2]).toBeLessThan(700);
    // Grouping, dropping in and dropping out make a step each, however many cards took part.
    // Undoing the two drops leads back to the state before them.
    expect(undoReasons()).toHaveLength(3);
    expect(shown()).toEqual(stored());
    revisions.restoreLatest(vevaviId, 'undo');
    revisions.restoreLatest(vevaviId, 'undo');
    expect(stored()).toMatchObject({ nodes: before.nodes });
  });

  it('widen the frame when they come, and leave it as it is when they go', () => {
    const { addCard, group, assign, frameOf, node, shown, stored } = open();
    addCard('a', 0, 0);
    addCard('b', 300, 0);
    addCard('c', 1_000, 0);
    const groupId = group('a', 'b');
    expect(assign('c', groupId)).toEqual({
      updatedNodeIds: ['c'],
      resizedGroupIds: [groupId],
      removedEmptyGroupIds: [],
    });
    // Reaches from 38 left of `a` at 0 to past `c` at 1,000. Before `c` came, the members ended
    // with `b` at 300.
    const frame = [-38, -54, 1_276, 192];
    expect(frameOf(groupId)).toEqual(frame);
    // The last one to leave makes the group empty, and even then it remains with its frame.
    for (const nodeId of ['c', 'b', 'a']) assign(nodeId, null);
    expect(frameOf(groupId)).toEqual(frame);
    expect(node(groupId).data.groupMemberCount).toBe(0);
    expect(shown()).toEqual(stored());
    // `a` has no group any more, so this changes nothing and answers empty lists.
    expect(assign('a', null)).toEqual({ updatedNodeIds: [], resizedGroupIds: [], removedEmptyGroupIds: [] });
  });

  it('go where they are dropped, also beside the frame that they leave', () => {
    const { addCard, group, drop, placeOf, node, undoReasons, deltas, shown, stored } = open();
    addCard('a', 0, 0);
    addCard('b', 300, 0);
    const groupId = group('a', 'b');
    // The new place is still inside the area of the frame, and the card is not pushed out of it
    // for having left the group.
    expect(drop('b', null, 310, 10)).toEqual({ nodeId: 'b', groupId: null });
    expect(placeOf('b')).toEqual([310, 10]);
    expect(shown()).toEqual(stored());
    drop('b', groupId, 500, 0);
    // `b` is a member already, so this is a plain move, which shows in the reason given for it
    // below.
    drop('b', groupId, 600, 0);
    expect(node('b').groupId).toBe(groupId);
    const published = deltas.length;
    // The same group and place again: nothing is published, and no undo step is added.
    expect(drop('b', groupId, 600, 0)).toEqual({ nodeId: 'b', groupId });
    expect(deltas).toHaveLength(published);
    const dropped = 'Moved a card into or out of a group';
    // The latest comes first: the move within the group, joining, leaving, and the making of the
    // group.
    expect(undoReasons()).toEqual(['Moved a card', dropped, dropped, 'Grouped cards']);
  });
});

it('needs little room while it is closed, and opens around what has come to lie there, which stays in sight', () => {
  const { addCard, group, collapse, move, node, frameOf, placeOf, undoReasons, shown, stored } = open();
  addCard('a', 0, 0);
  addCard('b', 800, 0);
  const groupId = group('a', 'b');
  const frame = frameOf(groupId);
  expect(collapse(groupId, true)).toEqual({ updatedGroupIds: [groupId] });
  // A group that is already folded is not answered as updated.
  expect(collapse(groupId, true)).toEqual({ updatedGroupIds: [] });
  addCard('between', 3_000, 0);
  addCard('covered', 3_000, 0);
  // Both go where the frame was before it was folded. `covered` lands at 850, on the place of `b`
  // at 800, while `between` touches neither member.
  move(['between', 400, 0], ['covered', 850, 0]);
  collapse(groupId, false);
  expect(frameOf(groupId)).toEqual(frame);
  expect([placeOf('between'), placeOf('covered')]).toEqual([
    [400, 0],
    [850, 0],
  ]);
  expect(node(groupId).data.openLayer).toBeUndefined();
  // `b` alone is raised, because something has come to lie on its place. `a` is not covered and
  // keeps its layer, and the cards that came later are not lowered.
  expect(['a', 'b', 'between', 'covered'].map((id) => node(id).data.layer ?? 0)).toEqual([0, 1, 0, 0]);
  expect(undoReasons()[0]).toBe('Folded or unfolded a group');
  expect(shown()).toEqual(stored());
});

it('can be dissolved, with its relations', () => {
  const { addCard, group, groups, vevaviId, documents, node, placeOf, lastChanges, shown, stored } = open();
  addCard('a', 0, 0);
  addCard('b', 300, 0);
  const groupId = group('a', 'b');
  // Older canvases have such relations.
  documents.insertEdgeIfMissing({ id: 'edge', vevaviId, source: groupId, target: 'a' });
  // The same id twice dissolves the group once.
  expect(groups.ungroup(vevaviId, [groupId, groupId])).toEqual({
    removedGroupIds: [groupId],
    memberNodeIds: ['a', 'b'],
  });
  expect(documents.listEdges(vevaviId)).toEqual([]);
  expect([node(groupId), node('b').groupId, placeOf('b')]).toEqual([undefined, undefined, [300, 0]]);
  // The removal comes after the upserts, so pages have taken the members out before the group
  // disappears.
  expect(lastChanges().at(-1)).toEqual({ type: 'nodes.removed', nodeIds: [groupId] });
  expect(shown()).toEqual(stored());
});

it('lies between the same groups again once undo has brought it back', () => {
  const { addNodes, groups, vevaviId, revisions, shown, stored } = open();
  addNodes({ id: 'below', kind: 'group' }, { id: 'above', kind: 'group' });
  const before = stored().nodes;
  // Takes away the lower of the two groups. Undo has to give back exactly the nodes that were
  // stored before, not put the group on top as a new one.
  groups.ungroup(vevaviId, ['below']);
  revisions.restoreLatest(vevaviId, 'undo');
  expect(stored().nodes).toEqual(before);
  expect(shown()).toEqual(stored());
});

it('is fitted for other services, also while it is in the trash', () => {
  const { addCard, addNodes, groups, vevaviId, documents, node, frameOf, placeOf } = open();
  // `badge` stands for data that does not belong to a group.
  addNodes({ id: 'group', kind: 'group', data: { badge: '7' } }, { id: 'trashed', kind: 'group' });
  addCard('a', 0, 0, { groupId: 'trashed' });
  documents.markNodesTrashed(vevaviId, [{ id: 'trashed' }], '2030-01-01T00:00:00.000Z');
  // An empty list fits no group, and the member of the trashed one stays in place.
  expect(groups.resizeGroupsToMembers(vevaviId, [])).toEqual([]);
  expect(placeOf('a')).toEqual([0, 0]);
  // Unknown ids and cards are passed over, and a repeated group is answered once. The trashed
  // group is fitted like the other.
  expect(groups.resizeGroupsToMembers(vevaviId, ['trashed', 'gone', 'a', 'group', 'group'])).toEqual([
    'trashed',
    'group',
  ]);
  expect(frameOf('trashed')).toEqual([0, 0, 300, 160]);
  // Fitting writes the member count, and the foreign `badge` is gone afterwards.
  expect(node('group').data).toEqual({ title: 'group', groupMemberCount: 0 });
});
