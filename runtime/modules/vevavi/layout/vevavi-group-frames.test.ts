/*
 * Checks how group frames are fitted and what then has to make way. The first part passes a group
 * and its members to fitVevaviGroup, either drawing the frame anew or keeping the stored one, and
 * compares the frame, the member count and whether anything is to be written. The second gives
 * ejectCollidingNonMembers a whole canvas and expects moves for what a frame covers, with the
 * members of a moved group shifted alike.
 */
import { describe, expect, it } from 'vitest';
import type { VevaviDocumentNode } from '../domain/vevavi-document.js';
import { ejectCollidingNonMembers, fitVevaviGroup } from './vevavi-group-frames.js';

const node = (id: string, x: number, y: number, width = 200, height = 100, groupId?: string): VevaviDocumentNode => ({
  id,
  kind: 'source',
  x,
  y,
  ...(groupId && { groupId }),
  data: { title: id, width, height },
});
const group = (id: string, x: number, y: number, data: object = {}): VevaviDocumentNode => ({
  id,
  kind: 'group',
  x,
  y,
  data: { title: id, ...data },
});

describe('the frame of a group', () => {
  // The cards span 100 to 600 across and 100 to 400 down. With 38 at the sides and below and 54
  // above, the frame runs from 62 to 638 and from 46 to 438.
  const three = [node('a', 100, 100), node('b', 400, 100), node('c', 100, 300)];
  const frame = { x: 62, y: 46, data: { title: 'g', width: 576, height: 392, groupMemberCount: 3 } };

  it('is fitted around its members', () => {
    expect(fitVevaviGroup(group('g', 5_000, 0), three, { preserveFrame: false })).toEqual({
      nodeId: 'g',
      kind: 'group',
      ...frame,
    });
    // The measured cards need 220 + 2 * 38 = 296, so the least width of 300 adds 4, half of it on
    // the left: -38 - 2 = -40.
    const measuredSizes = new Map(['a', 'b'].map((id) => [id, { width: 100, height: 50 }]));
    const small = [node('a', 0, 0), node('b', 120, 0)];
    expect(fitVevaviGroup(group('g', 0, 0), small, { measuredSizes, preserveFrame: false })).toMatchObject({
      x: -40,
      y: -54,
      data: { width: 300, height: 160 },
    });
  });

  it('keeps off the next row when it is drawn anew, with the same room on all sides', () => {
    // The title of the lower card begins at 412, within 38 of the cards' end at 400, so the
    // padding drops to 12 on three sides. The right one starts at 640, just past 638, and would
    // not cause this.
    const beside = [node('below', 100, 432), node('far right', 640, 100)];
    expect(fitVevaviGroup(group('g', 0, 0), three, { beside, preserveFrame: false })).toMatchObject({
      x: 88,
      data: { width: 524, height: 366 },
    });
  });

  it('has a lower head below others, and its cards in the middle of its least width where there is room', () => {
    const [price, photo] = [node('price', 100, 20), node('photo', 320, 100)];
    const higher = node('price', 100, -10);
    const narrow = [node('a', 100, 100), node('b', 100, 300)];
    const measuredSizes = new Map(['price', 'photo', 'a', 'b'].map((id) => [id, { width: 150, height: 60 }]));
    const frameBeside = (beside: VevaviDocumentNode[]) =>
      fitVevaviGroup(group('g', 0, 0), narrow, { beside, measuredSizes, preserveFrame: false });
    expect(frameBeside([])).toMatchObject({ x: 25, y: 46, data: { width: 300, height: 352 } });
    // The card above ends at 80, which leaves 100 - 80 - 4 = 16 for the head, but it never gets
    // less than 44: 100 - 44 = 56.
    expect(frameBeside([price])).toMatchObject({ x: 25, y: 56, data: { width: 300, height: 342 } });
    // This one ends at 480, below the top of the cards, so a lower head would not clear it.
    const reachingDown = group('beside', -190, 80, { width: 300, height: 400 });
    expect(frameBeside([reachingDown])).toMatchObject({ y: 46 });
    expect(frameBeside([higher])).toMatchObject({ y: 54, data: { height: 344 } });
    // Centred, the frame would end at 325 and cover the photo from 320 on. With the spare width
    // all on the left it ends at 288.
    expect(frameBeside([photo])).toMatchObject({ x: -12, y: 46, data: { width: 300 } });
  });

  it('grows with them and never shrinks', () => {
    const stored = { ...group('g', 62, 46), ...frame };
    expect(fitVevaviGroup(stored, three)).toBeUndefined();
    const wider = fitVevaviGroup(stored, [...three, node('d', 900, 0)]);
    expect(wider).toMatchObject({ x: 62, y: -54, data: { width: 1_076, height: 492, groupMemberCount: 4 } });
    // The left side keeps 100 - 88 = 12, so the grown right side does too: 1,100 + 12 - 88 =
    // 1,024.
    const narrow = { ...stored, x: 88, data: { ...frame.data, width: 524 } };
    expect(fitVevaviGroup(narrow, [...three, node('d', 900, 100)])).toMatchObject({ x: 88, data: { width: 1_024 } });
    expect(fitVevaviGroup({ ...stored, ...wider }, three)).toMatchObject({ ...wider, data: { groupMemberCount: 3 } });
  });

  it('grows around some of them alone, while others stick out', () => {
    const stored = { ...group('g', 62, 46), ...frame };
    // The card 'out' passes the right edge at 638 but is not in `around`, so the width stays. It
    // still counts as a member.
    const members = [...three, node('out', 600, 100), node('new', 100, 500)];
    expect(fitVevaviGroup(stored, members, { around: members.slice(4) })).toMatchObject({
      data: { width: 576, height: 592, groupMemberCount: 5 },
    });
  });

  it('changes nothing for a card near its edge', () => {
    const stored = { ...group('g', 62, 46), ...frame };
    // The card keeps 2 from the left and the top. Without `leastRoom`, a side moves only when a
    // card passes it.
    const nearEdge = [...three.slice(1), node('a', 64, 48)];
    expect(fitVevaviGroup(stored, nearEdge)).toBeUndefined();
  });

  it('stays when the last member leaves, without the old count', () => {
    // Without cards to enclose, the place and stored size are kept. The badge alone would be
    // reason enough to write.
    const old = group('g', 1, 2, { width: 520, badge: '2' });
    expect(fitVevaviGroup(old, [])).toEqual({
      nodeId: 'g',
      kind: 'group',
      x: 1,
      y: 2,
      data: { title: 'g', width: 520, groupMemberCount: 0 },
    });
    expect(fitVevaviGroup(group('g', 1, 2, { groupMemberCount: 0 }), [])).toBeUndefined();
  });
});

