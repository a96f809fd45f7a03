import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import type { WorkspaceReplica } from './workspace-state.js';

type Direction = VevaviHistoryEntry['direction'];

interface Renaming {
  vevaviId: string;
  from: string;
  to: string;
  takenBackBy: Direction;
  createdAt: string;
  /** Whether the user has written the name, and not a step of undo or redo. */
  isWritten: boolean;
}

/** What undo and redo can take back, the newest last. The history of a canvas has only what lies on it. */
const renamings: Renaming[] = [];

/** Answers whether the canvas has its new name. */
export async function renameVevavi(
  { getState, invoke }: WorkspaceReplica,
  { vevaviId, to, takenBackBy }: { vevaviId: string; to: string; takenBackBy?: Direction },
): Promise<boolean> {
  const from = getState().snapshot?.canvases.find(({ id }) => id === vevaviId)?.title;
  const step = { takenBackBy: takenBackBy ?? 'undo', isWritten: !takenBackBy, createdAt: now() } as const;
  const renaming = from !== undefined && from !== to && { vevaviId, from, to, ...step };
  // The buttons of undo and redo are drawn with the new name, which comes before the answer.
  if (renaming) renamings.push(renaming);
  const isDone = Boolean(await invoke({ type: 'vevavi.rename', vevaviId, title: to }));
  if (renaming && !isDone) renamings.splice(renamings.indexOf(renaming), 1);
  return isDone;
}

const now = () => new Date().toISOString();

/** The last renaming of the open canvas, unless another change of that came after it. */
export function nextRenaming(snapshot: AppSnapshot | undefined, direction: Direction): Renaming | undefined {
  const { canvases = [], activeVevavi } = snapshot ?? {};
  const open = canvases.find(({ id }) => id === activeVevavi?.id);
  const change = activeVevavi?.vevaviHistory.entries.find((entry) => entry.direction === direction);
  const isNext = ({ vevaviId, to, takenBackBy }: Renaming) =>
    takenBackBy === direction && vevaviId === open?.id && to === open.title;
  const last = renamings.findLast(isNext);
  return last && change && change.createdAt > last.createdAt ? undefined : last;
}

/** When the user has last written a name for the open canvas. */
export const lastRenamedAt = (snapshot: AppSnapshot | undefined): string | undefined =>
  renamings.findLast(({ vevaviId, isWritten }) => isWritten && vevaviId === snapshot?.activeVevavi?.id)?.createdAt;

/** Answers whether there was one. */
export async function takeBackRenaming(replica: WorkspaceReplica, direction: Direction): Promise<boolean> {
  const last = nextRenaming(replica.getState().snapshot, direction);
  if (!last) return false;
  renamings.splice(renamings.indexOf(last), 1);
  const takenBackBy = direction === 'undo' ? 'redo' : 'undo';
  await renameVevavi(replica, { vevaviId: last.vevaviId, to: last.from, takenBackBy });
  return true;
}
