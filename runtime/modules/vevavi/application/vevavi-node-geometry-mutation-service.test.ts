/*
 * Exercises the service that moves and resizes cards and groups, and checks what is stored,
 * published and undoable afterwards. Each case opens its own fixture, lays out cards and groups,
 * changes them through geometry or the move helper, then compares places, frames, undo labels and
 * deltas. Two callers are contrasted: with isByAgent a group's frame follows its members and
 * others make room, while without it frames stay as drawn and membership follows the middles of
 * cards. Cards from addCard are 200 by 100 here, so a middle lies 100 right of and 50 below the
 * card's place; many numbers below rest on that.
 */
import { describe, expect, it, vi } from 'vitest';
import { openVevaviGeometry } from '../../../testing/vevavi-geometry-fixture.js';

describe('moving', () => {
  it('is one change that can be undone, and tells of places alone', () => {
    const { addCard, move, vevaviId, documents, revisions, placeOf, lastChanges, undoReasons, shown, stored } =
      openVevaviGeometry();
    addCard('a', 0, 0);
    addCard('b', 500, 0);
    const revision = documents.getDocumentRevision(vevaviId);
    // The card b is named twice, so its last place (900, 40) has to win over (7, 7). For a, 10.5
    // is rounded to 11 and -200,000 is held at the limit of -100,000.
    const moved = move(['b', 7, 7], ['a', 10.5, -200_000], ['b', 900, 40]);
    expect(moved).toMatchObject({
      movedNodeIds: ['b', 'a'],
      revision: revision + 1,
      delta: { fromRevision: revision },
    });
    // These entries come in the order in which the cards were added, whereas movedNodeIds above
    // keeps the order in which the call first named them. They carry place and size but no other
    // data of the card.
    expect(lastChanges()).toEqual([
      { nodeId: 'a', x: 11, y: -100_000, dataSize: { width: 200, height: 100 } },
      { nodeId: 'b', x: 900, y: 40, dataSize: { width: 200, height: 100 } },
    ]);
    // The label counts the three positions passed in, not the two cards that they name.
    expect(undoReasons()).toEqual(['Moved 3 cards']);
    expect(shown()).toEqual(stored());
    revisions.restoreLatest(vevaviId, 'undo');
    expect([placeOf('a'), placeOf('b')]).toEqual([
      [0, 0],
      [500, 0],
    ]);
  });

  it('is undone to where the user took the card, also when somebody else has moved that meanwhile', () => {
    const { addCard, geometry, move, vevaviId, revisions, placeOf } = openVevaviGeometry();
    addCard('a', 0, 0);
    addCard('b', 500, 0);
    move(['a', 900, 900], ['b', 1400, 900]);
    // The drag began while a still stood at (0, 0), but the move above has since put it at (900,
    // 900). With takenFrom the caller passes on where the drag began, so that undo can go back
    // there.
    geometry.move({
      sessionOrVevaviId: vevaviId,
      positions: [{ nodeId: 'a', x: 60, y: 0 }],
      takenFrom: [{ nodeId: 'a', x: 0, y: 0 }],
    });
    const places = (direction: 'undo' | 'redo') => {
      revisions.restoreLatest(vevaviId, direction);
      return [placeOf('a'), placeOf('b')].join(' ');
    };
    // The first undo puts a at (0, 0) and not at (900, 900), and leaves b alone because the drag
    // did not touch it. The second undoes the earlier move, where a is at (0, 0) already and just
    // b goes back to 500.
    expect(places('undo')).toBe('0,0 1400,900');
    expect(places('undo')).toBe('0,0 500,0');
    // Redoing the first move does not bring (900, 900) back for a: it restores the state that the
    // first undo left, so that the next redo can carry a on to (60, 0).
    expect(places('redo')).toBe('0,0 1400,900');
    expect(places('redo')).toBe('60,0 1400,900');
  });

  it('is named as its caller says', () => {
    const { addCard, geometry, vevaviId, undoReasons } = openVevaviGeometry();
    addCard('a', 0, 0);
    const move = (x: number, reason?: string) =>
      geometry.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId: 'a', x, y: 0 }], reason });
    move(10);
    move(20, 'The agent moved cards');
    // Labels are listed newest first. Without a reason the service makes its own, with the
    // singular for one card.
    expect(undoReasons()).toEqual(['The agent moved cards', 'Moved 1 card']);
  });

  it('writes nothing when everything stands there already', () => {
    const { addCard, move, vevaviId, documents, deltas } = openVevaviGeometry();
    addCard('a', 10, 20);
    const published = deltas.length;
    // Rounding comes before the comparison: 10.2 and 19.9 become 10 and 20, where the card stands.
    // The revision therefore stays as it is, and no delta may go out.
    expect(move(['a', 10.2, 19.9])).toEqual({ movedNodeIds: [], revision: documents.getDocumentRevision(vevaviId) });
    expect(deltas).toHaveLength(published);
  });

  it.each([
    ['a revision that is out of date, even without a need to move', { expectedRevision: 0 }, /expected 0, received 1/],
    ['a revision that is none', { expectedRevision: -1 }, 'must be a non-negative safe integer'],
    ['a node that is not there', { nodeId: 'gone' }, 'do not exist or do not belong to the current Session: gone'],
    ['a node in the trash', { nodeId: 'trashed' }, 'do not exist or do not belong to the current Session: trashed'],
  ])(
    'refuses %s',
    (_case, { nodeId = 'a', expectedRevision }: { nodeId?: string; expectedRevision?: number }, error) => {
      const { addNodes, geometry, documents, vevaviId, stored } = openVevaviGeometry();
      // The card a stands at (0, 0), the very place asked for below. The revision must therefore
      // be checked before the shortcut for moves that change nothing, or the first case would pass
      // silently.
      addNodes({ id: 'a' }, { id: 'trashed' });
      documents.markNodesTrashed(vevaviId, [{ id: 'trashed' }], '2030-01-01T00:00:00.000Z');
      const before = stored();
      const move = { sessionOrVevaviId: vevaviId, positions: [{ nodeId, x: 0, y: 0 }], expectedRevision };
      expect(() => geometry.move(move)).toThrow(error);
      // A refusal has to come before the first write, so the stored state must be the same as
      // before the call.
      expect(stored()).toEqual(before);
    },
  );

  it('takes the members of a group along, apart from those with a place of their own', () => {
    const { addCard, groups, vevaviId, move, placeOf, frameOf, shown, stored } = openVevaviGeometry();
    addCard('a', 0, 0);
    addCard('b', 300, 0);
    const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b'] });
    const [x, y] = frameOf(groupId) as [number, number];
    // The group is shifted by (100, 50), and a follows from (0, 0) to (100, 50). The call gives b
    // its own place, so b goes to (310, 60) and is not shifted to (400, 50). Ids named by the call
    // come first in the result, members carried along after them.
    expect(move([groupId, x + 100, y + 50], ['b', 310, 60]).movedNodeIds).toEqual([groupId, 'b', 'a']);
    expect([placeOf('a'), placeOf('b')]).toEqual([
      [100, 50],
      [310, 60],
    ]);
    expect(shown()).toEqual(stored());
  });

  it('changes no frame and moves nothing else by hand', () => {
    const { addCard, addNodes, move, node, placeOf, frameOf, lastChanges, shown, stored } = openVevaviGeometry();
    addNodes({ id: 'group', kind: 'group', data: { width: 400, height: 300, groupMemberCount: 1 } });
    addCard('member', 50, 60, { groupId: 'group' });
    addCard('stranger', 600, 60);
    addNodes({ id: 'other', kind: 'group', x: 700, y: 200, data: { width: 400, height: 300, groupMemberCount: 1 } });
    addCard('its member', 750, 260, { groupId: 'other' });
    // The middle comes to (390, 10), just inside the 400 by 300 frame, so the card stays a member.
    // Most of its edge sticks out at the top or right, yet the frame must not grow to fit it.
    const { movedNodeIds } = move(['member', 290, -40]);
    expect(movedNodeIds).toEqual(['member']);
    expect([frameOf('group'), node('member').groupId]).toEqual([[0, 0, 400, 300], 'group']);
    expect(lastChanges().map((change) => 'nodeId' in change && change.nodeId)).toEqual(['member']);
    // The group now spans 300 to 700 across, so the stranger is put right onto it and the other
    // group begins at its edge. By hand neither is pushed away.
    move(['group', 300, 50], ['stranger', 390, 100]);
    expect([placeOf('stranger'), frameOf('other'), placeOf('its member')]).toEqual([
      [390, 100],
      [700, 200, 400, 300],
      [750, 260],
    ]);
    expect(shown()).toEqual(stored());
  });

  it('takes cards out of a group once their middles have left its frame, and into another, in the same step', () => {
    const { addCard, addNodes, move, node, vevaviId, revisions, undoReasons, shown, stored } = openVevaviGeometry();
    const frame = { width: 400, height: 300 };
    addNodes({ id: 'group', kind: 'group', data: { ...frame, groupMemberCount: 3 } });
    addNodes({ id: 'other', kind: 'group', x: 1_000, data: { ...frame, groupMemberCount: 0 } });
    for (const id of ['a', 'b', 'c']) addCard(id, 100, 100, { groupId: 'group' });
    const groups = () => [
      ...['a', 'b', 'c'].map((id) => node(id).groupId),
      ...['group', 'other'].map((id) => node(id).data.groupMemberCount),
    ];
    // What is moved together stays together.
    move(['a', 310, 100], ['b', 250, 150]);
    // Alone, a would have left: its middle is at x 410, past the frame's edge at 400. The middle
    // of b is at 350 and still inside, and a is kept along with it.
    expect(groups()).toEqual(['group', 'group', 'group', 3, 0]);
    const before = stored().nodes;
    move(['a', 1_200, 100], ['b', 1_250, 150]);
    const after = stored().nodes;
    // Both middles, at x 1,300 and 1,350, lie in the other frame, which spans 1,000 to 1,400. The
    // member counts of both groups have to change together with the groupId of the cards.
    expect(groups()).toEqual(['other', 'other', 'group', 1, 2]);
    for (const id of ['group', 'other']) expect(node(id).data).toMatchObject(frame);
    // One label for each of the two moves: the change of group adds no step of its own. That is
    // why a single undo below must restore places, groupId and counts at once.
    expect(undoReasons()).toHaveLength(2);
    revisions.restoreLatest(vevaviId, 'undo');
    expect(stored().nodes).toEqual(before);
    revisions.restoreLatest(vevaviId, 'redo');
    expect(stored().nodes).toEqual(after);
    expect(shown()).toEqual(stored());

    // Neither the members of a group that is moved nor what is moved onto it with it.
    move(['a', 700, 100]);
    move(['group', 50, 0], ['a', 100, 100]);
    // First a was dropped at a middle of x 800, between the two frames, and so belongs to no
    // group. Moved in one call with the group it ends up inside the frame, but does not join; c is
    // carried along and remains the one member.
    expect(groups()).toEqual([undefined, 'other', 'group', 1, 1]);
    move(['c', 2_000, 0]);
    // Losing its last member neither removes the group nor shrinks its frame.
    expect([groups(), node('group').data]).toMatchObject([[undefined, 'other', undefined, 0, 1], frame]);
  });

  it.each([true, false])('leaves groups alone that it does not concern (by an agent: %s)', (isByAgent) => {
    const { addCard, addNodes, geometry, vevaviId, frameOf } = openVevaviGeometry();
    const data = { width: 400, height: 300, groupMemberCount: 1 };
    addNodes({ id: 'group', kind: 'group', data }, { id: 'wide', kind: 'group', x: 1_000, data });
    // This card lies 2 from the left edge, closer than a fitted frame would have it, and the next
    // one reaches to 1,500, past its frame's edge at 1,400. Fitting either group again would
    // change its frame, so the test notices if an unrelated move does that.
    addCard('near its edge', 2, 60, { groupId: 'group' });
    addCard('over its edge', 1_300, 60, { groupId: 'wide' });
    addCard('moved', 0, 900);
    geometry.move({ sessionOrVevaviId: vevaviId, positions: [{ nodeId: 'moved', x: 90, y: 900 }], isByAgent });
    expect([frameOf('group'), frameOf('wide')]).toEqual([
      [0, 0, 400, 300],
      [1_000, 0, 400, 300],
    ]);
  });

  it('leaves cards where an agent has put them, and says what stands elsewhere', () => {
    const { addCard, groups, geometry, vevaviId, placeOf, frameOf, node, shown, stored } = openVevaviGeometry();
    for (const [index, id] of ['a', 'b', 'c', 'd'].entries()) addCard(id, index * 300, 0);
    const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b', 'c', 'd'] });
    addCard('e', 0, 400);
    addCard('f', 300, 400);
    const arrange = (...positions: [nodeId: string, x: number, y: number][]) =>
      geometry.move({
        sessionOrVevaviId: vevaviId,
        positions: positions.map(([nodeId, x, y]) => ({ nodeId, x, y })),
        isByAgent: true,
      }).placedElsewhere;

    // Rows are 148 apart, which leaves 48 between cards 100 high. The last one ends at 444 + 100 =
    // 544.
    const column = ['a', 'b', 'c', 'd'].map((id, row): [string, number, number] => [id, 0, row * 148]);
    // The result leaves placedElsewhere undefined, not an empty list, when everything stands where
    // it was asked to.
    expect(arrange(...column, ['e', 300, 0], ['f', 300, 148])).toBeUndefined();
    expect([placeOf('e'), placeOf('f')]).toEqual([
      [300, 0],
      [300, 148],
    ]);
    // Downwards the frame runs from 54 above the first card to 38 below the last: 54 + 544 + 38 =
    // 636. Across, 38 on either side would give 276, but the frame comes out 300 wide with 50 on
    // either side. It ends at x 250, clear of e and f at 300.
    expect(frameOf(groupId)).toEqual([-50, -54, 300, 636]);

    // Into the frame, where no stranger can stay.
    const pushed = arrange(['e', 20, 20], ['f', 300, 200]);
    // The report must give the place where the card really ended up, so that an agent can go on
    // from there; f was not in the way and is not listed.
    expect(pushed).toEqual([{ nodeId: 'e', x: node('e').position.x, y: node('e').position.y }]);
    expect(placeOf('f')).toEqual([300, 200]);
    expect(shown()).toEqual(stored());
  });

  it('lets an earlier group make room for one that an agent has placed', () => {
    const { addCard, groups, geometry, vevaviId, placeOf, frameOf } = openVevaviGeometry();
    for (const [index, id] of ['a', 'b', 'c', 'd'].entries()) addCard(id, index * 1_000, 0);
    const first = groups.createGroup(vevaviId, { title: 'First', nodeIds: ['a', 'b'] }).groupId;
    const second = groups.createGroup(vevaviId, { title: 'Second', nodeIds: ['c', 'd'] }).groupId;
    const positions = [
      { nodeId: 'c', x: 500, y: 0 },
      { nodeId: 'd', x: 500, y: 200 },
    ];
    // The cards themselves would not collide, as c and d at x 500 fit between a at 0 and b at
    // 1,000. It is the frames that overlap, since the first group spans the whole way from a to b.
    const { placedElsewhere } = geometry.move({ sessionOrVevaviId: vevaviId, positions, isByAgent: true });
    expect([placeOf('c'), placeOf('d'), frameOf(second).slice(0, 2)]).toEqual([
      [500, 0],
      [500, 200],
      [450, -54],
    ]);
    // The group that was there before gives way, and its members go with it. All three are
    // reported, although the call named none of them.
    expect(placedElsewhere!.map(({ nodeId }) => nodeId)).toEqual(['a', 'b', first]);
  });
});

