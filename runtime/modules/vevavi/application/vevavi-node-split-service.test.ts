/*
 * Checks what splitting a card with several assets leaves behind: the cards, their relations, the
 * group, the undo entry and the grid they stand in. openWith puts one collection card with the id
 * 'all' at (10, 20) and adds a split() bound to that canvas. Refused cards are checked too,
 * including that nothing is published for them.
 */
import { expect, it, vi } from 'vitest';
import type { ArtifactItem } from '../../../../shared/contracts/assets.js';
import type { VevaviNodeData } from '../../../../shared/contracts/vevavi.js';
import { openVevaviContent } from '../../../testing/vevavi-content-fixture.js';

const images = (count: number): ArtifactItem[] =>
  Array.from({ length: count }, (_, index) => ({ id: `item ${index}`, name: `${index}.png`, kind: 'image' }));

function openWith(data: Partial<VevaviNodeData>) {
  const canvas = openVevaviContent();
  canvas.addNodes({ id: 'all', kind: 'collection', x: 10, y: 20, data });
  return { ...canvas, split: (nodeId = 'all') => canvas.splits.split(canvas.vevaviId, nodeId).createdNodeIds };
}

it('gives every asset a card with its relations and group, in one change', () => {
  const { addNodes, documents, vevaviId, split, host, node, shown, stored, undoReasons } = openWith({
    eyebrow: 'OUTPUT · IMAGES',
    width: 900,
    height: 900,
    draft: {},
    prompt: 'Clouds',
    items: images(2),
  });
  addNodes({ id: 'source' }, { id: 'target' }, { id: 'group', kind: 'group' });
  documents.setNodeGroup(vevaviId, 'all', 'group');
  for (const [source, target] of [
    ['source', 'all'],
    ['all', 'target'],
  ] as const) {
    host.insertEdge(vevaviId, source, target);
  }
  const clear = vi.spyOn(host, 'clearMeasuredNodeGeometry');
  const [first, second] = split().map(node);
  expect(first).toMatchObject({ id: 'all', kind: 'artifact', groupId: 'group', position: { x: 10, y: 20 } });
  expect(second).toMatchObject({ kind: 'artifact', groupId: 'group', position: { y: 20 } });
  // Two cards make two columns and one row, so the second one keeps y 20 and stands one column
  // width to the right.
  expect(second!.position.x).toBeGreaterThan(10);
  expect(second!.data).toEqual({
    eyebrow: 'OUTPUT · IMAGE',
    title: '1.png',
    description: 'From all',
    badge: 'Independent asset',
    prompt: 'Clouds',
    items: images(2).slice(1),
  });
  expect(node('group').data.groupMemberCount).toBe(2);
  // Two relations times two cards: the old node ends up with both again, and the new card gets a
  // copy of each.
  expect(shown().edges.map(({ source, target }) => [source, target])).toHaveLength(4);
  expect(shown()).toEqual(stored());
  expect(undoReasons()).toEqual(['Gave 2 files cards of their own']);
  expect(clear).toHaveBeenCalledWith(vevaviId, ['all']);
});

// The columns are the square root of the count, rounded up and held to 4. So 5 cards give 3
// columns and 2 rows, and 40 would give 7 columns but get 4, hence 10 rows.
it.each([
  [2, 2, 1],
  [5, 3, 2],
  [10, 4, 3],
  [40, 4, 10],
])('lays %i cards out in %i columns and %i rows', (count, columns, rows) => {
  const { split, node } = openWith({ items: images(count) });
  const positions = split().map((id) => node(id).position);
  expect(new Set(positions.map(({ x }) => x)).size).toBe(columns);
  expect(new Set(positions.map(({ y }) => y)).size).toBe(rows);
});

it('refuses what is no card of several assets', () => {
  const { addNodes, trash, vevaviId, split, deltas } = openWith({ items: images(2) });
  addNodes({ id: 'group', kind: 'group' }, { id: 'one', data: { items: images(1) } }, { id: 'none' });
  addNodes({ id: 'many', data: { items: images(41) } });
  // A card in the trash is not among the active nodes, so 'all' is refused just like an id that
  // does not exist.
  trash.remove(vevaviId, ['all']);
  const published = deltas.length;
  for (const id of ['missing', 'group', 'all'])
    expect(() => split(id)).toThrow('cannot be split into asset references');
  for (const id of ['one', 'none', 'many']) {
    expect(() => split(id)).toThrow('Only nodes containing 2–40 assets can be split');
  }
  expect(deltas).toHaveLength(published);
});
