/*
 * Checks which group a card belongs to after the user has put it near the lower edge of a group,
 * and where the copy of a collapsed group lands. The fixture builds a group of four texts and a
 * table of actions that each take the point of the hand. Tests read the frame first, aim 20 above
 * or below its lower edge, and read again to compare the groups of the new cards with where they
 * lie. The frame has to be read both times, as an action may enlarge it.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { Point, Rectangle } from '../../shared/contracts/foundation.js';
import { liesInFrame } from '../../shared/vevavi/lies-in-frame.js';
import { middleOf, overlapOf } from '../modules/vevavi/layout/rectangles.js';
import { groupBounds } from '../modules/vevavi/layout/vevavi-group-frames.js';
import { resolveVevaviNodeSize } from '../modules/vevavi/layout/vevavi-node-size.js';
import { openCanvases } from './canvases-fixture.js';

/** A group with four texts in a view that has just room for it, and all ways in which the user can put cards there. */
function openGroup() {
  const { services, folder, open, copy, paste } = openCanvases();
  const tea = open('Tea');
  const { sessionId, vevaviId } = tea;
  services.vevaviNodePlacement.see(sessionId, { visibleBounds: { x: 0, y: 0, width: 1_400, height: 900 }, zoom: 1 });
  // The texts start at y 100, 220, 340 and 460, one below the other in a view that is 900 high.
  const nodeIds = [0, 1, 2, 3].map((row) => tea.write('Tea', 'A jar', { x: 500, y: 100 + row * 120 }));
  const { groupId } = services.vevaviGrouping.createGroup(vevaviId, { nodeIds, title: 'Teas' });
  const photos = (count: number) =>
    Array.from({ length: count }, () => {
      // The random id is also the content, so no two photos hold the same bytes, and its length is
      // the true size of the file.
      const id = randomUUID();
      const localPath = join(folder, `${id}.png`);
      writeFileSync(localPath, id);
      return { id, name: `${id}.png`, kind: 'image' as const, localPath, size: id.length, width: 3, height: 2 };
    });
  const put = {
    files: (position: Point) =>
      services.vevaviNodeCreations.addImportedAssetsWithResult({ sessionId, assets: photos(5), position }),
    // The photos go into the library first, and what is put at the hand are the versions that this
    // returns.
    materials: async (position: Point) => {
      const listed = await services.vevaviNodeCreations.addImportedAssetsToLibrary(sessionId, photos(2));
      const versionIds = listed.map(({ versionId }) => versionId);
      await services.materialProjections.projectVersions(sessionId, versionIds, position);
    },
    copies: (position: Point) => paste(tea, copy(tea, nodeIds.slice(0, 2)), position),
    'a text': (position: Point) =>
      services.vevaviNodeCreations.addDraft({
        sessionOrVevaviId: vevaviId,
        requestedKind: 'text',
        position,
        isByUser: true,
      }),
    'a picture': (position: Point) =>
      services.vevaviNodeCreations.addDraft({
        sessionOrVevaviId: vevaviId,
        requestedKind: 'image',
        position,
        isByUser: true,
      }),
  };
  const read = () => {
    const { nodes } = tea.read();
    // What is neither a group nor one of the four texts has been added by the action under test.
    const cards = nodes.filter(({ id, kind }) => kind !== 'group' && !nodeIds.includes(id));
    const bounds = cards.map((node) => ({ ...node.position, ...resolveVevaviNodeSize(node) }));
    const { position, ...group } = nodes.find(({ id }) => id === groupId)!;
    return { cards, bounds, frame: groupBounds({ ...group, ...position }) };
  };
  return { groupId, put, read, services, copy, paste, tea };
}

it.each(['materials', 'copies', 'a text', 'a picture'] as const)(
  'lets the group under the hand have %s, and what comes beside it none',
  async (what) => {
    // With a frame from y 60 to 660, for instance, the hand would be at 640 for -20 and at 680 for
    // 20.
    for (const fromEdge of [-20, 20]) {
      // Each distance gets a canvas of its own, so the cards of the first pass cannot take up room
      // in the second.
      const { groupId, put, read } = openGroup();
      const { x, y, width, height } = read().frame;
      await put[what]({ x: x + width / 2, y: y + height + fromEdge });
      const { cards, bounds, frame } = read();
      const isIn = fromEdge < 0;
      // A set with one member says two things: that all new cards agree, and which group they
      // have.
      expect(new Set(cards.map((card) => card.groupId))).toEqual(new Set([isIn ? groupId : undefined]));
      // For what is made in it, the frame grows where it has no room.
      const isMadeIn = isIn && what.startsWith('a ');
      // Cards from elsewhere must leave the frame as it was. For one made in the group, the new
      // lower edge has to lie below the whole picture, or below the first 44 of a text.
      if (!isMadeIn) expect(frame).toEqual({ x, y, width, height });
      else expect(frame.y + frame.height).toBeGreaterThan(bounds[0]!.y + (what === 'a text' ? 44 : bounds[0]!.height));
      if (!isIn) expect(bounds.filter((card) => overlapOf(card, frame) > 0)).toEqual([]);
    }
  },
);

it.each([-20, 20])('lets the group under the hand have those of many files whose middles lie in it', (fromEdge) => {
  const { groupId, put, read } = openGroup();
  const { x, y, width, height } = read().frame;
  put.files({ x: x + width / 2, y: y + height + fromEdge });
  const { cards, bounds, frame } = read();
  const isIn = (card: Rectangle) => fromEdge < 0 && liesInFrame(card, frame);
  // Five files may spread across the edge, so the expected group is worked out for each card from
  // where it has landed. Below the edge none may join.
  expect(cards.map((card) => card.groupId)).toEqual(bounds.map((card) => (isIn(card) ? groupId : undefined)));
});

it('puts the copy of a collapsed group with its middle at the hand', async () => {
  const { groupId, services, copy, paste, tea } = openGroup();
  // The group is collapsed before it is copied, so the middle that is compared below is that of
  // the collapsed copy.
  services.vevaviGrouping.setCollapsed(tea.vevaviId, [{ groupId, collapsed: true }]);
  const hand = { x: 1_000, y: 600 };
  const { groupIds } = await paste(tea, copy(tea, [groupId]), hand);
  const { position, ...group } = tea.read().nodes.find(({ id }) => id === groupIds[0])!;
  expect(middleOf(groupBounds({ ...group, ...position }))).toEqual(hand);
});
