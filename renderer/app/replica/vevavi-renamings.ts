import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import type { WorkspaceReplica } from './workspace-state.js';

type Direction = VevaviHistoryEntry['direction'];

/** What undo and redo can take back, the newest last. The history of a canvas has only what lies on it. */
const renamings: { vevaviId: string; from: string; to: string; takenBackBy: Direction; createdAt: string }[] = [];

/** Answers whether the canvas has its new name. */
export async function renameVevavi(
  { getState, invoke }: WorkspaceReplica,
  { vevaviId, to, takenBackBy = 'undo' }: { vevaviId: string; to: string; takenBackBy?: Direction },
): Promise<boolean> {
  const from = getState().snapshot?.canvases.find(({ id }) => id === vevaviId)?.title;
  const isDone = Boolean(await invoke({ type: 'vevavi.rename', vevaviId, title: to }));
  if (isDone && from !== undefined && from !== to) {
    renamings.push({ vevaviId, from, to, takenBackBy, createdAt: new Date().toISOString() });
  }
  return isDone;
}

/** Takes back the last renaming of the open canvas, unless another change of that came after it. */
export async function takeBackRenaming(replica: WorkspaceReplica, direction: Direction): Promise<boolean> {
  const { canvases = [], activeVevavi } = replica.getState().snapshot ?? {};
  const open = canvases.find(({ id }) => id === activeVevavi?.id);
  const change = activeVevavi?.vevaviHistory.entries.find((entry) => entry.direction === direction);
  const isNext = ({ vevaviId, to, takenBackBy }: (typeof renamings)[number]) =>
    takenBackBy === direction && vevaviId === open?.id && to === open.title;
  const last = renamings.findLast(isNext);
  if (!last || (change && change.createdAt > last.createdAt)) return false;
  renamings.splice(renamings.indexOf(last), 1);
  const takenBackBy = direction === 'undo' ? 'redo' : 'undo';
  await renameVevavi(replica, { vevaviId: last.vevaviId, to: last.from, takenBackBy });
  return true;
}
