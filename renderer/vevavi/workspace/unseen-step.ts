import type { VevaviHistoryEntry } from '../../../shared/contracts/vevavi.js';
import { tellUnseenWork } from '../artifact/item-files.js';
import type { VevaviContext } from '../context/vevavi-context.js';
import { seenCards } from '../flow/fit-cards.js';
import { nodeTitle } from '../rules/node-title.js';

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
  const { conversation: before, flow, stage, view, t } = context;
  view.update({ unseenWork: undefined });
  const seen = new Set(flow && stage.current && seenCards(flow, stage.current));
  await take();
  const { conversation: now } = context;
  if (!before || now?.vevaviId !== before.vevaviId || now.vevaviHistory === before.vevaviHistory) return;
  const left = new Set(now.nodes);
  const gone = before.nodes.filter((node) => !left.has(node));
  const isUnseen = gone.length
    ? !gone.some(({ id }) => seen.has(id))
    : direction === 'undo' && now.edges === before.edges;
  // The view goes to what has changed or come back.
  if (!isUnseen || before.nodes.length - gone.length !== now.nodes.length) return;
  const titles = gone.slice(0, mostTitles).map((node) => nodeTitle(node, t));
  const named = titles.join(', ') + (gone.length > mostTitles ? ' …' : '');
  tellUnseenWork(context, named ? t('vevavi.removedUnseen', { titles: named }) : t('vevavi.unseenUndo'));
}