describe('what a frame comes to cover', () => {
  it('is moved to the nearest free place, a group with its members', () => {
    // The frame of 'g' ends at 300 both ways: 'under' and 'other' reach into it, while 'touching'
    // shares just an edge and stays. With a gap of 24 they go to 324, and 'inner' follows its
    // group by the same 44.
    const nodes = [
      node('member', 50, 60, 200, 100, 'g'),
      node('under', 0, 290),
      node('touching', 300, 0),
      group('g', 0, 0, { width: 300, height: 300 }),
      group('other', 280, 200, { width: 300, height: 160 }),
      node('inner', 300, 260, 200, 100, 'other'),
      node('apart', 2_000, 0),
    ];
    // Unknown ids, ids of plain cards and repeated ones change nothing. 'g' gets room through its
    // member, so 'other' is the one to give way.
    const groupIds = ['x', 'under', 'g', 'g', 'other'];
    expect(ejectCollidingNonMembers(nodes, { groupIds, roomFor: new Set(['member']) })).toEqual([
      { nodeId: 'under', x: 0, y: 324 },
      { nodeId: 'other', x: 324, y: 200 },
      { nodeId: 'inner', x: 344, y: 260 },
    ]);
  });

  it('is less while the group is collapsed', () => {
    const frame = { width: 500, height: 500 };
    const nodes = (collapsed: boolean) => [group('g', 0, 0, { ...frame, collapsed }), node('a', 200, 200)];
    const made = { groupIds: ['g'], roomFor: new Set(['g']) };
    expect(ejectCollidingNonMembers(nodes(true), made)).toEqual([]);
    expect(ejectCollidingNonMembers(nodes(false), made)).toHaveLength(1);
  });
});
