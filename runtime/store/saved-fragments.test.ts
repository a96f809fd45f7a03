/*
 * Follows one fragment through its life: two connected cards are saved, the originals removed, and
 * the fragment inserted with and without a position. Then come the refusals: another canvas, an
 * unknown id, a bad title. The later checks count on the cards that the earlier steps left on the
 * canvas.
 */
import { expect, it } from 'vitest';
import { openCanvases } from './canvases-fixture.js';

it('keeps cards with their canvas, to be put there again with files of their own', async () => {
  const { services, open } = openCanvases();
  const { vevaviFragmentCatalog: catalog } = services;
  const [tea, film] = [open('Tea'), open('Film')];
  const note = tea.write('Brief', 'One jar.');
  const [picture] = tea.importFiles(['jar.png']) as [string];
  services.vevaviRelations.connect(tea.vevaviId, [{ source: note, target: picture }]);
  const saved = catalog.saveFragment(tea.sessionId, { title: ' Opening \n scene ', nodeIds: [note, picture] });
  expect(saved).toMatchObject({ title: 'Opening scene', nodeCount: 2, edgeCount: 1 });
  const { id: later } = catalog.saveFragment(tea.sessionId, { title: 'Brief', nodeIds: [note] });
  expect(catalog.listFragments(tea.vevaviId).map(({ id }) => id)).toEqual([later, saved.id]);
  expect(catalog.listFragments(film.sessionId)).toEqual([]);

  // With the originals removed, the cards and the edge read below can come from the fragment
  // alone.
  services.vevaviNodeTrash.remove(tea.vevaviId, [note, picture]);
  const { nodeIds } = await catalog.insertFragment(tea.sessionId, saved.id, { x: 300, y: 200 });
  const { nodes, edges, vevaviHistory } = tea.read();
  expect(nodes.map(({ id }) => id).toSorted()).toEqual(nodeIds.toSorted());
  // The leftmost card lands on the given x, so the position belongs to the group.
  expect(Math.min(...nodes.map(({ position }) => position.x))).toBe(300);
  expect(edges).toHaveLength(1);
  expect(tea.files()).toEqual({ 'Brief.md': '# Brief\n\nOne jar.\n', 'jar.png': 'pixels of jar.png' });
  expect(vevaviHistory.entries[0]!.reason).toContain('Opening scene');
  // A fragment is not used up: 2 cards and 2 more make 4.
  await catalog.insertFragment(tea.sessionId, saved.id);
  expect(tea.read().nodes).toHaveLength(4);

  await expect(catalog.insertFragment(film.sessionId, saved.id)).rejects.toThrow('does not belong');
  await expect(catalog.insertFragment(tea.sessionId, 'unknown')).rejects.toThrow('does not exist');
  // A blank title is empty once trimmed, and 161 is one character too many.
  for (const title of [' ', 'x'.repeat(161)]) {
    expect(() => catalog.saveFragment(tea.sessionId, { title, nodeIds })).toThrow('1–160 characters');
  }
});
