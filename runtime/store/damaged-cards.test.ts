/*
 * Writes damaged JSON straight into the stored row of one card, then compares what the services
 * show of it with what a change of title leaves in the row. The setup hands back closures over one
 * installation: one reads the raw row, one reads through the services, one renames. Only the two
 * readings together tell a value that is hidden from one that is lost.
 */
import { expect, it } from 'vitest';
import { openInstallation } from '../testing/portable-project-fixture.js';

function openCard(damage: (data: Record<string, unknown>) => object) {
  const app = openInstallation();
  const { vevaviId, sessionId } = app.services.workspaceCreation.createManagedProject('Film');
  const nodeId = app.importFile(sessionId, 'sky.png', 'sky');
  const stored = () => {
    const card = app.rows('vevavi_nodes').find(({ id }) => id === nodeId)!;
    return JSON.parse(String(card.data_json)) as Record<string, unknown>;
  };
  // With both columns NULL, a size that is shown has to come out of data_json.
  const write = app.database.prepare('UPDATE vevavi_nodes SET width = NULL, height = NULL, data_json = ? WHERE id = ?');
  write.run(JSON.stringify(damage(stored())), nodeId);
  const shown = () => app.services.vevaviStateReads.getVevavi(vevaviId).nodes[0]!;
  const rename = (title: string) =>
    app.services.vevaviNodeContentMutations.update({ sessionOrVevaviId: vevaviId, updates: [{ nodeId, title }] });
  return { stored, shown, rename };
}

it('a card shows what is sound, and a change of its title keeps the rest as it is stored', () => {
  const damaged = { id: 7, name: 'cut off' };
  const { shown, rename, stored } = openCard((data) => ({
    ...data,
    items: [damaged, ...(data.items as object[])],
    badge: { text: 'new' },
  }));
  expect(shown().data.items).toMatchObject([{ name: 'sky.png' }]);
  rename('Sky at noon');
  expect(shown().data).toMatchObject({ title: 'Sky at noon', items: [{ name: 'sky.png' }] });
  // Hidden, not dropped: the damaged item was stored first and now stands behind the sound one.
  expect(stored()).toMatchObject({ badge: { text: 'new' }, items: [{ name: 'sky.png' }, damaged] });
});

it('a size that was stored as a text stays the size of the card', () => {
  const { shown, rename, stored } = openCard((data) => ({ ...data, width: '480', height: '320' }));
  expect(shown().size).toEqual({ width: 480, height: 320 });
  rename('Sky at noon');
  expect(shown().size).toEqual({ width: 480, height: 320 });
  expect(stored()).toMatchObject({ width: 480, height: 320 });
});
