import type { ReactNode } from 'react';
import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { useLocale } from '../../app/locale/locale-provider.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { useVevaviView } from '../context/window-parts.js';
import { isSeen } from '../navigation/node-navigation.js';
import { nodeTitle } from '../rules/node-title.js';

const shownMs = 4_000;
const mostTitles = 3;

/**
 * Says so when undo or redo has taken a step and the canvas looks as before: what was paid for stays in its card, and what
 * was taken away may have been out of sight.
 */
export async function tellUnseenStep(
  context: VevaviContext,
  direction: VevaviHistoryEntry['direction'],
  take: () => Promise<void>,
): Promise<void> {
  const { conversation: before, view, t } = context;
  view.update({ unseenStep: undefined });
  const seen = new Set(before?.nodes.filter(({ id }) => isSeen(context, id)));
  await take();
  const { conversation: now } = context;
  if (!before || now?.vevaviId !== before.vevaviId || now.vevaviHistory === before.vevaviHistory) return;
  const left = new Set(now.nodes);
  const gone = before.nodes.filter((node) => !left.has(node));
  const isUnseen = gone.length
    ? !gone.some((node) => seen.has(node))
    : direction === 'undo' && now.edges === before.edges;
  // The view goes to what has changed or come back.
  if (!isUnseen || before.nodes.length - gone.length !== now.nodes.length) return;
  const unseenStep = { goneTitles: gone.map((node) => nodeTitle(node, t)) };
  view.update({ unseenStep });
  setTimeout(() => view.update((state) => (state.unseenStep === unseenStep ? { unseenStep: undefined } : {})), shownMs);
}

export function UnseenStep(): ReactNode {
  const { t } = useLocale();
  const titles = useVevaviView(({ unseenStep }) => unseenStep?.goneTitles);
  if (!titles) return null;
  const named = titles.slice(0, mostTitles).join(', ') + (titles.length > mostTitles ? ' …' : '');
  return (
    <div className="notice stage__notice" role="status">
      <p>{named ? t('vevavi.removedUnseen', { titles: named }) : t('vevavi.unseenUndo')}</p>
    </div>
  );
}
