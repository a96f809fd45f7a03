import type { AppSnapshot } from '../../../shared/contracts/application.js';
import { lastPageWorkAt } from '../../app/replica/page-steps.js';
import type { WorkspaceReplica } from '../../app/replica/workspace-state.js';
import { hear } from '../../app/ui/hear.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';

/** The canvas that was deleted last, as long as the user has done nothing else. */
let deletion: { deletedAt: string; shownId?: string; isTold?: boolean } | undefined;

/** Notes when a canvas is deleted, and when the user goes on to something else in the list. */
export function watchDeletedCanvases({ getState, subscribe }: WorkspaceReplica): () => void {
  let before = getState().snapshot;
  const stop = subscribe(() => {
    const { snapshot: now } = getState();
    if (now === before) return;
    if (before && now && before.canvases !== now.canvases) {
      if (hasLost(before, now)) deletion = { deletedAt: new Date().toISOString() };
      else if (namesOf(before) !== namesOf(now)) deletion = undefined;
    }
    before = now;
    const shownId = now?.canvases.find(({ id }) => id === now.activeVevaviId)?.id;
    if (deletion && shownId) {
      deletion.shownId ??= shownId;
      if (deletion.shownId !== shownId) deletion = undefined;
    }
  });
  return () => {
    stop();
    deletion = undefined;
  };
}

/**
 * Whether the last thing that the user has done was to delete a canvas. That cannot be undone, and what was done before on the
 * canvas that shows now is not what they mean. They are told, and go on with a press on the canvas.
 */
export function tellOfDeletedCanvas(context: VevaviContext): boolean {
  const { conversation, snapshot, t } = context;
  if (!deletion) return false;
  const { deletedAt } = deletion;
  const isLater = ({ createdAt }: { createdAt: string }) => createdAt > deletedAt;
  const writtenAt = lastPageWorkAt(snapshot);
  if (
    conversation?.vevaviHistory.entries.some(isLater) ||
    snapshot?.activeSession?.runs.some(isLater) ||
    (writtenAt !== undefined && writtenAt > deletedAt)
  ) {
    deletion = undefined;
    return false;
  }
  tellUnseenWork(context, t('vevavi.deletedForGood'));
  if (!deletion.isTold) {
    deletion.isTold = true;
    const goOn = ({ target }: PointerEvent) => {
      // The button of undo is there.
      if (target instanceof Element && target.closest('[role="toolbar"]')) return;
      deletion = undefined;
      stop();
    };
    const stop = hear(context.stage.current, { pointerdown: goOn }, { capture: true });
  }
  return true;
}

const hasLost = (before: AppSnapshot, now: AppSnapshot): boolean => {
  const left = new Set(now.canvases.map(({ id }) => id));
  const isOpenProject = before.activeProjectId === now.activeProjectId;
  return (
    isOpenProject && before.canvases.some(({ id, projectId }) => projectId === now.activeProjectId && !left.has(id))
  );
};

const namesOf = ({ canvases }: AppSnapshot) =>
  canvases
    .map(({ id, title }) => `${id} ${title}`)
    .sort()
    .join('\n');
