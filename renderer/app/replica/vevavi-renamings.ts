import type { AgentRunStatus } from '../../../shared/contracts/agent-execution.js';
import type { AppSnapshot } from '../../../shared/contracts/application.js';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { entriesOfEach, isAgentsEntry } from '../../../shared/vevavi/history-entries.js';
import { orderedAt } from './order-times.js';
import type { WorkspaceReplica } from './workspace-state.js';

type Direction = VevaviHistoryEntry['direction'];

interface Renaming {
  vevaviId: string;
  /** The canvas that was open then. Undo takes back what was done last there, also to the name of another one. */
  openId?: string;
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
  const { snapshot } = getState();
  const from = snapshot?.canvases.find(({ id }) => id === vevaviId)?.title;
  const openId = snapshot?.activeVevavi?.id;
  const step = { takenBackBy: takenBackBy ?? 'undo', isWritten: !takenBackBy, createdAt: now() } as const;
  const renaming = from !== undefined && from !== to && { vevaviId, openId, from, to, ...step };
  // The buttons of undo and redo are drawn with the new name, which comes before the answer.
  if (renaming) renamings.push(renaming);
  const isDone = Boolean(await invoke({ type: 'vevavi.rename', vevaviId, title: to }));
  if (renaming && !isDone) renamings.splice(renamings.indexOf(renaming), 1);
  return isDone;
}

const now = () => new Date().toISOString();

/** The last renaming of the open canvas or from there, unless another change or an order came after it. */
export function nextRenaming(snapshot: AppSnapshot | undefined, direction: Direction): Renaming | undefined {
  const { canvases = [], activeVevavi, activeSession } = snapshot ?? {};
  const titles = new Map(canvases.map(({ id, title }) => [id, title]));
  const isNext = (renaming: Renaming) =>
    renaming.takenBackBy === direction &&
    isOfOpen(snapshot, renaming) &&
    !isOutOfReach(snapshot, renaming) &&
    titles.get(renaming.vevaviId) === renaming.to;
  const last = renamings.findLast(isNext);
  const change = activeVevavi?.vevaviHistory.entries.find((entry) => entry.direction === direction);
  const orders = activeSession?.runs.filter(({ status }) => !endedStates.includes(status)) ?? [];
  const times = [change?.createdAt, ...(direction === 'undo' ? orders.map(orderedAt) : [])];
  return last && times.some((time) => time !== undefined && time > last.createdAt) ? undefined : last;
}

/** Behind that many steps of the user, taken back or not, others may have been dropped that are newer than the name. */
function isOutOfReach(snapshot: AppSnapshot | undefined, renaming: Renaming): boolean {
  const entries = snapshot?.activeVevavi?.vevaviHistory.entries ?? [];
  const since = entries.filter(({ id, createdAt }) => createdAt > renaming.createdAt && !isAgentsEntry(id));
  return renaming.takenBackBy === 'undo' && isOfOpen(snapshot, renaming) && since.length >= entriesOfEach;
}

const endedStates: readonly AgentRunStatus[] = ['completed', 'failed', 'cancelled'];

const isOfOpen = (snapshot: AppSnapshot | undefined, { vevaviId, openId }: Renaming) =>
  snapshot?.activeVevavi !== undefined && [vevaviId, openId].includes(snapshot.activeVevavi.id);

/** When the user has last written a name for the open canvas, or for another one from there. */
export const lastRenamedAt = (snapshot: AppSnapshot | undefined): string | undefined =>
  renamings.findLast((renaming) => renaming.isWritten && isOfOpen(snapshot, renaming))?.createdAt;

/** Answers whether there was one. */
export async function takeBackRenaming(replica: WorkspaceReplica, direction: Direction): Promise<boolean> {
  const { snapshot } = replica.getState();
  // Once the next change has cleared what was undone, nothing tells of them any more.
  for (const lost of renamings.filter((one) => isOutOfReach(snapshot, one)))
    renamings.splice(renamings.indexOf(lost), 1);
  const last = nextRenaming(snapshot, direction);
  if (!last) return false;
  renamings.splice(renamings.indexOf(last), 1);
  const takenBackBy = direction === 'undo' ? 'redo' : 'undo';
  await renameVevavi(replica, { vevaviId: last.vevaviId, to: last.from, takenBackBy });
  return true;
}
