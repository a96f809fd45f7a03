import { expect, test } from 'vitest';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { renameVevavi, takeBackRenaming } from './vevavi-renamings.js';
import type { InvokeCommand, WorkspaceReplica } from './workspace-state.js';

test('undo and redo take back renamings in turn with what was changed on the open canvas', async () => {
  const canvases = ['a', 'b'].map((id) => ({ id, projectId: 'spring', title: id }));
  const entries: VevaviHistoryEntry[] = [];
  const snapshot = { canvases, activeProjectId: 'spring', activeVevavi: { vevaviHistory: { entries } } };
  const invoke = async (command: Parameters<InvokeCommand>[0]) => {
    if (command.type !== 'vevavi.rename' || command.title === 'refused') return undefined;
    canvases.find(({ id }) => id === command.vevaviId)!.title = command.title;
    return {};
  };
  const replica = { getState: () => ({ snapshot }), invoke } as unknown as WorkspaceReplica;
  const titles = () => canvases.map(({ title }) => title).join(' ');
  const changeCanvas = (sinceNow: number) =>
    entries.unshift({ direction: 'undo', createdAt: new Date(Date.now() + sinceNow).toISOString() } as never);
  const step = async (direction: 'undo' | 'redo') => [await takeBackRenaming(replica, direction), titles()];

  changeCanvas(-1_000);
  await renameVevavi(replica, { vevaviId: 'a', to: 'Poster' });
  await renameVevavi(replica, { vevaviId: 'b', to: 'Film' });
  await renameVevavi(replica, { vevaviId: 'b', to: 'refused' });
  expect(await step('undo')).toEqual([true, 'Poster b']);
  expect(await step('undo')).toEqual([true, 'a b']);
  expect(await step('undo')).toEqual([false, 'a b']);
  expect(await step('redo')).toEqual([true, 'Poster b']);
  expect(await step('redo')).toEqual([true, 'Poster Film']);

  changeCanvas(1_000);
  expect(await step('undo')).toEqual([false, 'Poster Film']);
  entries.shift();
  // The user would not see it.
  snapshot.activeProjectId = 'autumn';
  expect(await step('undo')).toEqual([false, 'Poster Film']);
});
