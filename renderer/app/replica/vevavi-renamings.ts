import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { addPageSteps, type Direction } from './page-steps.js';
import type { WorkspaceReplica } from './workspace-state.js';

interface Renaming {
  vevaviId: string;
  /** The canvas that was open then. Undo takes back what was done last there, also to the name of another one. */
  openId?: string;
  from: string;
  to: string;
  takenBackBy: Direction;
  at: string;
  madeAt: string;
}

/** What undo and redo can take back, the newest last. The history of a canvas has only what lies on it. */
const renamings: Renaming[] = [];

addPageSteps((snapshot, direction) => {
  const last = renamings.findLast((renaming) => renaming.takenBackBy === direction && isAsLeft(snapshot, renaming));
  const forget = () => void renamings.splice(renamings.indexOf(last!), 1);
  return (
    last && {
      at: last.at,
      madeAt: last.madeAt,
      forget,
      async take(replica) {
        forget();
        const { vevaviId, from: to, madeAt } = last;
        await renameVevavi(replica, { vevaviId, to, takenBackBy: direction === 'undo' ? 'redo' : 'undo', madeAt });
      },
    }
  );
});

/** Whether it belongs to the open canvas, and the renamed one still has that name. */
function isAsLeft({ canvases, activeVevavi }: AppSnapshot, { vevaviId, openId, to }: Renaming): boolean {
  const isOfOpen = activeVevavi !== undefined && [vevaviId, openId].includes(activeVevavi.id);
  return isOfOpen && canvases.find(({ id }) => id === vevaviId)?.title === to;
}

/** Answers whether the canvas has its new name. */
export async function renameVevavi(
  { getState, invoke }: WorkspaceReplica,
  {
    vevaviId,
    to,
    takenBackBy = 'undo',
    madeAt,
  }: { vevaviId: string; to: string } & Partial<Pick<Renaming, 'takenBackBy' | 'madeAt'>>,
): Promise<boolean> {
  const { snapshot } = getState();
  const from = snapshot?.canvases.find(({ id }) => id === vevaviId)?.title;
  const openId = snapshot?.activeVevavi?.id;
  const at = new Date().toISOString();
  const renaming = from !== undefined &&
    from !== to && { vevaviId, openId, from, to, takenBackBy, at, madeAt: madeAt ?? at };
  // The buttons of undo and redo are drawn with the new name, which comes before the answer.
  if (renaming) renamings.push(renaming);
  const isDone = Boolean(await invoke({ type: 'vevavi.rename', vevaviId, title: to }));
  if (renaming && !isDone) renamings.splice(renamings.indexOf(renaming), 1);
  return isDone;
}