describe('resizing', () => {
  it('grows the frame of the group for an agent, although the card was measured at its old size', () => {
    const { addCard, groups, measurements, measured, geometry, vevaviId, node, frameOf, shown, stored } =
      openVevaviGeometry();
    addCard('a', 0, 0);
    addCard('b', 300, 0);
    const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b'] });
    // This leaves a measurement of the old size, which must not be used for fitting the frame once
    // the card has been resized.
    measurements.report(vevaviId, [measured('b', 200, 100)]);
    const size = { width: 800, height: 2_000 };
    expect(geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'b', ...size, isByAgent: true })).toEqual({
      nodeId: 'b',
      width: 800,
      height: 1_200,
    });
    expect(node('b')).toMatchObject({ size: { width: 800, height: 1_200 }, data: { width: 800, height: 1_200 } });
    // The resized card ends at x 300 + 800 = 1,100, and 38 on either side makes 1,176. The height
    // is 54 + 1,200 + 38 = 1,292, from the limited height and not from the 2,000 asked for. With
    // the old measurement the width would have stayed 576.
    expect(frameOf(groupId)).toEqual([-38, -54, 1_176, 1_292]);
    // The old measurement has to be gone, or it would overrule the new size the next time somebody
    // asks for it.
    expect(measurements.sizesFor(vevaviId, [node('b')])).toEqual(new Map());
    expect(shown()).toEqual(stored());
  });

  it('leaves a group at least as large as its members need when an agent resizes it', () => {
    const { addCard, groups, geometry, vevaviId, frameOf, documents, undoReasons } = openVevaviGeometry();
    addCard('a', 0, 0);
    addCard('b', 300, 0);
    const { groupId: nodeId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b'] });
    const resize = (width: number, height: number) =>
      geometry.resize({ sessionOrVevaviId: vevaviId, nodeId, width, height, isByAgent: true });
    resize(2_000, 1_000);
    expect(frameOf(nodeId)).toEqual([-38, -54, 2_000, 1_000]);
    // The width stops at 550, which puts the right edge at x 512, 12 past the end of b. That is
    // tighter than the 576 that the group was created with.
    expect(resize(300, 160)).toEqual({ nodeId, width: 550, height: 160 });
    expect(frameOf(nodeId)).toEqual([-38, -54, 550, 160]);
    const steps = undoReasons();
    // Asking for still less ends at the same 550 by 160, so nothing changes and no undo step may
    // be added.
    resize(60, 60);
    expect([frameOf(nodeId), undoReasons()]).toEqual([[-38, -54, 550, 160], steps]);

    groups.setCollapsed(vevaviId, [{ groupId: nodeId, collapsed: true }]);
    const revision = documents.getDocumentRevision(vevaviId);
    // A collapsed group answers with the size it is shown at and leaves the document alone, so the
    // frame for opening it again is not overwritten.
    expect(resize(900, 900)).toEqual({ nodeId, width: 180, height: 180 });
    expect(documents.getDocumentRevision(vevaviId)).toBe(revision);
  });

  it('gives a group the frame that the user draws, and the cards whose middles lie in it', () => {
    const { addCard, groups, measurements, measured, geometry, revisions, vevaviId, node, frameOf, shown, stored } =
      openVevaviGeometry();
    for (const [id, x] of Object.entries({ a: 0, b: 300, held: 700, across: 1_100, other: 600 })) addCard(id, x, 0);
    addCard('another', 600, 1_000);
    const { groupId: nodeId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['a', 'b'] });
    groups.createGroup(vevaviId, { title: 'Other', nodeIds: ['other', 'another'] });
    measurements.report(vevaviId, [measured('held', 200, 100), measured('across', 200, 100)]);
    // This asks about membership in the resized group alone: false for the card named other means
    // that it was not taken over, not that it has no group.
    const groupIds = () => ['held', 'across', 'other'].map((id) => node(id).groupId === nodeId);
    const resize = (width: number) => geometry.resize({ sessionOrVevaviId: vevaviId, nodeId, width, height: 600 });
    // The frame now spans -38 to 1,162. The middle of held at 800 is inside, that of across at
    // 1,200 is not. The middle of other at 700 is inside too, but a card that has a group already
    // is not taken from it.
    resize(1_200);
    expect(groupIds()).toEqual([true, false, false]);
    // The right edge is now at 802, just past the middle of held at 800, so held stays although
    // half of it sticks out.
    resize(840);
    expect([groupIds(), frameOf(nodeId)[2]]).toEqual([[true, false, false], 840]);
    // With the edge at 362, held drops out and so does b, whose middle is at 400. Just a is left,
    // hence the count of 1.
    resize(400);
    expect([groupIds(), frameOf(nodeId)[2], node(nodeId).data.groupMemberCount]).toEqual([
      [false, false, false],
      400,
      1,
    ]);
    expect(shown()).toEqual(stored());
    revisions.restoreLatest(vevaviId, 'undo');
    expect([groupIds(), node(nodeId).data.groupMemberCount]).toEqual([[true, false, false], 3]);
    // Two more steps lead back through 840 and 1,200 to the 576 of the new group, before held had
    // joined.
    for (let count = 0; count < 2; count += 1) revisions.restoreLatest(vevaviId, 'undo');
    expect([groupIds(), frameOf(nodeId)[2]]).toEqual([[false, false, false], 576]);
  });

  it('leaves a card in its group, also where it then lies mostly outside, until it is carried away', () => {
    const { addCard, addNodes, geometry, move, vevaviId, node } = openVevaviGeometry();
    addNodes({ id: 'group', kind: 'group', data: { width: 400, height: 300, groupMemberCount: 1 } });
    addNodes({ id: 'below', kind: 'group', y: 400, data: { width: 400, height: 300, groupMemberCount: 0 } });
    addCard('caption', 50, 240, { groupId: 'group' });
    addCard('free', 450, 10);
    const resize = (nodeId: string, width: number, height: number) =>
      geometry.resize({ sessionOrVevaviId: vevaviId, nodeId, width, height });
    const belongs = () => [node('caption').groupId, node('group').data.groupMemberCount];
    // The middle moves to (110, 440), out of its group and into the frame below, but growing a
    // card is not the same as carrying it elsewhere.
    resize('caption', 120, 400);
    expect(belongs()).toEqual(['group', 1]);
    // A small shift does not count either: the card's top at 245 is still above the group's lower
    // edge at 300.
    move(['caption', 60, 245]);
    expect(belongs()).toEqual(['group', 1]);
    resize('group', 420, 300);
    expect(belongs()).toEqual(['group', 1]);
    // Now the top at 310 has cleared that edge, and the middle at (120, 510) lies in the group
    // below, which takes the card over.
    move(['caption', 60, 310]);
    expect(belongs()).toEqual(['below', 0]);
    resize('free', 120, 100);
    // The new middle at (250, 60) is well inside the group, yet a resize must not make the card a
    // member, even when it brings a new position.
    geometry.resize({
      sessionOrVevaviId: vevaviId,
      nodeId: 'free',
      width: 400,
      height: 100,
      position: { x: 50, y: 10 },
    });
    expect(node('free').groupId).toBeUndefined();
  });

  it('is one step also when the card has grown to the left', () => {
    const { addCard, geometry, vevaviId, node, revisions, undoReasons, shown, stored } = openVevaviGeometry();
    addCard('a', 500, 0);
    // Growing by 100 to the left keeps the right edge at 700. Place and size must be written in
    // one step, or an undo would bring back one without the other.
    const position = { x: 400, y: 0 };
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'a', width: 300, height: 100, position });
    expect(node('a')).toMatchObject({ position, size: { width: 300, height: 100 } });
    expect(undoReasons()).toHaveLength(1);
    revisions.restoreLatest(vevaviId, 'undo');
    expect(node('a')).toMatchObject({ position: { x: 500, y: 0 }, size: { width: 200, height: 100 } });
    expect(shown()).toEqual(stored());
  });

  it('is no step for a card that is shown at this size already, also when nobody has ever given it one', () => {
    const { addNodes, geometry, measurements, measured, vevaviId, undoReasons } = openVevaviGeometry();
    const items = [{ id: 'item', name: 'Wide', kind: 'image' as const, width: 1_920, height: 1_080 }];
    addNodes({ id: 'picture', data: { items } }, { id: 'text', kind: 'instruction' });
    // The text has no size of its own in the document, so this measurement is the one way to tell
    // that it is shown at 220 by 164 already.
    measurements.report(vevaviId, [measured('text', 220, 164)]);
    // Smaller than it can be.
    const picture = { sessionOrVevaviId: vevaviId, nodeId: 'picture', width: 60, height: 60 };
    // The request is raised to the smallest size for this shape, which is also the size at which
    // the picture is shown so far, and so no step is made.
    expect(geometry.resize(picture)).toEqual({ nodeId: 'picture', width: 179, height: 101 });
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'text', width: 220, height: 164 });
    expect(undoReasons()).toEqual([]);
  });

  it('brings a picture back to its first size, and makes a text as small as a label on one', () => {
    const { addNodes, geometry, vevaviId, node } = openVevaviGeometry();
    // The item has no width and height, so no shape is known that the size would have to follow,
    // and 101 by 179 is kept as asked.
    const items = [{ id: 'item', name: 'Tall', kind: 'image' as const }];
    addNodes({ id: 'picture', data: { items } }, { id: 'text', kind: 'instruction' });
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'picture', width: 101, height: 179 });
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'text', width: 120, height: 44 });
    expect([node('picture').size, node('text').size]).toEqual([
      { width: 101, height: 179 },
      { width: 120, height: 44 },
    ]);
  });

  it('gives a picture the largest size of its shape within the box, and its group the same frame as before', () => {
    const { addNodes, geometry, groups, vevaviId, frameOf, node } = openVevaviGeometry();
    const picture = (id: string, width: number, height: number) => ({
      id,
      data: { items: [{ id, name: id, kind: 'image' as const, width, height }] },
    });
    addNodes(picture('wide', 400, 300), picture('square', 50, 50), picture('other', 50, 50));
    const { groupId } = groups.createGroup(vevaviId, { title: 'Group', nodeIds: ['wide', 'other'] });
    const frame = frameOf(groupId);
    const resize = (nodeId: string, width: number, height: number) => {
      const { width: shownWidth, height: shownHeight } = geometry.resize({
        sessionOrVevaviId: vevaviId,
        nodeId,
        width,
        height,
      });
      // The size returned must be the one stored, since callers are told the fitted size and not
      // the one they asked for.
      expect(node(nodeId).size).toEqual({ width: shownWidth, height: shownHeight });
      return [shownWidth, shownHeight];
    };
    // In a square box the width is the limit for this wide picture; with 600 by 300 further down
    // it is the height, which gives 397 by 300.
    expect(resize('wide', 600, 600)).toEqual([600, 453]);
    // The picture has outgrown its old place, but this resize is not by an agent, so the frame is
    // not fitted to it.
    expect(frameOf(groupId)).toEqual(frame);
    // The last result is larger than its box: a request for 100 by 96 is raised to 135 by 135, so
    // a lower bound goes before fitting into the box.
    expect([resize('wide', 600, 300), resize('square', 180, 150), resize('square', 100, 96)]).toEqual([
      [397, 300],
      [150, 150],
      [135, 135],
    ]);
  });

  it('can be set free from the shape of the picture, and bound to it again', () => {
    const { addNodes, geometry, vevaviId, deltas, lastChanges, undoReasons, shown, stored } = openVevaviGeometry();
    addNodes({ id: 'a', x: 5, data: { items: [{ id: 'item', name: 'Sky', kind: 'image' }] } }, { id: 'text' });
    const published = deltas.length;
    // A card without a resizeMode counts as preserve, so setting that changes nothing and
    // publishes no delta.
    expect(geometry.setResizeMode(vevaviId, 'a', 'preserve')).toEqual({ nodeId: 'a', mode: 'preserve' });
    expect(deltas).toHaveLength(published);
    geometry.setResizeMode(vevaviId, 'a', 'free');
    // The mode travels as a patch of that one field, without the size, which does not change here.
    expect(lastChanges()).toEqual([{ nodeId: 'a', x: 5, y: 0, dataPatch: { set: { resizeMode: 'free' } } }]);
    geometry.setResizeMode(vevaviId, 'a', 'preserve');
    expect(undoReasons()).toEqual(['Gave a card the shape of its picture', 'Let a card take any shape']);
    expect(shown()).toEqual(stored());
    // This card has no picture whose shape it could be set free from, so the call is refused.
    expect(() => geometry.setResizeMode(vevaviId, 'text', 'free')).toThrow();
  });
});

