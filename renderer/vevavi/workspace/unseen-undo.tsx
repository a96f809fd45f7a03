/*
 * Runs an undo and shows a notice if it left nodes and edges as they were. The function compares
 * the conversation before and after by reference and puts a marker in the view state; the
 * component shows its words while that marker is there, until a timer removes it.
 */
import type { ReactNode } from 'react';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';

const shownMs = 4_000;

/** Says so when `undo` has taken a step back and the canvas looks as before: what was paid for stays in its card. */
export async function tellUnseenUndo(context: VevaviContext, undo: () => Promise<void>): Promise<void> {
  const { conversation: before, view } = context;
  view.update({ unseenUndo: undefined });
  await undo();
  const { conversation: now } = context;
  const isStep = now?.vevaviId === before?.vevaviId && now?.vevaviHistory !== before?.vevaviHistory;
  if (!isStep || now?.nodes !== before?.nodes || now?.edges !== before?.edges) return;
  // Each notice has an object of its own, so the timer of an earlier one leaves a newer one
  // standing.
  const unseenUndo = {};
  view.update({ unseenUndo });
  setTimeout(() => view.update((state) => (state.unseenUndo === unseenUndo ? { unseenUndo: undefined } : {})), shownMs);
}

export function UnseenUndo(): ReactNode {
  const { t } = useLocale();
  const isUnseen = useVevaviView(({ unseenUndo }) => unseenUndo !== undefined);
  if (!isUnseen) return null;
  return (
    <div className="notice stage__notice" role="status">
      <p>{t('vevavi.unseenUndo')}</p>
    </div>
  );
}