it('tells folder and pages after the commit, in this order, and nobody when it fails', () => {
  const { addCard, host, move, unitOfWork, geometry, vevaviId, stored } = openVevaviGeometry();
  addCard('a', 0, 0);
  const calls: string[] = [];
  // The mocks are set after addCard, so that its own notifications are not recorded, and they
  // share one list, so that the order across them can be compared.
  vi.spyOn(host, 'clearMeasuredNodeGeometry').mockImplementation(() => void calls.push('measurement'));
  vi.spyOn(host, 'persistVevaviWorkspace').mockImplementation(() => void calls.push('folder'));
  vi.spyOn(host, 'publishVevaviDocumentDelta').mockImplementation(() => void calls.push('pages'));
  unitOfWork.run(() => {
    geometry.resize({ sessionOrVevaviId: vevaviId, nodeId: 'a', width: 500, height: 500 });
    // Inside the unit of work nobody may be told yet, as the change could still be rolled back.
    expect(calls).toEqual([]);
  });
  expect(calls).toEqual(['measurement', 'folder', 'pages']);

  const before = stored();
  expect(() =>
    unitOfWork.run(() => {
      move(['a', 100, 100]);
      throw new Error('No');
    }),
  ).toThrow('No');
  // The list still has the three entries of the successful run. The move itself went through
  // before the error, so this shows that its notifications are dropped along with its writes.
  expect(calls).toHaveLength(3);
  expect(stored()).toEqual(before);
});
